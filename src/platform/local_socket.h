#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "platform/system_error.h"

#include <filesystem>
#include <memory>

// The socket of the local channel. Nobody but programs of the same person gets through: others can't open it,
// and each end looks whose process the other one is.
namespace pelisto::platform {

// pelisto/pelisto.sock in XDG_RUNTIME_DIR, else in the folder of the person's own data. PELISTO_SOCKET names
// another one. Empty if none of them is set.
std::filesystem::path local_socket_path();

// The end that the daemon holds. One process at a time listens at a path; a lock file beside the socket tells
// which, so that a socket that a killed process has left is known as such. Both files go with the listener.
class LocalListener {
public:
    // Fails with std::errc::address_in_use while another process listens there.
    static SystemResult<LocalListener> open(const std::filesystem::path& path);

    // The next client. Somebody else's process is turned away without a word.
    async::Task<SystemResult<async::Stream>> accept();

private:
    struct Files;
    LocalListener(std::shared_ptr<const Files> files, async::Stream socket)
        : files_(std::move(files)),
          socket_(std::move(socket)) {}

    std::shared_ptr<const Files> files_;
    async::Stream socket_;
};

// Whether a client has closed its connection both ways. One that has only nothing more to say still waits.
bool has_left(int connection);

// Whether whoever listens there belongs to the same log-in session as this process, and it has a screen: then
// the windows of both appear there.
bool is_served_on_our_screen(const std::filesystem::path& path);

// The end of a client, at once. Fails with std::errc::no_such_file_or_directory where nobody listens, and
// with std::errc::resource_unavailable_try_again while too many others are waiting to be let in.
SystemResult<async::Stream> connect_to_local_socket(const std::filesystem::path& path);

}  // namespace pelisto::platform
