#include "async/line_stream.h"
#include "async/loop.h"
#include "ipc/client.h"
#include "platform/local_socket.h"

#include <cstdio>
#include <string_view>

namespace {

using namespace pelisto;

// Prints the state document of the daemon that runs: so that people can read it, or as one line now and after
// each change.
async::Task<int> print_state(bool follows) {
    auto connection = co_await ipc::connect(platform::local_socket_path());
    if (!connection) {
        std::fputs("pelisto-state: no daemon runs\n", stderr);
        co_return 1;
    }
    async::LineStream lines(std::move(*connection));
    co_await lines.write("{\"op\":\"subscribe\"}\n");
    while (const auto line = co_await lines.read_line()) {
        if (!follows) {
            const auto document = json::read_text<json::Value>(*line);
            std::puts(document ? json::write_lines(*document).c_str() : line->c_str());
            co_return 0;
        }
        std::puts(line->c_str());
        std::fflush(stdout);
    }
    co_return follows ? 0 : 1;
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
    const std::string_view order = count > 1 ? arguments[1] : "";
    if (count > 2 || (!order.empty() && order != "--follow" && order != "show")) {
        std::fputs("pelisto-state [--follow | show]\n", stderr);
        return 2;
    }
    return async::Loop().run(order == "show" ? show_window() : print_state(order == "--follow"));
}
