/*
 * Plays a simple HTTP client for tests: it connects to a port of this machine, sends a request and
 * collects the raw answer as text. download() then judges from that text which file a client would
 * believe it has. The bookmark helpers build their requests from a bookmark's address and send
 * them the same way.
 */
#include "folders/dav_client_testing.h"

#include "base/number.h"

#include <array>

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <zlib.h>

namespace pelisto::folders::testing {

async::LineStream connect_to(std::uint16_t port) {
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // A failed connection is noted as a test failure, and the stream is returned all the same.
    EXPECT_EQ(::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return async::LineStream(async::Stream(socket));
}

async::Task<std::string> ask(async::LineStream client, std::string request) {
    co_await client.write(request);
    std::string answer;
    Bytes piece(65'536);
    // Reads until the other side ends the connection and minds no length in the headers, so a
    // server that kept it open would leave this waiting.
    for (;;) {
        const std::ptrdiff_t size = co_await client.read_some(piece);
        if (size < 0) co_return "broken " + answer;
        if (size == 0) co_return answer;
        answer += text_of(ByteView(piece).first(static_cast<std::size_t>(size)));
    }
}

std::optional<std::string> download(std::string_view answer) {
    const bool is_broken = answer.starts_with("broken ");
    if (is_broken) answer.remove_prefix(7);
    // Takes 200 and 206 alike.
    if (!answer.starts_with("HTTP/1.1 20")) return std::nullopt;
    const std::string_view body = answer.substr(answer.find("\r\n\r\n") + 4);
    if (!answer.contains("Content-Encoding: gzip\r\n")) return std::string(body);

    std::string text;
    std::array<char, 8192> piece{};
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(body.data()));
    stream.avail_in = static_cast<uInt>(body.size());
    ::inflateInit2(&stream, 16 + MAX_WBITS);
    int state = Z_OK;
    // Ends at the end of the gzip data, at damaged data, or with Z_BUF_ERROR when the input stops
    // too early. In that last case the text so far counts as the whole file.
    while (state == Z_OK) {
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = piece.size();
        state = ::inflate(&stream, Z_NO_FLUSH);
        if (state != Z_DATA_ERROR) text.append(piece.data(), piece.size() - stream.avail_out);
    }
    ::inflateEnd(&stream);
    // Damage before anything was unpacked gives the body as it came; later damage gives nothing.
    if (state == Z_DATA_ERROR) return text.empty() ? std::optional(std::string(body)) : std::nullopt;
    return text;
}

async::Task<std::string> ask_bookmarked(const std::string& bookmark, const std::string& method,
                                        const std::string& file) {
    // The host with its port goes from the seventh character up to the next slash.
    const std::string host = bookmark.substr(6, bookmark.find('/', 6) - 6);
    // The 34 characters from that slash on; `file` is put right behind them.
    const std::string folder = bookmark.substr(6 + host.size(), 34);
    const auto port = read_number<std::uint16_t>(host.substr(host.find(':') + 1));
    return ask(connect_to(port.value_or(0)),
               method + ' ' + folder + file + " HTTP/1.1\r\nHost: " + host + "\r\nContent-Length: 0\r\n\r\n");
}

async::Task<std::string> read_bookmarked(const std::string& bookmark, const std::string& file) {
    return ask_bookmarked(bookmark, "GET", file);
}

}  // namespace pelisto::folders::testing
