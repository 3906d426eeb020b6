/*
 * Builds the fleet's part of the state document with empty lists and a neutral summary, so that
 * readers find these keys before any device is known.
 */
#include "ipc/fleet_status.h"

namespace pelisto::ipc {

json::Value fleet_status(std::string_view status) {
    json::Value document;
    document["schemaVersion"] = 1;
    document["status"] = status;
    document["devices"] = json::Value::Array();
    document["batteries"] = json::Value::Array();
    json::Value& summary = document["summary"];
    summary["lowestLevel"] = nullptr;
    summary["charging"] = false;
    summary["offlineCount"] = 0;
    return document;
}

}  // namespace pelisto::ipc
