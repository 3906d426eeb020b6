#include "cloud/loopback.h"

#include "async/asio.h"
#include "async/async.h"
#include "base/digest.h"
#include "base/text.h"
#include "cloud/url.h"
#include "platform/same_user.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::ip::tcp;

constexpr Duration kPatience = 180s;
constexpr Duration kFarewell = 500ms;
constexpr std::size_t kMostVisitors = 32;  // browsers open some connections that they may never use
constexpr Duration kVisitLimit = 10s;
constexpr Duration kPauseAfterFailure = 100ms;
constexpr std::size_t kLongestQuery = 8192;
constexpr std::size_t kLongestCode = 4096;
constexpr std::uint32_t kLongestHeader = 64 * 1024;  // with the cookies of whatever else runs on this machine
constexpr std::string_view kPath = "/oauth/callback";

// Errors come back as a value, so a connection that breaks off ends its own conversation without
// an exception.
constexpr auto kWithError = asio::as_tuple(asio::use_awaitable);

const std::string* find(const FormFields& fields, std::string_view name) {
    const auto found = std::ranges::find(fields, name, &FormFields::value_type::first);
    return found == fields.end() ? nullptr : &found->second;
}

// Compares each name with the whole list, which is quadratic; parse_callback() bounds the query's
// length first.
bool has_repeated_name(const FormFields& fields) {
    return std::ranges::any_of(fields, [&](const auto& field) {
        return std::ranges::count(fields, field.first, &FormFields::value_type::first) > 1;
    });
}

async::Task<> finish(async::TaskSet<>& conversations) {
    while (conversations.size() > 0) co_await conversations.next();
}

}  // namespace

CloudResult<std::string> random_token(const RandomSource& random) {
    // 32 bytes are 256 bits, at 6 bits a character 43 characters without padding.
    const auto bytes = random_bytes<32>(random);
    if (!bytes) return std::unexpected(CloudFailure::Unexpected);
    return to_base64url(*bytes);
}

// There are three results: nothing for a query to be ignored, an error for a sign-in that was
// declined, and the code. The state is compared before code and error are looked at, so a query
// without it can't even cancel the sign-in.
std::optional<CloudResult<std::string>> parse_callback(std::string_view query,
                                                       std::string_view expected_state) {
    if (query.size() > kLongestQuery) return std::nullopt;
    const FormFields fields = read_form(query);
    // With two values for one name it would be open which of them counts, so such a query is
    // ignored, even where the name is one that nothing here reads.
    if (has_repeated_name(fields)) return std::nullopt;
    const std::string* state = find(fields, "state");
    if (!state || !equal_secrets(bytes_of(*state), bytes_of(expected_state))) return std::nullopt;

    const std::string* code = find(fields, "code");
    const std::string* error = find(fields, "error");
    // An error counts only when it isn't empty and no code comes with it. A query with both falls
    // through to the next line and is ignored.
    if (!code && error && !error->empty()) return std::unexpected(CloudFailure::SignInCancelled);
    // A blank code is ignored, but one with spaces around it is returned as it came, since trim()
    // serves the test alone.
    if (!code || error || code->size() > kLongestCode || trim(*code).empty()) return std::nullopt;
    return *code;
}

// The reactor's operations hold it, too.
struct Loopback::Server {
    using Outcome = CloudResult<std::string>;

    explicit Server(asio::io_context& io) : acceptor(io) {}

    bool receive_callback(std::string_view query);
    http::response<http::string_body> respond(const http::request<http::empty_body>& request);

    static asio::awaitable<std::shared_ptr<tcp::socket>> accept(std::shared_ptr<Server> server);
    static asio::awaitable<void> converse(std::shared_ptr<Server> server,
                                          std::shared_ptr<tcp::socket> socket);
    static async::Task<> receive(std::shared_ptr<Server> server, std::shared_ptr<tcp::socket> socket);
    static async::Task<> serve(std::shared_ptr<Server> server, async::TaskSet<>& conversations);
    async::Task<> lose_patience() const;

    tcp::acceptor acceptor;
    std::string state;
    std::string origin;
    std::string redirect_address;
    std::map<std::string, std::string, std::less<>> pages;  // by the path that leads there; empty once it did
    async::Instant patience_ends = async::later(async::MonoClock::now(), kPatience);
    // Its first half takes the outcome in receive_callback(), its second half is what wait()
    // awaits.
    std::pair<async::Reply<Outcome>, async::Answer<Outcome>> result = async::one_shot<Outcome>();
};

// Whether it decides the sign-in: the first one that counts.
bool Loopback::Server::receive_callback(std::string_view query) {
    auto outcome = parse_callback(query, state);
    return outcome && result.first.send(std::move(*outcome));
}

http::response<http::string_body> Loopback::Server::respond(const http::request<http::empty_body>& request) {
    const std::string_view target = request.target();
    // find() gives npos where there is no query, and min() turns that into the end of the target.
    // For "/a?b=1" path_end is 2, and the query starts at 3.
    const std::size_t path_end = std::min(target.find('?'), target.size());
    const std::string_view path = target.substr(0, path_end);
    const bool is_head = request.method() == http::verb::head;
    const auto way_on = pages.find(path);

    http::response<http::string_body> response;
    std::string_view page;
    // Only a GET uses up a page. A HEAD gets 400 below and leaves the page for the browser's GET.
    if (way_on != pages.end() && request.method() == http::verb::get && !way_on->second.empty()) {
        response.result(http::status::see_other);
        // The entry stays in the map with an empty value, so a second visit gets 400, while a path
        // that never was there gets 404.
        response.set(http::field::location, std::exchange(way_on->second, {}));
    } else if (path != kPath && way_on == pages.end()) {
        response.result(http::status::not_found);
    } else if (request.method() != http::verb::get && !is_head) {
        response.result(http::status::method_not_allowed);
        response.set(http::field::allow, "GET, HEAD");
    } else if (path_end < target.size() && receive_callback(target.substr(path_end + 1))) {
        page = "You can close this tab and return to Pelisto.";
    } else {
        response.result(http::status::bad_request);
        page = "This sign-in callback was rejected. Return to Pelisto.";
    }
    response.set(http::field::content_type, "text/plain; charset=utf-8");
    response.set(http::field::cache_control, "no-store");
    response.set("content-security-policy", "default-src 'none'; frame-ancestors 'none'");
    response.set("referrer-policy", "no-referrer");
    response.keep_alive(false);
    // Set by hand because a HEAD has to tell the length that a GET would have, though its own body
    // stays empty.
    response.content_length(page.size());
    if (!is_head) response.body() = page;
    return response;
}

asio::awaitable<std::shared_ptr<tcp::socket>> Loopback::Server::accept(std::shared_ptr<Server> server) {
    auto socket = std::make_shared<tcp::socket>(co_await asio::this_coro::executor);
    // The coroutine holds the server and the socket by shared pointer, so both outlive the pending
    // operation.
    const auto [error] = co_await server->acceptor.async_accept(*socket, kWithError);
    co_return error ? nullptr : socket;
}

// One request, one answer.
asio::awaitable<void> Loopback::Server::converse(std::shared_ptr<Server> server,
                                                 std::shared_ptr<tcp::socket> socket) {
    boost::beast::flat_buffer buffer;
    http::request_parser<http::empty_body> parser;
    parser.header_limit(kLongestHeader);
    const auto [read_error, size] = co_await http::async_read_header(*socket, buffer, parser, kWithError);
    if (read_error) co_return;
    const auto response = server->respond(parser.get());
    co_await http::async_write(*socket, response, kWithError);
    boost::system::error_code gone;
    // Tells the browser that the answer is complete. It may have gone by now, which changes
    // nothing, so the error is dropped.
    std::ignore = socket->shutdown(tcp::socket::shutdown_send, gone);
}

// Never ends by itself. Another user of the machine who had the page's state, or went there first, could sign
// this person in to an account of their own.
async::Task<> Loopback::Server::serve(std::shared_ptr<Server> server, async::TaskSet<>& conversations) {
    for (;;) {
        while (conversations.size() >= kMostVisitors) co_await conversations.next();
        // The limit is checked before accepting, so the connection after the 32nd waits in the
        // system's queue until a conversation ends, which kVisitLimit brings about within 10
        // seconds.
        const auto socket = co_await async::from_asio(accept(server));
        if (!socket) {
            co_await async::sleep(
                kPauseAfterFailure);  // such as without a descriptor: others will close theirs
        } else if (platform::is_of_same_user(socket->native_handle())) {
            // A connection of another user isn't spawned: the last pointer to its socket goes,
            // which closes it without an answer.
            conversations.spawn(receive(server, socket));
        }
    }
}

// Loops because lead_to() can move the deadline during the sleep. With an end at 180 s and a
// lead_to() at 100 s, it wakes at 180 s, finds 280 s and sleeps again.
async::Task<> Loopback::Server::lose_patience() const {
    while (async::MonoClock::now() < patience_ends) co_await async::sleep_until(patience_ends);
}

async::Task<> Loopback::Server::receive(std::shared_ptr<Server> server, std::shared_ptr<tcp::socket> socket) {
    co_await async::with_timeout(kVisitLimit,
                                 async::from_asio(converse(std::move(server), std::move(socket))));
}

CloudResult<Loopback> Loopback::bind(const RandomSource& random) {
    const auto server = std::make_shared<Server>(async::Loop::current().state().io);
    boost::system::error_code error;
    std::ignore = server->acceptor.open(tcp::v4(), error);
    // Port 0 lets the system choose a free one, and the loopback address keeps the port off the
    // network. Each step runs only if the one before it worked.
    if (!error) std::ignore = server->acceptor.bind({asio::ip::address_v4::loopback(), 0}, error);
    if (!error) std::ignore = server->acceptor.listen(asio::socket_base::max_listen_connections, error);
    // Only the socket knows which port was chosen, and the redirect address needs it.
    const auto address = error ? tcp::endpoint() : server->acceptor.local_endpoint(error);
    if (error) return std::unexpected(CloudFailure::BrowserUnavailable);

    auto state = random_token(random);
    if (!state) return failure(state);
    server->state = std::move(*state);
    // The number rather than localhost, because the acceptor listens on IPv4 alone and localhost
    // may lead to ::1.
    server->origin = "http://127.0.0.1:" + std::to_string(address.port());
    server->redirect_address = server->origin + std::string(kPath);
    return Loopback(server);
}

const std::string& Loopback::state() const {
    return server_->state;
}

const std::string& Loopback::redirect_address() const {
    return server_->redirect_address;
}

CloudResult<std::string> Loopback::lead_to(std::string page) {
    // A token of its own, so that the address given out says nothing about the state.
    auto token = random_token();
    if (!token) return failure(token);
    const std::string path = '/' + *token;
    server_->pages[path] = std::move(page);
    // Extends the wait for the whole server, not just for this page. Pages handed out earlier stay
    // good.
    server_->patience_ends = async::later(async::MonoClock::now(), kPatience);
    return server_->origin + path;
}

async::Task<CloudResult<std::string>> Loopback::wait() {
    // Declared before serving, which refers to it: locals go in reverse order, so serve() is gone
    // before the set is.
    async::TaskSet<> conversations;
    auto serving = Server::serve(server_, conversations);
    auto first = co_await async::select(server_->result.second, server_->lose_patience(), serving);
    // First no more connections are let in, then the port is closed. Conversations already under
    // way are kept, as one of them is still sending the answer to the callback.
    serving.reset();
    server_->acceptor.close();

    // The browser still has to get its page.
    co_await async::with_timeout(kFarewell, finish(conversations));
    // The index follows the order in select(): 0 is the callback, 1 the deadline. serve() has no
    // end, so below this line it is the callback.
    if (first.index() == 1) co_return std::unexpected(CloudFailure::SignInCancelled);
    co_return std::get<0>(std::move(first)).value_or(std::unexpected(CloudFailure::BrowserUnavailable));
}

}  // namespace pelisto::cloud
