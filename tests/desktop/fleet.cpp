/*
 * Builds a desktop snapshot from two fixed lists, one of devices and one of accessories, and
 * stretches it to the size asked for. Entries are numbered from 0, and the number gives both the
 * id and the place in the list. Past the end of a list, entry 1 serves as the pattern under a
 * numbered name. Times are counted back from the given now, so the same arguments give the same
 * fleet.
 */
#include "tests/desktop/fleet.h"

#include "model/ids_testing.h"

#include <chrono>
#include <utility>

namespace pelisto::made_up {
namespace {

using namespace std::chrono_literals;
using model::BatteryComponent;
using model::ChargeState;
using model::ComponentRole;
using enum model::FormFactor;
using enum model::Platform;

constexpr model::KnownCapability kAlerts = "battery.alerts";

struct Device {
    std::string name;
    model::FormFactor form;
    model::Platform platform;
    Duration age;  // since it was last seen
    std::vector<BatteryComponent> battery;
};

// A battery source that has no device record of its own; its readings come through the device that
// reports them.
struct Accessory {
    std::string name;
    model::AccessoryType type;
    int reporter;  // a device's number
    std::vector<BatteryComponent> battery;
};

// The order matters: accessories name their reporter by its place here, and place 1, the laptop,
// is the pattern for further devices. The entries differ on purpose in charge, age and length of
// name. In the laptop's battery, 315 stands for 31.5 degrees and 11'400 seconds for 3 hours and 10
// minutes.
std::vector<Device> household() {
    return {
        {"Çalışma masası", Desktop, Windows, 0s, {}},
        {"Dizüstü",
         Laptop,
         Linux,
         2min,
         {{.level_percent = 64,
           .charge_state = ChargeState::Discharging,
           .health_percent = 91,
           .temperature_deci_celsius = 315,
           .time_to_empty_seconds = 11'400}}},
        {"Işıl'ın telefonu",
         Phone,
         Android,
         40s,
         {{.level_percent = 87, .charge_state = ChargeState::Charging, .charge_rate_milliwatts = 18'400}}},
        {"Tablet", Tablet, Android, 9h, {{.level_percent = 41, .charge_state = ChargeState::Discharging}}},
        {"Oturma odasındaki eski bilgisayar, televizyonun arkasında",
         Laptop,
         Linux,
         3h,
         {{.level_percent = 3, .charge_state = ChargeState::NotCharging}}},
        {"Saat", Watch, WearOs, 5min, {{.level_percent = 18, .charge_state = ChargeState::Discharging}}},
    };
}

// Reporter 2 is the phone and reporter 0 the desktop computer. The earbuds have three components
// with a level each, and place 1, the mouse, is the pattern for further accessories.
std::vector<Accessory> accessories_of_the_household() {
    return {
        {"Kulaklık",
         model::AccessoryType::Earbuds,
         2,
         {{.role = ComponentRole::Left, .level_percent = 78},
          {.role = ComponentRole::Right, .level_percent = 9},
          {.role = ComponentRole::Case, .level_percent = 55, .charge_state = ChargeState::Charging}}},
        {"Fare", model::AccessoryType::Mouse, 0, {{.level_percent = 34}}},
        {"Klavye",
         model::AccessoryType::Keyboard,
         0,
         {{.level_percent = 100, .charge_state = ChargeState::Full}}},
    };
}

}  // namespace

ipc::DesktopSnapshot fleet(Timestamp now, int devices, int accessories) {
    // Device 0 is the one on which the desktop application seems to run.
    ipc::DesktopSnapshot snapshot{.local_device = model::device_id(0)};
    auto& fleet = snapshot.fleet;

    const auto known_devices = household();
    for (int i = 0; i < devices; ++i) {
        const bool known = i < std::ssize(known_devices);
        // Device 7, for example, is a second laptop called "Bilgisayar 7", with the same battery
        // at 64 percent and last seen 2 minutes ago.
        Device device = known ? known_devices[static_cast<std::size_t>(i)] : known_devices[1];
        if (!known) device.name = "Bilgisayar " + std::to_string(i);
        const Timestamp seen = now - device.age;
        const auto id = model::device_id(i);
        // Created 1000 hours ago, which is well before the longest age in the list, 9 hours, so no
        // device was seen before it existed.
        fleet.devices.push_back({id,
                                 {.name = device.name,
                                  .platform = device.platform,
                                  .form_factor = device.form,
                                  .capabilities = {model::kBatteryReport, kAlerts, model::kPeerLink},
                                  .created_at = now - 1000h,
                                  .last_seen_at = seen}});
        // A device without a battery, such as number 0, is in the fleet but has no entry among the
        // batteries.
        if (device.battery.empty()) continue;
        fleet.batteries.push_back(
            {model::SourceId::for_device(id),
             {.reporter = id, .name = device.name, .components = device.battery, .observed_at = seen}});
    }

    const auto known_accessories = accessories_of_the_household();
    for (int i = 0; i < accessories; ++i) {
        const bool known = i < std::ssize(known_accessories);
        Accessory accessory = known_accessories[static_cast<std::size_t>(known ? i : 1)];
        if (!known) {
            accessory.name = "Fare " + std::to_string(i);
            // Spreads further accessories over the devices in turn: with 6 devices, accessory 7 is
            // reported by device 1.
            accessory.reporter = i % devices;
        }
        fleet.batteries.push_back({model::accessory_id(i),
                                   {.reporter = model::device_id(accessory.reporter),
                                    .kind = model::SourceKind::Accessory,
                                    .accessory_type = accessory.type,
                                    .name = accessory.name,
                                    .components = accessory.battery,
                                    .observed_at = now - 3min}});
    }
    // Fleets of one or two devices show no active link; from three on, the first two devices are
    // linked directly.
    if (devices > 2) {
        fleet.active_links = {{model::device_id(0), model::device_id(1), model::LinkPath::Direct}};
    }
    return snapshot;
}

}  // namespace pelisto::made_up
