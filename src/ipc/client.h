#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "ipc/desktop_command.h"
#include "ipc/desktop_snapshot.h"
#include "ipc/request.h"
#include "platform/system_error.h"

#include <cstdint>
#include <filesystem>
#include <string>

// How other programs ask the daemon. Each call has a connection of its own and a limit for all that it takes;
// `socket` is platform::local_socket_path().
namespace pelisto::ipc {

// Why the daemon gave no snapshot. People see the text.
struct HostError {
    enum Kind : std::uint8_t {
        Connection,  // the daemon does not run, or went away
        Protocol,    // nobody understands its answer
        Timeout,
        Service,  // its own words
        SignedOut
    };
    Kind kind{};
    std::string detail;
    bool can_sign_in = false;  // whether request::GoogleSignIn helps; only of SignedOut

    std::string text() const;
    bool operator==(const HostError&) const = default;
};
template <class T>
using HostResult = Result<T, HostError>;

async::Task<HostResult<DesktopSnapshot>> snapshot(std::filesystem::path socket);

// Gives the snapshot that shows what the command has changed.
async::Task<HostResult<DesktopSnapshot>> execute(std::filesystem::path socket, DesktopCommand command);

// For requests that are just done, such as GoogleSignIn and DeviceAction. Fails with a text for people.
async::Task<Result<void, std::string>> request_action(std::filesystem::path socket, Request action);

// A connection to the secure shell of another device, and what came over it already.
struct SshConnection {
    async::Stream stream;
    std::string received;
};
async::Task<Result<SshConnection, std::string>> open_ssh(std::filesystem::path socket, model::DeviceId peer);

// A bare connection. Tries again for 3 seconds while too many others wait.
async::Task<platform::SystemResult<async::Stream>> connect(std::filesystem::path socket);

}  // namespace pelisto::ipc
