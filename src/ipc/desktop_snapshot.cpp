/*
 * Gives the desktop snapshot its JSON form and its notion of the current time. Each table pairs a
 * member with its key, and the keys are written in table order. A field marked defaulted may be
 * missing when read, yet is still written; one marked omit_absent leaves no key when it is empty.
 * The tables are constinit, so they are ready before any run-time initialisation.
 */
#include "ipc/desktop_snapshot.h"

#include "async/loop.h"
#include "base/json.h"

#include <chrono>

namespace pelisto::ipc {

using json::defaulted;
using json::field;

Timestamp DesktopSnapshot::now() const {
    // Adds the lag to this machine's UTC time: with a lag of 5, a clock at 12:00 gives 12:05, and
    // a negative lag goes back. An absent lag counts as zero.
    return async::utc_now() + std::chrono::minutes(clock_lag_minutes.value_or(0));
}

constinit const json::Record SetupDetail::json_table{"SetupDetail",
                                                     {
                                                         field<&SetupDetail::title>("title"),
                                                         field<&SetupDetail::detail>("detail"),
                                                         field<&SetupDetail::action_label>("action_label"),
                                                     }};
constinit const json::Record ViewerState::json_table{
    "ViewerState",
    {
        field<&ViewerState::id>("id"),
        field<&ViewerState::peer_name>("peer_name"),
        field<&ViewerState::kind>("kind"),
        field<&ViewerState::presenting>("presenting"),
        field<&ViewerState::control_active>("control_active"),
        field<&ViewerState::error>("error"),
    }};
// Only local_device and fleet must be present. Unmarked optionals such as diagnostics may be
// missing too, but are written as null when empty.
constinit const json::Record DesktopSnapshot::json_table{
    "DesktopSnapshot",
    {
        field<&DesktopSnapshot::local_device>("local_device"),
        field<&DesktopSnapshot::fleet>("fleet"),
        field<&DesktopSnapshot::host>("host", defaulted),
        field<&DesktopSnapshot::preferences>("preferences", defaulted),
        field<&DesktopSnapshot::consent_deadlines>("consent_deadlines", defaulted),
        field<&DesktopSnapshot::features>("features", defaulted),
        field<&DesktopSnapshot::diagnostics>("diagnostics"),
        field<&DesktopSnapshot::setup_details>("setup_details", defaulted),
        field<&DesktopSnapshot::desktop_setup>("desktop_setup"),
        field<&DesktopSnapshot::privacy>("privacy", defaulted),
        field<&DesktopSnapshot::settings>("settings"),
        field<&DesktopSnapshot::viewer>("viewer"),
        field<&DesktopSnapshot::release>("release", defaulted),
        field<&DesktopSnapshot::clock_lag_minutes>("clock_lag_minutes", json::omit_absent),
        field<&DesktopSnapshot::cloud_away_since>("cloud_away_since", json::omit_absent),
    }};

}  // namespace pelisto::ipc
