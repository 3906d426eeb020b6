#include "daemon/offline_account.h"

#include "async/blocking.h"
#include "base/file.h"
#include "base/json.h"
#include "base/log.h"

#include <algorithm>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

namespace pelisto::daemon {

using async::Task;
using cloud::CloudFailure;
using cloud::CloudResult;

namespace {

constexpr std::size_t kLargestRecord = 4096;

// What a record says, and for whom it holds.
struct Binding {
    Bytes scope;       // the profile and the device
    Bytes credential;  // the refresh token
    std::string user_id;
    static const json::Record json_table;
};

struct Envelope {
    Binding binding;
    Bytes signature;
    static const json::Record json_table;
};

constinit const json::Record Binding::json_table{"Binding",
                                                 {
                                                     json::field<&Binding::scope>("scope"),
                                                     json::field<&Binding::credential>("credential"),
                                                     json::field<&Binding::user_id>("uid"),
                                                 }};

constinit const json::Record Envelope::json_table{"Envelope",
                                                  {
                                                      json::field<&Envelope::binding>("binding"),
                                                      json::field<&Envelope::signature>("signature"),
                                                  }};

template <class Digits>
Bytes bytes(const Digits& digits) {
    return {digits.begin(), digits.end()};
}

// What is signed. The label keeps the signature from meaning anything elsewhere; its zero byte ends it.
std::string message(const Binding& binding) {
    constexpr std::string_view kLabel("Pelisto desktop offline account v01\0", 36);
    return std::string(kLabel) + json::write_text(binding).value();
}

bool is_signed(const Envelope& envelope, const Ed25519PublicKey& key) {
    Ed25519Signature signature;
    if (envelope.signature.size() != signature.size()) return false;
    std::ranges::copy(envelope.signature, signature.begin());
    return ed25519_verify(key, bytes_of(message(envelope.binding)), signature);
}

Sha256 scope_of(std::string profile, const model::DeviceId& device) {
    const std::vector<std::string> names{std::move(profile), std::string(device.text())};
    return sha256(bytes_of(json::write_text(names).value()));
}

CloudResult<std::optional<Envelope>> read_record(const std::filesystem::path& path) {
    const auto text = read_file(path, kLargestRecord);
    if (!text && text.error() == std::errc::no_such_file_or_directory) return std::nullopt;
    if (!text && text.error() == std::errc::file_too_large) return std::unexpected(CloudFailure::InvalidData);
    if (!text) return std::unexpected(CloudFailure::CredentialStorage);
    auto envelope = json::read_text<Envelope>(*text);
    if (!envelope) return std::unexpected(CloudFailure::InvalidData);
    return *std::move(envelope);
}

bool is_file(const std::filesystem::path& path) {
    std::error_code error;
    return std::filesystem::is_regular_file(path, error);
}

CloudResult<void> stored(bool succeeded) {
    if (!succeeded) return std::unexpected(CloudFailure::CredentialStorage);
    return {};
}

}  // namespace

struct OfflineAccount::Locked {
    std::shared_ptr<File> file;
    async::Mutex::Guard lock;
};

OfflineAccount::OfflineAccount(std::shared_ptr<cloud::RefreshTokenStore> tokens,
                               std::shared_ptr<const platform::LinkKeyStore> keys, std::filesystem::path file,
                               std::string profile, const model::DeviceId& device)
    : tokens_(std::move(tokens)),
      keys_(std::move(keys)),
      file_(std::make_shared<File>(std::move(file))),
      scope_(scope_of(std::move(profile), device)),
      recorded_(is_file(file_->path)) {}

Task<CloudResult<std::optional<Sha256>>> OfflineAccount::credential() {
    const auto token = co_await tokens_->read();
    if (!token) co_return std::unexpected(token.error());
    if (!*token) co_return std::nullopt;
    co_return sha256(bytes_of(**token));
}

Task<CloudResult<void>> OfflineAccount::remember(std::string user_id) {
    Locked locked{file_, co_await file_->lock.lock()};
    const auto credential = co_await this->credential();
    if (!credential) co_return std::unexpected(credential.error());
    if (!*credential) co_return CloudResult<void>();
    const auto key = co_await keys_->load_or_create();
    if (!key) co_return std::unexpected(CloudFailure::CredentialStorage);

    Envelope envelope{{bytes(scope_), bytes(**credential), std::move(user_id)}, {}};
    envelope.signature = bytes(ed25519_sign(*key, bytes_of(message(envelope.binding))));
    std::string text = json::write_text(envelope).value();
    if (text.size() > kLargestRecord) co_return std::unexpected(CloudFailure::InvalidData);
    const auto written = co_await async::run_blocking([locked = std::move(locked), text = std::move(text)] {
        return stored(replace_file(locked.file->path, text).has_value());
    });
    if (written) recorded_.set_if_changed(true);
    co_return written;
}

Task<CloudResult<void>> OfflineAccount::forget() {
    Locked locked{file_, co_await file_->lock.lock()};
    const auto removed = co_await async::run_blocking([locked = std::move(locked)] {
        std::error_code error;
        std::filesystem::remove(locked.file->path, error);
        return stored(!error);
    });
    if (removed) {
        clear_user_id();
        recorded_.set_if_changed(false);
    }
    co_return removed;
}

Task<CloudResult<std::optional<std::string>>> OfflineAccount::load() {
    const auto credential = co_await this->credential();
    if (!credential) co_return std::unexpected(credential.error());
    if (!*credential) co_return std::nullopt;
    auto record = co_await async::run_blocking([path = file_->path] { return read_record(path); });
    if (!record) co_return failure(record);
    if (!*record) co_return std::nullopt;
    Envelope& envelope = **record;
    if (envelope.binding.scope != bytes(scope_) || envelope.binding.credential != bytes(**credential)) {
        co_return std::nullopt;
    }
    const auto key = co_await keys_->load_or_create();
    if (!key) co_return std::unexpected(CloudFailure::CredentialStorage);
    if (!is_signed(envelope, ed25519_public_key(*key))) co_return std::unexpected(CloudFailure::InvalidData);
    co_return std::move(envelope.binding.user_id);
}

Task<CloudResult<void>> OfflineAccount::restore(std::shared_ptr<cloud::FirebaseAuthSession> session) {
    const auto user = co_await session->restore();
    if (!user &&
        (user.error() == CloudFailure::NetworkUnavailable || user.error() == CloudFailure::Conflict)) {
        co_await fall_back(std::move(session));
        co_return std::unexpected(user.error());
    }
    clear_user_id();
    if (user && *user) co_return co_await remember((*user)->user_id);
    if (!user && user.error() == CloudFailure::CredentialStorage) co_return std::unexpected(user.error());
    const auto forgotten = co_await forget();
    if (!forgotten || user) co_return forgotten;
    co_return std::unexpected(user.error());
}

Task<> OfflineAccount::fall_back(std::shared_ptr<cloud::FirebaseAuthSession> session) {
    const auto lock = co_await file_->lock.lock();
    auto remembered = co_await load();
    if (!remembered) {
        log::warn("pelisto_desktop_platform::daemon::offline", "Desktop offline account unavailable",
                  {{"failure", remembered.error().text()}});
    }
    // Somebody may have signed in meanwhile.
    const bool counts = remembered && !session->user().get();
    user_id_.set(counts ? *std::move(remembered) : std::nullopt);
}

}  // namespace pelisto::daemon
