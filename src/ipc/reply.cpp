/*
 * Gives the daemon's answers their JSON form; an absent error leaves no key, while a CommandDone
 * always carries a whole snapshot.
 */
#include "ipc/reply.h"

#include "base/json.h"

namespace pelisto::ipc {

constinit const json::Record ActionReply::json_table{
    "ActionReply",
    {
        json::field<&ActionReply::ok>("ok"),
        json::field<&ActionReply::error>("error", json::omit_absent),
    }};
constinit const json::Record CommandDone::json_table{"CommandDone",
                                                     {json::field<&CommandDone::snapshot>("snapshot")}};

}  // namespace pelisto::ipc
