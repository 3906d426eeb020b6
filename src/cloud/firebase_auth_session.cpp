/*
 * Keeps one person signed in: it trades a credential or the stored refresh token for a session,
 * hands out ID tokens and renews them, and ends the session on request or when the service refuses
 * it. What changes session_ runs under lock_, while gate_ turns away a sign-in or deletion that
 * meets another one. The epoch rises whenever the person changes, and callers pass the one they
 * know, so that nobody gets a token of the next person. A new refresh token is offered to the
 * store before a sign-in is published, and sign_out() removes it before it publishes that nobody
 * is there.
 */
#include "cloud/firebase_auth_session.h"

#include "base/log.h"
#include "base/text.h"

#include <chrono>
#include <utility>

namespace pelisto::cloud {

using namespace std::chrono_literals;

namespace {
constexpr Duration kBetweenReplacements = 5min;
constexpr Duration kFirstPause = 2s;
constexpr Duration kLongestPause = 40s;
constexpr Duration kLongestSilence = 50s;  // from one request for a token to the next

// The person sees no more than that they are signed out.
void log_refusal() {
    log::warn("pelisto_cloud::session",
              "Signed out, as the sign-in holds no more. Was the account disabled, or its password changed?");
}
}  // namespace

// identity_ is built from the members, as the parameters have been moved from by then; config_ and
// http_ must therefore be declared before it. http must not be null, whereas store and memory may
// be.
FirebaseAuthSession::FirebaseAuthSession(FirebaseConfig config, std::shared_ptr<HttpTransport> http,
                                         std::shared_ptr<RefreshTokenStore> store,
                                         std::shared_ptr<AccountMemory> memory)
    : config_(std::move(config)),
      http_(std::move(http)),
      store_(std::move(store)),
      memory_(std::move(memory)),
      identity_(config_, *http_, clock_),
      pause_(comeback_, kFirstPause, kLongestPause, async::Pauses::Lengths::Scattered) {}

// ---- Signing in ----

async::Task<CloudResult<SignedInUser>> FirebaseAuthSession::sign_in_with_google_id_token(std::string token) {
    return sign_in(Credential::GoogleIdToken, std::move(token));
}
async::Task<CloudResult<SignedInUser>> FirebaseAuthSession::sign_in_with_google_access_token(
    std::string token) {
    return sign_in(Credential::GoogleAccessToken, std::move(token));
}
async::Task<CloudResult<SignedInUser>> FirebaseAuthSession::sign_in_with_custom_token(std::string token) {
    return sign_in(Credential::CustomToken, std::move(token));
}

async::Task<CloudResult<SignedInUser>> FirebaseAuthSession::sign_in(Credential kind, std::string credential) {
    if (trim(credential).empty()) {
        co_return std::unexpected(CloudFailure::invalid_input("ID or custom token"));
    }
    // Doesn't wait: a second sign-in, or one during a deletion, gets Conflict at once. lock_ below
    // does wait, for instance for a refresh under way.
    const auto gate = gate_.try_lock();
    if (!gate) co_return std::unexpected(CloudFailure::Conflict);
    const auto lock = co_await lock_.lock();

    auto session = co_await identity_.sign_in(kind, std::move(credential));
    if (!session) co_return failure(session);
    // Before publish(), so that a store that refuses the token makes the sign-in fail with
    // session_ as it was.
    auto kept = co_await keep(session->user.user_id, session->tokens.refresh_token, &AccountMemory::remember);
    if (!kept) co_return failure(kept);
    SignedInUser user = session->user;
    publish(std::move(*session));
    co_return user;
}

async::Task<CloudResult<std::optional<SignedInUser>>> FirebaseAuthSession::restore() {
    CloudResult<std::optional<std::string>> stored;
    async::Mutex::Guard lock;
    for (;;) {
        // The keyring may wait for the person, who may sign in meanwhile.
        const std::uint64_t changes = store_changes_;
        // Read without lock_, so the result may be outdated once the lock is there. If somebody
        // signed in and out meanwhile, store_changes_ has moved on and the token is read again.
        // Without a store nothing is read, and restore() finds nobody.
        if (store_ && !session_) stored = co_await store_->read();
        lock = co_await lock_.lock();
        if (session_) co_return session_->user;
        if (changes == store_changes_) break;
        lock.release();
    }
    if (!stored) co_return failure(stored);
    if (!*stored) co_return std::nullopt;
    // Tells keep() what the store has, so that it writes just if the exchange brings another
    // token.
    kept_ = std::move(*stored);

    auto refreshed = co_await unless_leaving(identity_.exchange_refresh(*kept_));
    if (!refreshed) {
        if (refreshed.error() != CloudFailure::InvalidRefreshToken) co_return failure(refreshed);
        auto removed = co_await remove();
        if (!removed) co_return failure(removed);
        log_refusal();
        co_return std::nullopt;
    }
    // Before the look-up, which may fail: if the exchange brought a new refresh token, the next
    // restore() should begin with that one.
    auto kept = co_await keep(refreshed->user_id, refreshed->tokens.refresh_token, &AccountMemory::remember);
    if (!kept) co_return failure(kept);
    auto user =
        co_await unless_leaving(identity_.look_up(refreshed->tokens.id_token, std::move(refreshed->user_id)));
    if (!user) co_return failure(user);
    publish(Session{*user, std::move(refreshed->tokens)});
    co_return *std::move(user);
}

// ---- Tokens ----

async::Task<CloudResult<std::string>> FirebaseAuthSession::token(std::uint64_t epoch,
                                                                 std::optional<std::string> user_id) {
    const auto lock = co_await lock_.lock();
    co_return co_await token_locked(epoch, std::move(user_id));
}

async::Task<CloudResult<std::string>> FirebaseAuthSession::token_locked(std::uint64_t epoch,
                                                                        std::optional<std::string> user_id) {
    if (!session_ || epoch != this->epoch() || (user_id && *user_id != session_->user.user_id)) {
        co_return std::unexpected(CloudFailure::Unauthorized);
    }
    if (session_->tokens.needs_refresh()) {
        // Stands as the result while a pause forbids asking. After a passing failure the old token
        // goes on serving until it expires. The pause must be checked before expires_at: a refused
        // refresh resets the pause and empties session_, which must not be read then.
        CloudResult<void> refreshed = std::unexpected(CloudFailure::NetworkUnavailable);
        if (pause_.is_over()) refreshed = co_await refresh_locked();
        const bool still_serves = !pause_.is_over() && async::MonoClock::now() < session_->tokens.expires_at;
        if (!refreshed && !still_serves) co_return std::unexpected(refreshed.error());
    }
    co_return session_->tokens.id_token;
}

async::Task<CloudResult<void>> FirebaseAuthSession::refresh_locked() {
    const async::Instant asked = async::MonoClock::now();
    auto refreshed = co_await unless_leaving(identity_.exchange_refresh(session_->tokens.refresh_token));
    if (!refreshed && refreshed.error() != CloudFailure::InvalidRefreshToken) {
        // Who signs out ends the request, which says nothing of the service.
        if (refreshed.error() != CloudFailure::Conflict) {
            // Counted from when the request began: one that failed after 20 s leaves 30 of the 50
            // s.
            pause_.begin(asked + kLongestSilence - async::MonoClock::now(), identity_.wished_pause());
        }
        co_return failure(refreshed);
    }
    pause_.reset();
    // A missing result can only be InvalidRefreshToken here. Tokens of another person are treated
    // as a refusal too.
    if (!refreshed || refreshed->user_id != session_->user.user_id) {
        log_refusal();
        const Removed removed = co_await drop_credentials();
        // Empty means that the store took too long. The person is signed out in each case; just
        // the error returned differs.
        if (removed && !*removed) {
            log::warn("pelisto_cloud::auth", "Could not remove rejected Firebase credentials",
                      {{"error", removed->error().debug_text()}});
            co_return *removed;
        }
        co_return std::unexpected(CloudFailure::InvalidRefreshToken);
    }
    const bool is_new = refreshed->tokens.refresh_token != session_->tokens.refresh_token;
    // Set before the store is asked, so that the new tokens serve in this run even if it refuses
    // to keep them.
    session_->tokens = std::move(refreshed->tokens);
    // Mostly it is the same one again. Where the keyring refused that one before, it is asked once more, but
    // nothing is lost if it still does.
    if (kept_ == session_->tokens.refresh_token) co_return CloudResult<void>();
    auto kept = co_await keep(session_->user.user_id, session_->tokens.refresh_token, &AccountMemory::renew);
    if (!is_new) co_return CloudResult<void>();
    co_return kept;
}

async::Task<CloudResult<std::string>> FirebaseAuthSession::replace_token(std::uint64_t epoch,
                                                                         std::string refused) {
    if (is_changing()) co_return std::unexpected(CloudFailure::Conflict);
    const auto lock = co_await lock_.lock();
    if (!session_ || epoch != this->epoch()) co_return std::unexpected(CloudFailure::Unauthorized);
    // Several callers may bring the same refused token. The first replaces it, and those after it
    // get the new one without another request.
    if (session_->tokens.id_token != refused) co_return session_->tokens.id_token;
    if (async::MonoClock::now() < next_replacement_ || !pause_.is_over()) {
        co_return std::unexpected(CloudFailure::NetworkUnavailable);
    }
    auto refreshed = co_await refresh_locked();
    // With CredentialStorage the exchange itself had succeeded, so it counts towards the five
    // minutes as well.
    if (refreshed || refreshed.error() == CloudFailure::CredentialStorage) {
        next_replacement_ = async::MonoClock::now() + kBetweenReplacements;
    }
    if (!refreshed) co_return failure(refreshed);
    co_return session_->tokens.id_token;
}

// ---- Signing out ----

async::Task<CloudResult<void>> FirebaseAuthSession::sign_out() {
    // Raised before waiting for lock_, whose holder may be in a request that unless_leaving() then
    // cuts short. It is a count since sign-outs can overlap, and the destructor lowers it on each
    // way out.
    struct Leaving {
        explicit Leaving(async::Watch<int>& its_count) : count(its_count) { count.set(count.get() + 1); }
        ~Leaving() { count.set(count.get() - 1); }
        async::Watch<int>& count;
    } const leaving(leaving_);
    const auto lock = co_await lock_.lock();
    // However long it takes: with the token still there, the next run would sign the person in again.
    auto removed = co_await remove();
    if (removed) publish(std::nullopt);
    co_return removed;
}

async::Task<CloudResult<void>> FirebaseAuthSession::sign_out_epoch(std::uint64_t epoch) {
    const Removed removed = co_await leave(epoch);
    // A store that took too long counts as success here, as the session has ended by then.
    co_return removed.value_or(CloudResult<void>());
}

async::Task<FirebaseAuthSession::Removed> FirebaseAuthSession::leave(std::uint64_t epoch) {
    const auto lock = co_await lock_.lock();
    if (epoch != this->epoch()) co_return CloudResult<void>();
    co_return co_await drop_credentials();
}

async::Task<CloudResult<AccountDeletion>> FirebaseAuthSession::delete_account(std::string user_id) {
    const auto gate = gate_.try_lock();
    if (!gate) co_return std::unexpected(CloudFailure::Conflict);
    // Taken before the wait for lock_. If the person changes meanwhile, token_locked() answers
    // Unauthorized and no other account is deleted.
    const std::uint64_t epoch = this->epoch();
    auto lock = co_await lock_.lock();
    pause_.reset();  // a person doesn't wait for it
    auto id_token = co_await token_locked(epoch, std::move(user_id));
    // Others may get tokens while the deletion runs; gate_ still keeps sign-ins out.
    lock.release();
    if (!id_token) co_return failure(id_token);
    auto outcome = co_await request_deletion(*http_, config_.delete_account, std::move(*id_token));
    if (!outcome) co_return failure(outcome);

    // With the token still there, the next run can sign the person in again.
    const auto removed =
        (co_await leave(epoch)).value_or(std::unexpected(CloudFailure(CloudFailure::CredentialStorage)));
    // The account is gone already, so this is no failure of the deletion but goes into its result.
    // Unlike in sign_out_epoch(), running out of time counts as not removed.
    if (!removed) {
        log::warn("pelisto_cloud::deletion", "Could not remove the stored refresh token after deletion",
                  {{"error", removed.error().debug_text()}});
    }
    co_return AccountDeletion{std::move(outcome->other_apps), outcome->sign_in_deleted, removed.has_value()};
}

// ---- The session itself ----

template <class T>
async::Task<CloudResult<T>> FirebaseAuthSession::unless_leaving(async::Task<CloudResult<T>> request) {
    auto leaving = leaving_.subscribe();
    // A sign-out that waits already has raised the count before, so it is looked at first. From
    // zero, the next change can only be a raise.
    if (leaving.get() > 0) co_return std::unexpected(CloudFailure::Conflict);
    auto first = co_await async::select(request, leaving.changed());
    if (first.index() == 1) co_return std::unexpected(CloudFailure::Conflict);
    co_return std::get<0>(std::move(first));
}

// Whoever's credentials were refused is signed out, even if the keyring keeps its entry.
async::Task<FirebaseAuthSession::Removed> FirebaseAuthSession::drop_credentials() {
    auto removed = co_await async::with_timeout(kStorePatience, remove());
    publish(std::nullopt);
    co_return removed;
}

void FirebaseAuthSession::publish(std::optional<Session> next) {
    std::optional<SignedInUser> user;
    if (next) user = next->user;
    // Signing in again as the same person keeps the epoch, so tokens can still be had with it.
    // From nobody to A, or from A to B, it rises by one. user_ is set last, so that whoever it
    // wakes finds the new epoch and session_.
    const bool same = session_ && user ? session_->user.user_id == user->user_id : !session_ && !user;
    if (!same) epoch_.set(epoch_.get() + 1);
    pause_.reset();
    session_ = std::move(next);
    user_.set_if_changed(std::move(user));
}

async::Task<CloudResult<void>> FirebaseAuthSession::keep(std::string user_id, std::string refresh_token,
                                                         Remember remember) {
    if (!store_) co_return CloudResult<void>();
    // Each of these is begun in its turn, even without any patience left.
    const async::Instant deadline = async::later(async::MonoClock::now(), kStorePatience);
    const auto patience = [deadline] { return deadline - async::MonoClock::now(); };
    if (memory_) {
        co_await async::with_timeout(patience(), (*memory_.*remember)(std::move(user_id), refresh_token));
    }
    // Nobody should have to open their keyring for what it has, nor find room for it on a full disk.
    if (kept_ != refresh_token) {
        // Counted before the write, so that a restore() reading at the same time discards what it
        // read. kept_ is empty until the write is known to have succeeded.
        ++store_changes_;
        kept_.reset();
        auto kept = co_await async::with_timeout(patience(), store_->replace(refresh_token));
        if (kept && !*kept) co_return *kept;
        if (kept) kept_ = std::move(refresh_token);
    }
    if (memory_) co_await async::with_timeout(patience(), memory_->confirm());
    co_return CloudResult<void>();
}

async::Task<CloudResult<void>> FirebaseAuthSession::remove() {
    if (!store_) co_return CloudResult<void>();
    // Counted and cleared even if the removal then fails, so a later keep() writes its token anew.
    ++store_changes_;
    kept_.reset();
    auto removed = co_await store_->replace(std::nullopt);
    // Without its token the record holds for nobody, so it may stay where it can't be removed.
    if (removed && memory_) co_await memory_->forget();
    co_return removed;
}

}  // namespace pelisto::cloud
