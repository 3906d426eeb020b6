/*
 * Sends HTTP/1.1 requests with Boost.Beast and reuses connections. Client::send() turns a request
 * into an Exchange, and run() tries an idle connection to the same origin or opens a new one
 * through resolve(), open_socket() and, for secure URLs, a TLS handshake. Tasks of the async loop
 * set the time limits, while Asio coroutines do the I/O and leave their results in the shared
 * Exchange, from which send() builds the response. A reusable connection goes to the idle list,
 * which close_idle() prunes in the background.
 */
#include "cloud/http_client.h"

#include "async/asio.h"
#include "async/async.h"
#include "async/blocking.h"
#include "base/number.h"

#include <algorithm>
#include <ctime>
#include <optional>
#include <utility>
#include <vector>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/connect.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::ip::tcp;

constexpr Duration kConnectLimit = 10s;
constexpr Duration kHeadStart = 300ms;
constexpr Duration kIdleLimit = 60s;
constexpr unsigned kSilenceOfKept = 3000;  // milliseconds

constexpr auto kWithError = asio::as_tuple(asio::use_awaitable);

using Endpoints = std::vector<tcp::endpoint>;

// The TLS stream only refers to the socket beside it, so a Connection must not move once tls is
// set; shared pointers keep it in place. Being declared later, tls is also destroyed before the
// socket.
struct Connection {
    explicit Connection(tcp::socket its_socket) : socket(std::move(its_socket)) {}

    tcp::socket socket;
    std::optional<asio::ssl::stream<tcp::socket&>> tls;  // none for emulators
};

// What one request has come to. The reactor may hold it for a little longer than the task that asked.
struct Exchange {
    http::request<http::string_body> request;
    http::response_parser<http::string_body> response;
    std::shared_ptr<Connection> connection;
    bool done = false;
    bool reusable = false;
};

// An error leaves both flags false, but the parser keeps what has come so far, and run() and
// send() look at that. Bytes left in the buffer are lost with it, so a connection that had some
// can't be used for another answer.
template <class Stream>
asio::awaitable<void> talk_over(Stream& stream, Exchange& exchange) {
    const auto [write_error, written] = co_await http::async_write(stream, exchange.request, kWithError);
    if (write_error) co_return;
    boost::beast::flat_buffer buffer;
    const auto [error, size] = co_await http::async_read(stream, buffer, exchange.response, kWithError);
    exchange.done = !error;
    exchange.reusable = !error && exchange.response.keep_alive() && buffer.size() == 0;
}

asio::awaitable<void> talk(std::shared_ptr<Exchange> exchange) {
    Connection& connection = *exchange->connection;
    if (connection.tls) {
        co_await talk_over(*connection.tls, *exchange);
    } else {
        co_await talk_over(connection.socket, *exchange);
    }
}

asio::awaitable<Endpoints> look_up(std::shared_ptr<tcp::resolver> resolver, std::string host,
                                   std::uint16_t port) {
    const auto [error, found] = co_await resolver->async_resolve(host, std::to_string(port), kWithError);
    Endpoints endpoints;
    for (const auto& entry : found) endpoints.push_back(entry.endpoint());
    co_return endpoints;
}

async::Task<Endpoints> resolve(const std::string& host, std::uint16_t port) {
    boost::system::error_code no_address;
    const auto address = asio::ip::make_address(host, no_address);
    if (!no_address) co_return Endpoints{{address, port}};

    // One look-up runs at a time. Those that nobody waits for any more would hold up the others.
    const auto resolver = std::make_shared<tcp::resolver>(async::Loop::current().state().io);
    // The deleter cancels instead of freeing: when this frame ends, however it ends, the look-up
    // is called off, while the shared pointers still own the resolver.
    const std::unique_ptr<tcp::resolver, decltype([](tcp::resolver* it) { it->cancel(); })> waiting(
        resolver.get());
    co_return co_await async::from_asio(look_up(resolver, host, port));
}

// The first that takes the connection; none is a closed socket.
asio::awaitable<std::shared_ptr<tcp::socket>> connect_to(Endpoints endpoints) {
    auto socket = std::make_shared<tcp::socket>(co_await asio::this_coro::executor);
    const auto [error, endpoint] = co_await asio::async_connect(*socket, endpoints, kWithError);
    if (error) co_return nullptr;
    boost::system::error_code slower;
    std::ignore = socket->set_option(tcp::no_delay(true), slower);
    co_return socket;
}

asio::awaitable<bool> shake_hands(std::shared_ptr<Connection> connection) {
    const auto [error] =
        co_await connection->tls->async_handshake(asio::ssl::stream_base::client, kWithError);
    co_return !error;
}

// Many machines have addresses of IPv6 but no way out. So the kind that the system prefers gets a head start,
// and then the other one runs beside it.
async::Task<std::shared_ptr<tcp::socket>> open_socket(Endpoints endpoints) {
    if (endpoints.empty()) co_return nullptr;
    // Addresses of the kinds v6, v4, v6 become v6, v6 here and v4 in the second list, each in the
    // resolver's order.
    const auto others = std::ranges::stable_partition(
        endpoints, [kind = endpoints.front().protocol()](const tcp::endpoint& endpoint) {
            return endpoint.protocol() == kind;
        });
    Endpoints second(others.begin(), others.end());
    endpoints.erase(others.begin(), others.end());

    auto preferred = async::from_asio(connect_to(std::move(endpoints)));
    if (second.empty()) co_return co_await preferred;
    // No value means that the attempt is still running after 300 ms, and it goes on beside the
    // other. A null socket means that it has already failed, so only the other kind is left to
    // wait for.
    const auto early = co_await async::with_timeout(kHeadStart, preferred);
    if (early && *early) co_return *early;
    auto other = async::from_asio(connect_to(std::move(second)));
    if (early) co_return co_await other;

    auto winner = co_await async::select(preferred, other);
    const bool was_preferred = winner.index() == 0;
    auto socket = was_preferred ? std::get<0>(std::move(winner)) : std::get<1>(std::move(winner));
    // The first to finish may have finished by failing. Then the result is that of the one still
    // running.
    if (socket) co_return socket;
    if (was_preferred) co_return co_await other;
    co_return co_await preferred;
}

// A line break in a value would end its header and start another. All control characters are
// refused, tabs too, and where char is signed also the bytes above 127, which are negative there.
bool is_header_text(std::string_view text) {
    return std::ranges::all_of(text, [](char character) { return character >= ' ' && character != 127; });
}

// False where it would say something else on the wire than it was meant to.
bool write_request(HttpRequest& from, http::request<http::string_body>& to) {
    // Written out and parsed again, the URL must come back the same. A part with a delimiter in
    // the wrong place would come back as different parts.
    if (Url::parse(from.url.text()) != from.url) return false;
    if (!is_header_text(from.bearer) || !is_header_text(from.content_type)) return false;
    to.method(from.method == HttpRequest::Method::Get ? http::verb::get : http::verb::post);
    to.target(from.url.target());
    to.set(http::field::host, from.url.authority());
    to.set(http::field::accept, "*/*");
    if (!from.bearer.empty()) to.set(http::field::authorization, "Bearer " + from.bearer);
    if (!from.content_type.empty()) to.set(http::field::content_type, from.content_type);
    to.body() = std::move(from.body);
    // Derives Content-Length from the body, so the body has to be in place by now.
    to.prepare_payload();
    return true;
}

// Servers write it in one form, in English: "Sun, 06 Nov 1994 08:49:37 GMT".
std::optional<Timestamp> read_date(const std::string& text) {
    std::tm time{};
    const char* end = ::strptime(text.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &time);
    // Text after the date makes it invalid, and a header that is absent reads as empty and fails
    // too. timegm() takes the fields as UTC, whatever this machine's time zone.
    if (!end || *end != '\0') return std::nullopt;
    return Timestamp::from_unix(::timegm(&time));
}

// In seconds, or as the time of the server's own clock when it is over.
Duration read_retry_after(const std::string& text, std::optional<Timestamp> now) {
    const auto seconds = read_number<std::uint32_t>(text);
    if (seconds) return std::chrono::seconds(*seconds);
    const auto end = read_date(text);
    return end && now ? *end - *now : Duration();
}

// Whether the server has left an idle connection open: it has nothing to say while nobody asks.
bool is_open(Connection& connection) {
    char byte = 0;
    // Only "would block" counts as open. A result of 0 means that the server closed its side, and
    // a waiting byte may be the TLS alert that announces the same.
    const ssize_t size = ::recv(connection.socket.native_handle(), &byte, 1, MSG_PEEK | MSG_DONTWAIT);
    return size < 0 && (errno == EAGAIN || errno == EWOULDBLOCK);
}

// The given roots are the only ones accepted, since the system's own are not loaded. Without
// verify_peer a client's handshake would succeed with any certificate.
std::shared_ptr<asio::ssl::context> trust(std::string_view roots) {
    auto tls = std::make_shared<asio::ssl::context>(asio::ssl::context::tls_client);
    SSL_CTX_set_min_proto_version(tls->native_handle(), TLS1_2_VERSION);
    tls->add_certificate_authority(asio::buffer(roots));
    tls->set_verify_mode(asio::ssl::verify_peer);
    return tls;
}

class Client final : public HttpTransport {
public:
    explicit Client(std::string_view roots) : roots_(roots), closing_(async::start(close_idle())) {}

    async::Task<CloudResult<HttpResponse>> send(HttpRequest request) override {
        const auto exchange = std::make_shared<Exchange>();
        if (!write_request(request, exchange->request)) co_return std::unexpected(CloudFailure::Unexpected);
        exchange->response.body_limit(request.longest_answer);
        // One limit spans both attempts of run(). Whether it struck is not asked here: the
        // exchange shows how far things got, and an answer whose header arrived is returned even
        // if its body did not.
        co_await async::with_timeout(request.limit, run(exchange, request.url));

        if (exchange->reusable) keep(request.url, std::move(exchange->connection));
        if (!exchange->response.is_header_done()) co_return std::unexpected(CloudFailure::NetworkUnavailable);
        auto& answer = exchange->response.get();
        HttpResponse response{.status = static_cast<int>(answer.result_int()),
                              .complete = exchange->done,
                              .date = read_date(answer[http::field::date])};
        response.wished_pause = read_retry_after(answer[http::field::retry_after], response.date);
        if (response.complete) response.body = std::move(answer.body());
        co_return response;
    }

private:
    struct Idle {
        Url origin;
        std::shared_ptr<Connection> connection;
        async::Instant until;
    };

    static Url origin_of(const Url& url) {
        return {.secure = url.secure, .host = url.host, .port = url.port};
    }

    async::Task<> run(std::shared_ptr<Exchange> exchange, Url url) {
        exchange->connection = take_idle(url);
        if (exchange->connection) {
            co_await async::from_asio(talk(exchange));
            // Without a byte of an answer: the server closed the connection just then, so it gets another.
            if (exchange->response.got_some()) co_return;
        }
        // The old connection brought no byte, so the parser is still fresh, and writing has not
        // used up the request: both serve again.
        const auto connected = co_await async::with_timeout(kConnectLimit, connect(url));
        exchange->connection = connected.value_or(nullptr);
        if (exchange->connection) co_await async::from_asio(talk(exchange));
    }

    async::Task<std::shared_ptr<Connection>> connect(Url url) {
        auto endpoints = co_await resolve(url.host, url.port);
        const auto socket = co_await open_socket(std::move(endpoints));
        if (!socket) co_return nullptr;
        auto connection = std::make_shared<Connection>(std::move(*socket));
        if (!url.secure) co_return connection;

        // Takes long enough to hold up the loop and the start of a program.
        if (!trust_) trust_ = co_await async::run_blocking([roots = roots_] { return trust(roots); });
        auto& tls = connection->tls.emplace(connection->socket, *trust_);
        // A valid certificate may belong to another host, so its name is compared with the URL's.
        // This has to be set before the handshake, which does the check.
        tls.set_verify_callback(asio::ssl::host_name_verification(url.host));
        // Tells a server with many names which one is meant.
        if (!SSL_set_tlsext_host_name(tls.native_handle(), url.host.c_str())) co_return nullptr;
        const bool trusted = co_await async::from_asio(shake_hands(connection));
        co_return trusted ? connection : nullptr;
    }

    void keep(const Url& url, std::shared_ptr<Connection> connection) {
        // Every entry gets the same limit, so appending keeps the list sorted by its end, which
        // close_idle() relies on.
        idle_.push_back({origin_of(url), std::move(connection), async::MonoClock::now() + kIdleLimit});
        became_idle_.notify();
    }

    // The one that was used last, so that the others can end.
    std::shared_ptr<Connection> take_idle(const Url& url) {
        for (;;) {
            const auto found = std::ranges::find(idle_.rbegin(), idle_.rend(), origin_of(url), &Idle::origin);
            if (found == idle_.rend()) return nullptr;
            auto connection = std::move(found->connection);
            // Turns the reverse iterator into a forward one to the same element: for the last of
            // three, next(rbegin()).base() is end() - 1. Each round removes an entry, so the
            // search ends.
            idle_.erase(std::next(found).base());
            if (!is_open(*connection)) continue;
            // In another network than before nobody hears it any more: then the request soon gets another
            // one.
            ::setsockopt(connection->socket.native_handle(), IPPROTO_TCP, TCP_USER_TIMEOUT, &kSilenceOfKept,
                         sizeof kSilenceOfKept);
            return connection;
        }
    }

    async::Task<> close_idle() {
        for (;;) {
            if (idle_.empty()) {
                co_await became_idle_.notified();
                continue;
            }
            // The front is due first. If it was taken meanwhile, nothing may be due yet, and the
            // loop sleeps again for the new front. Entries kept at 0 s and 20 s go at 60 s and 80
            // s.
            co_await async::sleep_until(idle_.front().until);
            std::erase_if(idle_,
                          [now = async::MonoClock::now()](const Idle& idle) { return idle.until <= now; });
        }
    }

    const std::string_view roots_;
    std::shared_ptr<asio::ssl::context> trust_;
    std::vector<Idle> idle_;  // the oldest first
    async::Notify became_idle_;
    // Declared last, so that the task starts after the list and the signal it uses exist, and goes
    // before they do.
    async::Running<void> closing_;
};

}  // namespace

// The client keeps only a view of the roots and reads it at the first secure connection, so their
// text must outlive it.
std::shared_ptr<HttpTransport> http_client(std::string_view roots) {
    return std::make_shared<Client>(roots);
}

}  // namespace pelisto::cloud
