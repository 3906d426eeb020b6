/*
 * Writes made-up power supplies into a folder, has power_status read them and compares the answer
 * as one line of text. The rows combine a few batteries and plugs, so that each shows one rule for
 * joining them or for trusting one source over another. At the end come a folder that doesn't
 * exist and a path that isn't a folder.
 */
#include "platform/power.h"

#include "base/file.h"
#include "base/testing.h"

#include <map>
#include <string>

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

using pelisto::testing::TestFolder;

using Supplies = std::map<std::string, std::map<std::string, std::string>>;

// Makes a folder for each supply and a file for each attribute, with a line break at the end that
// has to be trimmed. A part that is absent adds no words, so the expected text also checks that
// nothing more was told.
std::string told(const Supplies& supplies) {
    const TestFolder folder;
    for (const auto& [name, attributes] : supplies) {
        EXPECT_TRUE(make_folder(folder / name));
        for (const auto& [file, text] : attributes) {
            EXPECT_TRUE(create_file(folder / name / file, text + "\n"));
        }
    }
    const auto status = power_status(folder.path());
    if (!status) return status.error().message();
    if (!*status) return "no battery";
    const PowerStatus& is = **status;
    // Three answers, as the optional may be empty: that is "power unknown" and not "on battery".
    std::string text = is.external_power ? *is.external_power ? "plugged in" : "on battery" : "power unknown";
    if (is.charging) text += ", charging";
    if (is.level_percent) text += ", " + std::to_string(*is.level_percent) + " %";
    if (is.full) text += ", full";
    if (is.seconds_left) text += ", " + std::to_string(*is.seconds_left) + " s";
    return text;
}

TEST(Power, IsWhatTheBatteriesOfTheMachineTell) {
    const auto battery = [](std::map<std::string, std::string> attributes) {
        attributes["type"] = "Battery";
        return attributes;
    };
    const std::map<std::string, std::string> plugged{{"type", "Mains"}, {"online", "1"}};
    const std::map<std::string, std::string> unplugged{{"type", "Mains"}, {"online", "0"}};
    // Has the type of a battery, but its scope must keep it out. Otherwise its 5 percent would
    // show in the results.
    const auto mouse = battery({{"scope", "Device"}, {"status", "Discharging"}, {"capacity", "5"}});
    // 21 watt-hours at 10.5 watts last two hours, or 7200 seconds.
    const auto energy = battery({{"status", "Discharging"},
                                 {"capacity", "42"},
                                 {"energy_now", "21000000"},
                                 {"energy_full", "50000000"},
                                 {"power_now", "10500000"}});
    // Tells charge instead of energy. At 10 volts it holds 20 watt-hours and gives 10 watts, again
    // 7200 seconds, and the minus of the current must not matter.
    const auto charge = battery({{"status", "Discharging"},
                                 {"capacity", "90"},
                                 {"charge_now", "2000000"},
                                 {"charge_full", "2500000"},
                                 {"current_now", "-1000000"},
                                 {"voltage_now", "10000000"}});
    // With the battery above, the level is (50 * 42 + 25 * 100) / 75, rounded down to 61. The time
    // is (21 + 25) * 3600 / 10.5, rounded down to 15771.
    const auto resting = battery({{"status", "Unknown"},
                                  {"capacity", "100"},
                                  {"energy_now", "25000000"},
                                  {"energy_full", "25000000"},
                                  {"power_now", "0"}});
    // Tells no energy, so beside another battery both weigh the same, (42 + 100) / 2 = 71, and no
    // time can be given.
    const auto full = battery({{"status", "Full"}, {"capacity", "103"}});

    for (const auto& [supplies, expected] : std::initializer_list<std::pair<Supplies, const char*>>{
             {{}, "no battery"},
             {{{"AC", plugged}, {"hidpp_battery_0", mouse}, {"BAT1", battery({{"present", "0"}})}},
              "no battery"},
             {{{"AC", unplugged}, {"BAT0", energy}, {"hidpp_battery_0", mouse}}, "on battery, 42 %, 7200 s"},
             {{{"BAT0", charge}}, "on battery, 90 %, 7200 s"},
             {{{"AC", plugged}, {"BAT0", energy}}, "on battery, 42 %, 7200 s"},
             {{{"AC", unplugged}, {"USB", plugged}, {"BAT0", full}}, "plugged in, 100 %, full"},
             {{{"BAT0", full}}, "plugged in, 100 %, full"},
             {{{"BAT0", battery({{"status", "Unknown"}})}}, "power unknown"},
             {{{"AC", unplugged}, {"BAT0", battery({{"status", "Unknown"}})}}, "on battery"},
             // The larger one counts for more, and the one that rests adds to the time.
             {{{"AC", unplugged}, {"BAT0", energy}, {"BAT1", resting}}, "on battery, 61 %, 15771 s"},
             {{{"BAT0", energy}, {"BAT1", full}}, "on battery, 71 %"},
             {{{"AC", plugged},
               {"BAT0", battery({{"status", "Charging"}, {"capacity", "99"}})},
               {"BAT1", full}},
              "plugged in, charging, 99 %"},
         }) {
        EXPECT_EQ(told(supplies), expected);
    }

    const TestFolder folder;
    EXPECT_FALSE(has_battery(folder / "none"));
    // A missing folder is a result without a battery and not an error, unlike the file below.
    EXPECT_EQ(power_status(folder / "none"), std::nullopt);
    ASSERT_TRUE(create_file(folder / "file", ""));
    EXPECT_EQ(power_status(folder / "file").error(), std::errc::not_a_directory);
}

}  // namespace
}  // namespace pelisto::platform
