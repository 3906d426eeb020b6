#pragma once

#include "accessory-helper/clock.h"
#include "accessory-helper/helper_error.h"
#include "accessory-helper/hid.h"
#include "accessory-helper/snapshot.h"

#include <array>
#include <optional>
#include <string>
#include <variant>

// The conversations in which accessories tell their battery. Each waits for the device, up to a second.
namespace pelisto::accessory_helper::hid {

struct NoReading {};  // the device is there and tells no level
struct Sleeping {};   // the device does not answer

using Battery = std::variant<ComponentReading, NoReading, Sleeping>;

Result<Battery, HelperError> nova_battery(Device& device, Clock& clock);
Result<Battery, HelperError> royuan_battery(Device& device, Clock& clock);
Result<Battery, HelperError> razer_battery(Device& device, Clock& clock);

// Nothing where the device tells none.
std::optional<std::string> razer_serial(Device& device, Clock& clock);

struct RazerCommand {
    std::uint8_t command_class;
    std::uint8_t id;
    std::uint8_t size;
};
using RazerReport = std::array<std::uint8_t, 90>;

// The answer to a command. A device that sleeps is the error Unreachable.
Result<RazerReport, HelperError> razer_exchange(Device& device, Clock& clock, RazerCommand command);
Result<void, HelperError> validate_razer(const RazerReport& response, RazerCommand command);

}  // namespace pelisto::accessory_helper::hid
