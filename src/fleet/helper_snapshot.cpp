/*
 * Describes the helper's JSON and turns a parsed snapshot into accessory readings, each with a key
 * that stays the same from one snapshot to the next. Entries without a usable time are left out
 * and the rest is kept.
 */
#include "fleet/helper_snapshot.h"

#include "base/json.h"
#include "base/text.h"

#include <utility>

namespace pelisto::fleet {

using json::field;

constinit const json::Record HelperReading::json_table{
    "HelperReading",
    {
        field<&HelperReading::usb_vendor_id>("usbVendorId"),
        field<&HelperReading::usb_product_id>("usbProductId"),
        field<&HelperReading::serial>("serial"),
        field<&HelperReading::path_suffix>("pathSuffix"),
        field<&HelperReading::name>("name"),
        field<&HelperReading::accessory_type>("accessoryType"),
        field<&HelperReading::components>("components"),
        field<&HelperReading::observed_at_ms>("observedAtMs"),
        field<&HelperReading::unreachable>("unreachable", json::defaulted),
    },
    json::only_object};

constinit const json::Record HelperSnapshot::json_table{
    "HelperSnapshot",
    {
        field<&HelperSnapshot::version>("v"),
        field<&HelperSnapshot::observed_at_ms>("observedAtMs"),
        field<&HelperSnapshot::accessories>("accessories"),
    },
    json::only_object};

namespace {

// A serial number makes the key the same on whichever device reads it: "1234", "5678" and " AB12 "
// give "usb:1234:5678:ab12". Without one, or with a blank one, the key is tied to this device and,
// if known, the path: "usb:1234:5678@", the device's identifier, then ":" and the suffix.
std::string key_of(const HelperReading& reading, const model::DeviceId& device) {
    const std::string model = "usb:" + reading.usb_vendor_id + ':' + reading.usb_product_id;
    const std::string_view serial = trim(reading.serial ? *reading.serial : std::string_view());
    if (!serial.empty()) return model + ':' + to_ascii_lower(std::string(serial));
    const std::string here = model + '@' + std::string(device.text());
    return reading.path_suffix ? here + ':' + *reading.path_suffix : here;
}

}  // namespace

// Uses the snapshot up: names and components are moved out, so it can be called only on one that
// is given away.
std::vector<AccessoryReading> HelperSnapshot::readings(const model::DeviceId& device) && {
    std::vector<AccessoryReading> result;
    for (HelperReading& reading : accessories) {
        // The snapshot's time would make an accessory that can't be reached look as if it had just
        // been read.
        if (reading.unreachable && !reading.observed_at_ms) continue;
        const auto time = Timestamp::from_unix_milliseconds(reading.observed_at_ms.value_or(observed_at_ms));
        if (!time) continue;
        result.push_back({.key = key_of(reading, device),
                          .name = std::move(reading.name),
                          .components = std::move(reading.components),
                          .observed_at = *time,
                          .accessory_type = reading.accessory_type});
    }
    return result;
}

}  // namespace pelisto::fleet
