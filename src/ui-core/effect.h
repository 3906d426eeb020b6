/*
 * Defines one plain struct for each request and joins them in the variant Effect, which json_union
 * maps to tagged JSON objects. A value holds just the data of its request and does nothing itself;
 * equality is by member, so effects can be compared directly. A new kind needs its struct, its
 * table, a place in the variant and a tag at the same place in json_union.
 */
#pragma once

#include "base/names.h"
#include "model/arrangement.h"
#include "model/capability.h"
#include "model/ids.h"
#include "ui-core/device_action.h"
#include "ui-core/setup.h"

#include <optional>
#include <string>
#include <variant>
#include <vector>

// What has to be done outside the interface for an intent. The desktop application sends it to the daemon in
// this form.
namespace pelisto::ui_core {

namespace effect {

struct ChangeArrangement {
    // Several operations can travel in one effect, in the order of the list.
    std::vector<model::ArrangementOp> ops;

    bool operator==(const ChangeArrangement&) const = default;
    static const json::Record json_table;
};

struct SetEdgeCrossing {
    // The state wanted, not a toggle, so the same effect sent twice asks for the same thing.
    bool enabled = false;

    bool operator==(const SetEdgeCrossing&) const = default;
    static const json::Record json_table;
};

struct RenameDevice {
    model::DeviceId device;
    std::optional<std::string> name;  // as typed; none brings the reported name back

    bool operator==(const RenameDevice&) const = default;
    static const json::Record json_table;
};

struct RenameAccessory {
    model::SourceId source;
    std::optional<std::string> name;  // as typed; none brings the reported name back

    bool operator==(const RenameAccessory&) const = default;
    static const json::Record json_table;
};

struct RevokeDevice {
    model::DeviceId device;

    bool operator==(const RevokeDevice&) const = default;
    static const json::Record json_table;
};

struct DeleteAccessory {
    model::SourceId source;

    bool operator==(const DeleteAccessory&) const = default;
    static const json::Record json_table;
};

struct Activate {
    model::DeviceId device;
    // The braces give a default effect a defined action; without them the value would be
    // indeterminate.
    DeviceAction action{};

    bool operator==(const Activate&) const = default;
    static const json::Record json_table;
};

struct StartSetupStep {
    SetupStep step{};

    bool operator==(const StartSetupStep&) const = default;
    static const json::Record json_table;
};

struct SetPeerTrust {
    model::DeviceId device;
    bool trusted = false;

    bool operator==(const SetPeerTrust&) const = default;
    static const json::Record json_table;
};

struct AnswerConsent {
    // Text even where it looks like a number: it is written as "7", with quotes.
    std::string id;
    // Both answers start as false, so a default value neither allows nor remembers.
    bool allow = false;
    bool remember = false;

    bool operator==(const AnswerConsent&) const = default;
    static const json::Record json_table;
};

// The preferences hold the change already; this tells which capability it was.
struct CapabilityPreferenceChanged {
    // A graph node rather than a device; an accessory id fits here too.
    model::GraphNodeId node;
    model::Capability capability;
    bool enabled = false;

    bool operator==(const CapabilityPreferenceChanged&) const = default;
    static const json::Record json_table;
};

using Effect = std::variant<ChangeArrangement, SetEdgeCrossing, RenameDevice, RenameAccessory, RevokeDevice,
                            DeleteAccessory, Activate, StartSetupStep, SetPeerTrust, AnswerConsent,
                            CapabilityPreferenceChanged>;
// The tags are matched to the alternatives of Effect by position: the third tag belongs to
// RenameDevice, the third type. Swapping two on one side only would still compile and send the
// wrong kind. The pointer has no name and serves only to pick the overload by type. The function
// stands in this namespace because argument-dependent lookup searches it for the variant's type
// arguments.
constexpr auto json_union(const Effect*) {
    return json::tagged("DesktopEffect", "kind", "change_arrangement", "set_edge_crossing", "rename_device",
                        "rename_accessory", "revoke_device", "delete_accessory", "activate",
                        "start_setup_step", "set_peer_trust", "answer_consent",
                        "capability_preference_changed") |
           json::refuse_unknown;
}

}  // namespace effect

using effect::Effect;

}  // namespace pelisto::ui_core
