#pragma once

#include "base/result.h"

#include <cstdint>
#include <string>
#include <vector>

namespace pelisto::v1 {
class TerminalRequest;  // <pelisto/v1/terminal.pb.h>
}

namespace pelisto::terminal {

// What a peer asks for, once it has kept the limits. Its environment counts only for the terminal's name.
struct TerminalConfig {
    struct ProtocolError {};
    static Result<TerminalConfig, ProtocolError> parse(const v1::TerminalRequest& request);

    std::string term;                          // as programs know it
    std::vector<std::string> initial_command;  // a program and its arguments
    std::uint16_t cols = 0;
    std::uint16_t rows = 0;
    std::uint16_t width_px = 0;
    std::uint16_t height_px = 0;
    bool ssh = false;  // a way to the secure shell's server, and no terminal of ours
};

}  // namespace pelisto::terminal
