/*
 * Plays both ends of the local socket against each other, in one loop where possible and with
 * forked processes where a killed daemon or another user is needed. serve_one and send pass a
 * single byte as proof that a connection works; 0 stands for a failed accept, so the tests send
 * other values. Several tests then look into the folder, since a listener that ends in the
 * ordinary way must leave neither its socket nor its lock file.
 */
#include "platform/local_socket.h"

#include "async/async.h"
#include "async/blocking.h"
#include "async/testing.h"
#include "base/file.h"
#include "base/testing.h"

#include <csignal>
#include <cstdlib>
#include <functional>

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

using async::Loop;
using async::Task;
using pelisto::testing::TestFolder;
using Names = std::vector<std::string>;

unsigned mode_of(const std::filesystem::path& path) {
    struct stat status{};
    EXPECT_EQ(::stat(path.c_str(), &status), 0);
    return status.st_mode & 0777;
}

// A raw socket at that place.
template <class Call>
int socket_at(const std::filesystem::path& path, Call call) {
    // Goes around the checks of the code under test. The call is ::bind or ::connect, which take
    // the same arguments; -1 means that it or the socket failed. The path must be short enough, as
    // its length isn't checked here.
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{.sun_family = AF_UNIX};
    std::ranges::copy(path.native(), address.sun_path);
    if (socket < 0 || call(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        return -1;
    return socket;
}

pid_t in_another_process(const std::function<int()>& function) {
    const pid_t process = ::fork();
    // _exit ends the child on the spot. An ordinary return would carry on with the test in a
    // second process and destroy the child's copy of the TestFolder.
    if (process == 0) ::_exit(function());
    return process;
}

int status_of(pid_t process) {
    // The raw status of waitpid, not the exit code: 0 still means a clean exit, but an exit code
    // of 2 shows up as 512 on Linux.
    int status = 0;
    EXPECT_EQ(::waitpid(process, &status, 0), process);
    return status;
}

Task<std::uint8_t> serve_one(LocalListener& listener) {
    auto client = co_await listener.accept();
    if (!client) co_return 0;
    std::uint8_t byte = 0;
    co_await client->read_some({&byte, 1});
    co_return byte;
}

Task<> send(async::Stream& stream, std::uint8_t byte) {
    co_await stream.write_some({&byte, 1});
}

TEST(LocalSocket, ConnectsProgramsOfOnePersonAndLeavesNothing) {
    const TestFolder folder;
    const auto path = folder / "run/pelisto.sock";
    Loop loop(Loop::Time::Virtual);
    {
        auto listener = LocalListener::open(path);
        ASSERT_TRUE(listener) << listener.error().message();
        EXPECT_EQ(mode_of(path.parent_path()), 0700);
        EXPECT_EQ(mode_of(path), 0600);
        // Fails even within one process, because flock treats each opening of the lock file as a
        // separate owner.
        EXPECT_EQ(LocalListener::open(path).error(), std::errc::address_in_use);

        // Succeeds before anybody calls accept, since the kernel queues the connection. That is
        // why one thread can play both ends.
        auto client = connect_to_local_socket(path);
        ASSERT_TRUE(client) << client.error().message();
        const auto [byte, sent] =
            loop.run([](LocalListener& its_listener,
                        async::Stream& its_client) -> Task<std::tuple<std::uint8_t, async::Unit>> {
                co_return co_await async::join(serve_one(its_listener), send(its_client, 42));
            }(*listener, *client));
        EXPECT_EQ(byte, 42);
    }
    EXPECT_TRUE(std::filesystem::is_empty(path.parent_path()));
    EXPECT_EQ(connect_to_local_socket(path).error(), std::errc::no_such_file_or_directory);
}

TEST(LocalSocket, OfAKilledProcessDoesNoHarm) {
    const TestFolder folder;
    const auto path = folder / "pelisto.sock";
    // The daemon writes a byte here once it listens; without waiting for it, the parent might look
    // for the socket too early.
    int ready[2];
    ASSERT_EQ(::pipe(ready), 0);
    const pid_t daemon = in_another_process([&] {
        Loop loop;
        const auto listener = LocalListener::open(path);
        if (!listener || ::write(ready[1], "!", 1) != 1) return 1;
        // Keeps the listener alive until the signal comes.
        return ::pause();
    });
    char byte = 0;
    ASSERT_EQ(::read(ready[0], &byte, 1), 1);

    Loop loop;
    EXPECT_EQ(LocalListener::open(path).error(), std::errc::address_in_use);
    EXPECT_TRUE(connect_to_local_socket(path));  // the attempt took nothing away from the owner
    ::kill(daemon, SIGKILL);
    // The wait matters for what follows: once it returns, the dead process no longer holds its
    // lock, and the path can be opened again.
    EXPECT_TRUE(WIFSIGNALED(status_of(daemon)));

    // SIGKILL lets no destructor run, so both files are still there.
    EXPECT_EQ(folder.names(), (Names{"pelisto.sock", "pelisto.sock.lock"}));
    EXPECT_EQ(connect_to_local_socket(path).error(), std::errc::no_such_file_or_directory);
    // This listener is a temporary that goes at the end of the statement, and takes both files
    // with it.
    EXPECT_TRUE(LocalListener::open(path));
    EXPECT_EQ(folder.names(), Names{});
}

// Our own client, once the stranger has given up. Gives the status of that one.
Task<int> send_after(pid_t stranger, std::filesystem::path path) {
    // Waits off the loop, which has to go on meanwhile: the stranger's read returns only when
    // accept closes its connection, so waiting on the loop itself would never end.
    const int status = co_await async::run_blocking([stranger] { return status_of(stranger); });
    auto client = connect_to_local_socket(path);
    if (client) co_await send(*client, 7);
    co_return status;
}

TEST(LocalSocket, OfAnotherPersonIsClosedAtBothEnds) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can play two persons";
    const TestFolder folder;
    const auto path = folder / "pelisto.sock";
    Loop loop;
    auto listener = LocalListener::open(path);
    ASSERT_TRUE(listener);
    // Only after open, which sets the socket to 0600. With both opened up, the check of the other
    // end's user is all that keeps the stranger out.
    ASSERT_EQ(::chmod(folder.path().c_str(), 0755), 0);  // as if nothing else held them
    ASSERT_EQ(::chmod(path.c_str(), 0666), 0);

    // Exit codes 1 to 3 tell which step went wrong. First the client must refuse a server of
    // another user, then the server must close a raw connection, which the stranger reads as an
    // end of file.
    const pid_t stranger = in_another_process([&] {
        if (::setresuid(65534, 65534, 65534) != 0) return 1;
        if (connect_to_local_socket(path).error() != std::errc::permission_denied) return 2;
        const int socket = socket_at(path, ::connect);  // who means harm asks for nobody's name
        char byte = 0;
        return socket >= 0 && ::read(socket, &byte, 1) == 0 ? 0 : 3;
    });
    const auto [first_let_in, stranger_status] =
        loop.run([](LocalListener& its_listener, pid_t its_stranger,
                    std::filesystem::path its_path) -> Task<std::tuple<std::uint8_t, int>> {
            co_return co_await async::join(serve_one(its_listener), send_after(its_stranger, its_path));
        }(*listener, stranger, path));
    // Had the stranger been let in, serve_one would have ended with 0, as that one sends nothing.
    EXPECT_EQ(first_let_in, 7);
    EXPECT_EQ(stranger_status, 0);
}

TEST(LocalSocket, TellsWhyItCannotBeHad) {
    const TestFolder folder;
    Loop loop;
    EXPECT_EQ(LocalListener::open("").error(), std::errc::no_such_file_or_directory);
    // 120 characters exceed what a socket address can hold, whatever the folder is called.
    EXPECT_EQ(LocalListener::open(folder / std::string(120, 'x')).error(), std::errc::filename_too_long);

    ASSERT_TRUE(create_file(folder / "letter", "dear"));
    // The lock is free here. The error comes from bind, because a regular file isn't cleared away.
    EXPECT_EQ(LocalListener::open(folder / "letter").error(), std::errc::address_in_use);
    EXPECT_EQ(read_file(folder / "letter", 10), "dear");

    ASSERT_TRUE(make_folder(folder / "open"));
    ASSERT_EQ(::chmod((folder / "open").c_str(), 0777), 0);
    EXPECT_EQ(LocalListener::open(folder / "open/pelisto.sock").error(), std::errc::permission_denied);

    // One place to wait, and nobody who lets in.
    const int crowded = socket_at(folder / "crowded", ::bind);
    ASSERT_GE(crowded, 0);
    // On Linux a backlog of 0 still leaves room for one waiting connection: the first client fits,
    // and the second fails at once since its socket doesn't block.
    ASSERT_EQ(::listen(crowded, 0), 0);
    const auto first = connect_to_local_socket(folder / "crowded");
    EXPECT_TRUE(first);
    EXPECT_EQ(connect_to_local_socket(folder / "crowded").error(), std::errc::resource_unavailable_try_again);
    ::close(crowded);
}

// The listener lives in the coroutine's frame, so dropping the task destroys it, and its files go
// too.
Task<> listen_for_a_moment(std::filesystem::path path) {
    auto listener = LocalListener::open(path);
    auto client = connect_to_local_socket(path);
    co_await async::join(serve_one(*listener), send(*client, 1));
}

TEST(LocalSocket, IsGoneWhenItsTaskIsDropped) {
    const TestFolder folder;
    const auto turns =
        async::testing::abandon_everywhere([&] { return listen_for_a_moment(folder / "pelisto.sock"); },
                                           [&] { EXPECT_EQ(folder.names(), Names{}); });
    EXPECT_GT(turns, 1);
}

TEST(LocalSocket, StandsInAFolderOfThePerson) {
    struct Case {
        const char* own;
        const char* runtime;
        const char* data;
        const char* path;
    };
    // In turn: the variable of our own wins; an empty one gives way to the runtime folder; a
    // relative runtime folder gives way to the data folder; and with all three empty the path is
    // empty.
    for (const auto& [own, runtime, data, path] : {
             Case{"/tmp/x.sock", "/run/user/1", "/data", "/tmp/x.sock"},
             Case{"", "/run/user/1", "/data", "/run/user/1/pelisto/pelisto.sock"},
             Case{"", "run", "/data", "/data/Pelisto/pelisto.sock"},
             Case{"", "", "", ""},
         }) {
        ::setenv("PELISTO_SOCKET", own, 1);
        ::setenv("XDG_RUNTIME_DIR", runtime, 1);
        ::setenv("LOCALAPPDATA", data, 1);
        EXPECT_EQ(local_socket_path(), path);
    }
}

}  // namespace
}  // namespace pelisto::platform
