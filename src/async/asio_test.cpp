/*
 * Drives bridged socket operations over the loopback interface through each way they can end: with
 * a value, with an error, by a time limit, and by being dropped while already ending. A shared
 * counter, raised while a client coroutine's body is alive, shows whether each one has unwound.
 */
#include "async/asio.h"

#include "async/async.h"
#include "async/testing.h"

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

// Not copyable, so that each increment has exactly one decrement. In ask it is declared before the
// socket and so goes after it.
struct Counted {
    explicit Counted(std::shared_ptr<int> its_alive) : alive(std::move(its_alive)) { ++*alive; }
    ~Counted() { --*alive; }
    Counted(const Counted&) = delete;
    std::shared_ptr<int> alive;
};

// Sends a greeting to a server and reads its answer; a server that never answers keeps it waiting.
boost::asio::awaitable<std::string> ask(std::uint16_t port, std::shared_ptr<int> alive) {
    const Counted counted(std::move(alive));
    tcp::socket socket(co_await boost::asio::this_coro::executor);
    co_await socket.async_connect({boost::asio::ip::address_v4::loopback(), port},
                                  boost::asio::use_awaitable);
    co_await boost::asio::async_write(socket, boost::asio::buffer("hello", 5), boost::asio::use_awaitable);
    std::string answer(5, ' ');
    co_await boost::asio::async_read(socket, boost::asio::buffer(answer), boost::asio::use_awaitable);
    co_return answer;
}

boost::asio::awaitable<void> echo_once(std::shared_ptr<tcp::acceptor> acceptor) {
    tcp::socket socket = co_await acceptor->async_accept(boost::asio::use_awaitable);
    // The string's length sets how much is read: async_read completes only once all five bytes,
    // the length of "hello", are there.
    std::string text(5, ' ');
    co_await boost::asio::async_read(socket, boost::asio::buffer(text), boost::asio::use_awaitable);
    co_await boost::asio::async_write(socket, boost::asio::buffer(text), boost::asio::use_awaitable);
}

std::shared_ptr<tcp::acceptor> listen() {
    // Port 0 lets the system pick a free one. The socket listens from here on, so clients can
    // connect before anything accepts them.
    return std::make_shared<tcp::acceptor>(Loop::current().state().io,
                                           tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0));
}

Task<> bridge(std::shared_ptr<int> alive) {
    const Loop::HoldClock hold;
    const auto server = listen();
    const std::uint16_t port = server->local_endpoint().port();
    // Neither side can finish without the other, so both must be polled together.
    const auto both = co_await join(from_asio(ask(port, alive)), from_asio(echo_once(server)));
    EXPECT_EQ(std::get<0>(both), "hello");
    // With the listener closed, the same port refuses the next connection. The exception passes
    // through the bridge's record and is rethrown by take().
    server->close();
    const auto refused = co_await guarded(from_asio(ask(port, alive)));
    EXPECT_NE(refused.error_text(), "");
}

Task<> ask_a_silent_server(std::shared_ptr<int> alive) {
    const auto server = listen();
    // Connecting and sending succeed without an accept; the read is what waits until the limit
    // drops it.
    const auto late = co_await with_timeout(30s, from_asio(ask(server->local_endpoint().port(), alive)));
    EXPECT_FALSE(late);
}

boost::asio::awaitable<void> accept(std::shared_ptr<tcp::acceptor> acceptor) {
    co_await acceptor->async_accept(boost::asio::use_awaitable);
}

Task<> drop_what_is_ending() {
    const auto server = listen();
    std::optional<Bridged<void>> accepting(from_asio(accept(server)));
    const auto early = co_await with_timeout(1s, *accepting);
    EXPECT_FALSE(early);
    server->close();
    // Closing has aborted the accept, but its handler cannot run before this coroutine suspends.
    // The bridge therefore still counts as running and posts a cancellation to an operation that
    // is already ending; the sleep lets both play out.
    accepting.reset();
    co_await sleep(1s);
}

TEST(Bridge, OperationsOfTheReactorCanBeDroppedAtAnyMoment) {
    const auto alive = std::make_shared<int>(0);
    {
        Loop loop(Loop::Time::Virtual);
        loop.run(bridge(alive));
        EXPECT_EQ(*alive, 0);
    }
    Loop(Loop::Time::Virtual).run(drop_what_is_ending());
    // What was dropped has unwound when its loop has gone.
    testing::abandon_everywhere([&] { return ask_a_silent_server(alive); }, [] {});
    EXPECT_EQ(*alive, 0);
}

}  // namespace
}  // namespace pelisto::async
