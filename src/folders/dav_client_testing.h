#pragma once

#include "async/line_stream.h"
#include "async/task.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::folders::testing {

// A program of this machine that uses the server at a port.
async::LineStream connect_to(std::uint16_t port);

// Says all of it and only then reads, as some clients do. Gives the whole answer; "broken" and what there was
// of it if the connection failed.
async::Task<std::string> ask(async::LineStream client, std::string request);

// What file managers of GNOME take an answer for. To them an end that comes too early is none, nor is a
// broken connection, but they mind what they can't unpack, unless it is the first that they read. Nothing:
// they know that they haven't got the file.
std::optional<std::string> download(std::string_view answer);

// Gives what the server of a bookmark answers to whoever wants a file, as file managers do, or does something
// with it that needs no body.
async::Task<std::string> ask_bookmarked(const std::string& bookmark, const std::string& method,
                                        const std::string& file);
async::Task<std::string> read_bookmarked(const std::string& bookmark, const std::string& file);

}  // namespace pelisto::folders::testing
