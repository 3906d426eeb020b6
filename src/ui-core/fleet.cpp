/*
 * Indexes a snapshot by identifier and answers from that index what the screens may show. The
 * constructor picks one battery source for each identifier and drops those without a shown
 * reporter, and the other methods rely on that filter. Views, trees and graphs are built from the
 * index, and remove_hidden() then takes out the capabilities of modules that are off. The maps
 * hold pointers into the snapshot's vectors, so the snapshot must neither change those vectors nor
 * go away while the fleet is in use.
 */
#include "ui-core/fleet.h"

#include "ui-core/capability_visibility.h"
#include "ui-core/device_map.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/preferences.h"

#include <algorithm>
#include <tuple>
#include <variant>

namespace pelisto::ui_core {

using model::BatterySource;
using model::CapabilityEntry;
using model::DeviceId;
using model::DeviceRecord;
using model::SourceId;
using model::ValidationError;

namespace {

// FleetGraph::build() takes whole records, so the pointers of an index are turned back into
// values, in the order of their identifiers.
template <class Id, class Record>
std::vector<Record> copy(const std::map<Id, const Record*>& index) {
    std::vector<Record> records;
    records.reserve(index.size());
    for (const auto& [id, record] : index) records.push_back(*record);
    return records;
}

void remove_hidden(std::vector<CapabilityEntry>& entries, const Preferences& preferences) {
    std::erase_if(entries, [&](const CapabilityEntry& entry) {
        return !capability_visible(entry.capability, preferences.modules);
    });
}

}  // namespace

// devices_ must be filled before the body runs, since the filter below looks up reporters in it.
// The order of the members in the class ensures this.
Fleet::Fleet(const FleetSnapshot& snapshot) : snapshot_(snapshot), devices_(index_devices(snapshot.devices)) {
    for (const BatterySource& source : snapshot.batteries) {
        const auto [held, added] = batteries_.emplace(source.id, &source);
        // Strictly later wins, so of two sources with the same time the first in the snapshot
        // stays. For a source just added this compares it with itself and changes nothing.
        if (source.fields.observed_at > held->second->fields.observed_at) held->second = &source;
    }
    // Runs once the newest source of each identifier is settled, so it is the reporter of that one
    // that counts. A device's own battery also needs the reporter to have kBatteryReport; an
    // accessory does not.
    std::erase_if(batteries_, [&](const auto& entry) {
        const DeviceRecord* reporter = device(entry.second->fields.reporter);
        return !reporter || (entry.first.is_self() && !reporter->has(model::kBatteryReport));
    });
}

const DeviceRecord* Fleet::device(const DeviceId& id) const {
    return find_device(devices_, id);
}

const BatterySource* Fleet::source(const SourceId& id) const {
    const auto found = batteries_.find(id);
    return found == batteries_.end() ? nullptr : found->second;
}

const BatterySource* Fleet::battery(const DeviceRecord& device) const {
    return source(SourceId::for_device(device.id));
}

// at() would throw for an unknown reporter. The constructor has dropped such sources, so this
// holds for whatever source() and battery() return, but not for a source taken straight from the
// snapshot.
const DeviceRecord& Fleet::reporter(const BatterySource& source) const {
    return *devices_.at(source.fields.reporter);
}

bool Fleet::contains(const model::GraphNodeId& node) const {
    if (const auto* id = std::get_if<DeviceId>(&node)) return devices_.contains(*id);
    const auto& id = std::get<SourceId>(node);
    // A device's own battery is held in the same map, but it is shown as part of its device and is
    // no node of its own.
    return !id.is_self() && batteries_.contains(id);
}

std::vector<DeviceView> Fleet::device_views(const DeviceId& local, Timestamp now) const {
    std::vector<DeviceView> views;
    views.reserve(devices_.size());
    for (const auto& [id, device] : devices_) {
        // battery() gives null for a device without a usable battery source, and the view is built
        // all the same.
        views.push_back(DeviceView::build(*device, battery(*device), local, now));
    }
    return views;
}

std::vector<AccessoryView> Fleet::accessory_views(Timestamp now) const {
    std::vector<AccessoryView> views;
    for (const auto& [id, source] : batteries_) {
        if (!id.is_self()) views.push_back(AccessoryView::build(*source, reporter(*source), now));
    }
    // By bytes, so that every machine has the same order whatever its language.
    std::ranges::sort(views, {}, [](const AccessoryView& view) { return std::tie(view.name, view.id); });
    return views;
}

Result<model::DeviceCapabilityTree, ValidationError> Fleet::tree(const model::GraphNodeId& node,
                                                                 const Preferences& preferences) const {
    model::DeviceCapabilityTree tree;
    if (const auto* id = std::get_if<DeviceId>(&node)) {
        const DeviceRecord* record = device(*id);
        if (!record) return std::unexpected(ValidationError("unknown device"));
        tree = model::DeviceCapabilityTree::for_device(*record, battery(*record), preferences.toggles);
    } else {
        const auto& accessory = std::get<SourceId>(node);
        const BatterySource* found = source(accessory);
        if (!found) return std::unexpected(ValidationError("unknown accessory"));
        const auto advertised = snapshot_.accessory_capabilities.find(accessory);
        const bool any = advertised != snapshot_.accessory_capabilities.end();
        // An accessory without an entry in the snapshot is treated as one that advertises an empty
        // set, not as an error.
        auto built = model::DeviceCapabilityTree::for_accessory(
            *found, any ? advertised->second : model::CapabilitySet(), preferences.toggles);
        if (!built) return built;
        tree = std::move(*built);
    }
    for (auto& [category, entries] : tree.categories) remove_hidden(entries, preferences);
    // Must follow the removal above, which can empty a category that had entries before.
    std::erase_if(tree.categories, [](const auto& category) { return category.second.empty(); });
    return tree;
}

Result<model::FleetGraph, ValidationError> Fleet::graph(const Preferences& preferences) const {
    auto graph = model::FleetGraph::build(copy(devices_), copy(batteries_), snapshot_.accessory_capabilities,
                                          snapshot_.active_links, preferences.toggles);
    if (!graph) return graph;
    // A node stays in the graph even if all its quick actions are hidden.
    for (model::GraphNode& node : graph->nodes) remove_hidden(node.quick_actions, preferences);
    return graph;
}

// Fills in the nodes in place. A device is offline when it is not in the online set, an accessory
// when its last reading is no longer fresh. Nodes that the fleet does not know are skipped and
// keep the values they came with.
void Fleet::describe_graph(ManagerView& map, Timestamp now, const std::set<DeviceId>& online) const {
    for (PositionedNode& node : map.nodes) {
        const BatterySource* power = nullptr;
        if (const auto* id = std::get_if<DeviceId>(&node.id)) {
            const DeviceRecord* record = device(*id);
            if (!record) continue;
            power = battery(*record);
            node.icon = icon_of(record->fields.form_factor);
            node.offline = !online.contains(*id);
        } else {
            power = source(std::get<SourceId>(node.id));
            if (!power) continue;
            node.icon = icon_of(power->fields.accessory_type);
            node.offline = !power->is_fresh(reporter(*power), now);
        }
        node.level = power ? power->lowest_level() : std::nullopt;
        // An offline node keeps its last known level but is not shown as charging, since that
        // state may have ended unseen.
        node.charging = power && !node.offline && power->is_charging();
    }
}

}  // namespace pelisto::ui_core
