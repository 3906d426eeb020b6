#include "ui-core/device_detail.h"

#include "base/json.h"
#include "ui-core/feature_page.h"
#include "ui-core/fleet.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/preferences.h"

#include <algorithm>
#include <map>

namespace pelisto::ui_core {

using json::field;
using model::DeviceId;
using model::DeviceRecord;
using model::SourceId;
using model::SyncFeatureModule;

namespace {

// The samples of this source alone, the oldest first.
BatteryHistory history_of(const SourceId& source, const HostSnapshot& host) {
    const auto found = host.battery_history.find(source);
    if (found == host.battery_history.end()) return battery_history::Unavailable();
    BatteryHistory history = found->second;
    if (auto* ready = std::get_if<battery_history::Ready>(&history)) {
        std::erase_if(ready->samples, [&](const auto& sample) { return sample.source != source; });
        std::ranges::stable_sort(ready->samples, {},
                                 [](const auto& each) { return each.fields.observed_at; });
    }
    return history;
}

void add_actions(DeviceDetail& detail, std::vector<ActionView> actions, const model::ModuleSet& enabled) {
    std::map<SyncFeatureModule, std::vector<ActionView>> by_module;
    for (ActionView& action : actions) by_module[module_of(action.action)].push_back(std::move(action));
    for (auto& [module, offered] : by_module) {
        if (enabled.contains(module)) {
            detail.modules.emplace_back(module, std::string(module_title(module)), std::move(offered));
        } else {
            detail.add_modules.push_back(module);
        }
    }
}

}  // namespace

constinit const json::Record battery_history::Ready::json_table{"Ready", {field<&Ready::samples>("samples")}};

constinit const json::Record PeerTrust::json_table{"PeerTrust",
                                                   {
                                                       field<&PeerTrust::trusted>("trusted"),
                                                       field<&PeerTrust::editable>("editable"),
                                                   }};

constinit const json::Record ModuleCard::json_table{"ModuleCard",
                                                    {
                                                        field<&ModuleCard::module>("module"),
                                                        field<&ModuleCard::title>("title"),
                                                        field<&ModuleCard::actions>("actions"),
                                                    }};

constinit const json::Record DeviceDetail::json_table{
    "DeviceDetail",
    {
        field<&DeviceDetail::identity>("identity"),
        field<&DeviceDetail::coming_soon>("coming_soon"),
        field<&DeviceDetail::tree>("tree"),
        field<&DeviceDetail::modules>("modules"),
        field<&DeviceDetail::add_modules>("add_modules"),
        field<&DeviceDetail::battery_history>("battery_history"),
        field<&DeviceDetail::peer_trust>("peer_trust"),
    }};

Result<DeviceDetail, model::ValidationError> DeviceDetail::build(const Fleet& fleet,
                                                                 const model::GraphNodeId& node,
                                                                 const DeviceId& local, Timestamp now,
                                                                 const HostSnapshot& host,
                                                                 const Preferences& preferences) {
    auto tree = fleet.tree(node, preferences);
    if (!tree) return failure(tree);
    DeviceDetail detail{.tree = std::move(*tree)};

    // A tree is only made for what the fleet holds.
    if (const auto* accessory = std::get_if<SourceId>(&node)) {
        const model::BatterySource& source = *fleet.source(*accessory);
        detail.identity = AccessoryView::build(source, fleet.reporter(source), now);
        detail.battery_history = history_of(*accessory, host);
        return detail;
    }
    const DeviceRecord& device = *fleet.device(std::get<DeviceId>(node));
    detail.identity = DeviceView::build(device, fleet.battery(device), local, now);
    add_actions(detail, device_actions(device, local, now, host.routes, preferences.toggles),
                preferences.modules);
    if (device.has(model::kBatteryReport)) {
        detail.battery_history = history_of(SourceId::for_device(device.id), host);
    }
    if (const auto trust = host.peer_trust.find(device.id);
        trust != host.peer_trust.end() && device.id != local) {
        detail.peer_trust = trust->second;
    }
    return detail;
}

}  // namespace pelisto::ui_core
