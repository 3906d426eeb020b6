#include "async/async.h"
#include "async/line_stream.h"
#include "async/stream.h"
#include "base/file.h"
#include "base/json.h"
#include "base/testing.h"
#include "ipc/client.h"
#include "platform/child.h"
#include "platform/keyring_testing.h"
#include "platform/local_socket.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"

#include <csignal>
#include <cstdlib>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/inotify.h>
#include <sys/socket.h>
#include <sys/stat.h>

namespace pelisto {
namespace {

using async::Task;

std::string text(const json::Value& document, std::string_view key) {
    const json::Value* value = document.find(key);
    const auto* text = value ? value->as<std::string>() : nullptr;
    return text ? *text : "";
}

// A pipe with a name, to read what other programs write.
async::LineStream open_pipe(const std::filesystem::path& path) {
    EXPECT_EQ(::mkfifo(path.c_str(), 0600), 0);
    // Open for writing, too, so that it doesn't end before a program begins.
    return async::LineStream(async::Stream(::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)));
}

// A program that runs, and what it prints.
struct Program {
    platform::Child process;
    async::LineStream output;

    Task<std::string> line() {
        const auto line = co_await output.read_line();
        co_return line.value_or("");
    }

    Task<> line_with(std::string text) {
        std::string next;
        while (!next.contains(text)) next = co_await line();
    }
};

// Pelisto on the desk of a person, in a folder of its own.
class Desk {
public:
    explicit Desk(const std::string& cloud) {
        for (const char* name : {"installed", "bin", "run"})
            std::filesystem::create_directory(folder_ / name);
        std::filesystem::copy_file(PELISTO_PROGRAM, program_);
        put("installed/firebase-web-config.json", small_cloud::web_configuration());
        put("installed/google-oauth-client.json", small_cloud::client_configuration(cloud));

        // In the browser's place: hands the page to the test.
        put("bin/xdg-open", "#!/bin/sh\necho \"$1\" > '" + (folder_ / "page").string() + "'\n");
        std::filesystem::permissions(folder_ / "bin/xdg-open", std::filesystem::perms::owner_all);

        set("PATH", (folder_ / "bin").string() + ':' + std::getenv("PATH"));
        set("PELISTO_SOCKET", socket);
        set("FIREBASE_AUTH_EMULATOR_HOST", cloud);
        set("FIRESTORE_EMULATOR_HOST", cloud);
    }

    Program start(std::vector<std::string> arguments) { return start("exec", std::move(arguments)); }

    // All that it prints, then its exit status.
    Task<std::string> run(std::vector<std::string> arguments, std::string how = "echo_status") {
        Program program = start(how, std::move(arguments));
        std::string printed;
        for (;;) {
            const std::string line = co_await program.line();
            printed += line;
            if (line.starts_with("= ")) co_return printed;
            printed += '\n';
        }
    }

    // The state document once it has that status, from whichever daemon answers. Any status without a name.
    Task<json::Value> state(std::string status) {
        async::Stream new_files(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
        ::inotify_add_watch(new_files.descriptor(), (folder_ / "run").c_str(), IN_CREATE);
        for (;;) {
            auto connection = platform::connect_to_local_socket(socket);
            if (!connection) {
                co_await new_files.readable();
                co_await async::yield();  // there is a socket, or will be at once
                continue;
            }
            async::LineStream lines(std::move(*connection));
            co_await lines.write("{\"op\":\"subscribe\"}\n");
            for (;;) {
                const auto line = co_await lines.read_line();
                if (!line) break;
                auto document = json::read_text<json::Value>(*line).value();
                if (status.empty() || text(document, "status") == status) co_return document;
            }
        }
    }

    // Whoever serves the local channel.
    void signal_daemon(int signal) const {
        const auto connection = platform::connect_to_local_socket(socket);
        ucred daemon{};
        socklen_t size = sizeof daemon;
        ASSERT_TRUE(connection);
        ASSERT_EQ(::getsockopt(connection->descriptor(), SOL_SOCKET, SO_PEERCRED, &daemon, &size), 0);
        ::kill(daemon.pid, signal);
    }

    const testing::TestFolder& folder() const { return folder_; }

private:
    Program start(const std::string& how, std::vector<std::string> arguments) {
        const std::string pipe = folder_ / ("output" + std::to_string(++programs_));
        async::LineStream output = open_pipe(pipe);
        const std::string script =
            "echo_status() { \"$@\"; echo \"= $?\"; }; full_disk() { \"$@\" >/dev/full; echo \"= $?\"; }; "
            "exec >" +
            pipe + " 2>&1; " + how;
        arguments.insert(arguments.begin(), {"-c", script + R"( "$0" "$@")", program_});
        return {platform::Child::start("sh", arguments).value(), std::move(output)};
    }

    void put(std::string_view name, const std::string& text) const {
        EXPECT_TRUE(create_file(folder_ / name, text));
    }
    static void set(const char* variable, const std::string& value) { ::setenv(variable, value.c_str(), 1); }

    testing::TestFolder folder_;
    std::string program_ = folder_ / "installed/pelisto";
    int programs_ = 0;

public:
    const std::string data = folder_ / "data";
    const std::string socket = folder_ / "run/pelisto.sock";
};

Task<> from_the_first_start_on() {
    platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer server(cloud);
    Desk desk(server.host());
    async::LineStream browser = open_pipe(desk.folder() / "page");

    // Nothing is set up.
    std::filesystem::create_directory(desk.data);
    Program daemon = desk.start({"daemon", desk.data});
    EXPECT_EQ(co_await daemon.line(),
              "Pelisto · Masaüstü oturumu başlatılamadı. Local setup: desktop.json cannot be opened");
    json::Value state = co_await desk.state("error");
    EXPECT_EQ(text(state, "message"), "Local setup: desktop.json cannot be opened");
    EXPECT_EQ(co_await desk.run({"sign-in"}),
              "Pelisto · Google istemcisi bu kurulumda yapılandırılmadı.\n= 1");
    desk.signal_daemon(SIGINT);
    EXPECT_EQ(co_await daemon.process.ended(), 0);

    EXPECT_EQ(co_await desk.run({"init", desk.data}), desk.data + "/desktop.json\n= 0");
    EXPECT_EQ(co_await desk.run({"init", desk.data}), "Mevcut desktop.json korundu.\n= 0");
    EXPECT_EQ(co_await desk.run({"init", desk.data}, "full_disk"), "Pelisto · No space left on device\n= 1");
    daemon = desk.start({"start", desk.data});
    state = co_await desk.state("signed_out");
    EXPECT_EQ(*state.find("canSignIn"), json::Value(true));

    // From another program, and in the browser.
    EXPECT_EQ(co_await desk.run({"sign-in"}), "= 0");
    const auto page = co_await browser.read_line();
    co_await small_cloud::click(cloud, page.value());
    co_await desk.state("ready");

    desk.signal_daemon(SIGTERM);
    EXPECT_EQ(co_await daemon.process.ended(), 0);
    daemon = desk.start({"start", desk.data});
    co_await desk.state("ready");
    EXPECT_THAT(cloud.take_names(), ::testing::Contains("POST token")) << "with what the keyring has";
    const std::string action = co_await desk.run({"device-action", std::string(32, 'a'), "ring"});
    EXPECT_THAT(action, ::testing::EndsWith("\n= 1"));

    // A second one waits until the first is gone, however that happens, and does nothing before.
    cloud.take_log();
    Program second = desk.start({"daemon", desk.data});
    co_await second.line_with("Waiting for the process that has the data folder");
    EXPECT_THAT(cloud.take_names(), ::testing::Not(::testing::Contains("POST token")))
        << "nobody signs in twice";
    desk.signal_daemon(SIGKILL);
    EXPECT_EQ(co_await daemon.process.ended(), 128 + SIGKILL);
    co_await desk.state("ready");

    // Whatever is still under way at the end, such as a question to a keyring that never answers.
    keyring.fall_silent();
    desk.signal_daemon(SIGINT);
    EXPECT_EQ(co_await second.process.ended(), 0);
    EXPECT_TRUE(std::filesystem::is_empty(desk.folder() / "run"));
    daemon = desk.start({"daemon", desk.data});
    co_await desk.state("");
    desk.signal_daemon(SIGTERM);
    const auto left = co_await async::with_timeout(std::chrono::seconds(15), daemon.process.ended());
    EXPECT_EQ(left, 0) << "the keyring's own patience is 25 seconds";
}

TEST(Pelisto, ServesAPersonFromTheFirstStartOn) {
    async::Loop().run(from_the_first_start_on());
}

}  // namespace
}  // namespace pelisto
