/*
 * Ties the fields of the two snapshot types to their names in JSON, for reading and for writing.
 */
#include "ui-core/host_snapshot.h"

#include "base/json.h"

namespace pelisto::ui_core {

using json::defaulted;
using json::field;

// No field is `defaulted`, so a request that lacks one is refused with an error that names it,
// instead of being shown half empty.
constinit const json::Record PendingConsent::json_table{
    "PendingConsent",
    {
        field<&PendingConsent::id>("id"),
        field<&PendingConsent::peer>("peer"),
        field<&PendingConsent::peer_name>("peer_name"),
        field<&PendingConsent::module>("module"),
        field<&PendingConsent::subject>("subject"),
        field<&PendingConsent::can_remember>("can_remember"),
    }};

// Each field may be missing and then keeps the initial value from the struct, such as 56 for
// `graph_node_px`. The order of the entries matters as well: it is the order in which fields are
// written, and an array is read by position, so [800,600] sets the width and the height. Moving an
// entry changes what such an array means.
constinit const json::Record HostSnapshot::json_table{
    "HostSnapshot",
    {
        field<&HostSnapshot::width_dp>("width_dp", defaulted),
        field<&HostSnapshot::height_dp>("height_dp", defaulted),
        field<&HostSnapshot::graph_width_px>("graph_width_px", defaulted),
        field<&HostSnapshot::graph_node_px>("graph_node_px", defaulted),
        field<&HostSnapshot::graph_gap_px>("graph_gap_px", defaulted),
        field<&HostSnapshot::routes>("routes", defaulted),
        field<&HostSnapshot::pages>("pages", defaulted),
        field<&HostSnapshot::setup>("setup", defaulted),
        field<&HostSnapshot::pending_consents>("pending_consents", defaulted),
        field<&HostSnapshot::battery_history>("battery_history", defaulted),
        field<&HostSnapshot::peer_trust>("peer_trust", defaulted),
        field<&HostSnapshot::edge_runtime>("edge_runtime", defaulted),
        field<&HostSnapshot::edge_enabled>("edge_enabled", defaulted),
        field<&HostSnapshot::hello_capabilities>("hello_capabilities", defaulted),
        field<&HostSnapshot::edge_pairs>("edge_pairs", defaulted),
        field<&HostSnapshot::cursor_on>("cursor_on", defaulted),
    }};

}  // namespace pelisto::ui_core
