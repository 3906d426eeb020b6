#pragma once

#include "base/names.h"
#include "model/arrangement.h"
#include "model/device.h"
#include "ui-core/device_index.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// Edge crossing: the pointer leaves a device at an edge of its screen and goes on on the device that the
// arrangement places there. Here it is decided for each side of a device whether that works, and if not, why.
namespace pelisto::ui_core {

namespace edge_runtime {

struct Plain {
    bool operator==(const Plain&) const = default;
};
struct Connecting : Plain {};
struct Active : Plain {};
struct AwaitingPeer : Plain {};  // somebody has to allow it on the other device
struct Refused : Plain {};
struct Stopped : Plain {};

// The link was lost.
struct Waiting {
    std::uint64_t retry_at_ms = 0;

    bool operator==(const Waiting&) const = default;
    static const json::Record json_table;
};

struct CompositorRefused : Plain {};  // the desktop cannot catch the pointer at that edge
struct Busy : Plain {};

}  // namespace edge_runtime

// How the crossing at one edge of this device is doing.
using EdgeRuntime = std::variant<edge_runtime::Connecting, edge_runtime::Active, edge_runtime::AwaitingPeer,
                                 edge_runtime::Refused, edge_runtime::Stopped, edge_runtime::Waiting,
                                 edge_runtime::CompositorRefused, edge_runtime::Busy>;

namespace edge_runtime {

constexpr auto json_union(const EdgeRuntime*) {
    return json::tagged("EdgeRuntime", "state", "connecting", "active", "awaiting_peer", "refused", "stopped",
                        "waiting", "compositor_refused", "busy");
}

}  // namespace edge_runtime

using EdgeRuntimes = std::map<model::ScreenEdge, EdgeRuntime>;

// What each peer said that it can do when it was linked. Counts in place of its record, which may be older.
using HelloCapabilities = std::map<model::DeviceId, std::set<std::string, std::less<>>>;

// What the edges, the drop preview and the edits of the arrangement are computed from.
struct EdgeInputs {
    const model::DeviceArrangement& arrangement;  // from view_arrangement
    const DeviceIndex& devices;
    const model::DeviceId& local;  // the device that shows all this
    const HelloCapabilities& capabilities;
    const std::set<model::DeviceId>& online;
    const EdgeRuntimes& runtime;  // of the local device
    bool edges_enabled = false;   // on the local device
};

enum class SideStatus : std::uint8_t {
    Ready,
    Connecting,
    Possible,  // but up to another device
    Offline,
    Unsupported,
    Disabled,
    CompositorRefused,
    Refused,
    Retrying
};
constexpr auto json_names(SideStatus) {
    return json::names("ready", "connecting", "possible", "offline", "unsupported", "disabled",
                       "compositor_refused", "refused", "retrying");
}

enum class EdgeRoute : std::uint8_t { Desktop };
constexpr auto json_names(EdgeRoute) {
    return json::names("desktop");
}

// One side of a device that touches a neighbour.
struct SideBadge {
    model::DeviceId owner;
    model::ScreenEdge edge{};
    model::DeviceId peer;
    std::optional<std::string> peer_name;
    std::optional<EdgeRoute> route;  // if both devices are able to
    SideStatus status{};
    std::optional<std::string> reason_tr;  // why it is not ready

    bool operator==(const SideBadge&) const = default;
    static const json::Record json_table;
};

inline constexpr std::string_view kUnknownDevice = "Bilinmeyen cihaz";

// The edges in the order in which they are always walked.
inline constexpr model::ScreenEdge kScreenEdges[] = {model::ScreenEdge::Left, model::ScreenEdge::Right,
                                                     model::ScreenEdge::Top, model::ScreenEdge::Bottom};
model::ScreenEdge opposite(model::ScreenEdge edge);
std::string_view edge_word(model::ScreenEdge edge);   // "sol"
std::string_view edge_title(model::ScreenEdge edge);  // "Sol kenar"

// The stored arrangement without devices that the fleet has no record of. Revoked ones keep their cells.
model::DeviceArrangement view_arrangement(const model::DeviceArrangement& arrangement,
                                          std::span<const model::DeviceRecord> devices);

// Judges pairs of neighbours. Borrows what the inputs refer to.
class Pairs {
public:
    explicit Pairs(const EdgeInputs& inputs) : inputs_(inputs) {}

    std::optional<std::string> name(const model::DeviceId& device) const;
    std::string label(const model::DeviceId& device) const;  // kUnknownDevice where there is no name

    // The side of `owner` with `peer` beside it, whether or not they are neighbours yet.
    SideBadge badge(const model::DeviceId& owner, model::ScreenEdge edge, const model::DeviceId& peer) const;

private:
    bool known(const model::DeviceId& device) const;
    bool can(const model::DeviceId& device, model::KnownCapability capability) const;
    bool can_send(const model::DeviceId& device) const;
    bool can_receive(const model::DeviceId& device) const;
    EdgeRuntime runtime(model::ScreenEdge edge, const model::DeviceId& peer) const;
    std::pair<SideStatus, std::string> judge(const model::DeviceId& owner, model::ScreenEdge edge,
                                             const model::DeviceId& peer) const;

    EdgeInputs inputs_;
};

// The sides of the local device.
struct EdgePlan {
    model::DeviceId device;
    std::vector<SideBadge> sides;     // those with a neighbour
    std::optional<std::string> note;  // why there can be none
    bool placed = false;

    static EdgePlan from_inputs(const EdgeInputs& inputs);
    const SideBadge* side(model::ScreenEdge edge) const;

    bool operator==(const EdgePlan&) const = default;
};

}  // namespace pelisto::ui_core
