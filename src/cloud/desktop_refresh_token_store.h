#pragma once

#include "cloud/auth_session.h"
#include "cloud/config.h"
#include "cloud/installed_client.h"
#include "platform/keyring.h"

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::cloud {

// One refresh token in the person's keyring. What it is for names its entry, never whose it is, so that the
// next run finds it: each project, client and profile has one of its own.
class DesktopRefreshTokenStore final : public RefreshTokenStore {
public:
    using Created = CloudResult<std::shared_ptr<DesktopRefreshTokenStore>>;

    // For DesktopGoogleSignIn and for FirebaseAuthSession. A blank profile is InvalidInput.
    static Created for_google(const InstalledGoogleClient& client, std::string_view profile,
                              std::shared_ptr<platform::Keyring> keyring);
    static Created for_firebase(const FirebaseConfig& config, std::string_view profile,
                                std::shared_ptr<platform::Keyring> keyring);

    // Both fail with CredentialStorage where there is no keyring, or it refuses.
    async::Task<CloudResult<std::optional<std::string>>> read() override;
    async::Task<CloudResult<void>> replace(std::optional<std::string> token) override;
    void ask_again() override { keyring_->ask_again(); }

    const std::string& target() const { return target_; }  // the entry's name

private:
    DesktopRefreshTokenStore(std::string target, std::shared_ptr<platform::Keyring> keyring)
        : target_(std::move(target)),
          keyring_(std::move(keyring)) {}
    static Created create(std::string_view kind, std::string_view first, std::string_view second,
                          std::string_view profile, std::shared_ptr<platform::Keyring> keyring);

    const std::string target_;
    const std::shared_ptr<platform::Keyring> keyring_;
    const std::shared_ptr<std::atomic<bool>> has_refused_ = std::make_shared<std::atomic<bool>>(false);
};

}  // namespace pelisto::cloud
