#include "ipc/client.h"

#include "async/async.h"
#include "async/line_stream.h"
#include "base/testing.h"
#include "platform/local_socket.h"

#include <algorithm>
#include <chrono>

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace pelisto::ipc {
namespace {

using namespace std::chrono_literals;
using async::LineStream;
using async::MonoClock;
using async::Task;
using pelisto::testing::TestFolder;

template <class T>
T play(Task<T> test) {
    return async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// A daemon that hears one request and has its answer ready. Gives what it heard.
Task<std::string> answer_one(platform::LocalListener& listener, std::string answer) {
    LineStream client((co_await listener.accept()).value());
    const auto heard = co_await client.read_line();
    co_await client.write(answer);
    if (answer.empty()) co_await client.ended();  // silent
    co_return heard.value();
}

template <class T>
struct Exchange {
    std::string heard;
    T result;
    Duration took;
};
template <class T>
Task<Exchange<T>> exchange(Task<T> (*ask)(std::filesystem::path), std::string answer) {
    const TestFolder folder;
    auto listener = platform::LocalListener::open(folder / "pelisto.sock").value();
    const async::Instant start = MonoClock::now();
    auto [heard, result] =
        co_await async::join(answer_one(listener, std::move(answer)), ask(folder / "pelisto.sock"));
    co_return {std::move(heard), std::move(result), MonoClock::now() - start};
}

std::string text_of(const HostResult<DesktopSnapshot>& result) {
    if (!result) return result.error().text() + (result.error().can_sign_in ? " +" : "");
    return std::string(result->local_device.text());
}

const std::string kDevice = "00000000000000000000000000000001";
const std::string kSnapshot = [] {
    DesktopSnapshot made;
    made.local_device = *model::DeviceId::parse(kDevice);
    return json::write_text(made).value();
}();

TEST(Client, UnderstandsEveryAnswerToASnapshot) {
    struct Case {
        std::string answer;
        std::string result;
    };
    const std::string no_shape =
        "Yerel servis protokolü: data did not match any variant of untagged enum Reply";
    const std::string no_line = "Yerel servis bağlantısı: Incomplete or oversized JSON line";
    for (const auto& [answer, result] : {
             Case{R"({"status":"ready","desktop":)" + kSnapshot + "}\n", kDevice},
             Case{kSnapshot + "\n", kDevice},
             Case{"{\"ok\":false,\"error\":\"Olmaz.\"}\n", "Olmaz."},
             Case{"{\"status\":\"signed_out\"}\n", "Pelisto hesabınızda oturum açın."},
             Case{"{\"status\":\"signed_out\",\"message\":\"Açın.\",\"canSignIn\":true}\n", "Açın. +"},
             Case{"{\"status\":\"ready\",\"desktop\":{\"of\":\"another version\"}}\n",
                  "Yerel servis masaüstü arayüzü için gerekli canlı durum alanlarını sunmuyor."},
             Case{"{\"status\":\"loading\"}\n", "Yerel servis cihazları yüklüyor."},
             Case{"{\"status\":\"loading\",\"message\":\"Az kaldı.\"}\n", "Az kaldı."},
             Case{"{\"status\":\"stopped\"}\n", "Yerel servisin durumu: stopped"},
             Case{"{\"status\":\"ready\",\"canSignIn\":\"yes\"}\n", no_shape},
             Case{"7\n", no_shape},
             Case{"{\"status\":\"loading\"}", no_line},
             Case{"{\"status\":\"loading\"}" + std::string((1 << 20) - 21, ' ') + "\n",
                  "Yerel servis cihazları yüklüyor."},
             Case{"{\"status\":\"loading\"}" + std::string((1 << 20) - 20, ' ') + "\n", no_line},
             Case{"", "Yerel servis zamanında yanıt vermedi."},
         }) {
        const auto done = play(exchange(&snapshot, answer));
        EXPECT_EQ(done.heard, R"({"op":"snapshot"})");
        EXPECT_EQ(text_of(done.result), result) << answer.substr(0, 80);
        EXPECT_EQ(done.took, answer.empty() ? 4s : 0s);
    }
}

Task<HostResult<DesktopSnapshot>> set_up_pam(std::filesystem::path socket) {
    return execute(std::move(socket), desktop_command::Setup(DesktopSetupStep::Pam));
}
TEST(Client, GivesACommandMoreTimeThanTheDaemonDoes) {
    const auto done = play(exchange(&set_up_pam, R"({"error":7,"snapshot":)" + kSnapshot + "}\n"));
    EXPECT_EQ(done.heard, R"({"op":"desktop_command","command":{"kind":"setup","step":"pam"}})");
    EXPECT_EQ(text_of(done.result), kDevice);
    EXPECT_EQ(play(exchange(&set_up_pam, "")).took, 127s);
}

Task<Result<void, std::string>> ring(std::filesystem::path socket) {
    return request_action(std::move(socket), request::DeviceAction(*model::DeviceId::parse(kDevice),
                                                                   ui_core::DeviceAction::Ring));
}
TEST(Client, TellsWhyAnActionWasRefused) {
    struct Case {
        std::string answer;
        std::string error;
    };
    for (const auto& [answer, error] : {
             Case{"{\"ok\":true}\n", ""},
             Case{"{\"ok\":false,\"error\":\"Olmaz.\"}\n", "Olmaz."},
             Case{"{\"ok\":\"true\"}\n", "action failed"},
             Case{"[]\n", "action failed"},
             Case{"{\"ok\":true}", "invalid local reply"},
             Case{"?\n", "syntax error at line 1, column 1: invalid literal"},
             Case{"", "Yerel servis zamanında yanıt vermedi."},
         }) {
        const auto done = play(exchange(&ring, answer));
        EXPECT_EQ(done.heard, R"({"op":"device_action","device":")" + kDevice + R"(","action":"ring"})");
        EXPECT_EQ(done.result ? "" : done.result.error(), error);
        EXPECT_EQ(done.took, answer.empty() ? 18s : 0s);
    }
}

Task<Result<SshConnection, std::string>> reach(std::filesystem::path socket) {
    return open_ssh(std::move(socket), *model::DeviceId::parse(kDevice));
}
TEST(Client, KeepsTheBytesThatFollowTheAnswer) {
    EXPECT_EQ(play(exchange(&reach, "{\"ok\":false}\n")).result.error(), "SSH proxy request refused");
    EXPECT_EQ(play(exchange(&reach, "{\"ok\":true" + std::string(16'400, ' ') + "}\n")).result.error(),
              "incomplete SSH proxy reply");
    play([]() -> Task<> {
        const auto done = co_await exchange(&reach, "{\"ok\":true}\nSSH-2.0\n...");
        EXPECT_EQ(done.heard, R"({"op":"ssh_proxy","peer":")" + kDevice + R"("})");
        EXPECT_EQ(done.result.value().received, "SSH-2.0\n...");
    }());
}

Task<> be_busy() {
    const TestFolder folder;
    const auto socket = folder / "pelisto.sock";
    EXPECT_EQ(text_of(co_await snapshot(socket)), "Yerel servis bağlantısı: Servis çalışmıyor.");

    // One place to wait, and nobody who lets in.
    const async::Stream crowded(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{.sun_family = AF_UNIX};
    std::ranges::copy(socket.native(), address.sun_path);
    EXPECT_EQ(::bind(crowded.descriptor(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(::listen(crowded.descriptor(), 0), 0);
    auto first = co_await connect(socket);
    EXPECT_TRUE(first);

    const async::Instant start = MonoClock::now();
    EXPECT_EQ((co_await connect(socket)).error(), std::errc::resource_unavailable_try_again);
    EXPECT_EQ(MonoClock::now() - start, 3s);
}
TEST(Client, WaitsForABusyDaemonOnly) {
    play(be_busy());
}

}  // namespace
}  // namespace pelisto::ipc
