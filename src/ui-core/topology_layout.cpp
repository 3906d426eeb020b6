#include "ui-core/topology_layout.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <map>
#include <numbers>
#include <variant>
#include <vector>

// The formulas are evaluated in the order in which they stand: a sum taken in another order can move a node
// by a pixel.
namespace pelisto::ui_core {

namespace {

using std::numbers::pi;
using std::numbers::sqrt2;

// Where the centre of a node is, seen from the hub.
struct Spot {
    double x;
    double y;

    static Spot at(double angle, double radius) {
        return {radius * std::cos(angle), radius * std::sin(angle)};
    }
    bool is_within(double distance, Spot other) const {
        return (x - other.x) * (x - other.x) + (y - other.y) * (y - other.y) < distance * distance;
    }
};

// The circles on which satellites stand, all equally far apart.
struct Orbits {
    double innermost;
    double spacing;  // of the satellites too
    double sector;   // the angle that belongs to one device
};

// Where the satellites of one device may stand, the best spot first: straight outwards, then by turns to
// either side, and when the device's sector is full, one orbit further out.
class SatelliteSpots {
public:
    SatelliteSpots(const Orbits& orbits, double angle)
        : orbits_(orbits),
          angle_(angle),
          radius_(orbits.innermost) {}

    Spot next() {
        const double turn = 2 * std::asin(orbits_.spacing / (2 * radius_));
        const Spot spot = Spot::at(angle_ + (to_the_left_ ? -steps_ : steps_) * turn, radius_);
        if (to_the_left_) ++steps_;
        to_the_left_ = !to_the_left_;
        if (steps_ > std::floor(orbits_.sector / (2 * turn))) {
            radius_ += orbits_.spacing;
            steps_ = 0;
        }
        return spot;
    }

private:
    Orbits orbits_;
    double angle_;
    double radius_;
    double steps_ = 0;
    bool to_the_left_ = false;
};

std::int64_t half_up(std::int64_t size) {
    return (size + 1) / 2;
}

std::int64_t whole_pixels(double length) {
    return static_cast<std::int64_t>(std::ceil(std::abs(length)));
}

std::int64_t corner(std::int64_t hub, double offset, std::int64_t size) {
    const double left = static_cast<double>(hub) + offset - static_cast<double>(size) / 2;
    return std::max<std::int64_t>(std::llround(left), 0);
}

}  // namespace

void lay_out_topology(ManagerView& view, const MapInputs& inputs) {
    const std::int64_t size_px = std::max<std::int64_t>(inputs.node_px, 1);
    const std::int64_t small_px = std::max<std::int64_t>(size_px * 4 / 5, 1);
    const auto size = static_cast<double>(size_px);
    const auto small = static_cast<double>(small_px);
    const auto gap = static_cast<double>(inputs.gap_px);

    const auto is_device = [](const PositionedNode& node) {
        return std::holds_alternative<model::DeviceId>(node.id);
    };
    const auto devices = std::ranges::count_if(view.nodes, is_device);
    const double sector = 2 * pi / static_cast<double>(std::max<std::ptrdiff_t>(devices, 1));
    double radius = size + gap;
    if (devices > 1) radius = std::max(radius, (size * sqrt2 + gap) / (2 * std::sin(sector / 2)));

    const double spacing = small * sqrt2 + gap;
    const Orbits orbits{(size + small) / sqrt2 + radius + gap, spacing, sector};
    SatelliteSpots spots_of_nobody(orbits, sector / 2 - pi / 2);
    std::map<model::GraphNodeId, SatelliteSpots> spots_of;

    std::vector<Spot> spots;
    spots.reserve(view.nodes.size());
    for (PositionedNode& node : view.nodes) {
        if (is_device(node)) {
            const double angle = static_cast<double>(spots.size()) * sector - pi / 2;
            spots.push_back(Spot::at(angle, radius));
            spots_of.emplace(node.id, SatelliteSpots(orbits, angle));
            node.size_px = size_px;
            continue;
        }
        const auto owner = node.satellite_of ? spots_of.find(*node.satellite_of) : spots_of.end();
        SatelliteSpots& candidates = owner == spots_of.end() ? spots_of_nobody : owner->second;
        Spot spot = candidates.next();
        const auto taken = [&](Spot other) { return spot.is_within(spacing - 0.01, other); };
        while (std::any_of(spots.begin() + devices, spots.end(), taken)) spot = candidates.next();
        spots.push_back(spot);
        node.size_px = small_px;
    }

    std::int64_t reach_x = 3 * size_px / 4;  // how far the picture goes from the hub
    std::int64_t reach_y = reach_x;
    for (std::size_t i = 0; i < spots.size(); ++i) {
        reach_x = std::max(reach_x, whole_pixels(spots[i].x) + half_up(view.nodes[i].size_px));
        reach_y = std::max(reach_y, whole_pixels(spots[i].y) + half_up(view.nodes[i].size_px));
    }
    view.mode = MapMode::Topology;
    view.width_px = std::max(inputs.available_px, 2 * reach_x + inputs.gap_px);
    view.height_px = 2 * reach_y + inputs.gap_px;
    view.hub_center_px = {view.width_px / 2, view.height_px / 2};
    view.hub_px = 3 * size_px / 4;
    for (std::size_t i = 0; i < spots.size(); ++i) {
        view.nodes[i].x_px = corner(view.hub_center_px.x, spots[i].x, view.nodes[i].size_px);
        view.nodes[i].y_px = corner(view.hub_center_px.y, spots[i].y, view.nodes[i].size_px);
    }
}

}  // namespace pelisto::ui_core
