/*
 * Describes the JSON form of a FleetSnapshot, key by key.
 */
#include "ui-core/fleet_snapshot.h"

#include "base/json.h"

namespace pelisto::ui_core {

using json::field;

// Fields marked as defaulted may be absent from the text and then keep their default value, so a
// sender that lacks them can still be read. Without devices or batteries, reading fails.
constinit const json::Record FleetSnapshot::json_table{
    "FleetSnapshot",
    {
        field<&FleetSnapshot::devices>("devices"),
        field<&FleetSnapshot::batteries>("batteries"),
        field<&FleetSnapshot::alerts>("alerts", json::defaulted),
        field<&FleetSnapshot::accessory_capabilities>("accessory_capabilities", json::defaulted),
        field<&FleetSnapshot::active_links>("active_links", json::defaulted),
        field<&FleetSnapshot::arrangement>("arrangement", json::defaulted),
        field<&FleetSnapshot::arrangement_state>("arrangement_state", json::defaulted),
        field<&FleetSnapshot::arrangement_updated_by>("arrangement_updated_by", json::defaulted),
        field<&FleetSnapshot::arrangement_updated_at>("arrangement_updated_at", json::defaulted),
    }};

}  // namespace pelisto::ui_core
