#pragma once

#include "base/names.h"
#include "model/validation_error.h"

#include <array>
#include <compare>
#include <string_view>
#include <variant>

namespace pelisto::model {

// Names one device of the fleet: 32 lower-case hexadecimal digits. One that exists is valid; where there may
// be none, the holder keeps an optional one. Ordered by its text.
class DeviceId {
public:
    constexpr DeviceId() { text_.fill('0'); }
    static Result<DeviceId, ValidationError> parse(std::string_view text);

    constexpr std::string_view text() const { return {text_.data(), text_.size()}; }

    friend auto operator<=>(const DeviceId&, const DeviceId&) = default;

private:
    std::array<char, 32> text_;
};

// Names a source of battery readings: "dev_" and a device's identifier for the device itself, "acc_" and 32
// digits for an accessory. Ordered by its text, so that accessories come first.
class SourceId {
public:
    constexpr SourceId() : SourceId("dev_", DeviceId().text()) {}
    static Result<SourceId, ValidationError> parse(std::string_view text);

    static SourceId for_device(const DeviceId& device) { return {"dev_", device.text()}; }
    static Result<SourceId, ValidationError> accessory(std::string_view key);

    // Whether it is a device's own battery, of whichever device.
    constexpr bool is_self() const { return text().starts_with("dev_"); }

    constexpr std::string_view text() const { return {text_.data(), text_.size()}; }

    friend auto operator<=>(const SourceId&, const SourceId&) = default;

private:
    constexpr SourceId(std::string_view prefix, std::string_view digits) {
        prefix.copy(text_.data(), 4);
        digits.copy(text_.data() + 4, 32);
    }

    std::array<char, 36> text_{};
};

// Names a node of the fleet graph: a device, or an accessory by the source of its battery readings. Devices
// come first. In JSON it is the bare identifier, whose length tells the two apart.
using GraphNodeId = std::variant<DeviceId, SourceId>;
constexpr auto json_union(const GraphNodeId*) {
    return json::untagged("GraphNodeId");
}

}  // namespace pelisto::model
