/*
 * Opens and connects Unix sockets whose two ends must belong to the same user. LocalListener::open
 * prepares the folder, takes the lock file, clears away an old socket and binds a new one, in this
 * order, because only the lock proves that the old one is abandoned. Files then owns the lock and
 * both paths for as long as the listener lives. A client checks the user of the other end before
 * it hands out the stream, and is_served_on_our_screen builds on such a connection.
 */
#include "platform/local_socket.h"

#include "base/environment.h"
#include "base/file.h"
#include "platform/descriptor.h"
#include "platform/login_session.h"
#include "platform/same_user.h"

#include <cstring>

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

namespace pelisto::platform {
namespace {

SystemResult<sockaddr_un> address_of(const std::filesystem::path& path) {
    sockaddr_un address{.sun_family = AF_UNIX};
    const std::string& text = path.native();
    if (text.empty()) return system_failure(ENOENT);
    // A text of exactly this size is refused too, as the last byte must stay zero to end the path:
    // of 108 bytes on Linux, 107 can be used.
    if (text.size() >= sizeof address.sun_path) return system_failure(ENAMETOOLONG);
    std::memcpy(address.sun_path, text.data(), text.size());
    return address;
}

Descriptor new_socket() {
    return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

// In a folder that others can change, they could put a socket of their own in the place of ours.
SystemResult<void> prepare_folder(const std::filesystem::path& folder) {
    if (auto made = make_folder(folder); !made) return made;
    struct stat status{};
    if (::stat(folder.c_str(), &status) != 0) return system_failure();
    // 022 are the write bits of group and others: 0755 passes, while 0775 and 0777 fail.
    if (status.st_uid != ::geteuid() || (status.st_mode & 022) != 0) return system_failure(EACCES);
    return {};
}

// Nothing else than a socket: who gives a wrong path loses no file.
void remove_socket(const std::filesystem::path& path) {
    struct stat status{};
    // Since lstat doesn't follow links, a symbolic link stays as well. Whatever stays makes the
    // later bind fail with EADDRINUSE.
    if (::lstat(path.c_str(), &status) == 0 && S_ISSOCK(status.st_mode)) ::unlink(path.c_str());
}

// Compares device and inode, because the name may by now belong to a newer file or to none.
// Without this, one process could hold the lock of a removed file while another locks its
// successor.
bool is_file_at(const Descriptor& file, const std::filesystem::path& path) {
    struct stat open{};
    struct stat named{};
    return ::fstat(file.number(), &open) == 0 && ::stat(path.c_str(), &named) == 0 &&
           open.st_dev == named.st_dev && open.st_ino == named.st_ino;
}

SystemResult<Descriptor> take_lock(const std::filesystem::path& path) {
    for (;;) {
        Descriptor lock(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
        if (!lock) return system_failure();
        // The kernel drops this lock when its holder ends, even by a kill, so a leftover lock file
        // keeps nobody out.
        if (::flock(lock.number(), LOCK_EX | LOCK_NB) != 0) {
            return system_failure(errno == EWOULDBLOCK ? EADDRINUSE : errno);
        }
        // Its last owner may have removed it between the two calls: then it locks nobody out.
        if (is_file_at(lock, path)) return lock;
    }
}

}  // namespace

std::filesystem::path local_socket_path() {
    if (const auto path = environment_variable("PELISTO_SOCKET")) return *path;
    const auto runtime = environment_variable("XDG_RUNTIME_DIR");
    // A relative value, such as "run", is passed over, as it would depend on the working
    // directory.
    if (runtime && runtime->starts_with('/')) return std::filesystem::path(*runtime) / "pelisto/pelisto.sock";
    const auto data = environment_variable("LOCALAPPDATA");
    if (!data) return {};
    return std::filesystem::path(*data) / "Pelisto/pelisto.sock";
}

// Removes the socket while the lock still keeps others away, then the lock itself.
struct LocalListener::Files {
    Files(std::filesystem::path its_socket, std::filesystem::path its_lock_path, Descriptor its_lock)
        : socket(std::move(its_socket)),
          lock_path(std::move(its_lock_path)),
          lock(std::move(its_lock)) {}
    Files(const Files&) = delete;
    Files& operator=(const Files&) = delete;
    // The descriptor is a member and closes only after this body, so the lock is held through both
    // removals.
    ~Files() {
        remove_socket(socket);
        ::unlink(lock_path.c_str());
    }

    std::filesystem::path socket;
    std::filesystem::path lock_path;
    Descriptor lock;
};

SystemResult<LocalListener> LocalListener::open(const std::filesystem::path& path) {
    const auto address = address_of(path);
    if (!address) return std::unexpected(address.error());
    if (auto prepared = prepare_folder(path.parent_path()); !prepared) return failure(prepared);

    std::filesystem::path lock_path = path;
    lock_path += ".lock";
    auto lock = take_lock(lock_path);
    if (!lock) return failure(lock);
    // From here on, each failing return also removes the lock file, and the socket if there is
    // one.
    auto files = std::make_shared<const Files>(path, std::move(lock_path), std::move(*lock));

    Descriptor socket = new_socket();
    if (!socket) return system_failure();
    remove_socket(path);  // whoever left it is gone, or we would not have the lock
    // The file takes over the mode of the socket, so there is no moment at which others could open it.
    if (::fchmod(socket.number(), 0600) != 0 ||
        ::bind(socket.number(), reinterpret_cast<const sockaddr*>(&*address), sizeof *address) != 0 ||
        ::listen(socket.number(), SOMAXCONN) != 0) {
        return system_failure();
    }
    return LocalListener(std::move(files), async::Stream(socket.release()));
}

async::Task<SystemResult<async::Stream>> LocalListener::accept() {
    return accept_same_user(socket_);
}

bool has_left(int connection) {
    // POLLHUP is reported without being asked for, and the timeout of 0 makes this a mere look.
    pollfd state{.fd = connection, .events = 0, .revents = 0};
    return ::poll(&state, 1, 0) == 1 && (state.revents & POLLHUP) != 0;
}

bool is_served_on_our_screen(const std::filesystem::path& path) {
    const LoginSession own = own_login_session();
    const auto connection = connect_to_local_socket(path);
    ucred server{};
    socklen_t size = sizeof server;
    if (!own.has_screen || !connection ||
        ::getsockopt(connection->descriptor(), SOL_SOCKET, SO_PEERCRED, &server, &size) != 0) {
        return false;
    }
    // For the end that connected, the kernel names the process that called listen, which is the
    // one whose session matters here.
    const auto its_session = login_session_of(server.pid);
    return its_session && is_same(*its_session, own);
}

SystemResult<async::Stream> connect_to_local_socket(const std::filesystem::path& path) {
    const auto address = address_of(path);
    if (!address) return std::unexpected(address.error());
    Descriptor socket = new_socket();
    if (!socket) return system_failure();
    if (::connect(socket.number(), reinterpret_cast<const sockaddr*>(&*address), sizeof *address) != 0) {
        // A refusal means that a socket file is there but nobody listens, as after a kill. Callers
        // see the same error as for no file at all.
        return system_failure(errno == ECONNREFUSED ? ENOENT : errno);
    }
    if (!is_of_same_user(socket.number())) return system_failure(EACCES);
    return async::Stream(socket.release());
}

}  // namespace pelisto::platform
