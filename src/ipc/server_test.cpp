/*
 * Drives serve() over a real local socket in virtual time and checks what comes back, when it
 * comes and what is left afterwards. Answers takes the part of the commands: the request or device
 * that it gets decides whether it answers, refuses, throws or sleeps far beyond the limits.
 * Channel holds the socket, the state and the running server; ask() makes one whole exchange,
 * while connect() is for tests that keep connections open. The test coroutines run inside play().
 */
#include "ipc/server.h"

#include "async/async.h"
#include "async/line_stream.h"
#include "base/testing.h"
#include "model/ids_testing.h"
#include "platform/local_socket.h"

#include <chrono>
#include <map>

#include <gtest/gtest.h>
#include <sys/socket.h>

namespace pelisto::ipc {
namespace {

using namespace std::chrono_literals;
using async::LineStream;
using async::MonoClock;
using async::Task;
using pelisto::testing::TestFolder;

// In virtual time an hour's sleep costs no real hour, and durations are exact enough to compare
// with EXPECT_EQ.
void play(Task<> test) {
    const pelisto::testing::LogCapture log;
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// Says back what it hears, then closes.
struct Echo final : SshStream {
    // The dots show that the bytes behind the request line came through here. The stream closes
    // with this coroutine, which ends the client's reading.
    Task<> relay(async::Stream client, std::string received) override {
        LineStream stream(std::move(client));
        co_await stream.write(received + "...");
    }
};

struct Answers final : Commands {
    Task<CommandResult<void>> execute(Request request) override {
        if (std::holds_alternative<request::Show>(request)) {
            ++shown;
            co_return {};
        }
        // Ends the server's task for this client, which therefore gets no answer at all.
        if (std::holds_alternative<request::GoogleSignIn>(request)) throw std::runtime_error("fault");
        // An hour is beyond all limits, so the server has to cut it off: LockAll after 110 s,
        // ToggleSyncManager after 15 s.
        if (std::holds_alternative<request::LockAll>(request)) co_await async::sleep(1h);
        if (std::holds_alternative<request::ToggleSyncManager>(request)) co_await async::sleep(1h);
        co_return std::unexpected("Olmaz.");
    }
    Task<CommandResult<DesktopSnapshot>> desktop_command(json::Value command) override {
        // A command with a kind does not finish in time, so the cases can measure the limit that
        // the server chose for it.
        if (command.find("kind")) co_await async::sleep(1h);
        if (command.is_null()) co_return std::unexpected("Geçersiz");
        co_return DesktopSnapshot();
    }
    Task<CommandResult<std::unique_ptr<SshStream>>> open_ssh(model::DeviceId peer) override {
        if (peer == model::DeviceId()) co_return std::make_unique<Echo>();
        if (peer == model::device_id(2)) {  // where somebody thinks about it
            // A second owner for as long as this coroutine lives. So use_count() tells from
            // outside whether the server still waits for it: 2 while it does, 1 afterwards.
            const auto asking = waiting;
            co_await async::sleep(1h);
        }
        co_return std::unexpected("No active account");
    }

    int shown = 0;
    std::shared_ptr<int> waiting = std::make_shared<int>();
};

StateDocument saying(std::string message) {
    return {.message = std::move(message)};
}

// Takes the same two steps as the server, so that the keys have the same order. The line feed is
// not included.
std::string text(const auto& record) {
    return json::write_text(json::write_tree(record).value()).value();
}

struct Channel {
    LineStream connect() const { return LineStream(platform::connect_to_local_socket(socket).value()); }

    // All that comes back for a text, until the connection ends.
    Task<std::string> ask(std::string text, bool and_closes = false) const {
        auto stream = platform::connect_to_local_socket(socket).value();
        // Kept for shutdown(), because the stream is moved away on the next line.
        const int descriptor = stream.descriptor();
        LineStream client(std::move(stream));
        co_await client.write(text);
        // Ends the sending side alone: the server sees the end of the input and can still answer.
        if (and_closes) ::shutdown(descriptor, SHUT_WR);
        std::string answer;
        // Ends with the connection. Bytes without a line feed, such as the 16 for a missing
        // picture, are no line and are added by take_received() below.
        for (auto line = co_await client.read_line(); line; line = co_await client.read_line()) {
            answer += *line + "\n";
        }
        co_return answer + client.take_received();
    }

    TestFolder folder;
    std::filesystem::path socket = folder / "pelisto.sock";
    async::Watch<StateDocument> state{saying("boş")};
    async::CancelToken cancelled;
    std::shared_ptr<Answers> commands = std::make_shared<Answers>();
    // Stays the last member: it is started with those above, and is destroyed before them.
    async::Running<platform::SystemResult<void>> server =
        async::start(serve(socket, commands, state.subscribe(), cancelled));
};

// One line each way. Each limit is that of the whole operation.
TEST(Server, AnswersEachRequestOnce) {
    struct Case {
        std::string sent;
        std::string answered;
        // Virtual time until the connection ends, to be met exactly.
        std::chrono::seconds after{};
        bool and_closes = false;
    };
    const auto refused = [](const std::string& text) { return R"({"ok":false,"error":")" + text + "\"}\n"; };
    const std::string late = refused("Yerel servis zamanında yanıt vermedi.");
    // The cases add the last digit, which chooses the branch in open_ssh().
    const std::string peer(31, '0');
    // Only the first line is a request, so two shows get one answer. A request without a line feed
    // is refused when the client has closed its side, and dropped in silence after 3 s when it has
    // not.
    const std::vector<Case> cases{
        {"{\"op\":\"snapshot\"}\n", text(saying("boş")) + "\n"},
        {"{\"op\":\"show\"}\n{\"op\":\"show\"}\n", "{\"ok\":true}\n"},
        {"{\"op\":\"device_action\"}\n", refused("missing field `device`")},
        {"{\"op\":\"viewer_release\",\"id\":\"\"}\n", refused("Olmaz.")},
        {"{\"op\":\"viewer_frame\",\"id\":\"\",\"after\":0}\n", std::string(16, '\0')},
        {"{\"op\":\"desktop_command\",\"command\":[1]}\n",
         "{\"snapshot\":" + text(DesktopSnapshot()) + "}\n"},
        {"{\"op\":\"desktop_command\",\"command\":null}\n", refused("Geçersiz")},
        {"{\"op\":\"ssh_proxy\",\"peer\":\"" + peer + "0\"}\nSSH-2.0\nbye\n",
         "{\"ok\":true}\nSSH-2.0\nbye\n..."},
        {"{\"op\":\"ssh_proxy\",\"peer\":\"" + peer + "1\"}\n", refused("No active account")},

        {"{\"op\":\"toggle_sync_manager\"}\n", late, 15s},
        {"{\"op\":\"lock_all\"}\n", late, 110s},
        {"{\"op\":\"desktop_command\",\"command\":{\"kind\":\"setup\",\"step\":\"pam\"}}\n", late, 120s},
        {"{\"op\":\"desktop_command\",\"command\":{\"kind\":\"?\"}}\n", late, 15s},

        {"{\"op\":\"google_sign_in\"}\n", ""},  // a fault in the daemon ends one connection
        {"\n", refused("syntax error at line 1, column 1: unexpected end of input")},
        {"{\"op\":\"snapshot\"}", refused("incomplete request"), 0s, true},
        {"{\"op\":\"snapshot\"}", "", 3s},
        {std::string(3 << 20, 'x') + "\n", refused("request exceeds frame limit")},
        {std::string(3 << 20, 'x'), "", 3s},
    };
    // The cases are passed by reference and outlive the coroutine, because play() returns only
    // when the loop is done.
    play([](const std::vector<Case>& all) -> Task<> {
        Channel channel;
        // Gives the server a turn, so that its socket is there before the first client connects.
        co_await async::yield();
        for (const auto& [sent, answered, after, and_closes] : all) {
            const async::Instant start = MonoClock::now();
            const std::string answer = co_await channel.ask(sent, and_closes);
            EXPECT_EQ(answer, answered) << sent.substr(0, 80);
            EXPECT_EQ(MonoClock::now() - start, after) << sent.substr(0, 80);
        }
    }(cases));
}

Task<> subscribe() {
    Channel channel;
    co_await async::yield();
    // Counted with the server already running, so that what is added later belongs to the
    // subscriber.
    const std::size_t readers = channel.state.readers();
    LineStream client = channel.connect();
    co_await client.write("{\"op\":\"subscribe\"}\n");
    // After 1 s without a line there is no value, which is how the test sees that nothing was
    // sent.
    const auto next = [&] { return async::with_timeout(1s, client.read_line()); };

    EXPECT_EQ((co_await next()).value().value(), text(saying("boş")));
    // This is a change for the readers, but it makes the same line, which is not sent again.
    channel.state.set(saying("boş"));
    EXPECT_FALSE(co_await next());
    // Nothing is awaited between the two, so the server next looks when 2 is there, and 1 is not
    // sent.
    channel.state.set(saying("1"));
    channel.state.set(saying("2"));
    EXPECT_EQ((co_await next()).value().value(), text(saying("2")));
    EXPECT_GT(channel.state.readers(), readers);
    {
        // Closes the connection at the end of the block. The server has to notice without a change
        // of state.
        const LineStream left = std::move(client);
    }
    co_await async::sleep(1s);
    EXPECT_EQ(channel.state.readers(), readers);
}
TEST(Server, TellsSubscribersWhatChanges) {
    play(subscribe());
}

// Clients that say nothing, or never take the whole document that they have asked for.
Task<> be_stuck() {
    Channel channel;
    co_await async::yield();
    // Below the limit of 1,048,576 bytes, so it is sent and not refused, and so long that the
    // write has to wait for a client that doesn't read.
    channel.state.set(saying(std::string(1'000'000, 'x')));
    for (const std::string& request : {"", "{\"op\":\"snapshot\"}\n", "{\"op\":\"subscribe\"}\n"}) {
        std::vector<LineStream> stuck;
        // Far more than the 32 places. If silent clients had their full 3 s, nine groups of 32
        // would go first and take 27 s; the answer below has to come within 1 s.
        for (int i = 0; i < 300; ++i) {
            stuck.push_back(channel.connect());
            co_await stuck.back().write(request);
        }
        const async::Instant start = MonoClock::now();
        EXPECT_EQ(co_await channel.ask("{\"op\":\"show\"}\n"), "{\"ok\":true}\n");
        EXPECT_LE(MonoClock::now() - start, 1s) << request;
    }

    // The last text that fits, and the first that does not.
    const std::size_t around = text(saying("")).size() + 1;  // the message and its line feed
    // Each x adds one byte, so the line has just 1,048,576 bytes with its line feed. One x more
    // brings the refusal.
    channel.state.set(saying(std::string((1 << 20) - around, 'x')));
    EXPECT_EQ((co_await channel.ask("{\"op\":\"snapshot\"}\n")).size(), 1 << 20);
    channel.state.set(saying(std::string((1 << 20) - around + 1, 'x')));
    EXPECT_EQ(co_await channel.ask("{\"op\":\"snapshot\"}\n"),
              "{\"ok\":false,\"error\":\"snapshot exceeds frame limit\"}\n");
}
TEST(Server, IsHeldUpByNobody) {
    play(be_stuck());
}

// While all places are taken for a while by others who have asked for something.
Task<> come_too_late() {
    Channel channel;
    co_await async::yield();
    std::vector<LineStream> busy;
    // Each holds a request place for 15 s, until its command runs out of time.
    for (int i = 0; i < 32; ++i) {
        busy.push_back(channel.connect());
        co_await busy.back().write("{\"op\":\"toggle_sync_manager\"}\n");
    }
    co_await async::sleep(1s);
    {
        LineStream leaves = channel.connect();
        // Written and closed while no place is free, so the request is still there to be read when
        // its turn comes.
        co_await leaves.write("{\"op\":\"show\"}\n");
    }
    const async::Instant start = MonoClock::now();
    // Closing only the sending side is not leaving, so this one is served.
    EXPECT_EQ(co_await channel.ask("{\"op\":\"show\"}\n", true), "{\"ok\":true}\n");
    // The places come free after 15 s, of which 1 s had passed.
    EXPECT_EQ(MonoClock::now() - start, 14s);
    EXPECT_EQ(channel.commands->shown, 1) << "nothing happens for a client that was told it failed";

    // A reference, because a copy would count as an owner too.
    const std::shared_ptr<int>& waiting = channel.commands->waiting;
    {
        LineStream leaves = channel.connect();
        co_await leaves.write("{\"op\":\"ssh_proxy\",\"peer\":\"" + std::string(31, '0') + "2\"}\n");
        co_await async::sleep(1s);
        EXPECT_EQ(waiting.use_count(), 2);
    }
    // Only the client's leaving can end the wait this soon: the limit for opening a shell is 105
    // s.
    co_await async::sleep(1s);
    EXPECT_EQ(waiting.use_count(), 1);
}
TEST(Server, DoesNothingForThoseWhoHaveLeft) {
    play(come_too_late());
}

Task<> end() {
    Channel channel;
    co_await async::yield();
    LineStream client = channel.connect();
    co_await client.write("{\"op\":\"subscribe\"}\n");
    // With the first document here, the subscriber is being served when the server is cancelled.
    co_await client.read_line();

    const auto second = co_await serve(channel.socket, std::make_shared<Answers>(), channel.state.subscribe(),
                                       channel.cancelled);
    EXPECT_EQ(second.error(), std::errc::address_in_use);

    channel.cancelled.cancel();
    // Cancelling counts as success. The clients' connections and the socket's file go with the
    // server.
    EXPECT_TRUE(co_await channel.server);
    EXPECT_EQ((co_await client.read_line()).error(), async::LineError::Incomplete);
    EXPECT_TRUE(channel.folder.names().empty());
}
TEST(Server, IsTheOnlyOneUntilItIsCancelled) {
    play(end());
}

}  // namespace
}  // namespace pelisto::ipc
