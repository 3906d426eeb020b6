#include "pelisto/secure_shell_proxy.h"

#include "async/async.h"
#include "base/program.h"
#include "ipc/client.h"
#include "platform/local_socket.h"
#include "platform/standard_stream.h"
#include "terminal/copy_bytes.h"

#include <chrono>
#include <system_error>
#include <utility>

#include <sys/socket.h>

namespace pelisto::program {
namespace {

constexpr Duration kPrompt = std::chrono::seconds(2);  // is a device that asks nobody

// The SSH client shows the line, and without it nothing but a cursor.
async::Task<Result<ipc::SshConnection, std::string>> open(model::DeviceId peer) {
    auto opening = ipc::open_ssh(platform::local_socket_path(), peer);
    auto first = co_await async::select(opening, async::sleep(kPrompt));
    if (first.index() == 0) co_return std::get<0>(std::move(first));
    print_failure("Diğer cihazda birinin izin vermesi gerekebilir.");
    co_return co_await opening;
}

// The other side may have more to say when this one has not.
async::Task<std::error_code> send(async::Stream& input, async::Stream& daemon) {
    const auto failed = co_await terminal::copy_bytes({}, input, daemon);
    if (!failed) ::shutdown(daemon.descriptor(), SHUT_WR);
    co_return failed;
}

}  // namespace

async::Task<Result<void, std::string>> proxy_stdio(model::DeviceId peer) {
    auto daemon = co_await open(peer);
    if (!daemon) co_return failure(daemon);
    auto input = platform::standard_input();
    if (!input) co_return std::unexpected(input.error().message());
    auto output = platform::standard_output();
    if (!output) co_return std::unexpected(output.error().message());

    auto receiving = terminal::copy_bytes(std::move(daemon->received), daemon->stream, *output);
    const auto first = co_await async::select(receiving, send(*input, daemon->stream));
    std::error_code failed = first.index() == 0 ? std::get<0>(first) : std::get<1>(first);
    if (first.index() == 1 && !failed) failed = co_await receiving;
    if (failed) co_return std::unexpected(failed.message());
    co_return Result<void, std::string>();
}

}  // namespace pelisto::program
