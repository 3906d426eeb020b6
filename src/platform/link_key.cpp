/*
 * Reads the link key from its file with the help of the secret keeper, or makes a random one,
 * protects it and creates the file. Both load methods of the store end in load_or_create_key; the
 * asynchronous one gets there through async::run_patiently. Creating the file settles a race
 * between processes: the loser gives up its own key and reads the winner's.
 */
#include "platform/link_key.h"

#include "async/blocking.h"

#include <algorithm>

#include <openssl/crypto.h>

namespace pelisto::platform {
namespace {

constexpr const char* kFile = "link.key";
constexpr std::size_t kLargestFile = 4096;

using KeyResult = Result<Ed25519Seed, ProtectionError>;

std::unexpected<ProtectionError> error(std::string message) {
    return std::unexpected(ProtectionError(std::move(message)));
}
// For a key file that is there but can't be used. Failures on the way to a new key go through
// error() instead.
std::unexpected<ProtectionError> lasting_error(std::string message) {
    return std::unexpected(ProtectionError(std::move(message), true));
}

// Overwrites a secret at its end, where a core file or another program's memory could still show it.
class Wipe {
public:
    // Keeps only a view, so it must be declared after the secret: it is then destroyed first,
    // while the bytes still exist.
    explicit Wipe(std::span<std::uint8_t> secret) : secret_(secret) {}
    Wipe(const Wipe&) = delete;
    Wipe& operator=(const Wipe&) = delete;
    ~Wipe() { OPENSSL_cleanse(secret_.data(), secret_.size()); }

private:
    std::span<std::uint8_t> secret_;
};

KeyResult read_key(std::string_view file, SecretKeeper& keeper) {
    auto plain = unprotect(bytes_of(file), keeper);
    if (!plain) return failure(plain);
    const Wipe wipe(*plain);
    Ed25519Seed key;
    // Must come before the copy, since the key has fixed room: a 33rd byte would land past its
    // end.
    if (plain->size() != key.size()) return lasting_error("invalid DPAPI link key");
    std::ranges::copy(*plain, key.begin());
    return key;
}

KeyResult load_or_create_key(const std::filesystem::path& path, SecretKeeper& keeper,
                             const RandomSource& random) {
    const auto file = read_file(path, kLargestFile);
    if (file) return read_key(*file, keeper);
    if (file.error() == std::errc::file_too_large) return lasting_error("DPAPI link key exceeds limit");
    // Only a missing file leads on to a new key. After another error, such as denied access, a key
    // may well exist.
    if (file.error() != std::errc::no_such_file_or_directory) {
        return lasting_error(file.error().message());
    }

    if (const auto made = make_folder(path.parent_path()); !made) return error(made.error().message());
    auto key = random_bytes<std::tuple_size_v<Ed25519Seed>>(random);
    if (!key) return error(std::string(key.error().text()));
    const Wipe wipe(*key);
    auto bytes = protect(*key, keeper, random);
    if (!bytes) return failure(bytes);
    const auto created = create_file(path, text_of(*bytes));
    if (created) return *key;
    // Takes back what protect left with the keeper, or a secret would stay there for a file that
    // was never written.
    give_up(*bytes, keeper);
    if (created.error() != std::errc::file_exists) return error(created.error().message());
    return load_or_create_key(path, keeper, random);  // another process was first: its key counts
}

}  // namespace

LinkKeyStore::LinkKeyStore(const std::filesystem::path& data_folder, std::shared_ptr<SecretKeeper> keeper,
                           RandomSource random)
    : path_(data_folder / kFile),
      keeper_(std::move(keeper)),
      random_(std::move(random)) {}

KeyResult LinkKeyStore::load_or_create_now() const {
    return load_or_create_key(path_, *keeper_, random_);
}

async::Task<KeyResult> LinkKeyStore::load_or_create() const {
    // The store is a parameter, thus copied into the coroutine's frame: the caller's store may be
    // a temporary that is gone before the task runs.
    const auto load = [](LinkKeyStore store) -> async::Task<KeyResult> {
        co_return co_await async::run_patiently([store] { return store.load_or_create_now(); });
    };
    return load(*this);
}

FileResult retire_link_key(const std::filesystem::path& data_folder) {
    const std::filesystem::path key = data_folder / kFile;
    std::error_code error;
    // Replaces an earlier ".old" file. A folder without a key counts as success, since there is
    // nothing to put aside.
    std::filesystem::rename(key, key.string() + ".old", error);
    if (error && error != std::errc::no_such_file_or_directory) return std::unexpected(error);
    return {};
}

std::shared_ptr<const LinkKeyStore> platform_key_store(const std::filesystem::path& data_folder,
                                                       std::shared_ptr<SecretKeeper> keyring) {
    return std::make_shared<const LinkKeyStore>(data_folder, std::move(keyring));
}

}  // namespace pelisto::platform
