#pragma once

#include "model/device.h"
#include "model/fleet_graph.h"
#include "ui-core/arrangement_edits.h"
#include "ui-core/arrangement_status.h"
#include "ui-core/coming_soon.h"
#include "ui-core/device_icon.h"
#include "ui-core/device_index.h"
#include "ui-core/drop_preview.h"
#include "ui-core/edge_crossing.h"
#include "ui-core/grid_geometry.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// The picture of the fleet, in pixels. While no device has a cell in the arrangement, all stand on a circle
// around the hub, with their accessories further out. Once one has, the placed devices stand on a grid with
// their accessories under them, and everything else waits around the grid in the tray.
namespace pelisto::ui_core {

enum class MapMode : std::uint8_t { Topology, Placed };
constexpr auto json_names(MapMode) {
    return json::names("topology", "placed");
}

// Drawn as a disc in a square.
struct PositionedNode {
    model::GraphNodeId id;
    std::string display_name;
    std::int64_t x_px = 0;  // top left corner
    std::int64_t y_px = 0;
    std::int64_t size_px = 0;
    std::optional<model::Cell> cell;
    bool tray = false;
    std::optional<model::GraphNodeId> satellite_of;  // what it stands beside, as its accessory
    bool draggable = false;

    // Set by Fleet::describe_graph.
    DeviceIcon icon = DeviceIcon::Other;
    std::optional<std::int32_t> level;  // of the battery, in per cent
    bool charging = false;
    bool offline = false;

    Point center() const { return {x_px + size_px / 2, y_px + size_px / 2}; }

    bool operator==(const PositionedNode&) const = default;
    static const json::Record json_table;
};

struct PositionedEdge {
    model::GraphNodeId from;
    model::GraphNodeId to;
    Point from_center_px;
    Point to_center_px;
    model::GraphEdge relation;

    bool operator==(const PositionedEdge&) const = default;
    static const json::Record json_table;
};

// Marks the device that has the pointer now, if it is another one.
struct CursorBadge {
    model::DeviceId device;
    std::optional<std::string> device_name;
    std::optional<Point> center_px;  // none if it is not on the map
    std::string title = "İmleç burada";
    std::string reclaim_title = "Girişi geri al";

    static CursorBadge build(const ManagerView& map, const model::DeviceId& device,
                             std::optional<std::string> device_name);

    bool operator==(const CursorBadge&) const = default;
    static const json::Record json_table;
};

struct MapInputs {
    std::int64_t available_px = 0;  // width; the map grows beyond it if it has to
    std::int64_t node_px = 0;
    std::int64_t gap_px = 0;
    const DeviceIndex& devices;
    const model::DeviceArrangement& arrangement;  // from view_arrangement
    bool dragging = false;                        // adds a spare cell on every side of the grid
    bool editable = false;                        // whether devices may be dragged
};

struct ManagerView {
    std::int64_t width_px = 0;
    std::int64_t height_px = 0;
    std::vector<PositionedNode> nodes;
    std::vector<PositionedEdge> edges;
    std::optional<model::GraphNodeId> selected;
    std::vector<model::CapabilityEntry> quick_actions;  // of the selected node
    MapMode mode{};
    Point hub_center_px;
    std::int64_t hub_px = 0;
    std::optional<GridGeometry> grid;  // if placed
    bool editable = false;             // the arrangement as drawn: never in the topology

    // Left to whoever knows more than the graph.
    std::vector<ComingSoon> coming_soon;
    std::vector<SideBadge> sides;
    std::optional<DragPreview> drag;
    std::optional<ArrangementNotice> notice;
    std::optional<std::string> banner_tr;
    std::string sync_tr;
    std::optional<LastArrangementChange> last_change;
    std::optional<UnplaceConfirm> confirm;
    std::optional<CursorBadge> cursor;

    static ManagerView map(const model::FleetGraph& graph, const model::GraphNode* selected,
                           const MapInputs& inputs);

    bool operator==(const ManagerView&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
