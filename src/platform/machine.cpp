/*
 * Finds a UUID for the machine in the firmware's tables, and a name for it in the environment. For
 * the UUID, the entry point gives the version, the walk through the structures finds the bytes,
 * and the version decides their order before they become text. A step that finds nothing ends the
 * whole search with nothing.
 */
#include "platform/machine.h"

#include "base/environment.h"
#include "base/file.h"
#include "base/text.h"

#include <algorithm>

namespace pelisto::platform {
namespace {

constexpr std::size_t kLargestTable = 16 << 20;

// The two anchors differ in their fourth character, so at most one matches. The version is two
// bytes, at 7 and 8 after "_SM3_" and at 6 and 7 after "_SM_".
std::optional<FirmwareVersion> version_of(ByteView entry_point) {
    const auto version_at = [&](std::string_view anchor,
                                std::size_t place) -> std::optional<FirmwareVersion> {
        if (!text_of(entry_point).starts_with(anchor) || entry_point.size() < place + 2) return std::nullopt;
        return FirmwareVersion{entry_point[place], entry_point[place + 1]};
    };
    const auto version = version_at("_SM3_", 7);
    return version ? version : version_at("_SM_", 6);
}

}  // namespace

std::optional<HardwareUuid> find_hardware_uuid(FirmwareVersion version, ByteView structures) {
    constexpr std::uint8_t kSystemInformation = 1;
    constexpr std::uint8_t kEndOfTable = 127;
    constexpr std::size_t kUuidPlace = 8;

    while (structures.size() > 3) {
        const std::uint8_t type = structures[0];
        const std::size_t length = structures[1];
        // The length counts the four bytes of the header too, so a smaller one is broken. One
        // beyond the rest of the table would make subspan read past its end.
        if (length <= 3 || length > structures.size() || type == kEndOfTable) return std::nullopt;
        if (type == kSystemInformation) {
            HardwareUuid uuid;
            // The UUID fills the bytes 8 to 23, which takes a length of at least 24.
            if (length < kUuidPlace + uuid.size()) return std::nullopt;
            std::ranges::copy(structures.subspan(kUuidPlace, uuid.size()), uuid.begin());
            if (version >= FirmwareVersion{2, 6}) {  // since then its first three numbers are little-endian
                std::reverse(uuid.begin(), uuid.begin() + 4);
                std::swap(uuid[4], uuid[5]);
                std::swap(uuid[6], uuid[7]);
            }
            return uuid;
        }
        // After the numbers come the texts, and two zero bytes at their end.
        const std::string_view texts = text_of(structures.subspan(length));
        // The view needs its length of 2, or it would end at the first zero and be empty. A
        // structure without texts has the two zeros right after its numbers, so end is 0.
        const std::size_t end = texts.find(std::string_view("\0\0", 2));
        if (end == std::string_view::npos) return std::nullopt;
        structures = structures.subspan(length + end + 2);
    }
    return std::nullopt;
}

std::optional<std::string> hardware_uuid_text(const HardwareUuid& uuid) {
    constexpr HardwareUuid kPlaceholder{3, 0, 2, 0, 4, 0, 5, 0, 0, 6, 0, 7, 0, 8, 0, 9};
    const auto is_all = [&](std::uint8_t byte) { return std::ranges::count(uuid, byte) == 16; };
    if (is_all(0x00) || is_all(0xFF) || uuid == kPlaceholder) return std::nullopt;
    std::string text = to_hex(uuid);
    // Each place counts the dashes already put in, so the order matters: 32 digits become 36
    // characters.
    for (const std::size_t place : {8, 13, 18, 23}) text.insert(place, 1, '-');
    return text;
}

std::optional<std::string> hardware_uuid(const std::filesystem::path& firmware_tables) {
    const auto entry_point = read_file(firmware_tables / "smbios_entry_point", 4096);
    const auto structures = read_file(firmware_tables / "DMI", kLargestTable);
    if (!entry_point || !structures) return std::nullopt;
    const auto version = version_of(bytes_of(*entry_point));
    if (!version) return std::nullopt;
    const auto uuid = find_hardware_uuid(*version, bytes_of(*structures));
    return uuid ? hardware_uuid_text(*uuid) : std::nullopt;
}

std::optional<std::string> host_name() {
    const auto value = environment_variable("COMPUTERNAME");
    if (!value || !is_utf8(*value)) return std::nullopt;
    const std::string_view name = trim(*value);
    // Skips the bytes that continue a UTF-8 character, so "ş" counts once though it has two bytes.
    // This needs the is_utf8 check above.
    const auto characters = std::ranges::count_if(name, [](char byte) { return (byte & 0xC0) != 0x80; });
    if (name.empty() || name == "localhost" || characters > 64) return std::nullopt;
    return std::string(name);
}

}  // namespace pelisto::platform
