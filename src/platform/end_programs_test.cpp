/*
 * Starts real shells and tells from their exit status how they ended: 7 means that the trap for
 * SIGTERM ran, 128 + SIGKILL that it took force, and no status that the shell still runs.
 */
#include "platform/end_programs.h"

#include "async/loop.h"
#include "base/testing.h"
#include "platform/child.h"
#include "platform/child_testing.h"

#include <csignal>

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

// A shell under a name that no other program of this machine has.
struct Program {
    explicit Program(const pelisto::testing::TestFolder& folder, const std::string& number)
        : name("test" + number + "-" + std::to_string(::getpid())),
          life(folder / (name + ".life")) {
        std::filesystem::copy_file("/bin/sh", folder / name);
        // "alive" is written after the trap is set, so no signal can come too early. An empty
        // trap, as for "2" and "3", ignores SIGTERM. The pipe is opened for reading and writing,
        // so read never meets its end and the shell waits without using the processor.
        auto started = Child::start(folder / name, {"-c", R"(trap "$2" TERM; exec 9>"$1"; echo alive >&9
                                                          mkfifo "$1.silence"; while :; do read x; done <> "$1.silence")",
                                                    "sh", life.path(), number == "1" ? "exit 7" : ""});
        EXPECT_TRUE(started);
        if (started) child = std::move(*started);
        EXPECT_EQ(life.read(), "alive\n");
    }
    // Must stay before life, whose path is made from it.
    std::string name;
    testing::LifeLine life;
    std::optional<Child> child;
};

TEST(EndPrograms, AsksFirstAndThenEndsThemAndSparesAllOthers) {
    const pelisto::testing::TestFolder folder;
    async::Loop loop(async::Loop::Time::Virtual);
    Program polite(folder, "1");
    Program deaf(folder, "2");
    Program other(folder, "3");
    {
        // With the clock held the 5 seconds can't run out, so SIGTERM alone has to do.
        const async::Loop::HoldClock patience;
        loop.run(end_programs({polite.name, "pelisto-has-no-such-program"}));
    }
    EXPECT_EQ(polite.life.read(), "");
    EXPECT_EQ(polite.child->status(), 7);

    loop.run(end_programs({deaf.name}));
    EXPECT_EQ(deaf.life.read(), "");
    EXPECT_EQ(deaf.child->status(), 128 + SIGKILL);
    EXPECT_EQ(other.child->status(), std::nullopt);
}

}  // namespace
}  // namespace pelisto::platform
