/*
 * Puts a script named xdg-open into a folder that becomes the whole PATH, to see what it is given
 * and how its exit status is told.
 */
#include "platform/browser.h"

#include "async/async.h"
#include "base/file.h"
#include "base/testing.h"

#include <cstdlib>

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace pelisto::platform {
namespace {

TEST(Browser, GetsTheAddressAsItIs) {
    const pelisto::testing::TestFolder folder;
    // Copied, since setenv may invalidate what getenv has returned.
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", folder.path().c_str(), 1);
    async::Loop loop;
    const std::string address = "http://127.0.0.1/?a=$(id)&b='\";c d";
    EXPECT_FALSE(loop.run(open_in_browser(address))) << "there is none";

    const std::string script = folder / "xdg-open";
    // Each argument gets a bar behind it, so an address split in two would show a second bar.
    ASSERT_TRUE(create_file(script, "#!/bin/sh\nprintf '%s|' \"$@\" >\"$0.seen\"\n"));
    ::chmod(script.c_str(), 0700);
    EXPECT_TRUE(loop.run(open_in_browser(address)));
    EXPECT_EQ(read_file(script + ".seen", 1000), address + "|");

    ASSERT_TRUE(replace_file(script, "#!/bin/sh\nexit 3\n"));
    ::chmod(script.c_str(), 0700);
    EXPECT_FALSE(loop.run(open_in_browser(address)));
    ::setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace pelisto::platform
