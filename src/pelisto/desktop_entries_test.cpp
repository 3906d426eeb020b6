#include "pelisto/desktop_entries.h"

#include <gtest/gtest.h>

namespace pelisto::program {
namespace {

TEST(DesktopEntries, QuoteAProgramWhereverItLies) {
    EXPECT_EQ(run_command("/home/a/pelisto", ""), R"("/home/a/pelisto")");
    EXPECT_EQ(run_command("/1 %\"`$\\\n", "--mode widget"), R"("/1 %%\\"\\`\\$\\\\\n" --mode widget)");
}

}  // namespace
}  // namespace pelisto::program
