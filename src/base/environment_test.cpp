/*
 * Runs complete_environment() over a table of settings and checks the folder that LOCALAPPDATA
 * ends up with. The cases descend from a value of its own over XDG_DATA_HOME and HOME to nothing.
 */
#include "base/environment.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto {
namespace {

TEST(Environment, IsCompletedWhereSomethingIsMissing) {
    struct Case {
        const char* local;
        const char* data_home;
        const char* home;
        std::optional<std::string> folder;
    };
    for (const auto& [local, data_home, home, folder] : {
             Case{"/own", "/data", "/home/a", "/own"},
             Case{"", "/data", "/home/a", "/data"},
             Case{"", "", "/home/a", "/home/a/.local/share"},
             Case{"", "data", "/home/a", "/home/a/.local/share"},
             Case{"", "", "", std::nullopt},
         }) {
        ::setenv("LOCALAPPDATA", local, 1);
        ::setenv("XDG_DATA_HOME", data_home, 1);
        ::setenv("HOME", home, 1);
        ::unsetenv("COMPUTERNAME");
        // This changes the environment of the test's own process, which is why each case sets its
        // variables anew.
        complete_environment();
        EXPECT_EQ(environment_variable("LOCALAPPDATA"), folder);
        EXPECT_TRUE(environment_variable("COMPUTERNAME"));
    }
}

}  // namespace
}  // namespace pelisto
