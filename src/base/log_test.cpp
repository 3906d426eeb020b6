/*
 * Checks the format and escaping of lines, the filter by level, the default output and the
 * starting level from the environment.
 */
#include "base/log.h"

#include "base/testing.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto {
namespace {

TEST(Log, WritesOneLineForEachEvent) {
    const testing::LogCapture capture;
    log::warn("pelisto::daemon", "Feature stopped",
              {{"feature", "fl\"eet\nERROR"}, {"delay_ms", 1000U}, {"last", true}, {"share", 0.5}});
    log::debug("pelisto", "two\nlines");
    // Raised after the debug line, so that only the warning below is dropped.
    log::set_lowest_level(log::Level::Error);
    log::warn("pelisto", "dropped");
    EXPECT_EQ(
        capture.lines(),
        (std::vector<std::string>{
            R"(WARN pelisto::daemon: Feature stopped feature="fl\"eet\nERROR" delay_ms=1000 last=true share=0.5)",
            R"(DEBUG pelisto: two\nlines)"}));
}

TEST(Log, GoesToStandardErrorByItself) {
    ::testing::internal::CaptureStderr();
    log::error("pelisto", "Gone");
    // Depends on the level being Info here, as it is without PELISTO_LOG.
    log::debug("pelisto", "Not shown unless asked for");
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "ERROR pelisto: Gone\n");
}

TEST(Log, BeginsWithTheLevelThatTheEnvironmentNames) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // runs this program anew
    ::setenv("PELISTO_LOG", "debug", 1);
    // The level is read before main, so the variable set above reaches only the child process,
    // which starts afresh.
    EXPECT_EXIT(log::debug("pelisto", "Asked for");
                std::exit(0), ::testing::ExitedWithCode(0), "DEBUG pelisto: Asked for");
    ::unsetenv("PELISTO_LOG");
}

}  // namespace
}  // namespace pelisto
