#pragma once

#include "model/capability_tree.h"
#include "model/modules.h"
#include "ui-core/setup.h"

#include <optional>
#include <set>

namespace pelisto::ui_core {

// What a person has chosen, kept in "preferences.json" and sent between the programs in the same form.
// Reading takes files of older and newer versions: what is missing is as in a new installation, unknown keys
// are skipped.
struct Preferences {
    model::ModuleSet modules = model::modules(model::SyncModulePreset::Full);  // switched on
    model::CapabilityToggleState toggles;
    std::set<SetupStep> setup_completed;
    std::optional<SetupStep> setup_cursor;  // where the person stands in the set-up guide

    bool operator==(const Preferences&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
