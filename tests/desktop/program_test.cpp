/*
 * Starts the real desktop program as a child process without a display and compares what it prints
 * and its exit status. Program prepares the environment that the child inherits, and run collects
 * the output. One test goes without a daemon; the other serves a made-up one from the same loop
 * that waits for the child.
 */
#include "async/async.h"
#include "async/line_stream.h"
#include "base/testing.h"
#include "ipc/server.h"
#include "platform/child.h"
#include "platform/local_socket.h"
#include "tests/desktop/daemon.h"
#include "tests/desktop/fleet.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto {
namespace {

using async::Task;

// The program as it is installed, where nobody sees a window.
class Program {
public:
    // The environment belongs to the whole test process, so each Program clears what an earlier
    // test or the caller's desktop has set, PELISTO_PROOF_DIR included.
    Program() {
        ::setenv("PELISTO_SOCKET", socket().c_str(), 1);
        ::setenv("XDG_RUNTIME_DIR", folder_.path().c_str(), 1);  // where Wayland looks for a display
        ::unsetenv("DISPLAY");
        ::unsetenv("WAYLAND_DISPLAY");
        ::unsetenv("QT_QPA_PLATFORM");
        ::unsetenv("PELISTO_PROOF_DIR");
    }

    std::filesystem::path socket() const { return folder_ / "pelisto.sock"; }
    std::filesystem::path pictures() const { return folder_ / "pictures"; }

    // All that it prints, then its exit status.
    Task<std::string> run(std::vector<std::string> arguments) const {
        // The shell takes PELISTO_DESKTOP as $0 and the arguments as "$@", so none of them is
        // split or expanded. Errors join the output, and the status follows as the last line, such
        // as "1".
        arguments.insert(arguments.begin(), {"-c", R"("$0" "$@" 2>&1; echo $?)", PELISTO_DESKTOP});
        auto program = platform::Child::start_with_output("sh", arguments).value();
        async::LineStream output(std::move(program.output));
        std::string printed;
        while (const auto line = co_await output.read_line()) printed += *line + "\n";
        co_return printed;
    }

private:
    const testing::TestFolder folder_;
};

Task<> without_a_daemon() {
    const Program program;
    EXPECT_EQ(co_await program.run({}), "Pelisto · the application window could not be created\n1\n");
    EXPECT_EQ(co_await program.run({"--mode", "large"}),
              "Pelisto · Geçerli kipler desktop, popup ve Linux'ta widget.\n1\n");
    ::setenv("PELISTO_PROOF_DIR", program.pictures().c_str(), 1);
    // With a folder for pictures the program gets past the missing display and fails at the
    // connection instead, before it creates the folder.
    EXPECT_EQ(co_await program.run({}), "Pelisto · Yerel servis bağlantısı: Servis çalışmıyor.\n1\n");
    EXPECT_FALSE(std::filesystem::exists(program.pictures()));
}
TEST(DesktopProgram, SaysWhatIsMissing) {
    async::Loop().run(without_a_daemon());
}

Task<> with_a_daemon() {
    const Program program;
    const auto daemon = std::make_shared<made_up::Daemon>(made_up::fleet(async::utc_now()));
    // Runs beside the child: while run waits for output, the loop is free to answer the program's
    // requests.
    const auto serving = async::start(ipc::serve(program.socket(), daemon, daemon->state(), {}));
    ::setenv("PELISTO_PROOF_DIR", program.pictures().c_str(), 1);
    EXPECT_EQ(co_await program.run({}),
              "Pelisto · setup_wizard.png: The requested control is unavailable\n1\n");
    std::vector<std::string> files;
    for (const auto& picture : std::filesystem::directory_iterator(program.pictures()))
        files.push_back(picture.path().filename());
    // Counts what was drawn before the run stopped at setup_wizard.png, which is why pictures are
    // expected despite the exit status 1.
    EXPECT_EQ(files.size(), 8);
}
TEST(DesktopProgram, DrawsItsPagesWithoutADisplay) {
    async::Loop().run(with_a_daemon());
}

}  // namespace
}  // namespace pelisto
