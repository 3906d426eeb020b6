#pragma once

#include "model/arrangement.h"
#include "ui-core/edge_crossing.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

// Edits of the arrangement that a person asks for other than by dragging, and what undoes an edit.
namespace pelisto::ui_core {

using ArrangementOps = std::vector<model::ArrangementOp>;

// Moves a device by one cell. One without a cell comes to stand beside the others, or together with a first
// neighbour where the arrangement is empty. None where the grid ends.
std::optional<ArrangementOps> nudge_ops(const EdgeInputs& inputs, const model::DeviceId& device,
                                        model::ScreenEdge toward);

// What brings back `before` once `ops` are applied to it. None if they cannot be.
std::optional<ArrangementOps> inverse_ops(const model::DeviceArrangement& before,
                                          std::span<const model::ArrangementOp> ops);

// The question before a device leaves the map.
struct UnplaceConfirm {
    model::DeviceId device;
    std::string text_tr;

    bool operator==(const UnplaceConfirm&) const = default;
    static const json::Record json_table;
};

// Its text; none if no running edge crossing would end.
std::optional<std::string> unplace_confirmation(const EdgeInputs& inputs, const model::DeviceId& device);

}  // namespace pelisto::ui_core
