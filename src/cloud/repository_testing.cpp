/*
 * Sets up the signed-in account that the repository tests share and gives them short paths into
 * it. play() makes a loop and a fleet, lets start() sign in and register the devices, and then
 * runs the test. Documents are put, removed and read straight in the cloud, past the repository.
 */
#include "cloud/repository_testing.h"

#include "model/ids_testing.h"

namespace pelisto::cloud::testing {
namespace {

std::string whole_path(std::string_view path) {
    return "apps/pelisto/users/ada/" + std::string(path);
}

}  // namespace

async::Task<> TestFleet::start(int devices) {
    co_await test_.sign_in();
    for (int number = 1; number <= devices; ++number) {
        put("devices/" + model::digits(number),
            model::DeviceFields{.name = "Desk", .app_version = "1", .last_seen_at = async::utc_now()});
    }
    // Drops the requests of signing in, so that a test finds its own.
    test_.cloud.take_log();
}

FirestoreFleetRepository TestFleet::device(int number) const {
    return FirestoreFleetRepository::create(test_.session, model::device_id(number), "ada").value();
}

void TestFleet::put_fields(std::string_view path, const DocumentFields& fields) {
    test_.cloud.documents.put(whole_path(path), json::write_text(fields).value());
}

void TestFleet::remove(std::string_view path) {
    test_.cloud.documents.remove(whole_path(path));
}

void TestFleet::move_clock(Duration by) {
    async::Loop::current().set_utc(async::utc_now() + by);
    // The cloud's lead shrinks by what this clock gains: 10 s forward here make it 10 s less, and
    // the cloud's time stays put.
    cloud().documents.ahead -= by;
}

std::string TestFleet::stored(std::string_view path) const {
    return test_.cloud.documents.fields(whole_path(path));
}

model::BatteryFields mouse_of(int device) {
    return {.reporter = model::device_id(device),
            .kind = model::SourceKind::Accessory,
            .accessory_type = model::AccessoryType::Mouse,
            .name = "Mouse",
            .components = {{.level_percent = 9}}};
}

namespace {

async::Task<> start_and_play(TestFleet& fleet, async::Task<> (*test)(TestFleet& fleet)) {
    co_await fleet.start();
    co_await test(fleet);
}

}  // namespace

void play(async::Task<> (*test)(TestFleet& fleet)) {
    // The loop is declared first, so it outlives the fleet.
    async::Loop loop(async::Loop::Time::Virtual);
    TestFleet fleet;
    loop.run(start_and_play(fleet, test));
}

}  // namespace pelisto::cloud::testing
