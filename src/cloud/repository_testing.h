#pragma once

#include "cloud/repository.h"
#include "cloud/testing.h"
#include "cloud/typed_value.h"

#include <string>
#include <string_view>

namespace pelisto::cloud::testing {

// Ada's account in a small cloud, as her devices see it. They are those of model/ids_testing.h.
class TestFleet {
public:
    // Signs in and registers so many devices.
    async::Task<> start(int devices = 2);

    FirestoreFleetRepository device(int number = 1) const;

    // Paths are those within the account: "devices/" and an identifier.
    template <class Record>
    void put(std::string_view path, const Record& record) {
        put_fields(path, documents::encode(record).value());
    }
    void put_fields(std::string_view path, const DocumentFields& fields);
    void remove(std::string_view path);
    std::string stored(std::string_view path) const;  // as Documents::fields() gives it

    void move_clock(Duration by);  // that of this machine, not that of the cloud

    small_cloud::SmallCloud& cloud() { return test_.cloud; }
    FirebaseAuthSession& session() const { return *test_.session; }
    MemoryTokenStore& tokens() const { return *test_.store; }

private:
    TestSession test_;
};

// The battery of a mouse at the device of that number.
model::BatteryFields mouse_of(int device);

// Plays a test on a fleet of two, in virtual time.
void play(async::Task<> (*test)(TestFleet& fleet));

// The name of why something failed; empty if it didn't.
template <class T>
std::string failure_of(const CloudResult<T>& result) {
    return result ? "" : result.error().debug_text();
}

}  // namespace pelisto::cloud::testing
