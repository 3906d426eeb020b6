#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"
#include "model/modules.h"

#include <cstdint>
#include <set>
#include <string>
#include <vector>

namespace pelisto::model {
struct CapabilityToggleState;
struct DeviceRecord;
}  // namespace pelisto::model

namespace pelisto::ui_core {

// What a person can start toward a device.
enum class DeviceAction : std::uint8_t {
    WatchScreen,
    MirrorScreen,
    SendFiles,
    Clipboard,
    Ring,
    CallsAndMessages,
    NotificationsAndCodes,
    BrowseFolders,
    ShareFolders,
    UseCamera,
    RouteAudio,
    OpenTerminal,
    ProximityUnlock,
    BluetoothHid,
    EdgeSwitch,
    WirelessDebugging
};
constexpr auto json_names(DeviceAction) {
    return json::names("watch_screen", "mirror_screen", "send_files", "clipboard", "ring",
                       "calls_and_messages", "notifications_and_codes", "browse_folders", "share_folders",
                       "use_camera", "route_audio", "open_terminal", "proximity_unlock", "bluetooth_hid",
                       "edge_switch", "wireless_debugging");
}
using DeviceActions = std::set<DeviceAction>;

model::SyncFeatureModule module_of(DeviceAction action);

struct ActionView {
    DeviceAction action{};
    std::string title;
    std::string subtitle;
    bool enabled = false;  // whether it can be started now

    bool operator==(const ActionView&) const = default;
    static const json::Record json_table;
};

// The actions that apply to a device, in their order, of those that the host serves (`routes`). They belong
// to modules that may be switched off: see `module_of`. `local` is the device that shows them.
std::vector<ActionView> device_actions(const model::DeviceRecord& device, const model::DeviceId& local,
                                       Timestamp now, const DeviceActions& routes,
                                       const model::CapabilityToggleState& toggles);

}  // namespace pelisto::ui_core
