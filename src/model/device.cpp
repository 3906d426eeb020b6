/*
 * Maps device records to and from JSON, checks them against the limits of the fleet, and derives
 * what others see of a record: its name, its presence and the copies that may leave the daemon.
 * DeviceRecord::make lets a record through only if DeviceFields::validate passes, which uses the
 * name rules and DeviceLocation::validate and reports the first rule broken. The members are
 * public, so a later change stays unchecked until something validates the record again. Presence
 * is not stored but worked out from last_seen_at and the time that the caller passes in.
 */
#include "model/device.h"

#include "base/json.h"
#include "base/text.h"

#include <array>
#include <cmath>

namespace pelisto::model {

using json::field;
using json::flattened;

namespace {

constexpr std::size_t kMostCapabilities = 64;
constexpr ValidationError kTooManyCapabilities = "capabilities";

// Counts them before equal ones become one.
bool read_capabilities(json::Reader& in, const json::Value& value, CapabilitySet& to) {
    // Reading comes first because its success means that the value is an array, which the next
    // line relies on. 65 entries of one capability fail here, although the set would hold just one
    // and pass DeviceFields::validate.
    if (!in.read(value, to)) return false;
    if (value.as<json::Value::Array>()->size() <= kMostCapabilities) return true;
    return in.fail(kTooManyCapabilities.text());
}

bool within(std::string_view text, std::size_t longest) {
    // A character outside the basic plane, such as an emoji, takes two units, so 32 of them fill a
    // name of 64.
    return utf16_length(text) <= longest;
}

}  // namespace

constinit const json::Record DeviceLocation::json_table{
    "DeviceLocation",
    {
        field<&DeviceLocation::latitude>("lat"),
        field<&DeviceLocation::longitude>("lng"),
        field<&DeviceLocation::accuracy_meters>("accuracyMeters"),
        field<&DeviceLocation::at>("at"),
    }};

// The order here is that of the keys in written text and of the elements when a sequence is read.
// The three write_only fields take no part in reading, which leaves 17 of 20. An absent
// service_node_id leaves out its key, where other absent fields are written as null.
constinit const json::Record DeviceFields::json_table{
    "DeviceFields",
    {
        field<&DeviceFields::name>("name"),
        field<&DeviceFields::manufacturer>("manufacturer"),
        field<&DeviceFields::model>("model"),
        field<&DeviceFields::platform>("platform"),
        field<&DeviceFields::form_factor>("formFactor"),
        field<&DeviceFields::os_version>("osVersion"),
        field<&DeviceFields::app_version>("appVersion"),
        field<&DeviceFields::node_id>("nodeId"),
        field<&DeviceFields::service_node_id>("serviceNodeId", json::omit_absent),
        field<&DeviceFields::push_token>("pushToken"),
        field<&DeviceFields::capabilities, read_capabilities>("capabilities"),
        field<&DeviceFields::created_at>("createdAt"),
        field<&DeviceFields::last_seen_at>("lastSeenAt"),
        field<&DeviceFields::last_interaction_at>("lastInteractionAt"),
        field<&DeviceFields::revoked>("revoked"),
        field<&DeviceFields::custom_name>("customName"),
        field<&DeviceFields::mac_address>("macAddress", json::write_only),
        field<&DeviceFields::lan_broadcast>("lanBroadcast", json::write_only),
        field<&DeviceFields::network_id>("networkId", json::write_only),
        field<&DeviceFields::last_location>("lastLocation"),
    }};

constinit const json::Record DeviceRecord::json_table{
    "DeviceRecord", {field<&DeviceRecord::id>("id"), flattened<&DeviceRecord::fields>()}};

Validated validate_name(std::string_view reported) {
    // Trimmed just to find a blank name: spaces at the ends are accepted and count towards the
    // limit.
    if (trim(reported).empty() || !within(reported, kLongestName)) {
        return std::unexpected(ValidationError("name"));
    }
    return {};
}

Validated validate_custom_name(std::string_view given) {
    // Unlike a reported name, this one must come already trimmed, as DeviceRecord::custom_name
    // passes it.
    if (given.empty() || trim(given) != given || !within(given, kLongestName)) {
        return std::unexpected(ValidationError("customName"));
    }
    return {};
}

// Written so that what is not a number fails.
Validated DeviceLocation::validate() const {
    // A comparison with NaN is false, so the negation rejects it; testing for > 90 would let it
    // through.
    if (!(std::abs(latitude) <= 90)) return std::unexpected(ValidationError("lat"));
    if (!(std::abs(longitude) <= 180)) return std::unexpected(ValidationError("lng"));
    if (!(accuracy_meters >= 0 && accuracy_meters <= 100'000)) {
        return std::unexpected(ValidationError("accuracyMeters"));
    }
    return {};
}

Validated DeviceFields::validate() const {
    if (const auto valid = validate_name(name); !valid) return valid;
    if (custom_name) {
        if (const auto valid = validate_custom_name(*custom_name); !valid) return valid;
    }
    struct Limit {
        const std::string* text;
        std::size_t longest;
        ValidationError error;
    };
    // Points at the text inside this object instead of copying it. Null marks an absent text,
    // which the loop passes over.
    const auto present = [](const std::optional<std::string>& text) { return text ? &*text : nullptr; };
    const auto limits = std::to_array<Limit>({
        {present(manufacturer), 64, "manufacturer"},
        {present(model), 64, "model"},
        {present(os_version), 64, "osVersion"},
        {&app_version, 32, "appVersion"},
        {present(node_id), 128, "nodeId"},
        {present(service_node_id), 128, "serviceNodeId"},
        {present(push_token), 4096, "pushToken"},
    });
    for (const Limit& limit : limits) {
        if (limit.text && !within(*limit.text, limit.longest)) return std::unexpected(limit.error);
    }
    // Needed besides read_capabilities, since a set that was filled in code has not been through
    // the reader.
    if (capabilities.size() > kMostCapabilities) return std::unexpected(kTooManyCapabilities);
    if (last_location) return last_location->validate();
    return {};
}

Result<DeviceRecord, ValidationError> DeviceRecord::make(const DeviceId& id, DeviceFields fields) {
    if (const auto valid = fields.validate(); !valid) return std::unexpected(valid.error());
    return DeviceRecord{id, std::move(fields)};
}

Result<std::optional<std::string>, ValidationError> DeviceRecord::custom_name(
    std::optional<std::string_view> typed) {
    const std::string_view name = trim(typed.value_or(""));
    if (name.empty()) return std::nullopt;
    if (const auto valid = validate_custom_name(name); !valid) return std::unexpected(valid.error());
    return std::string(name);
}

const std::string& DeviceRecord::display_name() const {
    return fields.custom_name ? *fields.custom_name : fields.name;
}

bool DeviceRecord::is_online(Timestamp now) const {
    return !fields.revoked && now - fields.last_seen_at <= kOnlineWindow;
}

DevicePresence DeviceRecord::presence(Timestamp now) const {
    if (is_online(now)) return DevicePresence::Online;
    const bool takes_push = fields.platform == Platform::Android || fields.platform == Platform::WearOs;
    const bool can_be_woken = !fields.revoked && fields.push_token && takes_push;
    // An Android phone with a token that was last seen 36 minutes ago is past the online window
    // and asleep; after more than 48 hours it is offline.
    const bool seen_lately = now - fields.last_seen_at <= kAsleepWindow;
    return can_be_woken && seen_lately ? DevicePresence::Asleep : DevicePresence::Offline;
}

DeviceRecord for_local_channel(DeviceRecord record) {
    record.fields.node_id.reset();
    record.fields.last_location.reset();
    // Emptied, not removed: presence() asks whether a token is there, not what it says.
    if (record.fields.push_token) record.fields.push_token->clear();
    return record;
}

DeviceRecord for_inventory_file(DeviceRecord record) {
    record.fields.push_token.reset();
    record.fields.last_location.reset();
    return record;
}

}  // namespace pelisto::model
