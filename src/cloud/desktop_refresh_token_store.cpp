/*
 * Keeps a refresh token in a keyring entry whose name is a hash of what the token is for, so that
 * the same project, client and profile lead to it again. Reading and replacing run as blocking
 * jobs that own all they need, and may outlast both the caller and the store. The jobs share a
 * flag for the last refusal, which decides how loudly the next one is logged.
 */
#include "cloud/desktop_refresh_token_store.h"

#include "async/blocking.h"
#include "base/digest.h"
#include "base/log.h"
#include "base/text.h"

#include <utility>

namespace pelisto::cloud {
namespace {

// With its length before it, so that no two lists of texts give the same bytes.
void append(Bytes& bytes, std::string_view text) {
    const auto size = static_cast<std::uint64_t>(text.size());
    // Eight bytes, the highest first: "demo" becomes seven zeros, a 4 and its letters. Without
    // them "ab", "c" and "a", "bc" would share an entry.
    for (int shift = 56; shift >= 0; shift -= 8) bytes.push_back(static_cast<std::uint8_t>(size >> shift));
    bytes.insert(bytes.end(), text.begin(), text.end());
}

// Nobody may wait for the result any more when the person has opened their keyring, or has not. One that
// stays closed is asked again and again, and is no news.
template <class T>
CloudResult<T> result_of(Result<T, platform::ProtectionError> result, std::atomic<bool>& has_refused) {
    // Swapped in one step, as jobs may overlap. A success clears the flag: two refusals, a success
    // and a refusal log warn, debug, nothing and warn.
    const bool had_refused = has_refused.exchange(!result);
    if (result) {
        if constexpr (std::is_void_v<T>) {
            return {};
        } else {
            return *std::move(result);
        }
    }
    const auto tell = had_refused ? log::debug : log::warn;
    tell("pelisto_cloud::auth", "The keyring refused", {{"error", result.error().text()}});
    return std::unexpected(CloudFailure::CredentialStorage);
}

}  // namespace

DesktopRefreshTokenStore::Created DesktopRefreshTokenStore::for_google(
    const InstalledGoogleClient& client, std::string_view profile,
    std::shared_ptr<platform::Keyring> keyring) {
    return create("google", client.client_id, "", profile, std::move(keyring));
}

DesktopRefreshTokenStore::Created DesktopRefreshTokenStore::for_firebase(
    const FirebaseConfig& config, std::string_view profile, std::shared_ptr<platform::Keyring> keyring) {
    // The address keeps the token of an emulated project apart from that of the real one with the
    // same ID.
    return create("firebase", config.project_id, config.identity_toolkit.text(), profile, std::move(keyring));
}

DesktopRefreshTokenStore::Created DesktopRefreshTokenStore::create(
    std::string_view kind, std::string_view first, std::string_view second, std::string_view profile,
    std::shared_ptr<platform::Keyring> keyring) {
    // Trimmed for this check alone: the profile is hashed as given, so " work" isn't "work".
    if (trim(profile).empty()) return std::unexpected(CloudFailure::invalid_input("credential profile"));
    Bytes identity;
    for (const std::string_view text : {first, second, profile}) append(identity, text);
    return std::shared_ptr<DesktopRefreshTokenStore>(new DesktopRefreshTokenStore(
        std::string(kind) + "-" + to_base64url(sha256(identity)), std::move(keyring)));
}

async::Task<CloudResult<std::optional<std::string>>> DesktopRefreshTokenStore::read() {
    co_return co_await async::run_patiently([keyring = keyring_, name = target_, has_refused = has_refused_] {
        return result_of(keyring->read(name), *has_refused);
    });
}

async::Task<CloudResult<void>> DesktopRefreshTokenStore::replace(std::optional<std::string> token) {
    co_return co_await async::run_patiently(
        [keyring = keyring_, name = target_, has_refused = has_refused_, token = std::move(token)] {
            return result_of(token ? keyring->keep(name, *token) : keyring->remove(name), *has_refused);
        });
}

}  // namespace pelisto::cloud
