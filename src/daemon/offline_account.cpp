/*
 * Remembers on the disk who was signed in, in a record bound to hashes of the refresh token and of
 * the profile with the device. A record goes through two files: remember() writes it beside the
 * current one, and confirm() moves it into place once the token is kept. If the process ends in
 * between, settle() compares the waiting record with the stored token at the next start. restore()
 * settles first, then asks the session, and reads the record only if that fails for another reason
 * than the credential storage. Numbered requests keep late work from undoing newer work.
 */
#include "daemon/offline_account.h"

#include "async/blocking.h"
#include "base/file.h"
#include "base/json.h"
#include "base/log.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include <unistd.h>

namespace pelisto::daemon {

using async::Task;
using cloud::CloudFailure;
using cloud::CloudResult;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon::offline";
// In bytes, for reading and writing alike, so that no record is written that couldn't be read
// again. Exactly 4096 still passes.
constexpr std::size_t kLargestRecord = 4096;

// What a record says, and for whom it holds.
struct Binding {
    Bytes scope;       // the profile and the device
    // Its SHA-256, not the token itself: enough to compare with the stored token, and the file
    // doesn't give the token away.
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
    // 35 characters and the zero byte. Without the length the view would end before the zero, and
    // the signature would be for another text.
    constexpr std::string_view kLabel("Pelisto desktop offline account v01\0", 36);
    return std::string(kLabel) + json::write_text(binding).value();
}

// Checks the binding as it is written anew from its fields, not the text in the file, so blanks
// around the JSON don't matter. The size is compared first because the copy would otherwise run
// past the end of the fixed array.
bool is_signed(const Envelope& envelope, const Ed25519PublicKey& key) {
    Ed25519Signature signature;
    if (envelope.signature.size() != signature.size()) return false;
    std::ranges::copy(envelope.signature, signature.begin());
    return ed25519_verify(key, bytes_of(message(envelope.binding)), signature);
}

// Hashes a JSON array and not the two names in a row, which could run together: "ab" with "c" and
// "a" with "bc" would give the same text, but ["ab","c"] and ["a","bc"] differ.
Sha256 scope_of(std::string profile, const model::DeviceId& device) {
    const std::vector<std::string> names{std::move(profile), std::string(device.text())};
    return sha256(bytes_of(json::write_text(names).value()));
}

// No file is an ordinary answer, an empty optional. A file too large or not to be parsed is
// InvalidData; one that can't be read for another reason is CredentialStorage.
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

CloudFailure failure_of_key(const platform::ProtectionError& error) {
    log::warn(kTarget, "Link key unavailable", {{"error", error.text()}});
    return error.is_lasting ? CloudFailure::InvalidData : CloudFailure::CredentialStorage;
}

// Nobody where the record holds for others.
CloudResult<std::optional<std::string>> remembered_user(const std::filesystem::path& path, const Bytes& scope,
                                                        const Bytes& credential,
                                                        const platform::LinkKeyStore& keys) {
    auto record = read_record(path);
    if (!record) return failure(record);
    if (!*record) return std::nullopt;
    Envelope& envelope = **record;
    // Compared before the key is loaded, so a record for others never reaches the key store and is
    // no failure.
    if (envelope.binding.scope != scope || envelope.binding.credential != credential) return std::nullopt;
    const auto key = keys.load_or_create_now();
    if (!key) return std::unexpected(failure_of_key(key.error()));
    if (!is_signed(envelope, ed25519_public_key(*key))) return std::unexpected(CloudFailure::InvalidData);
    return std::move(envelope.binding.user_id);
}

CloudResult<std::string> signed_record(Binding binding, const platform::LinkKeyStore& keys) {
    const auto key = keys.load_or_create_now();
    if (!key) return std::unexpected(failure_of_key(key.error()));
    Envelope envelope{std::move(binding), {}};
    envelope.signature = bytes(ed25519_sign(*key, bytes_of(message(envelope.binding))));
    std::string text = json::write_text(envelope).value();
    // The user ID is of any length, so the limit is checked on the finished text: an ID of 4096
    // letters is already too long with the rest around it.
    if (text.size() > kLargestRecord) return std::unexpected(CloudFailure::InvalidData);
    return text;
}

}  // namespace

// Work that was begun goes on without whoever waits for it, so it shares this. Writing may have to wait for
// the person and removing never does, so each step has the number of its request: what was asked for last
// counts.
struct OfflineAccount::File {
    explicit File(std::filesystem::path its_path) : path(std::move(its_path)), next(path) { next += ".next"; }

    // A record that still waits for its token counts too, since settle() may yet put it into
    // place.
    bool exists() const { return is_file(path) || is_file(next); }

    // Leaves the current record alone whatever happens. A request that is overtaken reports
    // success, since the newer one decides what is on the disk.
    CloudResult<void> prepare(int request, const CloudResult<std::string>& record) {
        const std::lock_guard lock(mutex);
        if (!is_due(request)) return {};
        if (record && replace_file(next, *record)) return {};
        ::unlink(next.c_str());  // it is for a token that was never kept
        return std::unexpected(record ? CloudFailure(CloudFailure::CredentialStorage) : record.error());
    }
    void confirm(int request) {
        const std::lock_guard lock(mutex);
        // The rename replaces the old record in one step. After a failed prepare() there is no
        // next file, so it changes nothing and the old record stays.
        if (is_due(request)) ::rename(next.c_str(), path.c_str());
    }
    CloudResult<void> remove(int request) {
        const std::lock_guard lock(mutex);
        if (!is_due(request)) return {};
        // A file that is missing is no error here, so removing twice succeeds.
        for (const auto& each : {next, path}) {
            std::error_code error;
            std::filesystem::remove(each, error);
            if (error) return std::unexpected(CloudFailure::CredentialStorage);
        }
        return {};
    }

    // Declared before next, which is made from it: members are initialized in this order.
    const std::filesystem::path path;
    std::filesystem::path next;  // the record for the token that is about to be kept

private:
    // Call it with the mutex held. It raises latest to the request and compares with what was
    // there before: with latest at 3, request 2 gives false and leaves 3, while request 4 gives
    // true and leaves 4.
    bool is_due(int request) { return std::exchange(latest, std::max(latest, request)) <= request; }

    std::mutex mutex;
    int latest = 0;
};

OfflineAccount::OfflineAccount(std::shared_ptr<cloud::RefreshTokenStore> tokens,
                               std::shared_ptr<const platform::LinkKeyStore> keys, std::filesystem::path file,
                               std::string profile, const model::DeviceId& device)
    : tokens_(std::move(tokens)),
      keys_(std::move(keys)),
      file_(std::make_shared<File>(std::move(file))),
      scope_(scope_of(std::move(profile), device)),
      recorded_(file_->exists()) {}

// Patiently, since the key is in the keyring: so this keeps its place before what the token store does there.
Task<> OfflineAccount::remember(std::string user_id, std::string refresh_token) {
    recorded_.set_if_changed(true);  // or will be, once the person has opened their keyring
    Binding binding{bytes(scope_), bytes(sha256(bytes_of(refresh_token))), std::move(user_id)};
    // The number is taken as the work is handed over, not when it runs, so a forget() called later
    // gets a higher one and wins.
    co_await async::run_patiently([binding = std::move(binding), file = file_, keys = keys_,
                                   request = ++requests_] {
        // The record is signed before prepare() takes the lock. Waiting for the keyring under the
        // lock would hold up remove().
        const auto prepared = file->prepare(request, signed_record(binding, *keys));
        if (prepared) return;
        log::warn(kTarget, "Could not save desktop offline account", {{"error", prepared.error().text()}});
    });
    recorded_.set_if_changed(file_->exists());
}

Task<> OfflineAccount::renew(std::string user_id, std::string refresh_token) {
    // Without a record a new token makes none, so one that the person has removed doesn't come
    // back.
    if (recorded_.get()) co_await remember(std::move(user_id), std::move(refresh_token));
}

Task<> OfflineAccount::confirm() {
    co_await async::run_patiently([file = file_, request = ++requests_] { file->confirm(request); });
    recorded_.set_if_changed(file_->exists());
}

Task<CloudResult<void>> OfflineAccount::forget() {
    const auto removed =
        co_await async::run_blocking([file = file_, request = ++requests_] { return file->remove(request); });
    // Only after success: while the record is still on the disk, its user stays known.
    if (removed) clear_user_id();
    recorded_.set_if_changed(file_->exists());
    co_return removed;
}

// The process or the network may have ended when a token was just being kept.
Task<> OfflineAccount::settle() {
    // Usually nothing waits, and the token store isn't asked.
    if (!is_file(file_->next)) co_return;
    const auto token = co_await tokens_->read();
    if (!token || !*token) co_return;
    co_await async::run_patiently(
        [credential = bytes(sha256(bytes_of(**token))), file = file_, request = ++requests_] {
            const auto next = read_record(file->next);
            // A match means the token was kept and only the rename was missed. Otherwise the
            // record in path still stands for the old token, and load() doesn't look at next.
            if (next && *next && (*next)->binding.credential == credential) file->confirm(request);
        });
}

Task<CloudResult<std::optional<std::string>>> OfflineAccount::load() {
    const auto token = co_await tokens_->read();
    if (!token) co_return std::unexpected(token.error());
    if (!*token) co_return std::nullopt;
    co_return co_await async::run_patiently(
        [scope = bytes(scope_), credential = bytes(sha256(bytes_of(**token))), file = file_, keys = keys_] {
            return remembered_user(file->path, scope, credential, *keys);
        });
}

Task<CloudResult<void>> OfflineAccount::restore(std::shared_ptr<cloud::FirebaseAuthSession> session) {
    // Before the session is asked, since a remember() during its restore would overwrite the
    // waiting record.
    co_await settle();
    const auto user = co_await session->restore();
    if (!user && user.error() != CloudFailure::CredentialStorage) {
        if (user.error() != CloudFailure::NetworkUnavailable) {
            log::debug(kTarget, "Restoring failed strangely", {{"error", user.error().debug_text()}});
        }
        // Falls back before Done is told, so that whoever waits for Done finds user_id_ already
        // set.
        co_await fall_back(std::move(session));
        restoring_.set_if_changed(Restoring::Done);
        co_return std::unexpected(CloudFailure::NetworkUnavailable);
    }
    clear_user_id();
    restoring_.set_if_changed(user ? Restoring::Done : Restoring::KeyringClosed);
    if (!user) co_return std::unexpected(user.error());
    // The session answered that nobody is signed in, so the record must not name anybody later.
    if (!*user) co_return co_await forget();
    // Without its key this device is nobody to the others, whoever has signed in.
    const auto key = co_await keys_->load_or_create();
    // A key that can't be had just now is no reason to forget; only a lasting failure goes on.
    if (key || !key.error().is_lasting) co_return CloudResult<void>();
    const auto forgotten = co_await forget();
    // A record that couldn't be removed is reported instead of InvalidData, which would tell the
    // caller that all is over.
    co_return std::unexpected(forgotten ? CloudFailure::InvalidData : forgotten.error());
}

Task<> OfflineAccount::fall_back(std::shared_ptr<cloud::FirebaseAuthSession> session) {
    auto remembered = co_await load();
    if (!remembered) {
        // The first failure is a warning and later ones are for debugging, since a caller that
        // tries again while offline would fill the log.
        const auto tell = std::exchange(has_warned_, true) ? log::debug : log::warn;
        tell(kTarget, "Desktop offline account unavailable", {{"failure", remembered.error().text()}});
    }
    // Somebody may have signed in meanwhile.
    const bool counts = remembered && !session->user().get();
    // Also set when nothing counts, which clears a name left from an earlier attempt.
    user_id_.set(counts ? *std::move(remembered) : std::nullopt);
}

}  // namespace pelisto::daemon
