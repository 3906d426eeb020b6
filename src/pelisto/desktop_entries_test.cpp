/*
 * Checks the quoting of an `Exec` line, and that adding and removing the entries spares a file
 * that already has the link's name.
 */
#include "pelisto/desktop_entries.h"

#include "base/file.h"
#include "base/testing.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::program {
namespace {

TEST(DesktopEntries, QuoteAProgramWhereverItLies) {
    EXPECT_EQ(run_command("/home/a/pelisto", ""), R"("/home/a/pelisto")");
    // The `%` is doubled, the quote, backtick and `$` get two backslashes, the backslash becomes
    // four, and the line break turns into `\n`.
    EXPECT_EQ(run_command("/1 %\"`$\\\n", "--mode widget"), R"("/1 %%\\"\\`\\$\\\\\n" --mode widget)");
}

TEST(DesktopEntries, LeaveAPersonsOwnProgramOfThatName) {
    const pelisto::testing::TestFolder home;
    ::setenv("HOME", home.path().c_str(), 1);
    // With these set, the entries could land outside the test's folder.
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_DATA_HOME"}) ::unsetenv(variable);
    const auto command = home / ".local/bin/pelisto";
    EXPECT_TRUE(make_folder(command.parent_path()) && create_file(command, "own"));
    EXPECT_TRUE(add_desktop_entries(home / "installed"));
    EXPECT_TRUE(remove_desktop_entries(home / "installed"));
    EXPECT_EQ(read_file(command, 10), "own");
}

}  // namespace
}  // namespace pelisto::program
