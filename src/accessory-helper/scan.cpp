/*
 * Picks the supported accessories out of the HID records, asks each for its battery and turns the
 * answers into sorted readings. In read(), group() first joins the interfaces of one physical
 * device, read_accessory() then opens the chosen interface, and collect_readings() puts the
 * results in order. DeviceMemory ties the scans together: it supplies serials that a device
 * doesn't tell now and the last measurement of one that sleeps. The groups point into the caller's
 * records, which must stay unchanged until the scan ends.
 */
#include "accessory-helper/scan.h"

#include "accessory-helper/battery.h"
#include "base/text.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <utility>
#include <variant>

#include <unistd.h>

namespace pelisto::accessory_helper::hid {
namespace {

// A supported accessory, and the interface through which it tells its battery: known by its number or by what
// it is for.
struct Product {
    std::uint16_t vendor;
    std::uint16_t product;
    int interface_number;
    std::uint16_t usage_page;
    std::optional<std::uint16_t> usage;  // absent: any
    bool prefers_usage_page;             // over another interface with the right number
    AccessoryType type;
    Result<Battery, HelperError> (*battery)(Device&, Clock&);

    bool has_usage(const DeviceRecord& record) const {
        return record.usage_page == usage_page && (!usage || record.usage == *usage);
    }
    // Either mark is enough: an interface numbered -1 is still the mouse's if its usage page is
    // 0xFF00.
    bool accepts(const DeviceRecord& record) const {
        return record.vendor == vendor && record.product == product &&
               (record.interface_number == interface_number || has_usage(record));
    }
    int priority(const DeviceRecord& record) const { return prefers_usage_page && has_usage(record) ? 1 : 0; }
};

// Each pair of vendor and product stands here once, so the order of the rows doesn't matter. A
// second row for the same pair would count only for records that the first refuses.
constexpr Product kProducts[] = {
    {0x1038, 0x2232, 3, 0xFFC0, std::nullopt, false, AccessoryType::Headset, nova_battery},
    {0x1532, 0x0083, 0, 0xFF00, std::nullopt, true, AccessoryType::Mouse, razer_battery},
    {0x3151, 0x4011, 2, 0xFFFF, 2, false, AccessoryType::Keyboard, royuan_battery},
};

const Product* product_of(const DeviceRecord& record) {
    const auto found =
        std::ranges::find_if(kProducts, [&](const Product& product) { return product.accepts(record); });
    return found == std::end(kProducts) ? nullptr : found;
}

// Owns nothing: the product lies in the table above, the record in the list given to group().
struct Accessory {
    const Product* product;
    const DeviceRecord* record;
};
using Accessories = std::map<PhysicalUsbKey, Accessory>;

// Of the interfaces of one accessory the preferred one stays, else the first. Those whose place is unknown
// can't be told apart and are left out.
Accessories group(const std::vector<DeviceRecord>& records, const Sysfs& sysfs) {
    Accessories accessories;
    for (const DeviceRecord& record : records) {
        const Product* product = product_of(record);
        if (product == nullptr) continue;
        // Paths in the form of Windows carry the device's place themselves; for others sysfs is
        // asked.
        auto port = windows_usb_instance(record.path);
        if (!port) port = sysfs.usb_device_folder(record.path);
        if (!port) continue;
        const auto [entry, is_new] =
            accessories.try_emplace({record.vendor, record.product, *port}, product, &record);
        // Only a strictly higher priority replaces an entry. If the mouse's interface 0 with
        // another usage page comes first (priority 0), the one with page 0xFF00 (priority 1) takes
        // its place; in the reverse order nothing changes.
        if (!is_new && product->priority(*entry->second.record) < product->priority(record)) {
            entry->second = {product, &record};
        }
    }
    return accessories;
}

std::optional<std::string> unless_blank(const std::optional<std::string>& text) {
    if (!text || trim(*text).empty()) return std::nullopt;
    return text;
}

std::string hexadecimal(std::uint64_t number, int digits) {
    // Room for the 16 digits of a 64-bit number and the terminator. The digits asked for are a
    // least width: 0x83 with 4 becomes "0083".
    char text[17];
    std::snprintf(text, sizeof text, "%0*llx", digits, static_cast<unsigned long long>(number));
    return text;
}

std::string path_suffix(std::string_view port) {
    std::uint64_t hash = 0xCBF29CE484222325;  // FNV-1a
    // The cast matters where char is signed: a byte from 0x80 up would otherwise flip the upper
    // bits of the hash too. The product wraps at 64 bits, as the hash intends.
    for (const char byte : port) hash = (hash ^ static_cast<std::uint8_t>(byte)) * 0x100000001B3;
    return hexadecimal(hash, 16);
}

AccessoryReading reading(const PhysicalUsbKey& key, AccessoryType type, std::string name,
                         std::optional<std::string> serial, const ComponentReading& component) {
    AccessoryReading reading{.usb_vendor_id = hexadecimal(key.vendor, 4),
                             .usb_product_id = hexadecimal(key.product, 4),
                             .serial = std::move(serial),
                             .name = std::move(name),
                             .accessory_type = type,
                             .components = {component}};
    // Given to every reading without a serial at first; collect_readings() removes it where it
    // isn't needed.
    if (!reading.serial) reading.path_suffix = path_suffix(key.port);
    return reading;
}

AccessoryReading sleeping_reading(const PhysicalUsbKey& key, AccessoryType type, std::string name,
                                  std::string serial, const DeviceMemory& memory) {
    auto reading = AccessoryReading::sleeping(hexadecimal(key.vendor, 4), hexadecimal(key.product, 4),
                                              std::move(name), type, std::move(serial));
    const Measurement* last = memory.measurement(key);
    // Another accessory of the same model may now be in this port. Its serial differs, and it must
    // not be shown with the level of the one before.
    if (last != nullptr && last->serial == reading.serial) {
        reading.components = last->components;
        reading.observed_at_ms = last->observed_at_ms;
    }
    return reading;
}

// What an accessory itself tells while it is open.
struct Told {
    Battery battery;
    std::optional<std::string> serial;
};

Result<Told, HelperError> ask(const Accessory& accessory, Clock& clock, const Sysfs& sysfs) {
    auto device = Device::open(accessory.record->path, sysfs);
    if (!device) return failure(device);
    auto battery = accessory.product->battery(*device, clock);
    if (!battery) return failure(battery);
    auto serial = unless_blank(accessory.record->serial);
    // The serial from the listing wins, and a sleeping mouse isn't asked for one. Mouse stands for
    // the Razer protocol here, as the table has only that mouse; one of another maker would need a
    // different test.
    if (!serial && accessory.product->type == AccessoryType::Mouse &&
        std::holds_alternative<ComponentReading>(*battery)) {
        serial = razer_serial(*device, clock);
    }
    return Told{*battery, std::move(serial)};
}

// Nothing for an accessory that is there and has nothing to show.
Result<std::optional<AccessoryReading>, HelperError> read_accessory(const PhysicalUsbKey& key,
                                                                    const Accessory& accessory,
                                                                    DeviceMemory& memory,
                                                                    std::int64_t observed_at_ms, Clock& clock,
                                                                    const Sysfs& sysfs) {
    auto told = ask(accessory, clock, sysfs);
    if (!told) return failure(told);
    if (std::holds_alternative<NoReading>(told->battery)) return std::nullopt;

    const std::string* known = memory.serial(key);
    // Fills in for an accessory that is asleep or didn't tell its serial this time.
    if (!told->serial && known != nullptr) told->serial = *known;
    const auto* component = std::get_if<ComponentReading>(&told->battery);
    // Asleep, with a serial neither told nor remembered: there is nothing to recognise it by, so
    // it isn't shown.
    if (component == nullptr && !told->serial) return std::nullopt;
    auto name = unless_blank(accessory.record->name);
    // Checked only now, so that an accessory with nothing to show doesn't count as failed for want
    // of a name.
    if (!name) return std::unexpected(HelperError::protocol("USB product name is absent"));

    const AccessoryType type = accessory.product->type;
    if (component == nullptr) return sleeping_reading(key, type, *name, *told->serial, memory);
    auto fresh = reading(key, type, *name, told->serial, *component);
    // Only fresh measurements get here; a sleeping reading never renews its own time.
    memory.remember(key, fresh, observed_at_ms);
    return fresh;
}

// Sorts the readings, and takes away the path suffixes of models of which there is only one without a serial.
void collect_readings(std::vector<AccessoryReading>& readings, const Accessories& accessories,
                      const DeviceMemory& memory) {
    std::ranges::stable_sort(readings, stands_before);
    std::map<std::pair<std::string, std::string>, int> without_serial;
    for (const auto& [key, accessory] : accessories) {
        // Counts the accessories that are present, not the readings. If one of two mice without
        // serials fails, the other keeps its suffix and doesn't change its identity from scan to
        // scan.
        if (unless_blank(accessory.record->serial) || memory.serial(key) != nullptr) continue;
        ++without_serial[{hexadecimal(key.vendor, 4), hexadecimal(key.product, 4)}];
    }
    for (AccessoryReading& reading : readings) {
        if (without_serial[{reading.usb_vendor_id, reading.usb_product_id}] <= 1) reading.path_suffix.reset();
    }
}

// Keeps empty pieces: "a##b" gives "a", "" and "b". The pieces point into the text, which must
// outlive them.
std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (;;) {
        const std::size_t end = text.find(separator);
        pieces.push_back(text.substr(0, end));
        if (end == std::string_view::npos) return pieces;
        text.remove_prefix(end + 1);
    }
}

}  // namespace

std::map<std::string, bool> inventory(const std::vector<DeviceRecord>& records) {
    std::map<std::string, bool> paths;
    for (const DeviceRecord& record : records) {
        if (product_of(record) == nullptr) continue;
        paths.emplace(record.path, ::access(record.path.c_str(), R_OK | W_OK) == 0);
    }
    return paths;
}

ScanResult read(const std::vector<DeviceRecord>& records, DeviceMemory& memory, std::int64_t observed_at_ms,
                Clock& clock, const Sysfs& sysfs) {
    const Accessories accessories = group(records, sysfs);
    // Done before reading, so that the measurements of accessories no longer in the list are
    // dropped.
    memory.forget_measurements_unless([&](const PhysicalUsbKey& key) { return accessories.contains(key); });

    ScanResult result;
    for (const auto& [key, accessory] : accessories) {
        auto reading = read_accessory(key, accessory, memory, observed_at_ms, clock, sysfs);
        if (!reading) {
            result.failures.push_back("Accessory read failed: " + reading.error().text());
        } else if (*reading) {
            result.readings.push_back(std::move(**reading));
        }
    }
    collect_readings(result.readings, accessories, memory);
    // An accessory that sleeps or has nothing to show didn't fail, so one such is enough to make
    // this false.
    result.all_failed = !accessories.empty() && result.failures.size() == accessories.size();
    return result;
}

std::optional<std::string> windows_usb_instance(std::string_view path) {
    // Kept in a variable because the pieces below point into it. Lower case lets "MI_00" match
    // "mi_" and makes paths equal that differ only in case.
    const std::string text = to_ascii_lower(to_valid_utf8(path));
    const auto parts = split(text, '#');
    if (parts.size() < 3) return std::nullopt;

    std::string ids;
    for (const std::string_view id : split(parts[1], '&')) {
        // Leaves out what differs between the interfaces of one device:
        // "HID#VID_1532&PID_0083&MI_00#7&1A#x" becomes "hid#vid_1532&pid_0083#7&1a", and so does
        // the path with MI_01.
        if (id.starts_with("mi_") || id.starts_with("col")) continue;
        ids += '&';
        ids += id;
    }
    if (!ids.empty()) ids.erase(0, 1);
    return std::string(parts[0]) + '#' + ids + '#' + std::string(parts[2]);
}

}  // namespace pelisto::accessory_helper::hid
