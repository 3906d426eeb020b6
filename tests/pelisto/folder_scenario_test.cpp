/*
 * Shows a folder of a played laptop on a real computer, through the bookmarks file that the daemon
 * writes for file managers. The first scenario reads and stores files at the bookmarked address,
 * then checks what becomes of the bookmark after an orderly end, a kill and a restart without the
 * laptop. The second moves a film out of the folder with GNOME's own tools while the laptop fails
 * or leaves, and checks that the original goes away only once the copy is whole. Both start from
 * `Desks::begin`, which returns the text of the bookmarks file.
 */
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
    // The watch precedes the first read, so a file that is moved into place in between still wakes
    // the loop. The folder must exist by now, and a file written in place, without a rename,
    // wouldn't be noticed.
    async::Stream changes(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    ::inotify_add_watch(changes.descriptor(), folder.c_str(), IN_MOVED_TO);
    for (;;) {
        const auto text = read_file(folder / "bookmarks", 10'000);
        // An empty file counts as no bookmarks yet: that is what an orderly end leaves behind, so
        // after a restart this waits for the new ones.
        if (text && !text->empty()) co_return *text;
        Bytes change(1000);
        co_await changes.read_some(change);
    }
}

// A laptop that shares a folder with a file in it, and the computer where it is shown.
struct Desks {
    // The laptop joins first, because the host needs its links. `init` then writes desktop.json,
    // and the mount is added to it before `computer.begin`, so that the daemon finds it there when
    // it starts.
    Task<std::string> begin(std::string_view text) {
        co_await laptop->join(cloud);
        host.emplace(laptop->links);
        host->folder.add("", "a", text);

        // `bookmarks` can't watch a folder that doesn't exist.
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
        co_return co_await bookmarks(settings);
    }

    // The order of these members matters: the server uses the cloud, the computer the address of
    // the server, `settings` the folder of the computer, and `host` the links of the laptop. They
    // are destroyed the other way round.
    platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    small_cloud::HttpServer server{cloud};
    // Optional so that a test can take the laptop away. Its identifier is 32 f's, the highest that
    // hexadecimal digits allow, and of two devices the one with the lower identifier connects.
    std::optional<testing::PlayedDevice> laptop{std::in_place, 'f', "Dizüstü",
                                                model::CapabilitySet{folders::testing::kSharesFolders}};
    std::optional<FolderHost> host;
    testing::Computer computer{PELISTO_FULL_PROGRAM, "Masa", server.host()};
    const std::filesystem::path settings = computer.desk.folder() / "settings/gtk-3.0";
};

Task<> look_into_the_laptop() {
    Desks desks;
    testing::Computer& computer = desks.computer;
    const std::filesystem::path& settings = desks.settings;
    const std::string bookmark = co_await desks.begin("text");
    EXPECT_THAT(bookmark, ::testing::HasSubstr("Pelisto - Fotoğraflar"));
    const std::string answer = co_await folders::testing::read_bookmarked(bookmark, "a");
    // The blank line ends the headers of the answer, so this checks that the body is the file and
    // nothing more.
    EXPECT_THAT(answer, ::testing::EndsWith("\r\n\r\ntext"));
    const std::string stored = co_await folders::testing::ask_bookmarked(bookmark, "PUT", "b");
    EXPECT_THAT(stored, ::testing::HasSubstr("201 Created"));

    // An orderly end takes the bookmark back, leaving the file empty.
    computer.desk.signal_daemon(SIGTERM);
    EXPECT_EQ(co_await computer.daemon->process.ended(), 0);
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), "");

    // After a kill anybody may take the port, and the laptop is away when Pelisto starts again.
    computer.daemon.emplace(computer.desk.start({"daemon", computer.desk.data}));
    // The file was empty, so this returns once the new daemon has written its bookmark. A kill
    // before that would leave nothing stale to look at.
    const std::string left = co_await bookmarks(settings);
    computer.desk.signal_daemon(SIGKILL);
    EXPECT_EQ(co_await computer.daemon->process.ended(), 128 + SIGKILL);
    // A killed daemon can't tidy up, so the bookmark is still there for the next one to remove.
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), left);
    // The host goes before the laptop whose links it was given.
    desks.host.reset();
    desks.laptop.reset();
    computer.daemon.emplace(computer.desk.start({"daemon", computer.desk.data}));
    co_await computer.desk.state("ready");
    // Being ready without the laptop must include having removed the stale bookmark.
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), "");
}

TEST(Folders, OfTheOtherComputerAreBookmarked) {
    async::Loop().run(look_into_the_laptop());
}

constexpr const char* kFileManagers = "/usr/libexec/gvfsd";  // what those of GNOME work with

// Runs beside a transfer and cuts the links once `moment` is cancelled. Both arguments are
// references, so the caller has to keep them until this ends.
Task<> leave(testing::PlayedDevice& laptop, async::CancelToken& moment) {
    co_await moment.cancelled();
    co_await laptop.links->shutdown();
}

// The laptop fails to read a film at each of its pieces, then at none, and at last it leaves.
Task<> move_to_the_desk() {
    Desks desks;
    // These are 2,097,161 bytes, 9 more than 2 MiB, which the loop below takes to travel in three
    // frames: failures at 0, 1 and 2 hit one of them, and 3 is past the last.
    const std::string film((2 << 20) + 9, 'x');
    const std::string bookmark = co_await desks.begin(film);
    // A bookmark is an address, a space and a name; the address alone is kept.
    const std::string folder = bookmark.substr(0, bookmark.find(' '));
    const std::string target = desks.computer.desk.folder() / "film";
    const auto file_manager = platform::Child::start(kFileManagers, {"--no-fuse"});
    // A mount may fail while the file manager's service is still starting, so it is tried until
    // the folder can be looked at.
    co_await desks.computer.desk.shell("until gio info " + folder + "; do gio mount " + folder + "; done");

    const auto move = [&] {
        return desks.computer.desk.shell("gio move " + folder + "a '" + target + "' 2>&1");
    };
    for (int broken = 0; broken < 4; ++broken) {
        // `left` counts down over the frames of one move, and one frame fails. With broken = 1 the
        // first frame sees 1 and passes, the second sees 0 and fails, and later ones see negative
        // numbers and pass.
        desks.host->lie_of_frame = [&, left = broken](v1::FolderFrameHeader& header) mutable {
            if (left-- != 0) return;
            header.set_kind(v1::FolderFrameHeader::Failed);
            header.set_error(v1::IoError);
            header.set_payload_bytes(0);
        };
        const std::string end = co_await move();
        // The original must survive a failed copy, and be gone after the round in which no frame
        // fails.
        EXPECT_EQ(desks.host->folder.text("a").has_value(), broken < 3) << end;
    }
    EXPECT_TRUE(read_file(target, film.size()) == film);

    // The last round has moved the film away, so it is put back.
    desks.host->folder.add("", "a", film);
    async::CancelToken moment;
    // An offset above 0 means that the first piece has been served, so the laptop leaves in the
    // middle of the film. A film of one piece wouldn't trigger this.
    desks.host->lie_of_frame = [&](v1::FolderFrameHeader& header) {
        if (header.offset() > 0) moment.cancel();
    };
    const auto [end, left] = co_await async::join(move(), leave(*desks.laptop, moment));
    EXPECT_TRUE(desks.host->folder.text("a")) << end;
}

TEST(Folders, LoseNoFileThatIsMovedAway) {
    if (!std::filesystem::exists(kFileManagers) || !std::filesystem::exists("/usr/bin/gio")) {
        GTEST_SKIP() << "gio and GVfs are not installed";
    }
    async::Loop().run(move_to_the_desk());
}

}  // namespace
}  // namespace pelisto
