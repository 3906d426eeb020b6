#include "ui-core/arrangement_edits.h"

#include "base/json.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <set>

namespace pelisto::ui_core {

using json::field;
using model::Cell;
using model::DeviceArrangement;
using model::DeviceId;
using model::Place;
using model::ScreenEdge;
using model::Unplace;

namespace {

bool placeable(const model::DeviceRecord& device) {
    return device.fields.form_factor != model::FormFactor::Watch;
}

// Whom the first device of an arrangement is put next to: the local device if possible.
std::optional<DeviceId> first_partner(const EdgeInputs& inputs, const DeviceId& device) {
    const auto fits = [&](const auto& entry) { return entry.first != device && placeable(*entry.second); };
    const auto self = inputs.devices.find(inputs.local);
    if (self != inputs.devices.end() && fits(*self)) return inputs.local;
    const auto other = std::ranges::find_if(inputs.devices, fits);
    if (other == inputs.devices.end()) return std::nullopt;
    return other->first;
}

}  // namespace

constinit const json::Record UnplaceConfirm::json_table{
    "UnplaceConfirm", {field<&UnplaceConfirm::device>("device"), field<&UnplaceConfirm::text_tr>("text_tr")}};

std::optional<ArrangementOps> nudge_ops(const EdgeInputs& inputs, const DeviceId& device, ScreenEdge toward) {
    const DeviceArrangement& current = inputs.arrangement;
    std::optional<Cell> target = current.cell_of(device);
    if (target) {
        target = target->step(toward);
    } else if (!current.tiles.empty()) {
        target = current.cell_of(inputs.local).value_or(current.tiles.begin()->second);
        while (target && current.at(*target)) target = target->step(toward);
    } else if (const auto partner = first_partner(inputs, device)) {
        return ArrangementOps{Place{*partner, Cell()}, Place{device, *Cell().step(toward)}};
    } else {
        target = Cell();
    }
    if (!target) return std::nullopt;
    return ArrangementOps{Place{device, *target}};
}

std::optional<ArrangementOps> inverse_ops(const DeviceArrangement& before,
                                          std::span<const model::ArrangementOp> ops) {
    DeviceArrangement after = before;
    for (const model::ArrangementOp& op : ops) {
        if (!after.apply(op)) return std::nullopt;
    }

    // First all of them leave, since placing one on the cell of another would swap the two.
    ArrangementOps undo;
    for (const auto& [device, cell] : after.tiles) {
        if (before.cell_of(device) != cell) undo.emplace_back(Unplace{device});
    }
    for (const auto& [device, cell] : before.tiles) {
        if (after.cell_of(device) != cell) undo.emplace_back(Place{device, cell});
    }
    return undo;
}

std::optional<std::string> unplace_confirmation(const EdgeInputs& inputs, const DeviceId& device) {
    const EdgePlan plan = EdgePlan::from_inputs(inputs);
    const bool ends_crossing = std::ranges::any_of(plan.sides, [&](const SideBadge& side) {
        return side.status == SideStatus::Ready && (side.owner == device || side.peer == device);
    });
    if (!ends_crossing) return std::nullopt;
    if (device == inputs.local) return "Bu cihazın kenar geçişleri kapanacak";
    return phrase("{} cihazına kenar geçişi kapanacak", {Pairs(inputs).label(device)});
}

}  // namespace pelisto::ui_core
