#include "async/async.h"
#include "base/file.h"
#include "base/random.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_writes.h"
#include "cloud/testing.h"
#include "folders/dav_client_testing.h"
#include "folders/folder_host_testing.h"
#include "link/quic_link_session.h"
#include "tests/pelisto/two_computers.h"

#include <csignal>

#include <gmock/gmock.h>
#include <sys/inotify.h>

namespace pelisto {
namespace {

using async::Task;
using folders::testing::FolderHost;

Task<link::LinkResult<Ed25519Seed>> new_key() {
    co_return random_bytes<32>().value();
}

// Ada's laptop, played here: a member of her account that shares a folder over the real network.
class Laptop {
public:
    Task<> join(small_cloud::SmallCloud& cloud) {
        const auto account = std::make_shared<cloud::FirebaseAuthSession>(
            cloud::testing::small_cloud_config(), std::make_shared<cloud::testing::DirectTransport>(cloud),
            nullptr);
        co_await account->sign_in_with_google_id_token(cloud.provider.id_token(small_cloud::kAda));
        const auto repository =
            cloud::FirestoreFleetRepository::create(account, id, std::string(small_cloud::kAda.user_id));

        const model::CapabilitySet capabilities{model::kPeerLink, folders::testing::kSharesFolders};
        links_ = (co_await link::QuicLinkSession::bind({.local = {.device_id = id,
                                                                  .app_version = "1.0",
                                                                  .capabilities = capabilities,
                                                                  .protocol_version = 1}},
                                                       {.key = new_key}))
                     .value();
        const auto registered =
            co_await cloud::upsert_device(*repository, {id,
                                                        {.name = "Dizüstü",
                                                         .app_version = "1.0",
                                                         .node_id = links_->endpoint_key(),
                                                         .capabilities = capabilities,
                                                         .created_at = async::utc_now(),
                                                         .last_seen_at = async::utc_now()}});
        EXPECT_TRUE(registered);
        host.emplace(links_);
        following_.emplace(async::start(follow(links_, *repository)));
    }

    // Of two devices the one with the higher identifier waits to be connected.
    const model::DeviceId id = model::DeviceId::parse(std::string(32, 'f')).value();
    std::optional<FolderHost> host;

private:
    static Task<> follow(std::shared_ptr<link::LinkSession> links, cloud::FirestoreFleetRepository account) {
        auto fleets = cloud::devices(std::move(account));
        while (auto fleet = co_await fleets.next()) co_await links->replace_fleet(fleet->value());
    }

    std::shared_ptr<link::LinkSession> links_;
    std::optional<async::Running<void>> following_;
};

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
    std::optional<Laptop> laptop(std::in_place);
    co_await laptop->join(cloud);
    laptop->host->folder.add("", "a", "text");

    testing::Computer computer(PELISTO_FULL_PROGRAM, "Masa", server.host());
    const std::filesystem::path settings = computer.desk.folder() / "settings/gtk-3.0";
    std::filesystem::create_directories(settings);
    co_await computer.desk.run({"init", computer.desk.data});
    const std::filesystem::path file = computer.desk.data + "/desktop.json";
    json::Value configuration = json::read_text<json::Value>(read_file(file, 1 << 20).value()).value();
    configuration["folder_mounts"] =
        json::read_text<json::Value>(R"([{"device":")" + std::string(laptop->id.text()) + R"(","share":")" +
                                     std::string(FolderHost::kShare) + R"("}])")
            .value();
    EXPECT_TRUE(replace_file(file, json::write_text(configuration).value()));
    co_await computer.begin(cloud, std::nullopt);

    const std::string bookmark = co_await bookmarks(settings);
    EXPECT_THAT(bookmark, ::testing::HasSubstr("Pelisto - Fotoğraflar"));
    const std::string answer = co_await folders::testing::read_bookmarked(bookmark, "a");
    EXPECT_THAT(answer, ::testing::EndsWith("\r\n\r\ntext"));

    computer.desk.signal_daemon(SIGTERM);
    EXPECT_EQ(co_await computer.daemon->process.ended(), 0);
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), "");

    // After a kill anybody may take the port, and the laptop is away when Pelisto starts again.
    computer.daemon.emplace(computer.desk.start({"daemon", computer.desk.data}));
    const std::string left = co_await bookmarks(settings);
    computer.desk.signal_daemon(SIGKILL);
    EXPECT_EQ(co_await computer.daemon->process.ended(), 128 + SIGKILL);
    EXPECT_EQ(read_file(settings / "bookmarks", 10'000), left);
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
