#pragma once

#include "async/line_stream.h"
#include "async/task.h"

#include <cstdint>
#include <string>

namespace pelisto::folders::testing {

// A program of this machine that uses the server at a port.
async::LineStream connect_to(std::uint16_t port);

// Says all of it and only then reads, as some clients do. Gives the whole answer; "broken" and what there was
// of it if the connection failed.
async::Task<std::string> ask(async::LineStream client, std::string request);

// Gives what the server of a bookmark answers to whoever wants a file, as file managers do, or does something
// with it that needs no body.
async::Task<std::string> ask_bookmarked(const std::string& bookmark, const std::string& method,
                                        const std::string& file);
async::Task<std::string> read_bookmarked(const std::string& bookmark, const std::string& file);

}  // namespace pelisto::folders::testing
