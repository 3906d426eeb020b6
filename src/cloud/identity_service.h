#pragma once

#include "async/task.h"
#include "cloud/config.h"
#include "cloud/fleet_clock.h"
#include "cloud/http.h"
#include "cloud/tokens.h"
#include "model/signed_in_user.h"

#include <optional>
#include <string>

namespace pelisto::cloud {

using model::SignedInUser;

// What a person can show to be signed in.
enum class Credential : std::uint8_t { GoogleIdToken, GoogleAccessToken, CustomToken };

// Somebody who is signed in.
struct Session {
    SignedInUser user;
    Tokens tokens;
};

// The service that knows the accounts. It only asks; what becomes of the answers is FirebaseAuthSession's.
class IdentityService {
public:
    // All have to outlive it. The clock is told the time of its answers.
    IdentityService(const FirebaseConfig& config, HttpTransport& http, FleetClock& clock)
        : config_(config),
          http_(http),
          clock_(clock) {}

    async::Task<CloudResult<Session>> sign_in(Credential kind, std::string credential);

    // The one account that an ID token names. Anybody but the expected user is InvalidData.
    async::Task<CloudResult<SignedInUser>> look_up(std::string id_token,
                                                   std::optional<std::string> expected_user);

    struct Refreshed {
        std::string user_id;
        Tokens tokens;
    };
    // Fails with InvalidRefreshToken where the service refuses the token for good.
    async::Task<CloudResult<Refreshed>> exchange_refresh(std::string refresh_token);

    // How long the service, in its latest answer, wished to be left alone.
    Duration wished_pause() const { return wished_pause_; }

private:
    template <class T>
    async::Task<CloudResult<T>> ask(HttpRequest request);
    HttpRequest identity_call(std::string_view operation, const json::Value& body) const;

    const FirebaseConfig& config_;
    HttpTransport& http_;
    FleetClock& clock_;
    Duration wished_pause_{};
};

}  // namespace pelisto::cloud
