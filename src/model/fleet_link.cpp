#include "model/fleet_link.h"

#include "base/json.h"

namespace pelisto::model {

using json::field;

constinit const json::Record FleetLink::json_table{"FleetLink",
                                                   {
                                                       field<&FleetLink::first>("first"),
                                                       field<&FleetLink::second>("second"),
                                                       field<&FleetLink::path>("path"),
                                                   }};

}  // namespace pelisto::model
