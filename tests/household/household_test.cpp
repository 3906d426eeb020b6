/*
 * Runs the household on virtual time and looks at it from outside, as one more device of the same
 * account. play() signs in, starts the household beside the test, lets it write its past and hands
 * over the account; picture(), level() and has_alert() then read what the cloud holds. The last
 * test does without play(), as it stops the household and counts what an hour of watching reads.
 * The numbers expected here follow from the levels and rhythms in kDevices, and change with them.
 */
#include "tests/household/household.h"

#include "base/testing.h"
#include "cloud/arrangement_store.h"
#include "cloud/repository_commands.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_testing.h"
#include "cloud/repository_writes.h"
#include "model/ids_testing.h"

#include <algorithm>

#include <gmock/gmock.h>

namespace pelisto::small_cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::FirestoreFleetRepository;
using ::testing::UnorderedElementsAre;

// Each device with its presence, and each battery that is fresh.
Task<std::vector<std::string>> picture(FirestoreFleetRepository account) {
    const Timestamp now = async::utc_now();
    const auto devices = (co_await cloud::list_devices(account)).value();
    std::vector<std::string> lines;
    for (const model::DeviceRecord& device : devices) {
        // The names are indexed by the value itself, so they have to be in the order of the enum.
        lines.push_back(device.fields.name + ' ' +
                        std::string(json_names(device.presence(now))[std::size_t(device.presence(now))]));
    }
    for (const model::BatterySource& battery : (co_await cloud::list_batteries(account)).value()) {
        // Whether a battery is fresh depends on its reporter too, so each battery needs its device
        // in the list.
        const auto reporter = std::ranges::find(devices, battery.fields.reporter, &model::DeviceRecord::id);
        if (battery.is_fresh(*reporter, now)) lines.push_back(battery.fields.name);
    }
    co_return lines;
}

Task<std::optional<std::int32_t>> level(FirestoreFleetRepository account, std::string name) {
    for (const model::BatterySource& battery : (co_await cloud::list_batteries(account)).value()) {
        if (battery.fields.name == name) co_return battery.lowest_level();
    }
    co_return std::nullopt;
}

// Plays a test on Ada's account, as a device of hers that has just come to the household.
void play(Task<> (*test)(FirestoreFleetRepository account, SmallCloud& cloud)) {
    async::Loop loop(async::Loop::Time::Virtual);
    cloud::testing::TestSession ada;
    // The session and the test are parameters, which the coroutine keeps in its frame; captures
    // would live only as long as the lambda.
    loop.run([](auto& its_session, auto its_test) -> Task<> {
        co_await its_session.sign_in();
        const auto household = async::start(run_household(its_session.cloud, kAda));
        // Time for the past and minute 0 to be written. From here on the tests look a second after
        // the full minute, when its reports are in.
        co_await async::sleep(1s);
        co_await its_test(
            FirestoreFleetRepository::create(its_session.session, model::device_id(1), "ada").value(),
            its_session.cloud);
    }(ada, test));
}

Task<> watch_for_two_days(FirestoreFleetRepository account, SmallCloud&) {
    // The tablet is awake 21 and 45 hours after the start, so these twelve looks find it last seen
    // 3 to 23 hours ago, and its battery is missing each time.
    for (int hour = 0; hour < 48; hour += 4) {
        EXPECT_THAT(co_await picture(account),
                    UnorderedElementsAre("Telefon ONLINE", "Tablet ASLEEP", "Dizüstü ONLINE", "Telefon",
                                         "Dizüstü", "Fare", "Kulaklık"))
            << hour;
        co_await async::sleep(4h);
    }
}

TEST(Household, StaysAsItIsForDays) {
    play(watch_for_two_days);
}

Task<bool> has_alert(FirestoreFleetRepository account) {
    const auto alerts = (co_await cloud::list_alerts(account)).value();
    // Cleared alerts stay in the list, and the phone and the laptop have left some there in their
    // past.
    co_return std::ranges::any_of(alerts, [](const auto& alert) { return !alert.cleared_at; });
}

Task<> watch_the_phone(FirestoreFleetRepository account, SmallCloud&) {
    // One percent a minute: 34, then 24, and 19 after fifteen minutes, below the limit of 20.
    // After thirty it is back at 20, but has been charging since minute 26.
    EXPECT_EQ(co_await level(account, "Telefon"), 34);
    co_await async::sleep(10min);
    EXPECT_EQ(co_await level(account, "Telefon"), 24);
    EXPECT_FALSE(co_await has_alert(account));
    co_await async::sleep(5min);
    EXPECT_TRUE(co_await has_alert(account)) << "low";
    co_await async::sleep(15min);
    EXPECT_FALSE(co_await has_alert(account)) << "being charged";

    const auto devices = (co_await cloud::list_devices(account)).value();
    const auto phone =
        std::ranges::find(devices, "Telefon", [](const auto& each) { return each.fields.name; });
    EXPECT_TRUE(co_await cloud::revoke_device(account, phone->id));
    // If the phone could still write, one of its next reports would bring the battery back within
    // the hour.
    co_await cloud::delete_batteries_of(account, phone->id);
    co_await async::sleep(1h);
    EXPECT_EQ(co_await level(account, "Telefon"), std::nullopt) << "put out of the account";
    EXPECT_NE(co_await level(account, "Fare"), std::nullopt);
}

TEST(Household, HasAPhoneThatRunsLow) {
    play(watch_the_phone);
}

template <class Stream>
Task<> follow(Stream stream) {
    while (co_await stream.next()) {
    }
}

// What packaging/cloud/README.md tells makers, who pay for it.
Task<> count_the_reads() {
    cloud::testing::TestSession ada;
    co_await ada.sign_in();
    auto household = async::start(run_household(ada.cloud, kAda));
    co_await async::sleep(1s);
    // From here on the documents hold still, and the household adds no reads of its own.
    household.stop();

    const auto account = FirestoreFleetRepository::create(ada.session, model::device_id(1), "ada").value();
    co_await cloud::upsert_device(account, {account.device(), {.name = "Masaüstü", .app_version = "1"}});
    const pelisto::testing::TestFolder folder;
    const auto arrangement = co_await cloud::ArrangementStore::open(account, cloud::FileCache(folder.path()));
    ada.cloud.documents.reads = 0;
    // A round every 5 seconds makes 720 in an hour. Ending a second early leaves out the one that
    // would fall on the full hour.
    co_await async::with_timeout(
        1h - 1s, async::join(follow(cloud::devices(account)), follow(cloud::batteries(account)),
                             follow(cloud::alerts(account)), follow(cloud::alerts(account)),
                             follow(cloud::commands_for(account, account.device())), arrangement->run()));
    // The alerts are Low and Critical of the phone and of the laptop; later rounds of charge use
    // the same ones again. Together these are 15, so 720 * 15 + 4 = 10,804 reads.
    const int devices = 4, batteries = 5, alerts = 4, commands = 1, arrangements = 1;
    EXPECT_EQ(ada.cloud.documents.reads,
              720 * (devices + batteries + alerts + commands + arrangements) + alerts)
        << "only the first alerts are read twice";
}

TEST(Household, CostsEachDeviceElevenThousandReadsAnHour) {
    async::Loop(async::Loop::Time::Virtual).run(count_the_reads());
}

}  // namespace
}  // namespace pelisto::small_cloud
