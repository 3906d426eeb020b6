/*
 * Checks, orders and compares the commands of the fleet and binds their fields to JSON keys.
 * FleetCommand::make builds the command first and hands it out only once validate() has passed it,
 * which looks at the identifier and then at the fields. sort_commands and is_resent validate
 * nothing and just compare.
 */
#include "model/command.h"

#include "base/json.h"
#include "base/text.h"

#include <algorithm>
#include <chrono>
#include <tuple>

namespace pelisto::model {

using json::field;

constinit const json::Record CommandFields::json_table{"CommandFields",
                                                       {
                                                           field<&CommandFields::type>("type"),
                                                           field<&CommandFields::from>("from"),
                                                           field<&CommandFields::to>("to"),
                                                           field<&CommandFields::created_at>("createdAt"),
                                                           field<&CommandFields::expire_at>("expireAt"),
                                                       }};

Validated CommandFields::validate() const {
    if (from == to) return std::unexpected(ValidationError("command target"));
    // Exactly ten minutes passes; one nanosecond more fails, and so does an expiry equal to the
    // creation.
    if (expire_at <= created_at || expire_at - created_at > std::chrono::minutes(10)) {
        return std::unexpected(ValidationError("command lifetime"));
    }
    return {};
}

Result<FleetCommand, ValidationError> FleetCommand::make(std::string id, const CommandFields& fields) {
    FleetCommand command{std::move(id), fields};
    if (const auto valid = command.validate(); !valid) return std::unexpected(valid.error());
    return command;
}

Validated FleetCommand::validate() const {
    // Trimmed for the test alone: an id such as " a " passes and keeps its spaces.
    if (trim(id).empty()) return std::unexpected(ValidationError("command id"));
    return fields.validate();
}

void sort_commands(std::vector<FleetCommand>& commands) {
    std::ranges::stable_sort(commands, {}, [](const FleetCommand& command) {
        // Equal times fall back to the identifier, so the order does not depend on how the
        // commands arrived.
        return std::tie(command.fields.created_at, command.id);
    });
}

bool is_resent(const CommandFields& stored, const CommandFields& sent) {
    return stored.from == sent.from && stored.to == sent.to && stored.type == sent.type &&
           stored.expire_at.cut_to_microseconds() == sent.expire_at.cut_to_microseconds();
}

}  // namespace pelisto::model
