#pragma once

#include "base/names.h"
#include "model/alert.h"
#include "ui-core/coming_soon.h"
#include "ui-core/device_detail.h"
#include "ui-core/device_map.h"
#include "ui-core/device_view.h"
#include "ui-core/edges_page.h"
#include "ui-core/feature_page.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/page.h"
#include "ui-core/setup.h"
#include "ui-core/tone.h"
#include "ui-core/widget_summary.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace pelisto::ui_core {

// How the devices are laid out, by the size of the window.
enum class FleetLayout : std::uint8_t { List, TwoPane, Grid };
constexpr auto json_names(FleetLayout) {
    return json::names("list", "two_pane", "grid");
}

struct AlertView {
    model::BatteryAlert alert;
    Tone tone;

    bool operator==(const AlertView&) const = default;
    static const json::Record json_table;
};

// Everything that a screen shows. Made by UiState::view; the daemon publishes it under "ui".
struct ViewState {
    Page page;
    FleetLayout layout{};
    std::vector<DeviceView> devices;
    std::vector<AccessoryView> accessories;
    std::optional<DeviceDetail> detail;
    std::vector<PendingConsent> consent_banner;
    std::vector<AlertView> alerts;
    std::optional<SetupView> setup;
    std::optional<std::size_t> setup_banner_pending;  // none where nothing is pending
    std::vector<SettingsModule> settings;
    std::vector<ProfileChip> profiles;
    ManagerView manager;
    std::vector<ComingSoon> coming_soon;
    WidgetSummary widget;
    EdgesPageView edge_crossing;

    bool operator==(const ViewState&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
