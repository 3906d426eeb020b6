/*
 * Starts a child on a terminal of its own and checks from outside that leave_own_terminal lets go
 * of it while the child runs on. The pipe keeps the child alive until the parent has looked.
 */
#include "platform/own_process.h"

#include <cstdlib>

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

TEST(OwnProcess, LeavesATerminalThatIsItsOwn) {
    int terminal = -1;
    int line[2];
    ASSERT_EQ(::pipe(line), 0);
    const pid_t process = ::forkpty(&terminal, nullptr, nullptr, nullptr);
    ASSERT_GE(process, 0);
    if (process == 0) {
        leave_own_terminal();
        char byte = 0;
        ::close(line[1]);
        const bool told_to_end = ::read(line[0], &byte, 1) == 1;
        ::_exit(told_to_end && ::isatty(2) == 0 ? 0 : 1);
    }
    char byte = 0;
    // Reading fails only when nobody holds the other end any more, and it waits until then. So the
    // child has already let go when the next line asks whether it still runs.
    EXPECT_EQ(::read(terminal, &byte, 1), -1) << "the window would stay open";
    EXPECT_EQ(::waitpid(process, nullptr, WNOHANG), 0) << "the program goes on";
    EXPECT_EQ(::write(line[1], "x", 1), 1);
    int status = -1;
    EXPECT_EQ(::waitpid(process, &status, 0), process);
    EXPECT_EQ(status, 0);
    for (const int end : {terminal, line[0], line[1]}) ::close(end);
}

}  // namespace
}  // namespace pelisto::platform
