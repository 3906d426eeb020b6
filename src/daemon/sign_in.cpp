#include "daemon/sign_in.h"

#include "base/log.h"
#include "daemon/offline_account.h"

#include <string_view>
#include <utility>

namespace pelisto::daemon {

using cloud::CloudFailure;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon::sign_in";

SignIn::Failed failed(const CloudFailure& failure) {
    switch (failure.kind) {
        case CloudFailure::NetworkUnavailable: return {"Google oturumu için ağ bağlantısı kurulamadı."};
        case CloudFailure::CredentialStorage: return {"Sistem kimlik bilgisi deposuna erişilemedi."};
        case CloudFailure::BrowserUnavailable: return {"Google oturumu için tarayıcı açılamadı."};
        case CloudFailure::SignInCancelled: return {"Google oturumu açılmadı veya işlem iptal edildi."};
        default: return {"Google oturumu açılamadı. " + failure.text()};
    }
}

}  // namespace

SignIn::SignIn(Browser browser, std::shared_ptr<const cloud::AuthSession> session,
               std::shared_ptr<OfflineAccount> offline)
    : browser_(std::move(browser)),
      session_(std::move(session)),
      offline_(std::move(offline)) {}

Result<void, std::string> SignIn::request() {
    if (session_->user().get()) return std::unexpected("Bir Pelisto oturumu zaten açık.");
    if (!status_.set_if_changed(Running())) {
        return std::unexpected("Google oturum açma işlemi zaten sürüyor.");
    }
    wanted_.notify();
    return {};
}

async::Task<> SignIn::run() {
    for (;;) {
        co_await wanted_.notified();
        // Whatever goes wrong, the person can try again.
        const auto outcome = co_await async::guarded(sign_in());
        if (outcome.error) log::error(kTarget, "Sign-in panicked", {{"error", outcome.error_text()}});
        status_.set(outcome.value ? *outcome.value : failed(CloudFailure::Unexpected));
    }
}

async::Task<SignIn::Status> SignIn::sign_in() {
    if (session_->user().get()) co_return Idle();
    const auto user = co_await browser_();
    if (!user) co_return failed(user.error());
    offline_->clear_user_id();
    co_return Idle();
}

}  // namespace pelisto::daemon
