#pragma once

#include "proto/envelope.h"

#include <cstdint>
#include <string>
#include <string_view>

#include <pelisto/v1/terminal.pb.h>

namespace pelisto::terminal {

// The stream of a session has this before the session's identifier.
inline constexpr std::string_view kStreamPrefix = "term_";

// What the peer is told of a session. A relay has no exit status of its own.
inline proto::Body make_state(const std::string& session, std::uint64_t revision,
                              v1::TerminalState::State state, v1::TerminalState::Error error) {
    v1::TerminalState message;
    message.set_session_id(session);
    message.set_revision(revision);
    message.set_state(state);
    message.set_error(error);
    return message;
}

}  // namespace pelisto::terminal
