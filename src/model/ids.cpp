#include "model/ids.h"

#include "base/text.h"

#include <algorithm>

namespace pelisto::model {

Result<DeviceId, ValidationError> DeviceId::parse(std::string_view text) {
    if (!lower_hex(text, 32)) return std::unexpected(ValidationError("DeviceId"));
    DeviceId id;
    std::ranges::copy(text, id.text_.begin());
    return id;
}

Result<SourceId, ValidationError> SourceId::parse(std::string_view text) {
    const std::string_view prefix = text.substr(0, 4);
    if ((prefix != "dev_" && prefix != "acc_") || !lower_hex(text.substr(4), 32)) {
        return std::unexpected(ValidationError("SourceId"));
    }
    return SourceId(prefix, text.substr(4));
}

Result<SourceId, ValidationError> SourceId::accessory(std::string_view key) {
    if (!lower_hex(key, 32)) return std::unexpected(ValidationError("SourceId"));
    return SourceId("acc_", key);
}

}  // namespace pelisto::model
