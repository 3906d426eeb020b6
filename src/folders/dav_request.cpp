#include "folders/dav_request.h"

#include "base/number.h"
#include "base/text.h"
#include "folders/file_managers.h"

#include <algorithm>
#include <array>
#include <limits>

#include <boost/asio/buffer.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/parser.hpp>

namespace pelisto::folders {
namespace {

namespace http = boost::beast::http;
using Head = http::request_header<>;

constexpr std::size_t kLongestHead = 16'384;
constexpr std::uint64_t kLargestBody = 256 << 20;
constexpr std::array<std::string_view, 5> kChangingMethods{"PUT", "MOVE", "COPY", "MKCOL", "DELETE"};

std::unexpected<DavRefusal> refused_stranger(DavStatus status) {
    return std::unexpected(DavRefusal{status});
}

std::unexpected<DavRefusal> refused(DavStatus status) {
    return std::unexpected(DavRefusal{.status = status, .is_stranger = false});
}

async::Task<Result<std::string, DavRefusal>> read_head(async::LineStream& client) {
    std::string head;
    for (;;) {
        const auto line = co_await client.read_line(kLongestHead - head.size());
        if (!line) co_return refused_stranger("431 Request Header Fields Too Large");
        if (!is_utf8(*line)) co_return refused_stranger("");
        head += *line + '\n';
        if (line->empty() || *line == "\r") co_return head;
    }
}

// The address may be anything where the client asks only what the server can do at all.
std::optional<DavPath> path_of(const Head& head, const DavSite& site) {
    const std::string_view target = head.target();
    if (head.method() == http::verb::options && (target == "/" || target == "*")) return DavPath();
    return parse_dav_path(target, site.token);
}

// Also where it names what no folder can have, as a name that isn't UTF-8.
bool knows_address(const Head& head, const DavSite& site) {
    const std::string_view target = head.target();
    return parse_dav_path(target.substr(0, target.find('/', 1)), site.token).has_value();
}

Result<std::uint64_t, DavRefusal> content_length_of(const DavRequest& request) {
    const std::string* text = request.header("content-length");
    if (!text && request.method == "PUT") return refused("411 Length Required");
    const auto length = text ? read_number<std::uint64_t>(*text) : 0;
    if (!length) return refused("400 Bad Request");
    if (*length > kLargestBody) return refused("413 Content Too Large");
    return *length;
}

// A page of the web may send requests to any port of this machine, but neither without telling its origin nor
// under the name of this host.
Result<DavRequest, DavRefusal> check(DavRequest request, const DavSite& site) {
    const std::string* host = request.header("host");
    if (!host || *host != site.host || request.header("origin")) return refused_stranger("403 Forbidden");
    if (request.header("transfer-encoding")) return refused("501 Not Implemented");
    const auto length = content_length_of(request);
    if (!length) return std::unexpected(length.error());
    request.content_length = *length;
    const std::string* expected = request.header("expect");
    if (expected && to_ascii_lower(*expected) != "100-continue") return refused("417 Expectation Failed");
    // Only whole files are stored: a piece of one, as for an upload that is resumed, would take its place.
    if (request.header("content-range")) return refused("400 Bad Request");
    const bool changes = std::ranges::find(kChangingMethods, request.method) != kChangingMethods.end();
    if (site.read_only && changes) return refused("403 Forbidden");
    return request;
}

Result<DavRequest, DavRefusal> parse(const std::string& text, const DavSite& site) {
    http::request_parser<http::empty_body> parser;
    parser.header_limit(std::numeric_limits<std::uint32_t>::max());
    parser.body_limit(boost::none);
    boost::system::error_code error;
    parser.put(boost::asio::buffer(text), error);
    if (error || !parser.is_header_done()) return refused_stranger("400 Bad Request");

    const Head& head = parser.get();
    auto path = path_of(head, site);
    if (!path && !knows_address(head, site)) return refused_stranger("404 Not Found");
    if (!path) {
        const bool is_misled = takes_missing_for_stored(head.method_string(), head[http::field::user_agent]);
        return refused(is_misled ? "" : "404 Not Found");
    }
    DavRequest request{.method = std::string(head.method_string()), .path = *std::move(path)};
    for (const auto& field : head) {
        const bool is_new =
            request.headers.try_emplace(to_ascii_lower(std::string(field.name_string())), field.value())
                .second;
        if (!is_new) return refused_stranger("400 Bad Request");
    }
    return check(std::move(request), site);
}

}  // namespace

std::string DavRequest::program() const {
    const std::string* name = header("user-agent");
    return name ? *name : "";
}

const std::string* DavRequest::header(std::string_view name) const {
    const auto found = headers.find(name);
    return found == headers.end() ? nullptr : &found->second;
}

async::Task<Result<DavRequest, DavRefusal>> read_dav_request(async::LineStream& client, const DavSite& site) {
    const auto head = co_await read_head(client);
    if (!head) co_return std::unexpected(head.error());
    co_return parse(*head, site);
}

}  // namespace pelisto::folders
