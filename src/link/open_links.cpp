/*
 * Opens the link session of an account from what the installation has and what the request asks
 * for. The path leads from the account's cache file through config and ports to
 * QuicLinkSession::bind. If bind finds the cache invalid, the file is removed and bind gets one
 * more try. Work on files goes through run_blocking, so that the loop needn't wait for the disk.
 */
#include "link/open_links.h"

#include "async/blocking.h"
#include "base/file.h"
#include "base/log.h"

namespace pelisto::link {
namespace {

constexpr const char* kTarget = "pelisto::link";

LinkResult<OfflinePeerCache> cache_of(const std::filesystem::path& folder, const std::string& account) {
    // The hash makes 64 hexadecimal digits of any account, fit for a file name. The same text is
    // the scope inside the signed file.
    const std::string scope = to_hex(sha256(bytes_of(account)));
    if (const auto made = make_folder(folder); !made)
        return std::unexpected(LinkError(LinkError::Io, made.error().message()));
    std::error_code error;
    const std::filesystem::path own_folder = folder / scope / "fleet.json";
    // A symbolic link in this place isn't followed and doesn't count as a regular file. Nor does a
    // failed look, so the error needs no check: the file beside the folders is taken then.
    const bool has_own_folder =
        std::filesystem::symlink_status(own_folder, error).type() == std::filesystem::file_type::regular;
    return OfflinePeerCache::make(has_own_folder ? own_folder : folder / (scope + ".json"), scope);
}

async::Task<LinkResult<Ed25519Seed>> own_key(std::shared_ptr<const platform::LinkKeyStore> keys) {
    auto key = co_await keys->load_or_create();
    if (!key) {
        const auto kind = key.error().is_lasting ? LinkError::LostKey : LinkError::Io;
        co_return std::unexpected(LinkError(kind, key.error().text()));
    }
    co_return *key;
}

std::optional<quic::RelayPlace> relay_at(const std::string& text) {
    auto relay = quic::RelayPlace::parse(text);
    // Empty text means that no relay is wanted, and gets no warning. With a wrong one the links
    // still open, but without a relay.
    if (!relay && !text.empty())
        log::warn(kTarget, "There is no such relay: it has to be KEY@HOST:PORT", {{"relay", text}});
    return relay;
}

// Both parameters are values, since the coroutine goes on after its caller has returned:
// references might be gone after the first co_await.
async::Task<LinkResult<std::shared_ptr<LinkSession>>> open(LinkSetup setup, LinkRequest request) {
    auto cache = co_await async::run_blocking(
        [folder = setup.peers, account = request.account] { return cache_of(folder, account); });
    if (!cache) co_return failure(cache);
    const SessionConfig config{.local = {.device_id = request.device.id,
                                         .app_version = request.device.fields.app_version,
                                         .capabilities = request.device.fields.capabilities,
                                         .protocol_version = setup.protocol_version},
                               .bind_addr = setup.bind_addr,
                               .offline = request.only_local_network,
                               .relay = relay_at(setup.relay)};
    const SessionPorts ports{.key = [keys = setup.keys] { return own_key(keys); },
                             .cache = *cache,
                             .wake = std::move(request.wake),
                             .comeback = std::move(request.comeback)};
    // Config and ports are copied here, not moved, because the second try below needs them again.
    auto session = co_await QuicLinkSession::bind(config, ports);
    // Just InvalidCache costs the file. After an Io error it stays, since its content may be good.
    // With the file gone, the second bind begins with an empty fleet.
    if (!session && session.error().kind == LinkError::InvalidCache) {
        log::warn(kTarget, "Forgetting the account's devices: their file is damaged, or of another key");
        const auto removed = co_await async::run_blocking([cache = *cache] { return cache.invalidate(); });
        if (!removed) co_return std::unexpected(LinkError(LinkError::Io, removed.error().message()));
        session = co_await QuicLinkSession::bind(config, ports);
    }
    co_return session;
}

}  // namespace

OpenLinks open_links(LinkSetup setup) {
    // Each call copies the setup, so that the function can open one account after another.
    return [setup = std::move(setup)](LinkRequest request) { return open(setup, std::move(request)); };
}

}  // namespace pelisto::link
