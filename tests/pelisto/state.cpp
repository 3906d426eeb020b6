#include "async/line_stream.h"
#include "async/loop.h"
#include "ipc/client.h"
#include "platform/local_socket.h"

#include <cstdio>

namespace {

using namespace pelisto;

// Prints the state document of the daemon that runs, as one line, and again after each change.
async::Task<int> follow_state() {
    auto connection = co_await ipc::connect(platform::local_socket_path());
    if (!connection) {
        std::fputs("pelisto-state: no daemon runs\n", stderr);
        co_return 1;
    }
    async::LineStream lines(std::move(*connection));
    co_await lines.write("{\"op\":\"subscribe\"}\n");
    for (;;) {
        const auto line = co_await lines.read_line();
        if (!line) co_return 0;
        std::puts(line->c_str());
        std::fflush(stdout);
    }
}

}  // namespace

int main() {
    return async::Loop().run(follow_state());
}
