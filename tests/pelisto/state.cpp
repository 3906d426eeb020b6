#include "async/line_stream.h"
#include "async/loop.h"
#include "ipc/client.h"
#include "platform/local_socket.h"

#include <cstdio>
#include <string_view>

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

// Has the daemon open the window, as soon as it is there.
async::Task<int> show_window() {
    for (int i = 0; i < 100; ++i) {
        const auto shown = co_await ipc::request_action(platform::local_socket_path(), ipc::request::Show());
        if (shown) co_return 0;
        co_await async::sleep(std::chrono::milliseconds(100));
    }
    std::fputs("pelisto-state: the window doesn't open\n", stderr);
    co_return 1;
}

}  // namespace

int main(int count, char** arguments) {
    const bool show = count == 2 && std::string_view(arguments[1]) == "show";
    return async::Loop().run(show ? show_window() : follow_state());
}
