#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "base/bytes.h"
#include "ipc/desktop_snapshot.h"
#include "ipc/request.h"

#include <memory>
#include <optional>
#include <string>

namespace pelisto::ipc {

// What a request came to, or why it was refused, for the person who asked.
template <class T>
using CommandResult = Result<T, std::string>;

// An open way to the secure shell of another device. Ends when it is dropped.
class SshStream {
public:
    virtual ~SshStream() = default;

    // Carries bytes both ways, first those that have been received already, until both sides have ended.
    virtual async::Task<> relay(async::Stream client, std::string received) = 0;
};

// Answers the requests of the local channel, several at a time. A task that takes too long is dropped.
class Commands {
public:
    virtual ~Commands() = default;

    // All but those that the server answers itself or that have a function of their own below.
    virtual async::Task<CommandResult<void>> execute(Request request) = 0;

    // Takes a DesktopCommand in JSON. Gives the desktop's part of the state document once it shows what the
    // command has changed.
    virtual async::Task<CommandResult<DesktopSnapshot>> desktop_command(json::Value command) = 0;

    virtual async::Task<std::optional<Bytes>> viewer_picture([[maybe_unused]] std::string viewer) {
        co_return std::nullopt;
    }

    virtual async::Task<CommandResult<std::unique_ptr<SshStream>>> open_ssh(model::DeviceId peer) = 0;
};

}  // namespace pelisto::ipc
