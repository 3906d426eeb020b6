#include "async/async.h"
#include "base/file.h"
#include "folders/dav_client_testing.h"
#include "folders/folder_host_testing.h"
#include "tests/pelisto/played_device.h"
#include "tests/pelisto/two_computers.h"

#include <csignal>

#include <gmock/gmock.h>
#include <sys/inotify.h>

namespace pelisto {
namespace {

using async::Task;
using folders::testing::FolderHost;

// The bookmarks of the file managers, once there are some.
Task<std::string> bookmarks(std::filesystem::path folder) {
    async::Stream changes(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    ::inotify_add_watch(changes.descriptor(), folder.c_str(), IN_MOVED_TO);
    for (;;) {
        const auto text = read_file(folder / "bookmarks", 10'000);
        if (text && !text->empty()) co_return *text;
        Bytes change(1000);
        co_await changes.read_some(change);
    }
}

Task<> look_into_the_laptop() {
    platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer server(cloud);
    std::optional<testing::PlayedDevice> laptop(std::in_place, 'f', "Dizüstü",
                                                model::CapabilitySet{folders::testing::kSharesFolders});
    co_await laptop->join(cloud);
    std::optional<FolderHost> host(std::in_place, laptop->links);
    host->folder.add("", "a", "text");

    testing::Computer computer(PELISTO_FULL_PROGRAM, "Masa", server.host());
    const std::filesystem::path settings = computer.desk.folder() / "settings/gtk-3.0";
    std::filesystem::create_directories(settings);
    co_await computer.desk.run({"init", computer.desk.data});
    const std::filesystem::path file = computer.desk.data + "/desktop.json";
    json::Value configuration = json::read_text<json::Value>(read_file(file, 1 << 20).value()).value();
    configuration["folder_mounts"] =
        json::read_text<json::Value>(R"([{"device":")" + std::string(laptop->record.id.text()) +
                                     R"(","share":")" + std::string(FolderHost::kShare) +
                                     R"(","writable":true}])")
            .value();
    EXPECT_TRUE(replace_file(file, json::write_text(configuration).value()));
    co_await computer.begin(cloud, std::nullopt);

    const std::string bookmark = co_await bookmarks(settings);
    EXPECT_THAT(bookmark, ::testing::HasSubstr("Pelisto - Fotoğraflar"));
    const std::string answer = co_await folders::testing::read_bookmarked(bookmark, "a");
    EXPECT_THAT(answer, ::testing::EndsWith("\r\n\r\ntext"));
    const std::string stored = co_await folders::testing::ask_bookmarked(bookmark, "PUT", "b");
    EXPECT_THAT(stored, ::testing::HasSubstr("201 Created"));

    computer.desk.signal_daemon(SIGTERM);
    EXPECT_EQ(co_await computer.daemon->process.ended(), 0);
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), "");

    // After a kill anybody may take the port, and the laptop is away when Pelisto starts again.
    computer.daemon.emplace(computer.desk.start({"daemon", computer.desk.data}));
    const std::string left = co_await bookmarks(settings);
    computer.desk.signal_daemon(SIGKILL);
    EXPECT_EQ(co_await computer.daemon->process.ended(), 128 + SIGKILL);
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), left);
    host.reset();
    laptop.reset();
    computer.daemon.emplace(computer.desk.start({"daemon", computer.desk.data}));
    co_await computer.desk.state("ready");
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), "");
}

TEST(Folders, OfTheOtherComputerAreBookmarked) {
    async::Loop().run(look_into_the_laptop());
}

}  // namespace
}  // namespace pelisto
