#include "model/election.h"

#include <chrono>

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

using namespace std::chrono_literals;

const Timestamp kNow = *Timestamp::parse("2025-03-01T09:30:00Z");

DeviceId id(char digit) {
    return *DeviceId::parse(std::string(32, digit));
}

DeviceRecord device(char digit, std::optional<Duration> untouched,
                    FormFactor form_factor = FormFactor::Laptop,
                    std::initializer_list<KnownCapability> capabilities = {"battery.alerts"}) {
    DeviceRecord device{id(digit), {.name = "x", .form_factor = form_factor}};
    device.fields.capabilities = CapabilitySet(capabilities.begin(), capabilities.end());
    device.fields.last_seen_at = kNow;
    if (untouched) device.fields.last_interaction_at = kNow - *untouched;
    return device;
}

PresenceReport touched(Duration ago, bool do_not_disturb = false) {
    return {static_cast<std::uint64_t>((kNow - ago).unix_milliseconds()), do_not_disturb};
}

// Both elections give the same as long as nobody reports.
std::optional<DeviceId> for_batteries(const std::vector<DeviceRecord>& devices) {
    const auto winner = AlertElection::winner(devices, kNow);
    EXPECT_EQ(LiveAlertElection({}).winner(devices, kNow, "battery.alerts"), winner);
    return winner;
}

TEST(Election, PicksTheDeviceTouchedLast) {
    using enum FormFactor;
    EXPECT_EQ(for_batteries({device('1', 2s, Phone), device('2', 1s)}), id('2'));
    EXPECT_EQ(for_batteries({device('1', 1s), device('2', std::nullopt, Phone)}), id('1'));
    EXPECT_EQ(for_batteries({device('1', 1s), device('3', 1s, Phone), device('2', 1s, Phone)}), id('2'));
    EXPECT_EQ(for_batteries({}), std::nullopt);

    DeviceRecord revoked = device('1', 1s);
    revoked.fields.revoked = true;
    DeviceRecord away = device('2', 1s);
    away.fields.last_seen_at = kNow - 2101s;
    EXPECT_EQ(for_batteries({revoked, away, device('3', 1s, Phone, {})}), std::nullopt);
}

TEST(Election, TrustsReportsMoreThanRecords) {
    const std::vector devices{device('1', 1s), device('2', 2s), device('3', std::nullopt)};
    const auto winner = [&](const PresenceReports& reports) {
        return LiveAlertElection(reports).winner(devices, kNow, "battery.alerts");
    };
    EXPECT_EQ(winner({{id('1'), touched(3s)}}), id('2'));
    EXPECT_EQ(winner({{id('1'), {std::uint64_t{1} << 63}}, {id('2'), {}}}), id('2'));  // 1970 is a time
    EXPECT_EQ(winner({{id('3'), touched(0s)}}), id('3'));
}

TEST(Election, LeavesOutWhoeverIsNotToBeDisturbed) {
    const std::vector devices{
        device('1', 1s, FormFactor::Phone, {"notifications.sink", "presence.live"}),
        device('2', 9s, FormFactor::Phone, {"notifications.sink"}),
    };
    const auto winner = [&](const PresenceReports& reports) {
        return LiveAlertElection(reports).winner(devices, kNow, "notifications.sink");
    };
    EXPECT_EQ(winner({}), id('2'));
    EXPECT_EQ(winner({{id('1'), touched(1s, true)}}), id('2'));
    EXPECT_EQ(winner({{id('1'), touched(1s)}}), id('1'));
}

TEST(Election, PrefersTheOrigin) {
    const std::vector devices{
        device('1', 1s, FormFactor::Phone, {"notifications.sink"}),
        device('2', 1s, FormFactor::Laptop, {}),
        device('3', 0s, FormFactor::Phone, {}),
    };
    const PresenceReports reports;
    const LiveAlertElection election(reports);
    EXPECT_EQ(election.winner(devices, kNow, "notifications.sink", id('2')), id('2'));
    EXPECT_EQ(election.active_device(devices, kNow, id('2')), id('1'));
    EXPECT_EQ(election.active_device(devices, kNow, id('3')), id('3'));
}

}  // namespace
}  // namespace pelisto::model
