#include "terminal/bridge.h"

#include "async/select.h"
#include "terminal/copy_bytes.h"

#include <sys/socket.h>

namespace pelisto::terminal {
namespace {

async::Task<EngineResult<void>> send(std::string received, async::Stream& local, link::DataStream& peer) {
    const auto failed = co_await copy_bytes(std::move(received), local, peer.bytes());
    if (failed) co_return std::unexpected(EngineError(failed));
    auto finished = peer.finish();
    if (!finished) co_return std::unexpected(EngineError(finished.error()));
    co_return EngineResult<void>();
}

async::Task<EngineResult<void>> receive(link::DataStream& peer, async::Stream& local) {
    const auto failed = co_await copy_bytes({}, peer.bytes(), local);
    if (failed) co_return std::unexpected(EngineError(failed));
    ::shutdown(local.descriptor(), SHUT_WR);  // fails only where nobody is left to be told
    co_return EngineResult<void>();
}

}  // namespace

async::Task<EngineResult<void>> bridge(std::string received, async::Stream& local, link::DataStream& peer) {
    if (!peer.can_read() || !peer.can_write()) {
        co_return std::unexpected(EngineError::Protocol("Terminal stream is not bidirectional"));
    }
    auto sending = send(std::move(received), local, peer);
    auto receiving = receive(peer, local);
    const auto first = co_await async::select_fair(sending, receiving);
    const bool sent = first.index() == 0;
    const EngineResult<void>& one_way = sent ? std::get<0>(first) : std::get<1>(first);
    if (!one_way) co_return one_way;
    // Who goes on now does so for somebody who is still there.
    if (sent) {
        const auto second = co_await async::select(receiving, local.left());
        co_return second.index() == 0 ? std::get<0>(second) : EngineResult<void>();
    }
    const auto second = co_await async::select(sending, peer.bytes().delivered());
    co_return second.index() == 0 ? std::get<0>(second) : EngineResult<void>();
}

}  // namespace pelisto::terminal
