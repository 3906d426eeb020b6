/*
 * Runs the client from http_client() against small servers on loopback sockets, in the same loop
 * as the test. A Scene starts a Server whose script says which connections to take and what to
 * answer on each. The test then awaits ask(), which boils the outcome down to a short text, and
 * looks into Server::requests for what arrived. Time is the loop's virtual one, by which the waits
 * of 30 and 61 seconds are measured. The getaddrinfo at the end stands in for the system's in the
 * whole test program and works with name_server.
 */
#include "cloud/http_client.h"

#include "async/asio.h"
#include "async/async.h"
#include "async/testing.h"

#include <atomic>
#include <semaphore>
#include <string_view>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::ip::tcp;

// Operations give their error back as the first element of a tuple instead of throwing it, so a
// connection that breaks is an ordinary result here.
constexpr auto kWithError = asio::as_tuple(asio::use_awaitable);

// Does not answer for silent.example until it is told to; here.example is this machine.
struct NameServer {
    // Counted on the thread that looks names up and read on the test's own, hence atomic.
    std::atomic<int> asked = 0;
    // Starts at zero, so a look-up of silent.example blocks until the test releases it.
    std::counting_semaphore<> answers{0};
} name_server;

struct Identity {
    std::string certificate;
    std::string key;
};

// The writer has to return 1, as OpenSSL's PEM functions do on success.
std::string pem(const std::function<int(BIO*)>& write) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> out(BIO_new(BIO_s_mem()), BIO_free);
    EXPECT_EQ(write(out.get()), 1);
    char* text = nullptr;
    const long size = BIO_get_mem_data(out.get(), &text);
    // The pointer leads into the BIO's own memory, so the text is copied before the BIO is freed.
    return {text, static_cast<std::size_t>(size)};
}

// A server's certificate that vouches for itself, so that it serves as a root too.
Identity identity_of(const std::string& subject) {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
    X509_set_version(certificate.get(), X509_VERSION_3);
    // Seconds relative to the system's time: valid from an hour ago until an hour from now.
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
    X509_set_pubkey(certificate.get(), key.get());
    // Takes OpenSSL's notation for alternative names, such as "DNS:here.example".
    X509_EXTENSION* name = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, subject.c_str());
    // The certificate gets a copy of the extension, which is why the original is freed next.
    X509_add_ext(certificate.get(), name, -1);
    X509_EXTENSION_free(name);
    // Comes last, because the signature covers everything set above.
    X509_sign(certificate.get(), key.get(), EVP_sha256());
    return {pem([&](BIO* out) { return PEM_write_bio_X509(out, certificate.get()); }), pem([&](BIO* out) {
                return PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
            })};
}

const std::string kHi = "HTTP/1.1 200 OK\r\ncontent-length: 2\r\n\r\nhi";
const std::string kSilence = "silence";  // until the client has gone

// Takes one connection after the other and gives the answers that were written down for it, then closes it.
struct Server {
    using Answers = std::vector<std::string>;

    // Needs a running loop, whose io the acceptor uses. Port 0 lets the system pick a free port,
    // which url() reads back.
    explicit Server(std::vector<Answers> its_script, const Identity* identity = nullptr)
        : script(std::move(its_script)),
          acceptor(async::Loop::current().state().io, tcp::endpoint(asio::ip::address_v4::loopback(), 0)),
          tls(asio::ssl::context::tls_server),
          secure(identity != nullptr) {
        if (!identity) return;
        tls.use_certificate(asio::buffer(identity->certificate), asio::ssl::context::pem);
        tls.use_private_key(asio::buffer(identity->key), asio::ssl::context::pem);
    }

    // Another host changes only the name in the URL; the port stays this server's, so the name has
    // to resolve to this machine.
    Url url(std::string path = "/", std::string host = "127.0.0.1") const {
        return {.secure = secure,
                .host = std::move(host),
                .port = acceptor.local_endpoint().port(),
                .path = std::move(path)};
    }

    // One entry for each connection, and in it one text for each request on that connection.
    std::vector<Answers> script;
    tcp::acceptor acceptor;
    asio::ssl::context tls;
    bool secure;
    // In order of arrival over all connections, with "gone" added where a silent answer ended.
    std::vector<std::string> requests;
};

template <class Stream>
asio::awaitable<void> answer(Stream& stream, std::shared_ptr<Server> server, Server::Answers answers) {
    // Outlives the single request, since a read may already take in bytes of the next one.
    boost::beast::flat_buffer buffer;
    for (const std::string& text : answers) {
        http::request<http::string_body> request;
        const auto [error, size] = co_await http::async_read(stream, buffer, request, kWithError);
        // The client has closed or sent something unreadable; the answers left for this connection
        // are dropped.
        if (error) co_return;
        std::ostringstream seen;
        // Beast writes the parsed request out again, so this is its serialised form and not the
        // raw bytes.
        seen << request;
        server->requests.push_back(seen.str());
        if (text == kSilence) {
            // Nothing is sent, so this read only ends when the client gives up the connection or
            // sends more.
            co_await http::async_read(stream, buffer, request, kWithError);
            server->requests.emplace_back("gone");
        } else {
            co_await asio::async_write(stream, asio::buffer(text), kWithError);
        }
    }
}

asio::awaitable<void> serve(std::shared_ptr<Server> server) {
    for (const Server::Answers& answers : server->script) {
        auto [error, socket] = co_await server->acceptor.async_accept(kWithError);
        if (error) co_return;
        // Made anew for each connection; leaving the loop body destroys it and closes the socket.
        // Without TLS only its inner socket is used.
        asio::ssl::stream<tcp::socket> stream(std::move(socket), server->tls);
        if (!server->secure) {
            co_await answer(stream.next_layer(), server, answers);
            continue;
        }
        // A client that rejects the certificate breaks off here. That uses up the script's entry
        // but records no request.
        const auto [refused] = co_await stream.async_handshake(asio::ssl::stream_base::server, kWithError);
        if (!refused) co_await answer(stream, server, answers);
    }
}

// What came back, in a few words.
async::Task<std::string> ask(std::shared_ptr<HttpTransport> http, HttpRequest request) {
    const auto response = co_await http->send(std::move(request));
    if (!response) co_return response.error().debug_text();
    // With an empty body the text ends in the space, as in "302 ".
    co_return std::to_string(response->status) + " " + (response->complete ? response->body : "cut off");
}

struct Scene {
    explicit Scene(std::vector<Server::Answers> script, const Identity* identity = nullptr)
        : server(std::make_shared<Server>(std::move(script), identity)),
          serving(async::start(run(server))) {}

    static async::Task<> run(std::shared_ptr<Server> server) { co_await async::from_asio(serve(server)); }

    // The order matters: serving is started with server, so server has to be initialised first,
    // and serving is destroyed before the other two.
    std::shared_ptr<Server> server;
    std::shared_ptr<HttpTransport> http = http_client();
    async::Running<void> serving;
};

void play(async::Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

async::Task<> send_several() {
    Scene scene(
        {{"HTTP/1.1 302 Found\r\nlocation: /elsewhere\r\ncontent-length: 0\r\n\r\n", kHi, kHi}, {kHi}});
    const std::vector<std::string>& seen = scene.server->requests;
    const std::string host = scene.server->url().authority();

    HttpRequest request = post_form(scene.server->url("/token"), {{"a", "b c"}});
    request.bearer = "secret";
    // The redirect is handed back as it came; the next request recorded is /list, not /elsewhere.
    EXPECT_EQ(co_await ask(scene.http, request), "302 ");
    // The space in "b c" becomes a plus, so the body a=b+c has the 5 bytes that Content-Length
    // states.
    EXPECT_EQ(seen.at(0),
              "POST /token HTTP/1.1\r\nHost: " + host +
                  "\r\nAccept: */*\r\nAuthorization: Bearer secret\r\n"
                  "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: 5\r\n\r\na=b+c");
    EXPECT_EQ(co_await ask(scene.http, get(scene.server->url("/list"))), "200 hi");
    EXPECT_EQ(seen.at(1), "GET /list HTTP/1.1\r\nHost: " + host + "\r\nAccept: */*\r\n\r\n");

    // A minute without a request closes the connection; the next one opens another.
    co_await async::sleep(61s);
    EXPECT_EQ(co_await ask(scene.http, get(scene.server->url())), "200 hi");
    EXPECT_EQ(seen.size(), 3);

    // Nothing may reach the wire that says something else there.
    request.bearer = "secret\r\nx-other: 1";
    EXPECT_EQ(co_await ask(scene.http, request), "Unexpected");
    EXPECT_EQ(co_await ask(scene.http, get(scene.server->url("/ HTTP/1.1\r\n\r\n"))), "Unexpected");
    // Still the three from before: both requests were turned down without being sent.
    EXPECT_EQ(seen.size(), 3);
}

TEST(HttpClient, SendsWhatIsAskedOverKeptConnections) {
    play(send_several());
}

async::Task<> read_dates() {
    const auto dated = [](const std::string& date) {
        return "HTTP/1.1 200 OK\r\ndate: " + date + "\r\ncontent-length: 0\r\n\r\n";
    };
    Scene scene(
        {{dated("Thu, 29 Feb 2024 23:59:60 GMT"), dated("yesterday"), dated("2024-02-29T00:00:00Z"), kHi}});
    const HttpRequest request = get(scene.server->url());
    // Second 60 is a leap second and counts as the next midnight, which after 29 February 2024 is
    // 1 March.
    EXPECT_EQ((co_await scene.http->send(request))->date, Timestamp::parse("2024-03-01T00:00:00Z").value());
    // A word, a date in another notation and no date at all are each treated as no date.
    for (int i = 0; i < 3; ++i) EXPECT_EQ((co_await scene.http->send(request))->date, std::nullopt);
}

TEST(HttpClient, TellsWhenAServerAnswered) {
    play(read_dates());
}

async::Task<> read_wishes() {
    const auto busy = [](const std::string& wish) {
        return "HTTP/1.1 429 Busy\r\ndate: Sun, 06 Nov 1994 08:49:37 GMT\r\nretry-after: " + wish +
               "\r\ncontent-length: 0\r\n\r\n";
    };
    Scene scene({{busy("120"), busy("Sun, 06 Nov 1994 08:50:07 GMT"), busy("Sun, 06 Nov 1994 08:49:07 GMT"),
                  busy("4294967295"), busy("Fri, 31 Dec 9999 23:59:59 GMT"), busy("-5"), busy("soon"),
                  busy("99999999999999999999"), kHi}});
    const HttpRequest request = get(scene.server->url());
    std::vector<Duration> wishes;
    for (int i = 0; i < 9; ++i) wishes.push_back((co_await scene.http->send(request))->wished_pause);
    // Plain numbers are seconds. Dates are measured from the answer's own date, 08:49:37: 08:50:07
    // gives 30s, 08:49:07 gives -30s, and the year 9999 is capped at the longest Duration. A
    // negative number, a word, twenty digits and a missing header all give zero.
    EXPECT_EQ(wishes,
              (std::vector<Duration>{2min, 30s, -30s, 4'294'967'295s, Duration::max(), 0s, 0s, 0s, 0s}));
}

TEST(HttpClient, TellsHowLongAServerWishesToBeLeftAlone) {
    play(read_wishes());
}

async::Task<> meet_bad_servers() {
    Scene scene({{kHi, ""},  // closes instead of answering, on a connection that was in use
                 {kHi},
                 {""},  // the same on a new one
                 {"HTTP/1.1 403 Forbidden\r\ncontent-length: 20\r\n\r\ncut"},
                 {"nonsense"},
                 {kSilence},
                 {"HTTP/1.1 200 OK\r\ncontent-length: 99999999999\r\n\r\n"}});
    const HttpRequest request = get(scene.server->url());
    EXPECT_EQ(co_await ask(scene.http, request), "200 hi");
    // The kept connection closes without an answer, so the client repeats the request on a new one
    // and gets the second connection's answer.
    EXPECT_EQ(co_await ask(scene.http, request), "200 hi");
    // Here the connection that fails is new, and the request is not repeated.
    EXPECT_EQ(co_await ask(scene.http, request), "NetworkUnavailable");
    // Three of the 20 promised bytes arrive. The status is still reported, with the body marked as
    // incomplete.
    EXPECT_EQ(co_await ask(scene.http, request), "403 cut off");
    EXPECT_EQ(co_await ask(scene.http, request), "NetworkUnavailable");

    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(co_await ask(scene.http, request), "NetworkUnavailable");
    // The client gives up on a silent server after 30 seconds; virtual time lets the test ask for
    // exactly that.
    EXPECT_EQ(async::MonoClock::now() - start, 30s);
    EXPECT_EQ(co_await ask(scene.http, request), "200 cut off");
    // Two requests on the first connection and one on each of the next five make indexes 0 to 6,
    // so the end of the silence is entry 7.
    EXPECT_EQ(scene.server->requests.at(7), "gone");

    // Nobody listens on the port any more, so connecting itself fails.
    scene.server->acceptor.close();
    EXPECT_EQ(co_await ask(scene.http, request), "NetworkUnavailable");
}

TEST(HttpClient, SaysWhatBecameOfARequest) {
    play(meet_bad_servers());
}

async::Task<> check_certificates(const Identity& identity) {
    const async::Loop::HoldClock hold;  // the name is looked up on a thread of its own
    Scene scene({{kHi}, {kHi}, {kHi}}, &identity);
    // Trusts this one certificate alone, while scene.http goes by the built-in roots.
    const auto trusting = http_client(identity.certificate);
    const Url by_name = scene.server->url("/", "here.example");
    EXPECT_EQ(co_await ask(trusting, get(by_name)), "200 hi");
    EXPECT_EQ(co_await ask(scene.http, get(by_name)), "NetworkUnavailable") << "nobody vouches for it";
    EXPECT_EQ(co_await ask(trusting, get(scene.server->url())), "NetworkUnavailable")
        << "it has another name";
    EXPECT_EQ(scene.server->requests.size(), 1);
}

TEST(HttpClient, TalksOnlyToServersThatProveTheirName) {
    // The coroutine holds the identity by reference. The temporary lives until the end of this
    // statement, in which play runs the whole test; a task kept for a later statement would be
    // left with a dangling reference.
    play(check_certificates(identity_of("DNS:here.example")));
}

async::Task<> ask_a_silent_name_server() {
    const auto http = http_client();
    const HttpRequest request = get(*Url::parse("http://silent.example/"));
    auto first = async::start(ask(http, request));
    while (name_server.asked == 0) co_await async::yield();
    // The look-up still hangs, so these ten have to fail without an answer from it.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(co_await ask(http, request), "NetworkUnavailable");
    EXPECT_EQ(co_await first, "NetworkUnavailable");
    // Frees the thread that is stuck in getaddrinfo, with plenty to spare should there be more
    // than one.
    name_server.answers.release(100);
}

TEST(HttpClient, LeavesNoLookUpsBehind) {
    async::Loop(async::Loop::Time::Virtual).run(ask_a_silent_name_server());
    // Eleven requests needed the name, yet only one call came through.
    EXPECT_EQ(name_server.asked, 1) << "for those that nobody waits for";
}

async::Task<> ask_a_silent_server() {
    // Left undisturbed, the request ends by the client's limit of 30 seconds.
    Scene scene({{kSilence}});
    EXPECT_EQ(co_await ask(scene.http, get(scene.server->url())), "NetworkUnavailable");
}

TEST(HttpClient, CanBeDroppedAtAnyMoment) {
    EXPECT_GT(async::testing::abandon_everywhere(ask_a_silent_server, [] {}), 3);
}

}  // namespace
}  // namespace pelisto::cloud

// In place of the system's.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** found) {
    using pelisto::cloud::name_server;
    if (name == std::string_view("silent.example")) {
        // Counted before blocking, because the test waits for this number to know that the look-up
        // is under way.
        ++name_server.asked;
        name_server.answers.acquire();
        return EAI_NONAME;
    }
    // A numeric address, so the system's function has no name to look up.
    if (name == std::string_view("here.example")) name = "127.0.0.1";
    // Finds the next definition after this one; a call by name would end up here again. The static
    // keeps it for later calls.
    static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
    return system(name, service, hints, found);
}
