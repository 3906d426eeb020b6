/*
 * Says how the state document and the records in it become JSON: each table pairs members with the
 * keys that clients see, and records inside records are written through their own tables. The
 * tables are fixed at compile time, so they are ready before any other code runs. The order of the
 * lines is not that of the written keys, which are sorted. An optional member without a value
 * becomes null, unless its line says omit_absent, which leaves out the key.
 */
#include "ipc/state_document.h"

#include "base/json.h"

namespace pelisto::ipc {

using json::field;
using json::omit_absent;

// Status bars read these keys. A member can be renamed alone, a key only together with its
// readers.
constinit const json::Record DeviceStatus::json_table{"DeviceStatus",
                                                      {
                                                          field<&DeviceStatus::id>("id"),
                                                          field<&DeviceStatus::display_name>("displayName"),
                                                          field<&DeviceStatus::online>("online"),
                                                          field<&DeviceStatus::last_seen_at>("lastSeenAt"),
                                                      }};
// Neither optional has omit_absent, so a component that reports nothing still has three keys: its
// role, and null for levelPercent and chargeState.
constinit const json::Record ComponentStatus::json_table{
    "ComponentStatus",
    {
        field<&ComponentStatus::role>("role"),
        field<&ComponentStatus::level_percent>("levelPercent"),
        field<&ComponentStatus::charge_state>("chargeState"),
    }};
// The components go through the table above. Without a level lowestLevel is null, and the three
// flags are written when they are false too.
constinit const json::Record BatteryStatus::json_table{"BatteryStatus",
                                                       {
                                                           field<&BatteryStatus::id>("id"),
                                                           field<&BatteryStatus::display_name>("displayName"),
                                                           field<&BatteryStatus::icon>("icon"),
                                                           field<&BatteryStatus::reporter>("reporter"),
                                                           field<&BatteryStatus::components>("components"),
                                                           field<&BatteryStatus::stale>("stale"),
                                                           field<&BatteryStatus::lowest_level>("lowestLevel"),
                                                           field<&BatteryStatus::online>("online"),
                                                           field<&BatteryStatus::charging>("charging"),
                                                       }};
// Only lowestLevel can be null; the other two start as false and 0.
constinit const json::Record FleetSummary::json_table{"FleetSummary",
                                                      {
                                                          field<&FleetSummary::lowest_level>("lowestLevel"),
                                                          field<&FleetSummary::charging>("charging"),
                                                          field<&FleetSummary::offline_count>("offlineCount"),
                                                      }};
// A FeatureStatus that nobody has filled in has null for error and retryInMs, 0 restarts and the
// state running, which is the first name of FeatureRun.
constinit const json::Record FeatureStatus::json_table{"FeatureStatus",
                                                       {
                                                           field<&FeatureStatus::error>("error"),
                                                           field<&FeatureStatus::restarts>("restarts"),
                                                           field<&FeatureStatus::retry_in_ms>("retryInMs"),
                                                           field<&FeatureStatus::state>("state"),
                                                       }};
// No member is optional, so each notification has all eight keys. The flags sensitive and alert
// stand beside the text and change nothing in how it is written.
constinit const json::Record Notification::json_table{"Notification",
                                                      {
                                                          field<&Notification::peer>("peer"),
                                                          field<&Notification::key>("key"),
                                                          field<&Notification::app_name>("appName"),
                                                          field<&Notification::title>("title"),
                                                          field<&Notification::text>("text"),
                                                          field<&Notification::posted_at_ms>("postedAtMs"),
                                                          field<&Notification::sensitive>("sensitive"),
                                                          field<&Notification::alert>("alert"),
                                                      }};
// Seven keys are in each document, and the other eleven only when they have a value. A list with a
// value but no entries is written as an empty list, which a client can tell from one that is left
// out. A new member needs a line here as well: operator== would notice its changes, but clients
// would not see them.
constinit const json::Record StateDocument::json_table{
    "StateDocument",
    {
        field<&StateDocument::schema_version>("schemaVersion"),
        field<&StateDocument::status>("status"),
        field<&StateDocument::devices>("devices"),
        field<&StateDocument::batteries>("batteries"),
        field<&StateDocument::summary>("summary"),
        field<&StateDocument::edition>("edition"),
        field<&StateDocument::advertised>("advertised", omit_absent),
        field<&StateDocument::message>("message", omit_absent),
        field<&StateDocument::can_sign_in>("canSignIn", omit_absent),
        field<&StateDocument::features>("features"),
        field<&StateDocument::graph>("graph", omit_absent),
        field<&StateDocument::quick_nodes>("quickNodes", omit_absent),
        field<&StateDocument::quick_device_actions>("quickDeviceActions", omit_absent),
        field<&StateDocument::capability_trees>("capabilityTrees", omit_absent),
        field<&StateDocument::ui>("ui", omit_absent),
        field<&StateDocument::desktop>("desktop", omit_absent),
        field<&StateDocument::pending_consents>("pendingConsents", omit_absent),
        field<&StateDocument::notifications>("notifications", omit_absent),
    }};

}  // namespace pelisto::ipc
