#pragma once

#include "async/async.h"
#include "base/digest.h"
#include "cloud/firebase_auth_session.h"
#include "model/ids.h"
#include "platform/link_key.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace pelisto::daemon {

// Lets the daemon go on as the person who was signed in last while the cloud can't be reached. Each sign-in
// leaves a small signed record on the disk, which holds for this device, this profile of credentials and the
// refresh token of that moment. A record for others is as good as none.
class OfflineAccount final : public cloud::AccountMemory {
public:
    OfflineAccount(std::shared_ptr<cloud::RefreshTokenStore> tokens,
                   std::shared_ptr<const platform::LinkKeyStore> keys, std::filesystem::path file,
                   std::string profile, const model::DeviceId& device);

    // Whom the record names, while nobody could be asked.
    async::WatchReader<std::optional<std::string>> user_id() const { return user_id_.subscribe(); }
    void clear_user_id() { user_id_.set(std::nullopt); }

    // How the last attempt to restore went. Before the first has ended nobody knows who is signed in.
    enum class Restoring : std::uint8_t {
        Done,
        UnderWay,
        KeyringClosed  // so nobody knows either, but the person can open it
    };
    async::WatchReader<Restoring> restoring() const { return restoring_.subscribe(); }

    // Signs in whom the cloud session remembers. Where the cloud doesn't answer, or with nothing that helps,
    // it falls back on the record; that is still a failure, so that the caller tries again:
    // NetworkUnavailable. So is a keyring that can't be read: CredentialStorage. Only InvalidData is for
    // good: this device has lost its key, and nobody will know it again.
    async::Task<cloud::CloudResult<void>> restore(std::shared_ptr<cloud::FirebaseAuthSession> session);

    // The same for a person who has just asked for it: a keyring that they left locked asks them again.
    async::Task<cloud::CloudResult<void>> restore_now(std::shared_ptr<cloud::FirebaseAuthSession> session) {
        tokens_->ask_again();
        return restore(std::move(session));
    }

    // Write the record and remove it.
    async::Task<> remember(std::string user_id, std::string refresh_token) override;
    async::Task<> renew(std::string user_id, std::string refresh_token) override;
    async::Task<> confirm() override;
    async::Task<cloud::CloudResult<void>> forget() override;

    // Whether there is one, whomever it holds for.
    async::WatchReader<bool> recorded() const { return recorded_.subscribe(); }

private:
    struct File;

    async::Task<> settle();
    async::Task<cloud::CloudResult<std::optional<std::string>>> load();
    async::Task<> fall_back(std::shared_ptr<cloud::FirebaseAuthSession> session);

    const std::shared_ptr<cloud::RefreshTokenStore> tokens_;
    const std::shared_ptr<const platform::LinkKeyStore> keys_;
    const std::shared_ptr<File> file_;
    const Sha256 scope_;
    async::Watch<std::optional<std::string>> user_id_;
    async::Watch<Restoring> restoring_{Restoring::UnderWay};
    async::Watch<bool> recorded_;
    int requests_ = 0;  // to write or remove the record
    bool has_warned_ = false;
};

}  // namespace pelisto::daemon
