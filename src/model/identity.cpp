#include "model/identity.h"

#include "base/digest.h"
#include "base/text.h"

namespace pelisto::model::identity {

std::string hash_id(std::string_view text) {
    return to_hex(ByteView(sha256(bytes_of(text))).first(16));
}

Result<DeviceId, ValidationError> device(std::string_view hardware) {
    if (trim(hardware).empty()) return std::unexpected(ValidationError("stable hardware identity"));
    std::string text = "pelisto-device-v1:";
    text += hardware;
    return DeviceId::parse(hash_id(text));
}

Result<SourceId, ValidationError> accessory(std::string_view account, std::string_view key) {
    if (trim(account).empty() || trim(key).empty()) {
        return std::unexpected(ValidationError("account or accessory identity"));
    }
    std::string text(account);
    text += ':';
    text += key;
    return SourceId::accessory(hash_id(text));
}

}  // namespace pelisto::model::identity
