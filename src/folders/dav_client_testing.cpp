#include "folders/dav_client_testing.h"

#include "base/number.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace pelisto::folders::testing {

async::LineStream connect_to(std::uint16_t port) {
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    EXPECT_EQ(::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return async::LineStream(async::Stream(socket));
}

async::Task<std::string> ask(async::LineStream client, std::string request) {
    co_await client.write(request);
    std::string answer;
    Bytes piece(65'536);
    for (;;) {
        const std::ptrdiff_t size = co_await client.read_some(piece);
        if (size < 0) co_return "broken " + answer;
        if (size == 0) co_return answer;
        answer += text_of(ByteView(piece).first(static_cast<std::size_t>(size)));
    }
}

async::Task<std::string> ask_bookmarked(const std::string& bookmark, const std::string& method,
                                        const std::string& file) {
    const std::string host = bookmark.substr(6, bookmark.find('/', 6) - 6);
    const std::string folder = bookmark.substr(6 + host.size(), 34);
    const auto port = read_number<std::uint16_t>(host.substr(host.find(':') + 1));
    return ask(connect_to(port.value_or(0)),
               method + ' ' + folder + file + " HTTP/1.1\r\nHost: " + host + "\r\nContent-Length: 0\r\n\r\n");
}

async::Task<std::string> read_bookmarked(const std::string& bookmark, const std::string& file) {
    return ask_bookmarked(bookmark, "GET", file);
}

}  // namespace pelisto::folders::testing
