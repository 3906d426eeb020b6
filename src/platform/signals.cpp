/*
 * Lets a coroutine wait for a signal sent to this process. Both public functions give their
 * numbers to next_of, which registers them for as long as its task lives and yields the first that
 * arrives.
 */
#include "platform/signals.h"

#include "async/channel.h"
#include "async/loop_state.h"

#include <vector>

#include <boost/asio/signal_set.hpp>

namespace pelisto::platform {
namespace {

async::Task<SystemResult<int>> next_of(std::vector<int> wanted) {
    boost::asio::signal_set signals(async::Loop::current().state().io);
    for (const int signal : wanted) {
        boost::system::error_code error;
        if (signals.add(signal, error)) co_return std::unexpected(std::error_code(error));
    }
    auto [reply, answer] = async::one_shot<int>();
    signals.async_wait(
        [its_reply = std::move(reply)](const boost::system::error_code& error, int signal) mutable {
            if (!error) its_reply.send(signal);
        });
    const std::optional<int> signal = co_await answer;
    // On an error the handler goes without sending, which leaves the answer empty. The caller then
    // gets ECANCELED.
    if (!signal) co_return system_failure(ECANCELED);
    co_return *signal;
}

}  // namespace

async::Task<SystemResult<int>> stop_signal() {
    return next_of({SIGINT, SIGTERM});
}

async::Task<SystemResult<int>> forward_signal() {
    return next_of({kForwardSignal});
}

}  // namespace pelisto::platform
