/*
 * Tests the callback's rules on bare queries and then the server over real sockets, with clients
 * and server in one event loop on virtual time. connect() opens a connection, ask() sends one
 * request and reads to the end, and visit() does so at the callback's path. The coroutines start
 * wait() in the background before they visit, since nothing is accepted until it runs. What they
 * look at is the raw answers, whether the wait still runs, and what it ends with.
 */
#include "cloud/loopback.h"

#include "async/async.h"
#include "async/stream.h"
#include "async/testing.h"
#include "cloud/url.h"

#include <array>

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using ::testing::StartsWith;

// Folds the three results into one string. The expected state has a plus sign in it, so the cases
// also show that it is compared after decoding.
std::string outcome(const std::string& query) {
    const auto result = parse_callback(query, "s+1");
    if (!result) return "rejected";
    return *result ? "code " + **result : result->error().debug_text();
}

TEST(Callback, CountsOnlyWithItsStateAndOneAnswer) {
    // %2B decodes to the plus sign, while a bare + is a space: that is why "state=s+1" is rejected
    // below, and why the code "+4%2Fx" comes out as " 4/x", space included.
    const std::string state = "state=s%2B1";
    EXPECT_EQ(outcome(state + "&code=+4%2Fx&scope=a"), "code  4/x");
    EXPECT_EQ(outcome(state + "&error=access_denied"), "SignInCancelled");
    // In this order: no state or a wrong one, names given twice, then neither or both of code and
    // error, and blank codes, the last with a space outside ASCII.
    for (const std::string& bad : std::vector<std::string>{
             "", state, "code=4", "state=s+1&code=4", "state=s%2B2&code=4", "state=s%2B11&code=4",
             state + "&" + state + "&code=4", state + "&code=4&code=4", state + "&code=4&x=1&x=1",
             state + "&error=", state + "&code=4&error=x", state + "&code=", state + "&code=%20%E2%80%83"}) {
        EXPECT_EQ(outcome(bad), "rejected") << bad;
    }

    // The longest code has 4096 characters; one more is rejected.
    const std::string longest = std::string(4096, 'c');
    EXPECT_EQ(outcome(state + "&code=" + longest), "code " + longest);
    EXPECT_EQ(outcome(state + "&code=c" + longest), "rejected");
    // An unknown field is ignored and so can fill the query up to exactly 8192 characters, and
    // then to one more.
    const std::string full = state + "&code=4&x=";
    EXPECT_EQ(outcome(full + std::string(8192 - full.size(), 'x')), "code 4");
    EXPECT_EQ(outcome(full + std::string(8193 - full.size(), 'x')), "rejected");
}

TEST(Loopback, NeedsRandomness) {
    // bind() takes its io_context from the current loop, so there has to be one, though nothing
    // runs on it.
    const async::Loop loop(async::Loop::Time::Virtual);
    EXPECT_EQ(random_token()->size(), 43);
    EXPECT_NE(random_token(), random_token());
    const RandomSource none = [](std::span<std::uint8_t>) { return false; };
    EXPECT_EQ(random_token(none).error(), CloudFailure::Unexpected);
    EXPECT_EQ(Loopback::bind(none).error(), CloudFailure::Unexpected);
}

std::optional<async::Stream> connect(const Loopback& loopback) {
    const Url url = *Url::parse(loopback.redirect_address());
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(url.port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // The system completes this from the listen queue, without the server's coroutine having a
    // turn. So a blocking connect doesn't hang the single thread, and many can follow each other.
    const int connected = ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    async::Stream stream(socket);
    if (connected != 0) return std::nullopt;
    return stream;
}

// Gives the whole answer.
async::Task<std::string> ask(const Loopback& loopback, std::string method, std::string target) {
    auto connection = connect(loopback);
    // How a test sees that the port has been closed.
    if (!connection) co_return "nobody listens";
    async::Stream& stream = *connection;
    const std::string request = method + " " + target + " HTTP/1.1\r\nHost: localhost\r\n\r\n";
    co_await stream.write_some(bytes_of(request));
    std::string answer;
    std::array<std::uint8_t, 1000> bytes{};
    for (;;) {
        const std::ptrdiff_t size = co_await stream.read_some(bytes);
        // The server stops sending after its one answer, which ends this with 0. A connection
        // dropped without an answer gives an empty string.
        if (size <= 0) break;
        answer += text_of(ByteView(bytes).first(static_cast<std::size_t>(size)));
    }
    co_return answer;
}

// The same for a request like "GET /?state=7", after the path of the callback.
async::Task<std::string> visit(const Loopback& loopback, std::string method, std::string_view rest) {
    return ask(loopback, std::move(method),
               Url::parse(loopback.redirect_address())->path + std::string(rest));
}

// Spells out the headers in the order in which they are sent, for an exact comparison. The length
// comes from text and the content from body, which differ for a HEAD.
std::string page(std::string_view status, std::string_view text, std::string_view body) {
    return "HTTP/1.1 " + std::string(status) +
           "\r\nContent-Type: text/plain; charset=utf-8\r\nCache-Control: no-store\r\n"
           "content-security-policy: default-src 'none'; frame-ancestors 'none'\r\nreferrer-policy: "
           "no-referrer\r\n"
           "Connection: close\r\nContent-Length: " +
           std::to_string(text.size()) + "\r\n\r\n" + std::string(body);
}

async::Task<> receive_a_callback() {
    auto loopback = Loopback::bind();
    auto waiting = async::start(loopback->wait());
    constexpr std::string_view kAccepted = "You can close this tab and return to Pelisto.";
    constexpr std::string_view kRejected = "This sign-in callback was rejected. Return to Pelisto.";
    const std::string rejected = page("400 Bad Request", kRejected, kRejected);

    co_await async::sleep(1s);  // the person reads the page
    const std::string good = "?code=4&state=" + loopback->state();
    EXPECT_EQ(co_await visit(*loopback, "GET", ""), rejected);
    EXPECT_EQ(co_await visit(*loopback, "GET", "?code=4"), rejected);
    // The extra slash makes the path "/oauth/callback/", which is not the callback's.
    EXPECT_THAT(co_await visit(*loopback, "GET", "/" + good), StartsWith("HTTP/1.1 404 "));
    // Has the right state and a code, but the method is checked before the query is read, so it
    // decides nothing.
    EXPECT_THAT(co_await visit(*loopback, "POST", good), StartsWith("HTTP/1.1 405 "));
    EXPECT_EQ(co_await visit(*loopback, "HEAD", "?"), page("400 Bad Request", kRejected, ""));
    // The visits so far were turned away, and none has ended the wait.
    EXPECT_TRUE(waiting.is_running());

    EXPECT_EQ(co_await visit(*loopback, "GET", good), page("200 OK", kAccepted, kAccepted));
    EXPECT_EQ(co_await waiting, "4");
    // wait() closes the port before it returns, so by now a connection is refused.
    EXPECT_EQ(co_await visit(*loopback, "GET", good), "nobody listens");
}

// The page's address has the state in it, which only the person's browser may learn.
async::Task<> lead_on() {
    auto loopback = Loopback::bind();
    const std::string page = "https://provider/?state=" + loopback->state();
    const std::string address = *loopback->lead_to(page);
    EXPECT_FALSE(address.contains(loopback->state()));
    const auto waiting = async::start(loopback->wait());
    const std::string path = Url::parse(address)->path;
    EXPECT_THAT(co_await ask(*loopback, "GET", "/"), StartsWith("HTTP/1.1 404 "));
    // Comes before the GET on purpose: the redirect that follows shows that a HEAD doesn't use the
    // page up.
    EXPECT_THAT(co_await ask(*loopback, "HEAD", path), StartsWith("HTTP/1.1 400 "));
    EXPECT_THAT(
        co_await ask(*loopback, "GET", path),
        ::testing::AllOf(
            StartsWith("HTTP/1.1 303 "), ::testing::HasSubstr("\r\nCache-Control: no-store\r\n"),
            ::testing::HasSubstr("\r\nLocation: https://provider/?state=" + loopback->state() + "\r\n")));
    // Used up, yet still known: 400 here, where the unknown "/" got 404.
    EXPECT_THAT(co_await ask(*loopback, "GET", path), StartsWith("HTTP/1.1 400 "));

    // Whoever wants the page again gets it, also where the browser is slow with the address before.
    const std::string second = Url::parse(*loopback->lead_to(page))->path;
    const std::string third = Url::parse(*loopback->lead_to(page))->path;
    EXPECT_THAT(co_await ask(*loopback, "GET", path), StartsWith("HTTP/1.1 400 "));
    // Taken in reverse order, to show that a newer address doesn't end an older one.
    EXPECT_THAT(co_await ask(*loopback, "GET", third), StartsWith("HTTP/1.1 303 "));
    EXPECT_THAT(co_await ask(*loopback, "GET", second), StartsWith("HTTP/1.1 303 "));
    EXPECT_TRUE(waiting.is_running());
}

TEST(Loopback, LeadsToThePageOnce) {
    async::Loop(async::Loop::Time::Virtual).run(lead_on());
}

async::Task<> wait_in_vain() {
    // There is no lead_to() here, so the patience counts from bind(). On virtual time the three
    // minutes come out exactly.
    auto loopback = Loopback::bind();
    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ((co_await loopback->wait()).error(), CloudFailure::SignInCancelled);
    EXPECT_EQ(async::MonoClock::now() - start, 180s);
}

// While it lives, this process can open nothing more.
struct NoDescriptors {
    NoDescriptors() {
        ::getrlimit(RLIMIT_NOFILE, &before);
        // dup() gives the lowest free number, so all below it are taken. With 0 to 9 in use it
        // gives 10, and a limit of 10 allows no number above 9. Only the soft limit is lowered, so
        // the destructor can raise it again.
        const int next = ::dup(0);
        ::close(next);
        const rlimit full{static_cast<rlim_t>(next), before.rlim_max};
        EXPECT_EQ(::setrlimit(RLIMIT_NOFILE, &full), 0);
    }
    // A copy would restore the limit when it goes, while the other still counts on it.
    NoDescriptors(const NoDescriptors&) = delete;
    NoDescriptors& operator=(const NoDescriptors&) = delete;
    ~NoDescriptors() { ::setrlimit(RLIMIT_NOFILE, &before); }

    rlimit before{};
};

async::Task<> meet_others() {
    auto loopback = Loopback::bind();
    auto waiting = async::start(loopback->wait());
    co_await async::sleep(1s);  // the person reads the page
    const std::string good = "?code=4&state=" + loopback->state();
    // Only root can take on another user's ID, so without it this part is skipped.
    if (::geteuid() == 0) {
        EXPECT_EQ(::seteuid(65534), 0);  // another user of the machine, who knows the state
        auto visiting = async::start(visit(*loopback, "GET", good));
        // Lets the visit open its connection while the other ID is in force. After that the ID is
        // changed back, as the server runs in this same process.
        co_await async::yield();
        EXPECT_EQ(::seteuid(0), 0);
        EXPECT_EQ(co_await visiting, "") << "turned away without a word";
    }

    // More than the 32 that are served at a time. They send nothing, so they go in rounds of 32 as
    // their 10 seconds run out: three full rounds, then the last 4 together with the real visit,
    // well within the three minutes.
    std::vector<std::optional<async::Stream>> silent;
    for (int i = 0; i < 100; ++i) silent.push_back(connect(*loopback));
    {
        // accept() fails meanwhile, and serve() has to go on trying after each pause instead of
        // ending.
        const NoDescriptors none;  // so that nobody can be let in, for a while
        co_await async::sleep(1s);
    }
    EXPECT_THAT(co_await visit(*loopback, "GET", good), StartsWith("HTTP/1.1 200 "));
    EXPECT_EQ(co_await waiting, "4");
}

// Nobody but the person's own programs decides who signs in, and nobody keeps the browser out.
TEST(Loopback, LetsOthersNeitherInNorInTheWay) {
    async::Loop(async::Loop::Time::Virtual).run(meet_others());
}

TEST(Loopback, WaitsForTheBrowser) {
    async::Loop(async::Loop::Time::Virtual).run(receive_a_callback());
    async::Loop(async::Loop::Time::Virtual).run(wait_in_vain());
    async::testing::abandon_everywhere(receive_a_callback, [] {});
}

}  // namespace
}  // namespace pelisto::cloud
