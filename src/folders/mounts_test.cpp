/*
 * Runs show_folders on one device against hosts on others and judges it from outside: by the line
 * in a bookmarks file, by the answers its address gives, and by the number of sessions the host
 * has counted. Mounts makes device 1 show folders and lets the others join and leave. Phone puts
 * the showing device at number 2 and makes the sharing one a plain device that can be unplugged
 * and woken. The scenarios are coroutines that the TESTs hand to play, and most of them read the
 * bookmark to learn that a folder is there before they ask for files.
 */
#include "folders/mounts.h"

#include "base/testing.h"
#include "engine/testing.h"
#include "folders/dav_client_testing.h"
#include "folders/folder_host_testing.h"
#include "link/devices_testing.h"
#include "link/plain_device_testing.h"

#include <gmock/gmock.h>

namespace pelisto::folders {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::EngineResult;
using link::testing::LinkedDevices;
using testing::FolderHost;
using ::testing::HasSubstr;
using ::testing::StartsWith;

const std::string kShare(FolderHost::kShare);

// Device 1 shows what 2 and 3 share, the latter being none that is known there.
class Mounts {
public:
    // The account gets a changed copy of the records in which each device can share folders. The
    // body runs after all members are built, so devices_ can already be asked here.
    explicit Mounts(const cloud::testing::TestFleet& fleet) : account_(fleet) {
        std::vector<model::DeviceRecord> records = devices_.records();
        for (model::DeviceRecord& record : records)
            record.fields.capabilities.insert(testing::kSharesFolders);
        account_.devices.set(records);
    }

    // The host's folder holds one file, a, with the text that the tests read back. The session is
    // also kept in sessions_, where link_from finds it; the host itself belongs to the caller.
    Task<std::unique_ptr<FolderHost>> join(int device) {
        const auto session = co_await devices_.join(device, {testing::kSharesFolders});
        auto host = std::make_unique<FolderHost>(session);
        host->folder.add("", "a", "text");
        sessions_[device] = session;
        co_return host;
    }
    // Gives up only the reference held here. The host was built on the same session, so a test
    // that wants the device gone resets the host as well.
    void leave(int device) { sessions_.erase(device); }
    // The sharing device's end of its link to device 1, so that a test can send or close from the
    // far side. Throws where the device hasn't joined or has left.
    std::shared_ptr<link::PeerLink> link_from(int device) {
        return sessions_.at(device)->connected(LinkedDevices::id(1));
    }

    // A task within a task: the outer one joins device 1 and builds the feature, the inner one is
    // the feature's run. The caller starts the inner one and holds it for as long as the folders
    // shall be shown.
    Task<Task<EngineResult<void>>> run(bool writable) {
        engine::AccountContext context = account_.context;
        context.link = sessions_[1] = co_await devices_.join(1, {}, {}, context.comeback);
        const auto feature = show_folders(
            LinkedDevices::id(1),
            {{LinkedDevices::id(2), kShare, writable}, {LinkedDevices::id(3), std::string(32, '0')}},
            std::make_shared<Bookmarks>(folder_ / "bookmarks"));
        co_return feature->run(std::move(context));
    }

    // The bookmark, once there is one; or "" once there is none.
    Task<std::string> bookmark(bool is_there) {
        // Looks once a second for 1000 seconds. A file that is missing reads as "", so it counts
        // as having no bookmark: with is_there true only a text that isn't empty ends the wait,
        // with false only an empty one.
        for (int second = 0; second < 1000; ++second) {
            std::string line = read_file(folder_ / "bookmarks", 1000).value_or("");
            if (line.empty() != is_there) co_return line;
            co_await async::sleep(1s);
        }
        // Neither empty nor an address, so the comparisons in the tests fail instead of waiting
        // for ever.
        co_return "never";
    }

private:
    engine::testing::TestAccount account_;
    pelisto::testing::TestFolder folder_;
    LinkedDevices devices_{3};
    // By device number. As the last member it is destroyed first, before the devices_ that the
    // sessions were joined from.
    std::map<int, std::shared_ptr<link::LinkSession>> sessions_;
};

// Takes one folder through its whole life: shown, written to, gone with its device, back at the
// same address but read-only, and removed when the feature stops.
Task<> come_and_go(cloud::testing::TestFleet& fleet) {
    const pelisto::testing::LogCapture log;
    Mounts mounts(fleet);
    auto host = co_await mounts.join(2);
    // Device 3 is there all the time, but the selection names another share than the one its host
    // has. Device 2's folder must appear none the less.
    const auto other = co_await mounts.join(3);
    auto running = async::start(co_await mounts.run(true));
    const std::string first = co_await mounts.bookmark(true);
    EXPECT_THAT(first, StartsWith("dav://127.0.0.1:"));
    EXPECT_THAT(first, HasSubstr("/ Pelisto - Fotoğraflar - " + kShare));
    std::string answer = co_await testing::read_bookmarked(first, "a");
    // The blank line ends the headers, so the body is this text with nothing after it.
    EXPECT_TRUE(answer.ends_with("\r\n\r\ntext"));

    EXPECT_TRUE(log.contains("Fotoğraflar = " + kShare)) << "for whoever wants one of device 3";

    // Nobody uses the folder, and the device tells more than anybody would keep.
    for (int i = 0; i < 1000; ++i) co_await mounts.link_from(2)->send(v1::FolderChange());
    // If the unread changes broke the link, a new session would be counted within this hour.
    co_await async::sleep(1h);
    EXPECT_EQ(host->sessions.size(), 1);
    answer = co_await testing::ask_bookmarked(first, "PUT", "b");
    EXPECT_THAT(answer, HasSubstr(" 201 "));

    host.reset();
    mounts.leave(2);
    const std::string none = co_await mounts.bookmark(false);
    EXPECT_EQ(none, "");
    // The server outlives the bookmark: reading a file needs the device and gives 503, while
    // OPTIONS is still answered without it.
    answer = co_await testing::read_bookmarked(first, "a");
    EXPECT_THAT(answer, HasSubstr(" 503 "));
    answer = co_await testing::ask_bookmarked(first, "OPTIONS", "");
    EXPECT_THAT(answer, HasSubstr(" 200 ")) << "Office programs open nothing for a while after a failure.";
    co_await async::sleep(1h);
    host = co_await mounts.join(2);
    // Set before the first bookmark is back, so the PUT below is refused although the selection is
    // still a writable one.
    host->read_only = true;
    const async::Instant back = async::MonoClock::now();
    // The whole line is compared with the first, so port and token must both have outlasted the
    // hour without the device.
    const std::string second = co_await mounts.bookmark(true);
    EXPECT_LT(async::MonoClock::now() - back, 15s);
    EXPECT_EQ(second, first) << "Windows and programs stand there.";
    answer = co_await testing::read_bookmarked(second, "a");
    EXPECT_TRUE(answer.ends_with("\r\n\r\ntext"));
    answer = co_await testing::ask_bookmarked(second, "PUT", "b");
    EXPECT_THAT(answer, HasSubstr(" 403 "));

    // Device 2 is still connected here, so it is the end of the feature that removes the line, not
    // the loss of a link.
    running.stop();
    const std::string end = co_await mounts.bookmark(false);
    EXPECT_EQ(end, "");
}

TEST(Mounts, ComeAndGoWithTheirDevice) {
    cloud::testing::play(come_and_go);
}

Task<> follow_the_link(cloud::testing::TestFleet& fleet) {
    Mounts mounts(fleet);
    const auto host = co_await mounts.join(2);
    const auto running = async::start(co_await mounts.run(false));
    // Each round closes the link once and gives the next session two seconds to come. Round 0 thus
    // expects 2 sessions, the first and its successor, and round 19 expects 21.
    for (int i = 0; i < 20; ++i) {
        EXPECT_NE(co_await mounts.bookmark(true), "never");
        co_await async::sleep(40s);
        mounts.link_from(2)->close();
        co_await async::sleep(2s);
        EXPECT_EQ(host->sessions.size(), i + 2) << "at once, however often it is lost";
    }

    // Where the device breaks as soon as it is asked for the folder, it isn't asked all the time.
    host->lie_of_mount = [&](auto&) { mounts.link_from(2)->close(); };
    mounts.link_from(2)->close();
    // Drops the sessions of the rounds above, so that the limit below counts only this hour.
    host->sessions.clear();
    co_await async::sleep(1h);
    // At most 129 sessions in 3600 seconds are one in about 28 seconds on average, where the
    // rounds above wanted a new one within two.
    EXPECT_LT(host->sessions.size(), 130);
    // From here on a new try can succeed. bookmark goes on looking after the 31 seconds, so a
    // later try would do as well.
    host->lie_of_mount = nullptr;
    co_await async::sleep(31s);
    EXPECT_NE(co_await mounts.bookmark(true), "never");
}

TEST(Mounts, FollowTheirLink) {
    cloud::testing::play(follow_the_link);
}

Task<> change_files(cloud::testing::TestFleet& fleet) {
    // The first value is what this device has selected, the second what the sharing one allows.
    // Only a writable selection of a folder that isn't read-only may create the file; a refusal by
    // either side gives 403.
    for (const auto& [writable, read_only, expected] : {std::tuple(true, false, "201 Created"),
                                                        {true, true, "403 Forbidden"},
                                                        {false, false, "403 Forbidden"}}) {
        Mounts mounts(fleet);
        const auto host = co_await mounts.join(2);
        // Has to be set before the feature starts, so that it already holds when the folder is
        // first asked for.
        host->read_only = read_only;
        const auto running = async::start(co_await mounts.run(writable));
        const std::string bookmark = co_await mounts.bookmark(true);
        const std::string answer = co_await testing::ask_bookmarked(bookmark, "PUT", "b");
        EXPECT_THAT(answer, HasSubstr(expected));
    }
}

TEST(Mounts, AreChangedOnlyWhereBothSidesWantIt) {
    cloud::testing::play(change_files);
}

Task<> have_no_room(cloud::testing::TestFleet& fleet) {
    Mounts mounts(fleet);
    const auto host = co_await mounts.join(2);
    // Full before the feature runs, so even the first bookmark can't be written. It is an optional
    // so that the disk can be freed halfway through.
    std::optional<pelisto::testing::FullDisk> full(std::in_place);
    const auto running = async::start(co_await mounts.run(true));
    co_await async::sleep(10min);
    // A bookmark that can't be written is no reason to drop the session and begin again.
    EXPECT_EQ(host->sessions.size(), 1) << "served all the time";

    full.reset();
    // Nothing but the disk changes at this moment, so the bookmark can only come from another try
    // at writing it, and that has to follow within 15 seconds.
    const async::Instant freed = async::MonoClock::now();
    const std::string bookmark = co_await mounts.bookmark(true);
    EXPECT_LT(async::MonoClock::now() - freed, 15s);
    const std::string answer = co_await testing::read_bookmarked(bookmark, "a");
    EXPECT_TRUE(answer.ends_with("\r\n\r\ntext"));
}

TEST(Mounts, AreServedWhileTheDiskIsFull) {
    cloud::testing::play(have_no_room);
}

// ---- A phone that others have built ----

// Shares a folder with the desk, device 2, and comes and goes. Wherever it is, the cloud reaches it.
struct Phone {
    Phone(const cloud::testing::TestFleet& fleet, int its_number) : number(its_number), account(fleet, 2) {}

    // Ends only when the feature does, so the tests start it and go on beside it. The phone has
    // its fleet and its host before the desk joins, and the context has its link before the
    // feature runs.
    Task<EngineResult<void>> start() {
        records = devices.records();
        for (model::DeviceRecord& each : records) each.fields.capabilities.insert(testing::kSharesFolders);
        account.devices.set(records);
        phone = std::make_shared<link::testing::PlainDevice>(
            link::LocalIdentity{LinkedDevices::id(number), "1", {testing::kSharesFolders}, 1},
            quic::testing::seed(number), devices.network.join(number));
        co_await phone->replace_fleet(records);
        host.emplace(phone);
        desk = co_await devices.join(2, {}, [this](const model::DeviceId&) { return wake(); });
        account.context.link = desk;
        const auto feature = show_folders(LinkedDevices::id(2), {{LinkedDevices::id(number), kShare}},
                                          std::make_shared<Bookmarks>(folder / "bookmarks"));
        co_return co_await feature->run(account.context);
    }

    // Returns at once and leaves the rest to waking, so that the desk doesn't wait for the five
    // seconds the phone takes.
    Task<link::LinkResult<void>> wake() {
        waking.spawn(answer());
        co_return link::LinkResult<void>();
    }
    Task<> answer() {
        co_await async::sleep(5s);
        // A phone that is merely out of reach stays so: the wake is delivered, but only one that
        // is asleep gets its network back.
        if (is_asleep) devices.network.plug_in(number);
        co_await phone->on_wake(LinkedDevices::id(2));
    }

    // Makes the phone look recently seen to the desk, whether or not it can be reached. With 50 s
    // and 10 min it does so 12 times, the last time 50 seconds before it returns. Needs the
    // records that start has filled.
    Task<> be_used(Duration period, Duration length) {
        for (; length > 0s; length -= period) {
            records[static_cast<std::size_t>(number - 1)].fields.last_seen_at = async::utc_now();
            co_await desk->replace_fleet(records);
            co_await async::sleep(period);
        }
    }

    const int number;
    bool is_asleep = false;  // until it is woken
    engine::testing::TestAccount account;
    pelisto::testing::TestFolder folder;
    LinkedDevices devices{3};
    std::vector<model::DeviceRecord> records;
    std::shared_ptr<link::testing::PlainDevice> phone;
    std::optional<FolderHost> host;
    std::shared_ptr<link::LinkSession> desk;
    // The last member, so it is destroyed before the phone and the network that answer uses.
    async::TaskSet<> waking;
};

Task<> come_home(cloud::testing::TestFleet& fleet) {
    // One number below the desk's and one above it.
    for (const int number : {1, 3}) {
        Phone phone(fleet, number);
        const auto running = async::start(phone.start());
        // The value is set after each wait, so the host is silent in the last 20 minutes of the
        // hour and answers again before the check.
        for (const bool is_silent : {false, true, false}) {
            co_await async::sleep(20min);
            phone.host->is_silent = is_silent;
        }
        EXPECT_EQ(phone.host->sessions.size(), 1) << "nobody uses it, and for a while it answers nothing";
        for (int i = 1; i <= 10; ++i) {
            phone.devices.network.unplug(number);
            co_await async::sleep(i * 7min);
            // The phone is still unplugged here. It has been away for 17 minutes in the first
            // round and for 80 in the last when it is plugged in again.
            co_await phone.be_used(50s, 10min);
            phone.devices.network.plug_in(number);
            const async::Instant back = async::MonoClock::now();
            const auto link = co_await phone.phone->wait_for(LinkedDevices::id(2));
            EXPECT_LT(async::MonoClock::now() - back, 20s) << number << ": 15 s, and it answers after five";
            co_await async::sleep(i * 1min);
            // One session from before and one for each return. The wait above, longer in each
            // round, would show a return that needed a second one.
            EXPECT_EQ(phone.host->sessions.size(), i + 1) << number;
        }
    }
}

TEST(Mounts, StayWithAPhoneThatOthersHaveBuilt) {
    cloud::testing::play(come_home);
}

Task<> look_into_a_sleeping_phone(cloud::testing::TestFleet& fleet) {
    for (const int number : {1, 3}) {
        Phone phone(fleet, number);
        const auto running = async::start(phone.start());
        co_await async::sleep(1min);
        phone.host->folder.add("", "a", "text");
        const std::string bookmark = read_file(phone.folder / "bookmarks", 1000).value();
        for (const Duration away : {31min, 33min, 35min}) {
            phone.is_asleep = false;
            phone.devices.network.unplug(number);
            co_await async::sleep(away);
            // Only now may a wake plug the phone in. The first read fails at once with 503, the
            // phone follows five seconds after it is woken, and the second read finds the file at
            // the same address.
            phone.is_asleep = true;
            std::string answer = co_await testing::read_bookmarked(bookmark, "a");
            EXPECT_THAT(answer, HasSubstr(" 503 "));
            co_await async::sleep(15s);
            answer = co_await testing::read_bookmarked(bookmark, "a");
            EXPECT_THAT(answer, HasSubstr("\r\n\r\ntext"));
        }
    }
}

TEST(Mounts, WakeAPhoneThatSomebodyLooksInto) {
    cloud::testing::play(look_into_a_sleeping_phone);
}

TEST(Mounts, AreOfOtherDevices) {
    const auto one = LinkedDevices::id(1);
    const auto two = LinkedDevices::id(2);
    EXPECT_TRUE(show_folders(one, {{two, kShare}}, nullptr));
    // A folder of this device itself, a share that is no identifier, and two shares of one device.
    // No feature is run here, so null bookmarks will do.
    for (const auto& selections : std::vector<std::vector<MountSelection>>{
             {{one, kShare}}, {{two, "Photos"}}, {{two, kShare}, {two, std::string(32, 'd')}}}) {
        EXPECT_EQ(show_folders(one, selections, nullptr).error().text(),
                  "Local setup: invalid Windows folder selection");
    }
}

}  // namespace
}  // namespace pelisto::folders
