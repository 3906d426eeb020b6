/*
 * Has the folder owned by forked processes, since a record lock doesn't hinder the process that
 * holds it. A byte through a pipe tells the test that the child has the lock. One test kills the
 * owner while own_folder waits; the other changes the session of the test's own process and sees
 * the owner ended.
 */
#include "platform/folder_lock.h"

#include "async/async.h"
#include "base/testing.h"

#include <csignal>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

using async::Loop;
using pelisto::testing::TestFolder;

// A process of its own that has the folder for as long as it runs.
pid_t start_owner(const std::filesystem::path& folder) {
    int ready[2];
    EXPECT_EQ(::pipe(ready), 0);
    const pid_t process = ::fork();
    if (process == 0) {
        const bool owned = Loop().run(own_folder(folder)).has_value();
        // If the lock fails the child exits, the pipe closes and the read below gets 0 bytes
        // instead of hanging.
        if (owned && ::write(ready[1], "!", 1) == 1) ::pause();
        ::_exit(1);
    }
    ::close(ready[1]);
    char byte = 0;
    EXPECT_EQ(::read(ready[0], &byte, 1), 1);
    ::close(ready[0]);
    return process;
}

async::Task<> wait_for_it(std::filesystem::path folder, pid_t owner) {
    auto owning = own_folder(folder);
    // The yield wins while the lock is still waited for. The task is passed by name, so it can go
    // on below.
    const auto early = co_await async::select(owning, async::yield());
    EXPECT_EQ(early.index(), 1);
    ::kill(owner, SIGKILL);
    // The owner is not yet waited for by its parent, but its lock is gone and its handle readable
    // as soon as it has ended.
    EXPECT_TRUE(co_await owning);
}

TEST(FolderLock, LastsAsLongAsItsProcess) {
    const TestFolder folder;
    const pid_t owner = start_owner(folder.path());
    Loop().run(wait_for_it(folder.path(), owner));
    ::waitpid(owner, nullptr, 0);
    EXPECT_EQ(Loop().run(own_folder(folder / "missing")).error(), std::errc::no_such_file_or_directory);
}

TEST(FolderLock, IsTakenOnlyFromAnotherSession) {
    const TestFolder folder;
    const pid_t owner = start_owner(folder.path());
    // The child was forked with our environment, so it counts as of the same session and stays.
    Loop(Loop::Time::Virtual).run(end_owner_of_other_session(folder.path()));
    EXPECT_EQ(Loop(Loop::Time::Virtual).run(own_folder(folder.path())).error(),
              std::errc::device_or_resource_busy);

    // This changes our environment alone; the owner keeps the one it was started with.
    for (const char* of_session : {"SESSION_MANAGER", "XDG_SESSION_ID"})
        ::setenv(of_session, "a later one", 1);
    Loop().run(end_owner_of_other_session(folder.path()));
    int how = 0;
    EXPECT_EQ(::waitpid(owner, &how, 0), owner);
    // It ended at the first request, without SIGKILL.
    EXPECT_EQ(WTERMSIG(how), SIGTERM);
}

}  // namespace
}  // namespace pelisto::platform
