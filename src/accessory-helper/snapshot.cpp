/*
 * Ties the members of the snapshot types to their JSON keys, builds the reading of an accessory
 * that sleeps and defines the order of readings. The tables nest as the types do: a snapshot holds
 * accessories, and these hold components. A key renamed here changes the form that the daemon
 * reads.
 */
#include "accessory-helper/snapshot.h"

#include "base/json.h"

#include <tuple>
#include <utility>

namespace pelisto::accessory_helper {
namespace {

// False becomes an empty value, which omit_absent leaves out: the key is there with true or not at
// all.
json::Value write_only_true(const bool& value) {
    return value ? json::Value(true) : json::Value();
}

}  // namespace

using json::field;

constinit const json::Record ComponentReading::json_table{
    "ComponentReading",
    {
        field<&ComponentReading::role>("role"),
        field<&ComponentReading::level_percent>("levelPercent"),
        field<&ComponentReading::charge_state>("chargeState"),
    }};

// The serial has no omit_absent and is written as null when absent, while the last three keys
// vanish.
constinit const json::Record AccessoryReading::json_table{
    "AccessoryReading",
    {
        field<&AccessoryReading::usb_vendor_id>("usbVendorId"),
        field<&AccessoryReading::usb_product_id>("usbProductId"),
        field<&AccessoryReading::serial>("serial"),
        field<&AccessoryReading::name>("name"),
        field<&AccessoryReading::accessory_type>("accessoryType"),
        field<&AccessoryReading::components>("components"),
        field<&AccessoryReading::unreachable, nullptr, write_only_true>("unreachable",
                                                                        json::defaulted | json::omit_absent),
        field<&AccessoryReading::observed_at_ms>("observedAtMs", json::omit_absent),
        field<&AccessoryReading::path_suffix>("pathSuffix", json::omit_absent),
    }};

constinit const json::Record Snapshot::json_table{"Snapshot",
                                                  {
                                                      field<&Snapshot::v>("v"),
                                                      field<&Snapshot::observed_at_ms>("observedAtMs"),
                                                      field<&Snapshot::accessories>("accessories"),
                                                  }};

// Has one main component without a level, which the caller may replace with an earlier
// measurement.
AccessoryReading AccessoryReading::sleeping(std::string usb_vendor_id, std::string usb_product_id,
                                            std::string name, AccessoryType accessory_type,
                                            std::optional<std::string> serial) {
    return {.usb_vendor_id = std::move(usb_vendor_id),
            .usb_product_id = std::move(usb_product_id),
            .serial = std::move(serial),
            .name = std::move(name),
            .accessory_type = accessory_type,
            .components = {ComponentReading{}},
            .unreachable = true};
}

bool stands_before(const AccessoryReading& one, const AccessoryReading& other) {
    const auto key = [](const AccessoryReading& reading) {
        // Ties references, so nothing is copied. An absent optional is less than any text. The
        // name isn't compared: readings that differ only there keep their order in a stable sort.
        return std::tie(reading.usb_vendor_id, reading.usb_product_id, reading.serial, reading.path_suffix);
    };
    return key(one) < key(other);
}

}  // namespace pelisto::accessory_helper
