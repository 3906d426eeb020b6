/*
 * Puts the small cloud behind real HTTP on a loopback address, and has the client functions with
 * which tests call such a server. On the server's side one task accepts connections and starts
 * another for each, which reads a request, asks the cloud and writes the answer until the
 * connection is to close. The client opens a new connection for each request. Network errors don't
 * throw on either side but come back as empty results, which end a connection or reach the caller
 * as no answer.
 */
#include "tests/cloud/http.h"

#include "async/asio.h"
#include "base/log.h"
#include "base/random.h"
#include "tests/cloud/configuration.h"

#include <ctime>
#include <utility>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>

namespace pelisto::small_cloud {
namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::ip::tcp;

// Makes each operation return its error as the first part of a tuple instead of throwing it, hence
// the bindings that follow each wait.
constexpr auto kWithoutThrowing = asio::as_tuple(asio::use_awaitable);
// 64 MiB, or 67,108,864 bytes, for both directions. Beast's own limits are far lower, 1 MB for a
// request and 8 MB for a response.
constexpr std::size_t kLongestBody = 64 << 20;

// Shared between the serving task and the operation in progress, so that the socket and buffer
// last as long as either needs them.
struct Connection {
    explicit Connection(tcp::socket its_socket) : socket(std::move(its_socket)) {}
    tcp::socket socket;
    // Kept from one request to the next, since a read may already take in the beginning of the
    // following one.
    boost::beast::flat_buffer buffer;
    // Set from each request's wish and cleared when an answer can't be written; serve() goes on
    // for as long as it holds.
    bool stays_open = true;
};

// Holds its own share of the acceptor, which therefore outlasts a pending wait. Null stands for a
// failed accept.
asio::awaitable<std::shared_ptr<Connection>> accept(std::shared_ptr<tcp::acceptor> acceptor) {
    auto [error, socket] = co_await acceptor->async_accept(kWithoutThrowing);
    if (error) co_return nullptr;
    co_return std::make_shared<Connection>(std::move(socket));
}

// Nothing is returned when the other side has closed, sent something malformed or exceeded the
// limit. Headers that are absent become empty texts.
asio::awaitable<std::optional<Request>> receive(std::shared_ptr<Connection> connection) {
    http::request_parser<http::string_body> parser;
    parser.body_limit(kLongestBody);
    const auto [error, size] =
        co_await http::async_read(connection->socket, connection->buffer, parser, kWithoutThrowing);
    if (error) co_return std::nullopt;
    auto message = parser.release();
    connection->stays_open = message.keep_alive();
    co_return Request{.method = message.method_string(),
                      .target = message.target(),
                      .authorization = message[http::field::authorization],
                      .content_type = message[http::field::content_type],
                      .body = std::move(message.body())};
}

std::string date_text(Timestamp now) {
    const std::time_t seconds = now.unix_seconds();
    char text[32];
    // Gives, for example, "Thu, 01 Jan 2026 00:00:00 GMT": 29 characters and the closing zero,
    // which fit into the 32.
    return {text, std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", std::gmtime(&seconds))};
}

asio::awaitable<void> answer(std::shared_ptr<Connection> connection, Response response, Timestamp now) {
    http::response<http::string_body> message;
    message.result(static_cast<unsigned>(response.status));
    message.set(http::field::date, date_text(now));
    message.set(http::field::content_type, response.content_type);
    if (response.retry_after.count() > 0) {
        message.set(http::field::retry_after, std::to_string(response.retry_after.count()));
    }
    message.keep_alive(connection->stays_open);
    message.body() = std::move(response.body);
    // Derives the content length from the body, so it has to follow the line that sets it.
    message.prepare_payload();
    const auto [error, size] = co_await http::async_write(connection->socket, message, kWithoutThrowing);
    if (error) connection->stays_open = false;
}

async::Task<> serve(SmallCloud& cloud, std::shared_ptr<Connection> connection) {
    while (connection->stays_open) {
        auto request = co_await async::from_asio(receive(connection));
        if (!request) co_return;
        auto response = co_await cloud.ask(std::move(*request));
        // When the cloud has no answer, the connection is dropped without one, and the client sees
        // a broken exchange and not an error status.
        if (!response) co_return;
        // The date is that of the cloud's documents, so the header agrees with the times that they
        // carry.
        co_await async::from_asio(answer(connection, std::move(*response), cloud.documents.now()));
    }
}

std::shared_ptr<tcp::acceptor> listen(const std::string& address) {
    // The port is the same for every server; they are told apart by their addresses.
    const tcp::endpoint place(asio::ip::make_address(address), kPort);
    return std::make_shared<tcp::acceptor>(async::Loop::current().state().io, place);
}

// Of the 16 million loopback addresses one that is free, so that tests can run side by side.
std::string free_address() {
    const auto bytes = random_bytes<3>().value();
    return "127." + std::to_string(bytes[0]) + '.' + std::to_string(bytes[1]) + '.' +
           std::to_string(bytes[2]);
}

}  // namespace

// What runs behind a server. The order of members matters: the accepting task uses all the others,
// so it is declared last, to start after them and to be destroyed before them.
struct HttpServer::State {
    State(SmallCloud& its_cloud, const std::string& address)
        : cloud(its_cloud),
          acceptor(listen(address)),
          accepting(async::start(accept_all())) {}
    ~State() { acceptor->close(); }

    async::Task<> accept_all() {
        // Lives outside the loop: when a connection's task ends first, the pending accept is kept
        // and waited for again. It is replaced only after it has delivered.
        auto next = accept_one();
        for (;;) {
            auto event = co_await async::select(next, serving.next());
            if (const auto* ended = std::get_if<1>(&event)) {
                // A failure in one connection is logged and the server goes on with the others.
                if (ended->error)
                    log::error("small-cloud", "A request failed", {{"error", ended->error_text()}});
                continue;
            }
            // Counts every connection ever accepted; it doesn't go down when one closes.
            ++connections;
            serving.spawn(serve(cloud, std::get<0>(std::move(event))));
            next = accept_one();
        }
    }
    // Tries again after a failed accept, so its result is never null.
    async::Task<std::shared_ptr<Connection>> accept_one() {
        for (;;) {
            auto connection = co_await async::from_asio(accept(acceptor));
            if (connection) co_return connection;
        }
    }

    SmallCloud& cloud;
    std::shared_ptr<tcp::acceptor> acceptor;
    int connections = 0;
    async::TaskSet<> serving;
    async::Running<void> accepting;
};

HttpServer::HttpServer(SmallCloud& cloud) : HttpServer(cloud, free_address()) {}

HttpServer::HttpServer(SmallCloud& cloud, const std::string& address)
    : host_(address + ':' + std::to_string(kPort)),
      state_(std::make_unique<State>(cloud, address)) {}

// Defined here because State is incomplete in the header, and deleting it needs the whole type.
HttpServer::~HttpServer() = default;

int HttpServer::connections() const {
    return state_->connections;
}

void HttpServer::hang_up() {
    // Drops the tasks of the open connections only. The acceptor isn't touched, so new connections
    // are still taken, and the count stays.
    state_->serving.clear();
}

// ---- The other side ----

namespace {

asio::awaitable<std::optional<Response>> exchange(std::string host, Request request) {
    const std::size_t colon = host.find(':');
    const tcp::endpoint place(asio::ip::make_address(host.substr(0, colon)),
                              static_cast<std::uint16_t>(std::stoi(host.substr(colon + 1))));
    tcp::socket socket(co_await asio::this_coro::executor);
    const auto [refused] = co_await socket.async_connect(place, kWithoutThrowing);
    if (refused) co_return std::nullopt;

    // The 11 is Beast's way to write HTTP/1.1.
    http::request<http::string_body> message(http::string_to_verb(request.method), request.target, 11);
    message.set(http::field::host, host);
    if (!request.authorization.empty()) message.set(http::field::authorization, request.authorization);
    if (!request.content_type.empty()) message.set(http::field::content_type, request.content_type);
    // Tells the server to close after its answer, which ends its loop in serve() after one round.
    message.keep_alive(false);
    message.body() = std::move(request.body);
    message.prepare_payload();
    const auto [unsent, sent] = co_await http::async_write(socket, message, kWithoutThrowing);
    if (unsent) co_return std::nullopt;

    boost::beast::flat_buffer buffer;
    http::response_parser<http::string_body> parser;
    parser.body_limit(kLongestBody);
    const auto [unread, read] = co_await http::async_read(socket, buffer, parser, kWithoutThrowing);
    if (unread) co_return std::nullopt;
    auto response = parser.release();
    co_return Response{static_cast<int>(response.result_int()), std::move(response.body()),
                       response[http::field::content_type], response[http::field::location]};
}

constexpr std::string_view kScheme = "http://";

async::Task<std::optional<Response>> visit(std::string address) {
    const std::string_view place = std::string_view(address).substr(kScheme.size());
    const std::size_t slash = place.find('/');
    co_return co_await send(std::string(place.substr(0, slash)),
                            {.target = std::string(place.substr(slash))});
}

}  // namespace

async::Task<std::optional<Response>> send(std::string host, Request request) {
    const async::Loop::HoldClock hold;
    co_return co_await async::from_asio(exchange(std::move(host), std::move(request)));
}

// Returns where the answer points to without going there. No answer and no location both give an
// empty text.
async::Task<std::string> follow(std::string address) {
    const auto response = co_await visit(std::move(address));
    co_return response ? response->location : "";
}

async::Task<std::optional<Response>> click(SmallCloud& cloud, std::string page, std::string name) {
    // A page on this address is only a redirection, so the real page is the one that it leads to.
    if (page.starts_with("http://127.0.0.1:")) page = co_await follow(std::move(page));
    const std::size_t path = page.find('/', kScheme.size());
    // The page is fetched from the cloud directly; only the link found in it is visited over HTTP.
    const auto opened = co_await cloud.ask({.target = page.substr(path)});
    if (!opened || opened->status != 200) co_return opened;

    const std::string& text = opened->body;
    const std::size_t end = text.find("\">" + name + "</a>");
    if (end == std::string::npos) co_return std::nullopt;
    const std::size_t start = text.rfind('"', end - 1) + 1;
    std::string link = text.substr(start, end - start);
    // Undoes the escaping in the page: each find keeps the ampersand and erases the four
    // characters after it, so "a=1&amp;b=2" becomes "a=1&b=2".
    for (std::size_t at = 0; (at = link.find("&amp;", at)) != std::string::npos;) link.erase(at + 1, 4);
    co_return co_await visit(std::move(link));
}

}  // namespace pelisto::small_cloud
