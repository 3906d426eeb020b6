/*
 * Runs one sign-in attempt at a time and shows its course in a status. request() only sets the
 * status to Running and wakes run(), which first tries to restore a session and opens the browser
 * only if that is not enough. Each attempt leaves its outcome in the status, from which the next
 * request can start. sign_out() removes the offline record before it ends the cloud session.
 */
#include "daemon/sign_in.h"

#include "daemon/failure_words.h"
#include "daemon/offline_account.h"

#include <utility>

namespace pelisto::daemon {

using cloud::CloudFailure;

namespace {

// The failures without a sentence of their own get a general one, followed by what words_for says
// of them.
SignIn::Failed failed(const CloudFailure& failure) {
    switch (failure.kind) {
        case CloudFailure::NetworkUnavailable: return {"Google oturumu için ağ bağlantısı kurulamadı."};
        case CloudFailure::CredentialStorage: return {SignIn::kKeyringClosed};
        case CloudFailure::BrowserUnavailable: return {"Google oturumu için tarayıcı açılamadı."};
        case CloudFailure::SignInCancelled: return {"Google oturumu açılmadı veya işlem iptal edildi."};
        default: return {"Google oturumu açılamadı. " + words_for(failure)};
    }
}

}  // namespace

SignIn::SignIn(Provider provider, std::shared_ptr<const cloud::AuthSession> session,
               std::shared_ptr<OfflineAccount> offline)
    : provider_(std::move(provider)),
      session_(std::move(session)),
      offline_(std::move(offline)) {}

Result<void, std::string> SignIn::request() {
    if (session_->user().get()) return std::unexpected("Bir Pelisto oturumu zaten açık.");
    if (std::holds_alternative<Running>(status_.get())) {
        if (provider_.show_again()) return {};
        return std::unexpected("Google oturum açma işlemi zaten sürüyor.");
    }
    // Set before run() wakes, so a second request straight after this one finds Running and
    // doesn't start another attempt.
    status_.set(Running());
    wanted_.notify();
    return {};
}

async::Task<Result<void, std::string>> SignIn::sign_out() {
    // The offline record goes first: if it can't be removed, the cloud session is left alone and
    // the person is told.
    const auto forgotten = co_await offline_->forget();
    if (!forgotten) {
        co_return std::unexpected("Çevrimdışı oturum kaydı silinemedi. " + words_for(forgotten.error()));
    }
    const auto done = co_await provider_.sign_out();
    if (!done) co_return std::unexpected("Oturum kapatılamadı. " + words_for(done.error()));
    status_.set(Idle());
    co_return Result<void, std::string>();
}

// However an attempt ends, the person can try again.
struct SignIn::Attempt {
    // Runs also when sign_in() throws or the task is stopped in the middle. The result is then
    // still the unexpected failure it began with, so the status doesn't stay at Running, which
    // would make request() refuse.
    ~Attempt() { shown.set(std::move(result)); }
    async::Watch<Status>& shown;
    Status result = failed(CloudFailure::Unexpected);
};

async::Task<> SignIn::run() {
    for (;;) {
        co_await wanted_.notified();
        // Made only after the wake-up, so stopping a run() that merely waits leaves the status
        // alone.
        Attempt attempt{status_};
        attempt.result = co_await sign_in();
    }
}

async::Task<SignIn::Status> SignIn::sign_in() {
    if (session_->user().get()) co_return Idle();
    // Who goes on without the cloud already wants a new sign-in.
    const bool was_offline = offline_->user_id().get().has_value();
    co_await provider_.restore();
    // Without the keyring the attempt ends before a browser is opened.
    if (offline_->restoring().get() == OfflineAccount::Restoring::KeyringClosed) {
        co_return failed(CloudFailure::CredentialStorage);
    }
    if (session_->user().get() || (offline_->user_id().get() && !was_offline)) co_return Idle();

    status_.set(Running{.in_browser = true});
    const auto user = co_await provider_.sign_in();
    if (!user) co_return failed(user.error());
    // The cloud session now stands for the person, so the offline user is cleared.
    offline_->clear_user_id();
    co_return Idle();
}

}  // namespace pelisto::daemon
