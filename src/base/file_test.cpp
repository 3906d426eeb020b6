/*
 * Checks on a real folder that writing, creating and cleaning up leave exactly the expected names,
 * contents and modes. Most checks look at the folder's names as well as the result, because a
 * forgotten temporary file would show only there. Failures are provoked at several steps: opening,
 * writing and the final rename.
 */
#include "base/file.h"

#include "base/testing.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace pelisto {
namespace {

using Names = std::vector<std::string>;

// Keeps the permission bits only; st_mode has the file's type in it too.
unsigned mode_of(const std::filesystem::path& path) {
    struct stat status{};
    EXPECT_EQ(::stat(path.c_str(), &status), 0);
    return status.st_mode & 0777;
}

TEST(File, IsReplacedInOneStep) {
    const testing::TestFolder folder;
    const auto path = folder / "state.json";
    ASSERT_TRUE(replace_file(path, "old"));
    ASSERT_TRUE(replace_file(path, "new"));
    // Three bytes with a limit of 3 pass, and the same file fails below with a limit of 2.
    EXPECT_EQ(read_file(path, 3), "new");
    EXPECT_EQ(mode_of(path), 0600);
    EXPECT_EQ(read_file(path, 2).error(), std::errc::file_too_large);
    EXPECT_EQ(read_file(folder / "none", 2).error(), std::errc::no_such_file_or_directory);
    EXPECT_EQ(folder.names(), Names{"state.json"});

    ASSERT_TRUE(replace_file(path, "newer", folder / "own.tmp"));
    EXPECT_EQ(folder.names(), Names{"state.json"});
    // From here on the temporary name belongs to another file. The replacement has to fail without
    // changing or removing it.
    ASSERT_TRUE(create_file(folder / "own.tmp", "somebody else's"));
    EXPECT_EQ(replace_file(path, "newest", folder / "own.tmp").error(), std::errc::file_exists);
    EXPECT_EQ(read_file(path, 100), "newer");
    EXPECT_EQ(read_file(folder / "own.tmp", 100), "somebody else's");
}

TEST(File, CreatingNeverReplaces) {
    const testing::TestFolder folder;
    const auto path = folder / "key";
    ASSERT_TRUE(create_file(path, "first"));
    EXPECT_EQ(create_file(path, "second").error(), std::errc::file_exists);
    EXPECT_EQ(read_file(path, 100), "first");
    EXPECT_EQ(folder.names(), Names{"key"});
}

TEST(File, AFailureKeepsTheOldFileAndLeavesNothingBeside) {
    const testing::TestFolder folder;
    const auto path = folder / "state.json";
    ASSERT_TRUE(replace_file(path, "old"));
    {
        const testing::FullDisk full;
        EXPECT_EQ(replace_file(path, "new").error(), std::errc::file_too_large);
    }
    {
        const testing::FailingDisk failing([] { return true; });
        EXPECT_EQ(replace_file(path, "new").error(), std::errc::io_error);
    }
    {
        const testing::UnwritableFolder unwritable(folder.path());
        EXPECT_FALSE(replace_file(path, "new"));
        EXPECT_FALSE(make_folder(folder / "sub"));
    }
    // The failed attempts above must have changed neither the text nor the list of names.
    EXPECT_EQ(read_file(path, 100), "old");
    EXPECT_EQ(folder.names(), Names{"state.json"});

    // A file can't be renamed over a folder, so this fails at the last step, when the temporary
    // file is already written.
    std::filesystem::create_directory(folder / "taken");
    EXPECT_FALSE(replace_file(folder / "taken", "new"));
    EXPECT_EQ(folder.names(), (Names{"state.json", "taken"}));
    EXPECT_EQ(replace_file(folder / "none" / "file", "").error(), std::errc::no_such_file_or_directory);
}

TEST(File, LeftoversOfKilledProcessesGo) {
    const testing::TestFolder folder;
    ASSERT_TRUE(make_folder(folder / "sub"));
    // Only the first two have the full pattern. The others have an ending too many, no random
    // part, or no dot at the start.
    for (const char* name : {"sub/.tmpabc012", ".tmpabcdef", ".tmpabcdef.json", ".tmp", "tmpabcdef"}) {
        ASSERT_TRUE(create_file(folder / name, ""));
    }
    struct stat made{};
    ASSERT_EQ(::stat((folder / ".tmpabcdef").c_str(), &made), 0);
    // Time is counted from the file's own timestamp, so the test needs no waiting.
    const Timestamp then = *Timestamp::from_unix(made.st_mtime);
    remove_leftovers(folder.path(), then + std::chrono::seconds(59));
    // Four files and "sub" in the upper folder; a second earlier than the limit of 60 nothing may
    // go.
    EXPECT_EQ(folder.names().size(), 5) << "somebody may still be writing";
    remove_leftovers(folder.path(), then + std::chrono::seconds(61));
    EXPECT_EQ(folder.names(), (Names{".tmp", ".tmpabcdef.json", "sub", "tmpabcdef"}));
    EXPECT_TRUE(std::filesystem::is_empty(folder / "sub"));
    // A missing folder is passed over quietly.
    remove_leftovers(folder / "missing", then);
}

TEST(File, FoldersAreMadeForTheirOwnerOnly) {
    const testing::TestFolder folder;
    // The empty last part gives the path a slash at its end.
    ASSERT_TRUE(make_folder(folder / "a" / "b" / ""));
    ASSERT_TRUE(make_folder(folder / "a" / "b"));
    EXPECT_EQ(mode_of(folder / "a"), 0700);
    EXPECT_EQ(mode_of(folder / "a" / "b"), 0700);
    ASSERT_TRUE(replace_file(folder / "file", ""));
    EXPECT_EQ(make_folder(folder / "file").error(), std::errc::not_a_directory);
    // The failure comes from the step for the parent, which is a file.
    EXPECT_FALSE(make_folder(folder / "file" / "sub"));
}

}  // namespace
}  // namespace pelisto
