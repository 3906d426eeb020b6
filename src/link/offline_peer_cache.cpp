/*
 * Keeps the fleet of an account in one file: a signature, then a marker, then JSON with the scope
 * and the peers. The signature covers marker and JSON, and load checks it before it parses
 * anything. Content that can't be believed gives InvalidCache and trouble with the disk gives Io,
 * as callers treat the two differently.
 */
#include "link/offline_peer_cache.h"

#include "base/file.h"
#include "base/json.h"

#include <algorithm>

namespace pelisto::link {
namespace {

using json::field;
using namespace std::string_view_literals;

constexpr std::size_t kLargestFile = 4 << 20;
// The literal has to be a string_view: made from a plain C string, the marker would lose the zero
// at its end.
constexpr std::string_view kMarker = "Pelisto offline fleet v1\0"sv;

struct Snapshot {
    std::string scope;
    std::vector<OfflinePeer> peers;

    static const json::Record json_table;
};
constinit const json::Record Snapshot::json_table{
    "Snapshot", {field<&Snapshot::scope>("scope"), field<&Snapshot::peers>("peers")}};

std::unexpected<LinkError> invalid() {
    return std::unexpected(LinkError(LinkError::InvalidCache));
}

std::unexpected<LinkError> io(const std::error_code& error) {
    return std::unexpected(LinkError(LinkError::Io, error.message()));
}

}  // namespace

LinkResult<OfflinePeerCache> OfflinePeerCache::make(std::filesystem::path path, std::string scope) {
    if (scope.empty())
        return std::unexpected(LinkError(LinkError::InvalidInput, "Missing fleet account scope"));
    return OfflinePeerCache(std::move(path), std::move(scope));
}

LinkResult<std::vector<OfflinePeer>> OfflinePeerCache::load(const Ed25519PublicKey& own_key) const {
    const auto file = read_file(path_, kLargestFile);
    if (!file && file.error() == std::errc::no_such_file_or_directory) return std::vector<OfflinePeer>();
    // Too large is a matter of the content, not of the disk: write makes no such file.
    if (!file && file.error() == std::errc::file_too_large) return invalid();
    if (!file) return io(file.error());

    Ed25519Signature signature;
    // With fewer bytes than a signature has, substr would throw.
    if (file->size() < signature.size()) return invalid();
    const std::string_view body = std::string_view(*file).substr(signature.size());
    std::ranges::copy(bytes_of(*file).first(signature.size()), signature.begin());
    if (!ed25519_verify(own_key, bytes_of(body), signature) || !body.starts_with(kMarker)) return invalid();

    auto snapshot = json::read_text<Snapshot>(body.substr(kMarker.size()));
    // One device key may sign the files of several accounts, so the signature alone doesn't tell
    // whose fleet this is.
    if (!snapshot || snapshot->scope != scope_) return invalid();
    return std::move(snapshot->peers);
}

LinkResult<void> OfflinePeerCache::write(const Ed25519Seed& own_key, const Fleet& fleet) const {
    Snapshot snapshot{.scope = scope_};
    for (const auto& [id, peer] : fleet.peers()) snapshot.peers.push_back(peer);
    const auto text = json::write_text(snapshot);
    if (!text) return std::unexpected(LinkError(LinkError::Io, text.error().text()));
    const std::string body = std::string(kMarker) + *text;
    const Ed25519Signature signature = ed25519_sign(own_key, bytes_of(body));
    // The limit counts signature, marker and JSON together, as load does. Without this check, a
    // large fleet would be written and then refused at the next start.
    if (signature.size() + body.size() > kLargestFile)
        return std::unexpected(LinkError(LinkError::InvalidInput, "Fleet snapshot exceeds cache limit"));
    const auto written = replace_file(path_, std::string(text_of(signature)) + body);
    if (!written) return io(written.error());
    return {};
}

Result<void, std::error_code> OfflinePeerCache::invalidate() const {
    std::error_code error;
    // A file that isn't there is no error for remove, so that this may be called twice.
    std::filesystem::remove(path_, error);
    if (error) return std::unexpected(error);
    return {};
}

}  // namespace pelisto::link
