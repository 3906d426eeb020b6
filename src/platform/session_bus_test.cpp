/*
 * Tries SessionBus against a test bus and against a socket that never answers. speak takes one
 * connection through its life in order: a question answered, one refused, a large one, a signal,
 * and at last the loss of the bus, which it causes by dropping the server it was lent. ask_in_vain
 * checks the time limit.
 */
#include "platform/session_bus.h"

#include "platform/local_socket.h"
#include "platform/session_bus_testing.h"

#include <chrono>
#include <cstdlib>
#include <optional>
#include <utility>

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

using async::Loop;
using async::Task;
using namespace std::chrono_literals;

// The bus answers this one itself, so no other program is needed.
constexpr BusMethod kOwner{"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
                           "NameHasOwner"};
constexpr BusMethod kNobody{"org.example.Nobody", "/", "org.example.Nobody", "Ask"};

std::error_code error_of(const SystemResult<BusMessage>& answer) {
    // Success becomes the empty code, which equals none of the errors expected here.
    return answer ? std::error_code() : answer.error();
}

Task<> speak(std::optional<testing::TestBus>& server) {
    SessionBus bus = SessionBus::open().value();
    BusMessage question = bus.call(kOwner);
    EXPECT_GE(sd_bus_message_append(question.get(), "s", "org.freedesktop.DBus"), 0);
    const auto answer = co_await bus.ask(std::move(question));
    EXPECT_TRUE(answer);
    // sd-bus stores a boolean as an int; a bool would be too small.
    int owned = 0;
    EXPECT_GT(sd_bus_message_read(answer->get(), "b", &owned), 0);
    EXPECT_TRUE(owned);

    const auto refused = co_await bus.ask(bus.call(kNobody));
    EXPECT_EQ(error_of(refused), std::errc::host_unreachable);

    // More than the socket holds: the rest goes out when there is room.
    const std::string text(5'000'000, 'a');
    question = bus.call(kOwner);
    EXPECT_GE(sd_bus_message_append(question.get(), "s", text.c_str()), 0);
    // Only that an answer comes matters here, not what it says about such a name.
    const auto large = co_await bus.ask(std::move(question));
    EXPECT_TRUE(large);

    // Declared before the slot, so it is still there when the slot is dropped.
    async::Notify heard;
    const BusSlot listening = bus.listen("type='signal',member='NameOwnerChanged'", heard);
    // A new connection gets a name of its own, which the bus announces with NameOwnerChanged.
    const SessionBus other = SessionBus::open().value();
    co_await heard.notified();

    server.reset();
    co_await bus.lost();
    const auto late = co_await bus.ask(bus.call(kOwner));
    EXPECT_FALSE(late);
}

TEST(SessionBus, CarriesQuestionsAnswersAndSignals) {
    std::optional<testing::TestBus> server(std::in_place);
    Loop loop;
    loop.run(speak(server));
    // speak has dropped the server, so there is nothing left to connect to.
    EXPECT_FALSE(SessionBus::open());
}

Task<> ask_in_vain() {
    SessionBus bus = SessionBus::open().value();
    const auto answer = co_await bus.ask(bus.call(kOwner), 5s);
    EXPECT_EQ(error_of(answer), std::errc::timed_out);
}

// A bus that takes the connection and then says nothing, as when its machine is too busy.
TEST(SessionBus, WaitsForNobodyLongerThanItWasAsked) {
    const pelisto::testing::TestFolder folder;
    const std::string path = folder / "bus";
    sockaddr_un address{.sun_family = AF_UNIX};
    // At most one byte less than the field is copied, which leaves a zero at its end.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const int listener = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(::bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    // Nobody calls accept, but the kernel completes connections that fit the queue. So open
    // succeeds, and the silence shows only at the question.
    ASSERT_EQ(::listen(listener, 5), 0);
    ::setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + path).c_str(), 1);

    Loop loop(Loop::Time::Virtual);
    loop.run(ask_in_vain());
    ::close(listener);
}

}  // namespace
}  // namespace pelisto::platform
