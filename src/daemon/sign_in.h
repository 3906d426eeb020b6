#pragma once

#include "async/async.h"
#include "cloud/auth_session.h"

#include <functional>
#include <memory>
#include <string>
#include <variant>

namespace pelisto::daemon {

class OfflineAccount;

// Signs a person in through their browser, when they ask for it. Asking never waits: the daemon runs run()
// beside everything else, and the status tells how it goes.
class SignIn {
public:
    struct Idle {
        bool operator==(const Idle&) const = default;
    };
    struct Running {
        bool operator==(const Running&) const = default;
    };
    struct Failed {
        std::string text;  // for people
        bool operator==(const Failed&) const = default;
    };
    using Status = std::variant<Idle, Running, Failed>;

    // One sign-in, from opening the browser to the session of the cloud.
    using Browser = std::function<async::Task<cloud::CloudResult<cloud::SignedInUser>>()>;

    SignIn(Browser browser, std::shared_ptr<const cloud::AuthSession> session,
           std::shared_ptr<OfflineAccount> offline);

    // Fails, with a text for people, while somebody is signed in or about to be.
    Result<void, std::string> request();

    async::WatchReader<Status> status() const { return status_.subscribe(); }

    // Never ends by itself.
    async::Task<> run();

private:
    async::Task<Status> sign_in();

    const Browser browser_;
    const std::shared_ptr<const cloud::AuthSession> session_;
    const std::shared_ptr<OfflineAccount> offline_;
    async::Watch<Status> status_;
    async::Notify wanted_;
};

}  // namespace pelisto::daemon
