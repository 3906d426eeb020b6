#pragma once

#include "model/ids.h"

#include <string>
#include <string_view>

// Identifiers made from what stays the same for years, so that a machine or an accessory always gets the same
// one and nobody has to keep a list. Stored documents rely on every byte of these rules.
namespace pelisto::model::identity {

// The first 32 hexadecimal digits of the text's SHA-256 digest.
std::string hash_id(std::string_view text);

// The device with that hardware identity.
Result<DeviceId, ValidationError> device(std::string_view hardware);

// The battery of an accessory, by the key that it has on every machine. Each account sees another source.
Result<SourceId, ValidationError> accessory(std::string_view account, std::string_view key);

}  // namespace pelisto::model::identity
