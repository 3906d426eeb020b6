/*
 * Checks what is left in a bookmarks file after locations are installed, replaced and dropped in
 * various orders. The fixture drives a loop in virtual time, and its locations share one
 * Bookmarks, so their claims to a line can meet.
 */
#include "folders/network_location.h"

#include "async/async.h"
#include "base/testing.h"
#include "folders/dav_server.h"

#include <gtest/gtest.h>

namespace pelisto::folders {
namespace {

const std::string kToken(32, 'a');
const std::string kShare(32, 'b');

class NetworkLocationTest : public ::testing::Test {
protected:
    std::unique_ptr<NetworkLocation> install(std::uint16_t port, std::string name = "Yaz") {
        auto location = std::make_unique<NetworkLocation>(
            bookmarks_, NetworkLocation::Target{port, kToken, kShare, std::move(name)});
        const auto installed = loop_.run(wait_for(*location));
        EXPECT_TRUE(installed);
        return location;
    }
    static async::Task<FileResult> wait_for(const NetworkLocation& location) {
        co_return co_await location.install();
    }
    std::string text() {
        // A destructor only hands its removal to the pool, so the file is read after that work is
        // done.
        EXPECT_TRUE(loop_.finish(std::chrono::seconds(10)));
        return read_file(file_, 10'000).value_or("no file");
    }
    static std::string line(int port, const std::string& name = "Yaz") {
        return "dav://127.0.0.1:" + std::to_string(port) + "/" + kToken + "/ Pelisto - " + name + " - " +
               kShare + "\n";
    }

    async::Loop loop_{async::Loop::Time::Virtual};
    pelisto::testing::TestFolder folder_;
    const std::filesystem::path file_ = folder_ / "gtk-3.0/bookmarks";
    const std::shared_ptr<Bookmarks> bookmarks_ = std::make_shared<Bookmarks>(file_);
};

TEST_F(NetworkLocationTest, TouchesNoOtherBookmark) {
    {
        const auto first = install(1);
    }
    EXPECT_EQ(text(), "");

    // Port 8 has no identifier after it, so that line is somebody else's, though it is on this
    // machine.
    const std::string others = "file:///home/ada/Belgeler\ndav://127.0.0.1:8/x/ Other\nsftp://host Uzak";
    EXPECT_TRUE(replace_file(file_, others + "\n" + line(7, "Kış")));
    std::filesystem::rename(file_, folder_ / "elsewhere");
    std::filesystem::create_symlink(folder_ / "elsewhere", file_);
    auto location = install(2);  // a killed daemon has left the one at port 7
    EXPECT_EQ(text(), others + "\n" + line(2));
    // Same share, so this already replaces the line at port 2, and the late removal of that one
    // finds nothing.
    auto next = install(3);  // has begun before the last one has gone
    location.reset();
    EXPECT_EQ(text(), others + "\n" + line(3));
    EXPECT_TRUE(std::filesystem::is_symlink(file_));
    location = install(3);  // the device is back at once
    // The older location for port 3 is destroyed here, but the newer one has claimed the same
    // text, so the line stays.
    next = std::move(location);
    EXPECT_EQ(text(), others + "\n" + line(3));

    // The address is still ours but the name isn't: neither removal nor a new install may change
    // this line.
    const std::string renamed = "dav://127.0.0.1:3/" + kToken + "/ Mine\n" + others + "\n";
    EXPECT_TRUE(replace_file(folder_ / "elsewhere", renamed));
    next.reset();
    next = install(3);
    EXPECT_EQ(text(), renamed);
}

TEST_F(NetworkLocationTest, LeadsToNobodyElseAfterAKill) {
    const auto server = DavServer::bind(kToken, std::make_shared<DavWriter>("this computer"));
    const std::string others =
        "file:///home/ada/Belgeler\ndav://127.0.0.1:8/x/ Other\n" + line(server->port());
    // Renamed, but known by its address, so it has to go like the one at port 8. Only the line of
    // the running server stays.
    const std::string renamed = "dav://127.0.0.1:7/" + kToken + "/ Yaz\n";
    EXPECT_TRUE(make_folder(file_.parent_path()));
    EXPECT_TRUE(replace_file(file_, renamed + others + line(8)));
    bookmarks_->remove_stale();
    EXPECT_EQ(text(), others);
}

TEST_F(NetworkLocationTest, HasANameOfOneLine) {
    // The first name loses its marks and control characters, then the dots and spaces at its end.
    // The second keeps 30 + 18 = 48 characters, as the dropped backslash doesn't count.
    for (const auto& [name, expected] : std::vector<std::pair<std::string, std::string>>{
             {" a/b:c\n\x7F\xC2\x85<d>. .", "abcd"},
             {std::string(30, 'x') + "\\ççççççççççççççççççççç", std::string(30, 'x') + "çççççççççççççççççç"},
             {"...", ""},
         }) {
        const auto location = install(1, name);
        EXPECT_EQ(text(), line(1, expected));
    }
}

TEST_F(NetworkLocationTest, LeavesNothingWhenItIsGivenUp) {
    auto location =
        std::make_unique<NetworkLocation>(bookmarks_, NetworkLocation::Target{1, kToken, kShare, "Yaz"});
    auto installing = wait_for(*location);
    // One turn leaves the installation unfinished. Whether the add or the removal then comes
    // first, no line may remain.
    EXPECT_FALSE(loop_.run_turns(installing, 1));
    installing.reset();
    location.reset();
    EXPECT_FALSE(text().contains("Pelisto"));
}

}  // namespace
}  // namespace pelisto::folders
