#pragma once

#include "async/async.h"
#include "cloud/auth_session.h"

#include <functional>
#include <memory>
#include <string>
#include <variant>

namespace pelisto::daemon {

class OfflineAccount;

// Signs a person in when they ask for it: with what their keyring has, and through their browser if that is
// nothing. Asking never waits: the daemon runs run() beside everything else, and the status tells how it
// goes.
class SignIn {
public:
    struct Unavailable {  // there is no client for it
        bool operator==(const Unavailable&) const = default;
    };
    struct Idle {
        bool operator==(const Idle&) const = default;
    };
    struct Running {
        bool in_browser = false;  // the person goes on there
        bool operator==(const Running&) const = default;
    };
    struct Failed {
        std::string text;  // for people
        bool operator==(const Failed&) const = default;
    };
    using Status = std::variant<Unavailable, Idle, Running, Failed>;

    static constexpr const char* kKeyringClosed = "Sistem kimlik bilgisi deposuna erişilemedi.";

    // The identity provider: cloud::DesktopGoogleSignIn. And what is done before it: OfflineAccount's
    // restore_now().
    struct Provider {
        std::function<async::Task<cloud::CloudResult<void>>()> restore;
        // From opening the browser to the session of the cloud.
        std::function<async::Task<cloud::CloudResult<cloud::SignedInUser>>()> sign_in;
        std::function<bool()> show_again;  // the browser's page, if one is awaited
        std::function<async::Task<cloud::CloudResult<void>>()> sign_out;
    };

    SignIn(Provider provider, std::shared_ptr<const cloud::AuthSession> session,
           std::shared_ptr<OfflineAccount> offline);

    // While the browser is awaited, shows its page again: the person may have closed it. Fails, with a text
    // for people, while somebody is signed in or about to be.
    Result<void, std::string> request();

    // Nobody can go on as the person without the cloud either. Fails with a text for people.
    async::Task<Result<void, std::string>> sign_out();

    async::WatchReader<Status> status() const { return status_.subscribe(); }

    // Never ends by itself, but for a fault, after which it wants to be started again.
    async::Task<> run();

private:
    struct Attempt;
    async::Task<Status> sign_in();

    const Provider provider_;
    const std::shared_ptr<const cloud::AuthSession> session_;
    const std::shared_ptr<OfflineAccount> offline_;
    async::Watch<Status> status_{Idle()};
    async::Notify wanted_;
};

}  // namespace pelisto::daemon
