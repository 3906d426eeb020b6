#pragma once

#include "ui-core/edge_crossing.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

// The page "Ekran kenarları": the four edges of this device, and what the pointer does there.
namespace pelisto::ui_core {

// How crossing to one peer is tuned; what is not set is left to the device that runs it.
struct EdgePairSettings {
    std::optional<std::uint32_t> resistance_px;  // how far to push against the edge
    std::optional<std::uint32_t> dwell_ms;       // how long to rest at it
    std::optional<std::uint32_t> timeout_ms;
    std::optional<std::uint32_t> back_px;
    std::optional<std::uint32_t> pointer_speed_pct;  // on the peer
    std::optional<std::uint32_t> return_tap_ms;      // for the double press that brings the pointer back
    std::optional<bool> push_back_return;
    std::optional<bool> forward_gestures;
    std::optional<bool> invert_scroll;

    bool operator==(const EdgePairSettings&) const = default;
    static const json::Record json_table;
};
using EdgePairs = std::map<model::DeviceId, EdgePairSettings>;

struct EdgeSettingLine {
    std::string label;
    std::string value_tr;

    bool operator==(const EdgeSettingLine&) const = default;
    static const json::Record json_table;
};

struct EdgePairView {
    std::string title = "Çift ayarları";
    bool read_only = true;
    std::string note_tr = "Bu sürümde yalnız görüntülenir.";
    std::vector<EdgeSettingLine> lines;

    // None where nothing is set.
    static std::optional<EdgePairView> build(const EdgePairSettings& settings);

    bool operator==(const EdgePairView&) const = default;
    static const json::Record json_table;
};

struct EdgeSwitchView {
    bool enabled = false;
    std::string title = "Bu cihazda kenar geçişi";
    std::string subtitle =
        "Açınca masaüstü, imleci kenarda yakalamak için bir kez izin isteyebilir. Haritaya yerleştirmek izin "
        "sayılmaz.";

    bool operator==(const EdgeSwitchView&) const = default;
    static const json::Record json_table;
};

struct EdgeRow {
    model::ScreenEdge edge{};
    std::string title;

    // As in the SideBadge; none without a neighbour.
    std::optional<model::DeviceId> peer;
    std::optional<std::string> peer_name;
    std::optional<EdgeRoute> route;
    std::optional<SideStatus> status;

    std::optional<std::string> reason_tr;
    std::optional<EdgePairView> pair;

    bool operator==(const EdgeRow&) const = default;
    static const json::Record json_table;
};

struct EdgesPageView {
    std::string title = "Ekran kenarları";
    EdgeSwitchView edge_switch;  // "switch"
    bool placed = false;         // whether this device has a cell
    std::optional<std::string> notice_tr;
    std::vector<EdgeRow> rows;             // always four
    std::optional<std::string> prompt_tr;  // offers to switch edge crossing on, where it would work
    std::string edit_on_map = "Haritada düzenle";

    static EdgesPageView build(const EdgePlan& plan, bool enabled, const EdgePairs& pairs);

    bool operator==(const EdgesPageView&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
