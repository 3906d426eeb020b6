/*
 * Runs the accessory helper as a program of its own and checks the first reading that comes back
 * through the AccessoryReader.
 */
#include "async/async.h"
#include "base/testing.h"
#include "fleet/accessory_helper.h"
#include "model/ids_testing.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::fleet {
namespace {

async::Task<> read_headset() {
    const pelisto::testing::TestFolder folder;
    // The environment has to be ready before detect_accessories() looks for the program. PATH
    // names just the helper's folder. LD_LIBRARY_PATH is read by the loader when a program starts,
    // so it decides which HID library the helper gets and changes nothing for this running test.
    for (const char* variable : {"LOCALAPPDATA", "PELISTO_HELPER_CACHE"}) ::unsetenv(variable);
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    ::setenv("LD_LIBRARY_PATH", PELISTO_HID_STAND_IN, 1);
    ::setenv("PATH", PELISTO_HELPER_FOLDER, 1);

    const AccessoryReader reader = detect_accessories(model::device_id(1));
    if (!reader) throw std::runtime_error("the program was not found");
    Readings<AccessoryReading> stream = reader();
    const auto list = co_await stream.next();
    const auto& headset = list->value().at(0);
    EXPECT_EQ(headset.key, "usb:1038:2232:h1");
    EXPECT_EQ(headset.name, "Kulaklık");
    EXPECT_EQ(headset.accessory_type, model::AccessoryType::Headset);
    EXPECT_EQ(headset.components,
              (std::vector{model::BatteryComponent{.level_percent = 57,
                                                   .charge_state = model::ChargeState::Discharging}}));
    EXPECT_LT(async::utc_now() - headset.observed_at, std::chrono::minutes(1));
}

TEST(AccessoryProgram, IsReadByTheDaemon) {
    async::Loop().run(read_headset());
}

}  // namespace
}  // namespace pelisto::fleet
