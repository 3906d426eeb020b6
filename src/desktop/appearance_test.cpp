/*
 * Checks the appearance file against a real folder: what is saved comes back, a failed save leaves
 * the earlier choice, and odd contents are either read in part or refused. The fixture points
 * LOCALAPPDATA at a folder of its own for each test and unsets it afterwards.
 */
#include "desktop/appearance.h"

#include "base/file.h"
#include "base/testing.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::desktop {
namespace {

using ui::ColorMode;
using ui::SurfaceMode;

class AppearanceFile : public ::testing::Test {
protected:
    // Members are set up before this body runs, so folder_ exists by now. file_ is built from
    // folder_ and has to stay below it.
    AppearanceFile() { ::setenv("LOCALAPPDATA", folder_.path().c_str(), 1); }
    ~AppearanceFile() override { ::unsetenv("LOCALAPPDATA"); }

    testing::TestFolder folder_;
    std::filesystem::path file_ = folder_ / "Pelisto/appearance.json";
};

TEST_F(AppearanceFile, KeepsWhatWasChosen) {
    EXPECT_EQ(load_appearance(), Appearance());
    const Appearance chosen{ColorMode::Light, SurfaceMode::Glass};
    ASSERT_TRUE(save_appearance(chosen));
    EXPECT_EQ(read_file(file_, 1000), "{\n  \"color\": \"light\",\n  \"surface\": \"glass\"\n}");
    EXPECT_EQ(load_appearance(), chosen);

    // From here to the end of the test nothing can be written beside the file, yet it can still be
    // read.
    const testing::UnwritableFolder full(file_.parent_path());
    const auto saved = save_appearance(Appearance());
    ASSERT_FALSE(saved);
    EXPECT_NE(saved.error(), "");
    EXPECT_EQ(load_appearance(), chosen);
}

TEST_F(AppearanceFile, IsReadAsFarAsItMakesSense) {
    ASSERT_TRUE(make_folder(file_.parent_path()));
    ASSERT_TRUE(replace_file(file_, R"({"surface": "glass", "font": 3})"));
    // The missing color falls back to its default, and the unknown "font" does no harm.
    EXPECT_EQ(load_appearance(), (Appearance{ColorMode::System, SurfaceMode::Glass}));
    // No JSON at all, a key given twice, and a color that doesn't exist: each is an error, not a
    // silent return to the defaults.
    for (const char* text : {"", R"({"color":"dark","color":"light"})", R"({"color":"pink"})"}) {
        ASSERT_TRUE(replace_file(file_, text));
        EXPECT_FALSE(load_appearance()) << text;
    }
}

TEST_F(AppearanceFile, NeedsAFolderOfThePersonsOwn) {
    ::setenv("LOCALAPPDATA", "somewhere", 1);
    EXPECT_EQ(load_appearance().error(), "Appearance directory unavailable");
    EXPECT_EQ(save_appearance({}).error(), "Appearance directory unavailable");
}

}  // namespace
}  // namespace pelisto::desktop
