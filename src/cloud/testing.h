#pragma once

#include "async/testing.h"
#include "cloud/firebase_auth_session.h"
#include "tests/cloud/small_cloud.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::cloud::testing {

using async::testing::Outside;

// Takes requests to a small cloud in the same loop, without sockets.
class DirectTransport final : public HttpTransport {
public:
    explicit DirectTransport(small_cloud::SmallCloud& cloud, Outside* outside = nullptr)
        : cloud_(cloud),
          outside_(outside) {}
    async::Task<CloudResult<HttpResponse>> send(HttpRequest request) override;

private:
    async::Task<std::optional<small_cloud::Response>> ask(small_cloud::Request request);

    small_cloud::SmallCloud& cloud_;
    Outside* outside_;
};

class MemoryTokenStore final : public RefreshTokenStore {
public:
    async::Task<CloudResult<std::optional<std::string>>> read() override;
    async::Task<CloudResult<void>> replace(std::optional<std::string> its_token) override;

    std::optional<std::string> token;
    bool broken = false;
    bool full = false;  // what it has can be read
    Outside* outside = nullptr;

    // From now on it waits for the person, until they open it. Then it does what it was asked to do
    // meanwhile.
    void lock() { is_open_.set(false); }
    void open();

private:
    bool meets_trouble();
    async::Task<> opened();

    async::Watch<bool> is_open_{true};
    std::vector<std::optional<std::string>> waiting_;
};

// The project of the small cloud, on emulators at this address and port.
FirebaseConfig small_cloud_config(const std::string& host = "127.0.0.2:5001");

// A session of the small cloud, which nobody has signed in to yet.
struct TestSession {
    explicit TestSession(Outside* its_outside = nullptr) : outside(its_outside) { store->outside = outside; }

    Outside* outside;
    small_cloud::SmallCloud cloud;
    std::shared_ptr<MemoryTokenStore> store = std::make_shared<MemoryTokenStore>();
    std::shared_ptr<AccountMemory> memory;  // none, unless a test gives one before it starts a run
    std::shared_ptr<FirebaseAuthSession> session = start();

    // As the next run of the daemon would, with the same store.
    std::shared_ptr<FirebaseAuthSession> start();
    async::Task<CloudResult<SignedInUser>> sign_in(const small_cloud::Person& person = small_cloud::kAda);
};

}  // namespace pelisto::cloud::testing
