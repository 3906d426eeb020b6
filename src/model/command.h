#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"

#include <cstdint>
#include <string>
#include <vector>

namespace pelisto::model {

enum class CommandType : std::uint8_t { Wake, Ring, StopRing };
constexpr auto json_names(CommandType) {
    return json::names("wake", "ring", "stop_ring");
}

// What is stored of a command.
struct CommandFields {
    CommandType type{};
    DeviceId from;
    DeviceId to;
    Timestamp created_at;
    Timestamp expire_at;  // void from then on; at most ten minutes after its creation

    Validated validate() const;

    bool operator==(const CommandFields&) const = default;
    static const json::Record json_table;
};

// What one device of the fleet asks another to do at once. Commands travel through the cloud store, so that
// they also reach a device that no link leads to.
struct FleetCommand {
    std::string id;  // the name under which it is stored
    CommandFields fields;

    static Result<FleetCommand, ValidationError> make(std::string id, const CommandFields& fields);
    Validated validate() const;

    bool operator==(const FleetCommand&) const = default;
};

// The order in which a device carries them out: the oldest first.
void sort_commands(std::vector<FleetCommand>& commands);

// Whether a command that is already stored is the one that is being sent, because the answer to the first
// attempt was lost. The store sets the time of creation itself and keeps no nanoseconds.
bool is_resent(const CommandFields& stored, const CommandFields& sent);

}  // namespace pelisto::model
