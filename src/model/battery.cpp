#include "model/battery.h"

#include "base/json.h"
#include "model/device.h"

#include <algorithm>
#include <set>

namespace pelisto::model {

using json::field;
using json::flattened;

namespace {

constexpr Duration kFreshFor = std::chrono::minutes(35);
constexpr std::size_t kMostComponents = 4;
constexpr ValidationError kSampleExpiry = "sample expireAt";

bool read_charge_state(json::Reader& in, const json::Value& value, std::optional<ChargeState>& to) {
    if (!in.read(value, to)) return false;
    if (to == ChargeState::Unknown) to.reset();
    return true;
}

json::Value write_charge_state(const std::optional<ChargeState>& state) {
    return json_names(ChargeState())[static_cast<std::size_t>(state.value_or(ChargeState::Unknown))];
}

Validated validate_percent(std::optional<std::int32_t> value, ValidationError error) {
    if (!value) return {};
    return validate_percent(static_cast<std::uint32_t>(*value), error);  // negative ones become large
}

}  // namespace

constinit const json::Record BatteryComponent::json_table{
    "BatteryComponent",
    {
        field<&BatteryComponent::role>("role"),
        field<&BatteryComponent::level_percent>("levelPercent"),
        field<&BatteryComponent::charge_state, read_charge_state, write_charge_state>("chargeState"),
        field<&BatteryComponent::charge_rate_milliwatts>("chargeRateMilliwatts"),
        field<&BatteryComponent::health_percent>("healthPercent"),
        field<&BatteryComponent::temperature_deci_celsius>("temperatureDeciCelsius"),
        field<&BatteryComponent::time_to_full_seconds>("timeToFullSeconds"),
        field<&BatteryComponent::time_to_empty_seconds>("timeToEmptySeconds"),
    }};

constinit const json::Record BatteryFields::json_table{
    "BatteryFields",
    {
        field<&BatteryFields::reporter>("reporter"),
        field<&BatteryFields::kind>("kind"),
        field<&BatteryFields::accessory_type>("accessoryType"),
        field<&BatteryFields::name>("name"),
        field<&BatteryFields::components>("components"),
        field<&BatteryFields::observed_at>("observedAt"),
        field<&BatteryFields::custom_name>("customName"),
    }};

constinit const json::Record BatterySource::json_table{
    "BatterySource", {field<&BatterySource::id>("id"), flattened<&BatterySource::fields>()}};

constinit const json::Record BatterySampleFields::json_table{
    "BatterySampleFields",
    {
        field<&BatterySampleFields::observed_at>("observedAt"),
        field<&BatterySampleFields::levels>("levels"),
        field<&BatterySampleFields::charging>("charging"),
        field<&BatterySampleFields::expire_at>("expireAt"),
    }};

constinit const json::Record BatterySample::json_table{
    "BatterySample", {field<&BatterySample::source>("source"), flattened<&BatterySample::fields>()}};

Validated BatteryComponent::validate() const {
    if (const auto valid = validate_percent(level_percent, "levelPercent"); !valid) return valid;
    if (const auto valid = validate_percent(health_percent, "healthPercent"); !valid) return valid;
    if (time_to_full_seconds.value_or(0) < 0) return std::unexpected(ValidationError("timeToFullSeconds"));
    if (time_to_empty_seconds.value_or(0) < 0) return std::unexpected(ValidationError("timeToEmptySeconds"));
    return {};
}

Validated BatteryFields::validate() const {
    if (const auto valid = validate_name(name); !valid) return valid;
    const bool is_accessory = kind == SourceKind::Accessory;
    if (custom_name) {
        if (const auto valid = validate_custom_name(*custom_name); !valid) return valid;
        if (!is_accessory) return std::unexpected(ValidationError("customName"));
    }
    if (accessory_type.has_value() != is_accessory) return std::unexpected(ValidationError("accessoryType"));
    if (components.empty() || components.size() > kMostComponents) {
        return std::unexpected(ValidationError("components length"));
    }
    std::set<ComponentRole> roles;
    for (const BatteryComponent& component : components) {
        if (const auto valid = component.validate(); !valid) return valid;
        if (!roles.insert(component.role).second) {
            return std::unexpected(ValidationError("duplicate component role"));
        }
    }
    return {};
}

Result<BatterySource, ValidationError> BatterySource::make(const SourceId& id, BatteryFields fields) {
    BatterySource source{id, std::move(fields)};
    if (const auto valid = source.validate(); !valid) return std::unexpected(valid.error());
    return source;
}

Validated BatterySource::validate() const {
    if (const auto valid = fields.validate(); !valid) return valid;
    const bool is_self = fields.kind == SourceKind::Self;
    if (is_self != id.is_self()) return std::unexpected(ValidationError("source kind"));
    if (is_self && id != SourceId::for_device(fields.reporter)) {
        return std::unexpected(ValidationError("self source reporter"));
    }
    return {};
}

const std::string& BatterySource::display_name(const DeviceRecord* reporter) const {
    if (fields.kind == SourceKind::Accessory) return fields.custom_name ? *fields.custom_name : fields.name;
    return reporter && reporter->id == fields.reporter ? reporter->display_name() : fields.name;
}

Timestamp BatterySource::fresh_until(const DeviceRecord& reporter) const {
    return std::min(fields.observed_at, reporter.fields.last_seen_at) + kFreshFor;
}

bool BatterySource::is_fresh(const DeviceRecord& reporter, Timestamp now) const {
    return !reporter.fields.revoked && now <= fresh_until(reporter);
}

bool BatterySource::is_charging() const {
    return std::ranges::any_of(fields.components, [](const BatteryComponent& component) {
        return component.charge_state == ChargeState::Charging;
    });
}

std::optional<std::int32_t> BatterySource::lowest_level() const {
    std::optional<std::int32_t> lowest;
    for (const BatteryComponent& component : fields.components) {
        if (component.level_percent && (!lowest || *component.level_percent < *lowest)) {
            lowest = component.level_percent;
        }
    }
    return lowest;
}

Validated BatterySampleFields::validate() const {
    if (levels.empty()) return std::unexpected(ValidationError("sample levels"));
    for (const auto& [role, level] : levels) {
        if (const auto valid = validate_percent(level, "sample level"); !valid) return valid;
    }
    if (expire_at - observed_at != kSampleLifetime) return std::unexpected(kSampleExpiry);
    return {};
}

Result<BatterySample, ValidationError> BatterySample::make(const SourceId& source,
                                                           BatterySampleFields fields) {
    if (const auto valid = fields.validate(); !valid) return std::unexpected(valid.error());
    return BatterySample{source, std::move(fields)};
}

Result<BatterySample, ValidationError> BatterySample::make(const SourceId& source, Timestamp observed_at,
                                                           BatteryLevels levels, bool charging) {
    const Timestamp expire_at = observed_at + kSampleLifetime;
    if (expire_at - observed_at != kSampleLifetime)
        return std::unexpected(kSampleExpiry);  // time ends before
    return make(source, {observed_at, std::move(levels), charging, expire_at});
}

}  // namespace pelisto::model
