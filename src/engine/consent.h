#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"

#include <cstdint>
#include <string>

namespace pelisto::engine {

// Some of what a peer asks for needs the person at this device: this is what they are asked.
struct ConsentQuestion {
    std::uint64_t id = 0;  // names it among those that are open
    model::DeviceId peer;
    std::string peer_name;
    std::string feature;  // "terminal"
    std::string subject;  // what the peer wants, as people read it

    bool operator==(const ConsentQuestion&) const = default;
    static const json::Record json_table;
};

// A question that waits for its answer, as the state document shows it.
struct PendingQuestion {
    ConsentQuestion question;
    Timestamp expires_at;

    bool operator==(const PendingQuestion&) const = default;
    static const json::Record json_table;
};

// No answer in time is a refusal too.
enum class ConsentAnswer : std::uint8_t { Deny, Allow };

}  // namespace pelisto::engine
