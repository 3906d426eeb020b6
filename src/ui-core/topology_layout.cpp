#include "ui-core/topology_layout.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <map>
#include <numbers>
#include <set>
#include <utility>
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

// A circle around the hub, and how many devices stand on it.
struct Circle {
    double radius;
    std::ptrdiff_t devices;

    double sector() const { return 2 * pi / static_cast<double>(std::max<std::ptrdiff_t>(devices, 1)); }
};

// On one circle more devices than these would stand so far out that nobody sees the hub and a device at the
// same time. They stand on several, from the inside out.
constexpr std::ptrdiff_t kMostOnOneCircle = 12;

std::vector<Circle> circles_for(std::ptrdiff_t devices, double size, double gap) {
    const double between = size * sqrt2 + gap;
    if (devices <= kMostOnOneCircle) {
        Circle circle{size + gap, devices};
        if (devices > 1)
            circle.radius = std::max(circle.radius, between / (2 * std::sin(circle.sector() / 2)));
        return {circle};
    }
    std::vector<Circle> circles;
    std::ptrdiff_t room = 0;
    for (double radius = between; room < devices; radius += between) {
        constexpr double rounding = 1e-9;
        const double fit = pi / std::asin(between / (2 * radius));
        circles.push_back({radius, static_cast<std::ptrdiff_t>(fit + rounding)});
        room += circles.back().devices;
    }
    for (Circle& circle : circles) {  // each as full as the others
        const std::ptrdiff_t seated = devices * circle.devices / room;
        room -= std::exchange(circle.devices, seated);
        devices -= seated;
    }
    return circles;
}

// Where a device stands, seen from the hub.
struct Seat {
    double angle;
    double radius;
};

// For the devices, with which the nodes begin. Those that have accessories stand outside, where there is room
// for them.
std::vector<Seat> seats_of(const std::vector<PositionedNode>& nodes, const std::vector<Circle>& circles) {
    std::set<model::GraphNodeId> owners;
    for (const PositionedNode& node : nodes) {
        if (node.satellite_of) owners.insert(*node.satellite_of);
    }
    std::vector<std::size_t> order;
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        if (std::holds_alternative<model::DeviceId>(nodes[i].id)) order.push_back(i);
    }
    if (circles.size() > 1)
        std::ranges::stable_partition(order, [&](std::size_t i) { return !owners.contains(nodes[i].id); });

    std::vector<Seat> seats(order.size());
    auto next = order.begin();
    for (const Circle& circle : circles) {
        for (std::ptrdiff_t i = 0; i < circle.devices; ++i)
            seats[*next++] = {static_cast<double>(i) * circle.sector() - pi / 2, circle.radius};
    }
    return seats;
}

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
    const std::vector<Circle> circles = circles_for(devices, size, gap);
    const std::vector<Seat> seats = seats_of(view.nodes, circles);
    const double spacing = small * sqrt2 + gap;
    const double sector = circles.back().sector();
    const Orbits orbits{(size + small) / sqrt2 + circles.back().radius + gap, spacing, sector};
    SatelliteSpots spots_of_nobody(orbits, sector / 2 - pi / 2);
    std::map<model::GraphNodeId, SatelliteSpots> spots_of;

    std::vector<Spot> spots;
    spots.reserve(view.nodes.size());
    for (PositionedNode& node : view.nodes) {
        if (is_device(node)) {
            const auto [angle, distance] = seats[spots.size()];
            spots.push_back(Spot::at(angle, distance));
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
