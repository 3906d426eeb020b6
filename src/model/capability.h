#pragma once

#include "base/names.h"
#include "model/validation_error.h"

#include <compare>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace pelisto::model {

// How the capabilities of a device or accessory are grouped for people.
enum class CapabilityCategory : std::uint8_t {
    Connection,
    Battery,
    Communication,
    SharingAndFiles,
    ScreenAndInput,
    MediaAndCamera,
    SecurityAndSystem
};
constexpr auto json_names(CapabilityCategory) {
    return json::names("connection", "battery", "communication", "sharing_and_files", "screen_and_input",
                       "media_and_camera", "security_and_system");
}

// Two or more words joined by dots; a word begins with a lower-case letter and goes on with letters and
// digits.
constexpr bool is_capability_text(std::string_view text) {
    std::size_t words = 1;
    bool at_start = true;
    for (const char character : text) {
        const bool letter = character >= 'a' && character <= 'z';
        const bool digit = character >= '0' && character <= '9';
        if (character == '.' && !at_start) {
            ++words;
            at_start = true;
        } else if (letter || (digit && !at_start)) {
            at_start = false;
        } else {
            return false;
        }
    }
    return words > 1 && !at_start;
}

// A capability that the program itself names; a text that is none does not compile.
struct KnownCapability {
    std::string_view text;
    consteval KnownCapability(const char* name) : text(name) {
        if (!is_capability_text(text)) throw "not a capability";
    }
};

// Links between devices over the encrypted transport.
inline constexpr KnownCapability kPeerLink = "link.quic";
// What the battery of a device or accessory adds to it.
inline constexpr KnownCapability kBatteryReport = "battery.report";

// One feature that a device or accessory offers, such as "screen.sink.v1". Ordered by its text.
class Capability {
public:
    Capability() : Capability(kBatteryReport) {}
    Capability(KnownCapability known) : text_(known.text) {}
    static Result<Capability, ValidationError> parse(std::string_view text);

    const std::string& text() const { return text_; }

    // None for capabilities that this version does not know, later versions of known ones among them.
    std::optional<CapabilityCategory> category() const;

    friend bool operator==(const Capability&, const Capability&) = default;
    friend auto operator<=>(const Capability&, const Capability&) = default;
    friend bool operator==(const Capability& one, KnownCapability other) { return one.text_ == other.text; }
    friend auto operator<=>(const Capability& one, KnownCapability other) { return one.text_ <=> other.text; }

private:
    explicit Capability(std::string_view text) : text_(text) {}

    std::string text_;
};

// May be asked for a known capability as it is: `capabilities.contains(kPeerLink)`.
using CapabilitySet = std::set<Capability, std::less<>>;

}  // namespace pelisto::model
