/*
 * Talks to a daemon over its local socket from the command line and turns the outcome into an exit
 * code. Printing and following the state share ask(), which sends a line of JSON and hands back
 * the stream on which the answer comes; showing the window goes through ipc::request_action. main
 * picks one coroutine and runs it on the loop to its end.
 */
#include "async/line_stream.h"
#include "async/loop.h"
#include "ipc/client.h"
#include "platform/local_socket.h"

#include <cstdio>
#include <optional>
#include <string_view>
#include <utility>

namespace {

using namespace pelisto;

// What the daemon that runs says to a request.
async::Task<std::optional<async::LineStream>> ask(std::string_view request) {
    // request is a view held across suspensions, so its text must outlive the write. The callers
    // pass literals.
    auto connection = co_await ipc::connect(platform::local_socket_path());
    if (!connection) {
        std::fputs("pelisto-state: no daemon runs\n", stderr);
        co_return std::nullopt;
    }
    async::LineStream answer(std::move(*connection));
    co_await answer.write(request);
    co_return answer;
}

// The state document, as people read it.
async::Task<int> print_state() {
    auto answer = co_await ask("{\"op\":\"snapshot\"}\n");
    if (!answer) co_return 1;
    const auto line = co_await answer->read_line();
    const auto document = json::read_text<json::Value>(line.value_or(""));
    if (!document) {
        std::fputs("pelisto-state: the daemon gives no state\n", stderr);
        co_return 1;
    }
    std::puts(json::write_lines(*document).c_str());
    co_return 0;
}

// As one line, and again after each change.
async::Task<int> follow_state() {
    auto answer = co_await ask("{\"op\":\"subscribe\"}\n");
    if (!answer) co_return 1;
    while (const auto line = co_await answer->read_line()) {
        std::puts(line->c_str());
        // Into a pipe stdout is buffered in blocks, and a reader would see a change long after it
        // happened.
        std::fflush(stdout);
    }
    co_return 0;
}

// Has the daemon open the window, as soon as it is there.
async::Task<int> show_window() {
    // 100 tries with 100 ms after each: about ten seconds, plus what the requests take.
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
    // Without arguments, arguments[1] is null, from which no string_view may be made.
    const std::string_view order = count > 1 ? arguments[1] : "";
    async::Loop loop;
    if (count == 1) return loop.run(print_state());
    if (count == 2 && order == "--follow") return loop.run(follow_state());
    if (count == 2 && order == "show") return loop.run(show_window());
    std::fputs("pelisto-state [--follow | show]\n", stderr);
    return 2;
}
