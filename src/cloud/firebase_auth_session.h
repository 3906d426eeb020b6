#pragma once

#include "async/async.h"
#include "async/pause.h"
#include "cloud/account_deletion.h"
#include "cloud/auth_session.h"
#include "cloud/config.h"
#include "cloud/fleet_clock.h"
#include "cloud/http.h"
#include "cloud/identity_service.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace pelisto::cloud {

// The one session of a run: who is signed in, and the tokens that prove it. Everybody who calls the cloud
// gets the token here and shares this object.
//
// The account can change at any moment, so work on its behalf reads the epoch once, when it begins, and hands
// it down. An epoch that has passed gets no token and changes nothing.
class FirebaseAuthSession final : public AuthSession {
public:
    // Without a store nobody is remembered, and without a memory nobody while the cloud is away.
    FirebaseAuthSession(FirebaseConfig config, std::shared_ptr<HttpTransport> http,
                        std::shared_ptr<RefreshTokenStore> store,
                        std::shared_ptr<AccountMemory> memory = nullptr);

    const FirebaseConfig& config() const { return config_; }
    HttpTransport& http() const { return *http_; }
    FleetClock& clock() { return clock_; }

    // Told here when the document store answers again after an outage. Who tries anything again for the
    // network's sake pauses with it.
    const async::Comeback& comeback() const { return comeback_; }

    // Counts the changes of who is signed in. New tokens or another display name are none.
    std::uint64_t epoch() const { return epoch_.get(); }
    async::WatchReader<std::uint64_t> epochs() const { return epoch_.subscribe(); }

    async::WatchReader<std::optional<SignedInUser>> user() const override { return user_.subscribe(); }

    // While a sign-in or a deletion is under way. Requests for the account would fall between two of them.
    bool is_changing() const { return gate_.is_locked(); }

    async::Task<CloudResult<SignedInUser>> sign_in_with_google_id_token(std::string token) override;
    async::Task<CloudResult<SignedInUser>> sign_in_with_google_access_token(std::string token) override;
    async::Task<CloudResult<SignedInUser>> sign_in_with_custom_token(std::string token) override;

    // Signs in whom the store remembers. Nobody is no failure.
    async::Task<CloudResult<std::optional<SignedInUser>>> restore();

    // The ID token, good for another minute at least: renewed first where it has to be, by one request for
    // all who ask meanwhile. Unauthorized if the epoch has passed, or if somebody else than the given user is
    // signed in. For a while after a failed renewal it is the old one until that has run out, and then
    // NetworkUnavailable at once.
    async::Task<CloudResult<std::string>> token(std::uint64_t epoch, std::optional<std::string> user_id = {});

    // For whoever was refused with a token: another one, which the identity service gives once in five
    // minutes at most; else it is NetworkUnavailable, as it is for a while after a failed renewal. The
    // refusal alone signs nobody out: a fault in the store's rules, or a stranger's page in its place,
    // refuses everybody.
    async::Task<CloudResult<std::string>> replace_token(std::uint64_t epoch, std::string refused);

    async::Task<CloudResult<void>> sign_out() override;

    // For an account that has done with this device: signs out whoever that epoch was of, within a moment.
    // Where the keyring doesn't answer the next run may sign them in again, to be told the same.
    async::Task<CloudResult<void>> sign_out_epoch(std::uint64_t epoch);

    // Deletes the account in the cloud, then signs out.
    async::Task<CloudResult<AccountDeletion>> delete_account(std::string user_id);

private:
    async::Task<CloudResult<SignedInUser>> sign_in(Credential kind, std::string credential);

    // These need the lock.
    template <class T>
    async::Task<CloudResult<T>> unless_leaving(async::Task<CloudResult<T>> request);
    async::Task<CloudResult<std::string>> token_locked(std::uint64_t epoch,
                                                       std::optional<std::string> user_id);
    async::Task<CloudResult<void>> refresh_locked();
    // Signs out whoever that epoch was of, and tells what became of the stored token: nothing while the
    // keyring waits for the person.
    using Removed = std::optional<CloudResult<void>>;
    async::Task<Removed> leave(std::uint64_t epoch);
    async::Task<Removed> drop_credentials();  // needs the lock, too
    void publish(std::optional<Session> next);

    // Fails where the keyring refuses. One that waits for the person goes on by itself: nobody who needs a
    // token waits for more than a moment.
    using Remember = async::Task<> (AccountMemory::*)(std::string user_id, std::string refresh_token);
    async::Task<CloudResult<void>> keep(std::string user_id, std::string refresh_token, Remember remember);
    async::Task<CloudResult<void>> remove();

    const FirebaseConfig config_;
    const std::shared_ptr<HttpTransport> http_;
    const std::shared_ptr<RefreshTokenStore> store_;
    const std::shared_ptr<AccountMemory> memory_;
    FleetClock clock_;
    std::uint64_t store_changes_ = 0;
    std::optional<std::string> kept_;  // the refresh token that the store has, as far as is known
    IdentityService identity_;
    const async::Comeback comeback_;
    async::Watch<std::uint64_t> epoch_;
    async::Watch<std::optional<SignedInUser>> user_;

    // The gate is only ever tried. The lock guards the session and is held across requests, so that nobody
    // sees a change half done. Who needs both takes the gate first.
    async::Mutex gate_;
    async::Mutex lock_;
    std::optional<Session> session_;
    async::Instant next_replacement_;  // of a refused token, not before
    // After the identity service gave no new token. In an outage every device of every household needs one,
    // and a service that counts what it has refused would let none of them in again.
    async::Pauses pause_;

    // How many wait to sign out. For them, requests under the lock end with Conflict: on a silent network
    // each would keep them for half a minute.
    async::Watch<int> leaving_;
};

}  // namespace pelisto::cloud
