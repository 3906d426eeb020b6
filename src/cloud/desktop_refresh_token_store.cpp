#include "cloud/desktop_refresh_token_store.h"

#include "async/blocking.h"
#include "base/digest.h"
#include "base/text.h"
#include "platform/vault.h"

#include <utility>

namespace pelisto::cloud {
namespace {

// With its length before it, so that no two lists of texts give the same bytes.
void append(Bytes& bytes, std::string_view text) {
    const auto size = static_cast<std::uint64_t>(text.size());
    for (int shift = 56; shift >= 0; shift -= 8) bytes.push_back(static_cast<std::uint8_t>(size >> shift));
    bytes.insert(bytes.end(), text.begin(), text.end());
}

// The keyring's calls are made one after the other, also where nobody waits for them any more: a late one
// would undo what came after it. So the job itself holds the lock.
template <class Call>
auto call_vault(std::shared_ptr<async::Mutex> mutex, async::Mutex::Guard lock, Call call) {
    return async::run_blocking(
        [mutex = std::move(mutex), lock = std::move(lock), call = std::move(call)] { return call(); });
}

}  // namespace

DesktopRefreshTokenStore::Created DesktopRefreshTokenStore::for_google(const InstalledGoogleClient& client,
                                                                       std::string_view profile) {
    return create("google", client.client_id, "", profile);
}

DesktopRefreshTokenStore::Created DesktopRefreshTokenStore::for_firebase(const FirebaseConfig& config,
                                                                         std::string_view profile) {
    return create("firebase", config.project_id, config.identity_toolkit.text(), profile);
}

DesktopRefreshTokenStore::Created DesktopRefreshTokenStore::create(std::string_view kind,
                                                                   std::string_view first,
                                                                   std::string_view second,
                                                                   std::string_view profile) {
    if (trim(profile).empty()) return std::unexpected(CloudFailure::invalid_input("credential profile"));
    Bytes identity;
    for (const std::string_view text : {first, second, profile}) append(identity, text);
    return std::shared_ptr<DesktopRefreshTokenStore>(
        new DesktopRefreshTokenStore(std::string(kind) + "-" + to_base64url(sha256(identity))));
}

async::Task<CloudResult<std::optional<std::string>>> DesktopRefreshTokenStore::read() {
    auto lock = co_await lock_->lock();
    auto secret =
        co_await call_vault(lock_, std::move(lock), [name = target_] { return platform::read_secret(name); });
    if (!secret) co_return std::unexpected(CloudFailure::CredentialStorage);
    co_return *std::move(secret);
}

async::Task<CloudResult<void>> DesktopRefreshTokenStore::replace(std::optional<std::string> token) {
    auto lock = co_await lock_->lock();
    const auto done = co_await call_vault(lock_, std::move(lock), [name = target_, token = std::move(token)] {
        return token ? platform::write_secret(name, *token) : platform::remove_secret(name);
    });
    if (!done) co_return std::unexpected(CloudFailure::CredentialStorage);
    co_return CloudResult<void>();
}

}  // namespace pelisto::cloud
