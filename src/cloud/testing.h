#pragma once

#include "cloud/firebase_auth_session.h"
#include "tests/cloud/small_cloud.h"

#include <memory>
#include <optional>
#include <string>

namespace pelisto::cloud::testing {

// Takes requests to a small cloud in the same loop, without sockets.
class DirectTransport final : public HttpTransport {
public:
    explicit DirectTransport(small_cloud::SmallCloud& cloud) : cloud_(cloud) {}
    async::Task<CloudResult<HttpResponse>> send(HttpRequest request) override;

private:
    small_cloud::SmallCloud& cloud_;
};

struct MemoryTokenStore final : RefreshTokenStore {
    async::Task<CloudResult<std::optional<std::string>>> read() override;
    async::Task<CloudResult<void>> replace(std::optional<std::string> its_token) override;

    std::optional<std::string> token;
    bool broken = false;
};

// The project of the small cloud, on emulators at this address and port.
FirebaseConfig small_cloud_config(const std::string& host = "127.0.0.2:5001");

// A session of the small cloud, which nobody has signed in to yet.
struct TestSession {
    small_cloud::SmallCloud cloud;
    std::shared_ptr<MemoryTokenStore> store = std::make_shared<MemoryTokenStore>();
    std::shared_ptr<FirebaseAuthSession> session = start();

    // As the next run of the daemon would, with the same store.
    std::shared_ptr<FirebaseAuthSession> start();
    async::Task<CloudResult<SignedInUser>> sign_in(const small_cloud::Person& person = small_cloud::kAda);
};

}  // namespace pelisto::cloud::testing
