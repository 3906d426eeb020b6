#pragma once

#include "model/ids.h"

#include <string>

// Identifiers for tests, told apart and ordered by a number.
namespace pelisto::model {

inline std::string digits(int number) {
    std::string text = std::to_string(number);
    return text.insert(0, 32 - text.size(), '0');
}

inline DeviceId device_id(int number) {
    return *DeviceId::parse(digits(number));
}

inline SourceId accessory_id(int number) {
    return *SourceId::accessory(digits(number));
}

}  // namespace pelisto::model
