#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"

#include <cstdint>
#include <string>

namespace pelisto::ipc {

// Some of what a peer asks for needs the person at this device: this is what they are asked, until they
// answer or the time has passed.
struct PendingQuestion {
    std::uint64_t id = 0;  // names it among those that are open
    model::DeviceId peer;
    std::string peer_name;
    std::string feature;  // "terminal"
    std::string subject;  // what the peer wants, as people read it
    Timestamp expires_at;

    bool operator==(const PendingQuestion&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ipc
