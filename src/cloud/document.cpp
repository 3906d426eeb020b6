/*
 * Turns Firestore documents into records of the model, and the update time of one into a
 * precondition for writing. Devices, batteries, samples and commands take the same path:
 * read_fields decodes the typed values into plain JSON and reads the record's fields from it, then
 * the model's make checks them. An arrangement is put together member by member instead, so that
 * one unreadable tile doesn't cost the others. Nothing here changes the document.
 */
#include "cloud/document.h"

#include <utility>

namespace pelisto::cloud {
namespace {

using json::field;

// Other programs may store what a person typed as it is. A blank too many is no reason to miss a computer.
void tidy_custom_name(json::Value& object) {
    const json::Value* stored = object.find("customName");
    const auto* text = stored ? stored->as<std::string>() : nullptr;
    if (!text) return;
    const auto name = model::DeviceRecord::custom_name(*text);
    // A name that custom_name refuses stays as it is, for the reading of the record to judge; one
    // that comes to nothing becomes an empty value.
    if (name) object["customName"] = *name ? json::Value(**name) : json::Value();
}

template <class Record>
CloudResult<Record> read_fields(const DocumentFields& fields) {
    auto object = documents::decode_fields(fields);
    if (!object) return std::unexpected(object.error());
    // Has to come between the two steps: it needs decoded text, and read_tree should see the
    // tidied name.
    tidy_custom_name(*object);
    auto record = json::read_tree<Record>(*object);
    if (!record) return std::unexpected(CloudFailure::InvalidData);
    return *std::move(record);
}

template <class T>
CloudResult<T> accept(Result<T, model::ValidationError> record) {
    // The model's own reason is dropped: to callers, any record that breaks its rules is
    // InvalidData.
    if (!record) return std::unexpected(CloudFailure::InvalidData);
    return *std::move(record);
}

// The members of a map value; nothing where it has none, or is none.
const json::Value::Object* members_of(const DocumentFields& fields, const std::string& name) {
    const auto stored = fields.find(name);
    if (stored == fields.end()) return nullptr;
    // A map arrives as {"mapValue":{"fields":{...}}}, and an empty one without "fields", so null
    // also stands for an empty map.
    const json::Value* map = stored->second.find("mapValue");
    const json::Value* members = map ? map->find("fields") : nullptr;
    return members ? members->as<json::Value::Object>() : nullptr;
}

}  // namespace

constinit const json::Record Document::json_table{"Document",
                                                  {
                                                      field<&Document::name>("name"),
                                                      field<&Document::fields>("fields", json::defaulted),
                                                      field<&Document::updated>("updateTime"),
                                                  }};

CloudResult<model::DeviceRecord> Document::device(std::string_view id) const {
    const auto device = model::DeviceId::parse(id);
    if (!device) return std::unexpected(CloudFailure::InvalidData);
    auto record = read_fields<model::DeviceFields>(fields);
    if (!record) return failure(record);
    return accept(model::DeviceRecord::make(*device, *std::move(record)));
}

CloudResult<model::BatterySource> Document::battery(std::string_view id) const {
    const auto source = model::SourceId::parse(id);
    if (!source) return std::unexpected(CloudFailure::InvalidData);
    auto record = read_fields<model::BatteryFields>(fields);
    if (!record) return failure(record);
    return accept(model::BatterySource::make(*source, *std::move(record)));
}

CloudResult<model::BatterySample> Document::sample(const model::SourceId& source) const {
    auto record = read_fields<model::BatterySampleFields>(fields);
    if (!record) return failure(record);
    return accept(model::BatterySample::make(source, *std::move(record)));
}

CloudResult<model::BatteryAlert> Document::alert(std::string_view id) const {
    auto record = read_fields<model::BatteryAlert>(fields);
    // An alert yields an ID of its own, which has to be the one that the caller asked for.
    if (record && record->id() != id) return std::unexpected(CloudFailure::InvalidData);
    return record;
}

CloudResult<model::FleetCommand> Document::command(std::string_view id) const {
    const auto record = read_fields<model::CommandFields>(fields);
    if (!record) return std::unexpected(record.error());
    return accept(model::FleetCommand::make(std::string(id), *record));
}

CloudResult<model::ArrangementFields> Document::arrangement() const {
    json::Value::Object object;
    for (const char* key : {"schema", "revision", "updatedBy", "updatedAt"}) {
        const auto stored = fields.find(key);
        if (stored == fields.end()) continue;
        // The time is the one member that may fail to decode: it is then left out, as if it had
        // not been stored. A schema, revision or updatedBy that can't be decoded ends the reading.
        const bool is_time = stored->first == "updatedAt";
        auto value = documents::decode_value(stored->second, is_time);
        if (value) {
            object.push_back({key, *std::move(value)});
        } else if (!is_time) {
            return failure(value);
        }
    }
    json::Value::Object tiles;
    if (const auto* stored = members_of(fields, "tiles")) {
        for (const json::Value::Member& tile : *stored) {
            auto value = documents::decode_value(tile.value);
            // A tile that can't be decoded is skipped, and the rest keep their order.
            if (value) tiles.push_back({tile.key, *std::move(value)});
        }
    }
    // Added even when empty, so a document without tiles, or with something else in their place,
    // reads as one that has none.
    object.push_back({"tiles", std::move(tiles)});
    auto record = json::read_tree<model::ArrangementFields>(object);
    if (!record) return std::unexpected(CloudFailure::InvalidData);
    return *std::move(record);
}

CloudResult<json::Value> Document::version() const {
    // Parsed just to check it; the precondition repeats the stored text, so no digit is lost.
    // Firestore refuses a write whose precondition names another time than the document's latest.
    const auto time = update_time();
    if (!time) return std::unexpected(time.error());
    // No time is a fair answer from update_time, but a precondition can't be made from it.
    if (!*time) return std::unexpected(CloudFailure::InvalidData);
    json::Value precondition;
    precondition["updateTime"] = *updated;
    return precondition;
}

CloudResult<std::optional<Timestamp>> Document::update_time() const {
    if (!updated) return std::nullopt;
    const auto time = Timestamp::parse(*updated);
    if (!time) return std::unexpected(CloudFailure::InvalidData);
    return *time;
}

}  // namespace pelisto::cloud
