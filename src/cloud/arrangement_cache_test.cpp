/*
 * Runs the file cache on a real folder: what comes back after writes, what failures leave behind,
 * and whether the order of calls holds when a caller drops out. Each test runs a coroutine on a
 * loop with virtual time.
 */
#include "cloud/arrangement_cache.h"

#include "base/file.h"
#include "base/testing.h"

#include <iterator>

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

using async::Task;
using pelisto::testing::TestFolder;
using pelisto::testing::UnwritableFolder;

const std::unexpected kFailed{CloudFailure(CloudFailure::CredentialStorage)};

Task<> keep_texts() {
    const TestFolder folder;
    // Neither folder exists yet, so the first read has to take that as nothing stored, and the
    // first write has to make both.
    const std::filesystem::path inside = folder / "deep" / "arrangement";
    const FileCache cache(inside);
    EXPECT_EQ(co_await cache.read("ada"), std::nullopt);
    EXPECT_TRUE(co_await cache.write("ada", "first"));
    EXPECT_TRUE(co_await cache.write("ada", "second"));
    EXPECT_EQ(co_await cache.read("ada"), "second");
    EXPECT_EQ(co_await cache.read("deniz"), std::nullopt);

    {
        const UnwritableFolder closed(inside);
        EXPECT_EQ(co_await cache.write("ada", "third"), kFailed);
    }
    // A folder in the file's place makes this key fail and leaves the others alone.
    std::filesystem::create_directory(inside / "folder.json");
    EXPECT_EQ(co_await cache.read("folder"), kFailed);
    EXPECT_EQ(co_await cache.write("folder", "x"), kFailed);
    EXPECT_TRUE(replace_file(inside / "broken.json", "\xff"));
    EXPECT_EQ(co_await cache.read("broken"), kFailed);
    EXPECT_EQ(co_await cache.read("ada"), "second");

    const std::filesystem::directory_iterator files(inside);
    // These are ada.json, folder.json and broken.json; a leftover of a failed write would be a
    // fourth.
    EXPECT_EQ(std::distance(begin(files), end(files)), 3) << "nothing is left of the failures";
}

TEST(ArrangementCache, KeepsTexts) {
    async::Loop(async::Loop::Time::Virtual).run(keep_texts());
}

// A daemon that drops one session and starts the next: the new one must see what the old one was writing, and
// must not be overwritten by it.
Task<> next_session(FileCache cache) {
    EXPECT_EQ(co_await cache.read("ada"), "old");
    EXPECT_TRUE(co_await cache.write("ada", "new"));
    EXPECT_EQ(co_await cache.read("ada"), "new");
}

Task<> abandon_writes() {
    const TestFolder folder;
    const FileCache cache(folder.path());
    for (int round = 0; round < 5; ++round) {
        const auto old = co_await async::select(cache.write("ada", "old"), async::yield());
        // The yield came first, so the write was given up before its result was there.
        EXPECT_EQ(old.index(), 1);
        // From the second round on the file starts out as "new", so reading "old" shows that the
        // abandoned write was still done, and done first.
        co_await next_session(cache);
    }
}

TEST(ArrangementCache, WorksInTheOrderOfTheCalls) {
    async::Loop(async::Loop::Time::Virtual).run(abandon_writes());
}

}  // namespace
}  // namespace pelisto::cloud
