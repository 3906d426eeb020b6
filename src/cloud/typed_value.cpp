/*
 * Translates between bare JSON and values wrapped in an object whose one key names their type.
 * Both directions recurse through maps and arrays and hand a Scope down, from which is_timestamp
 * tells whether a member has to be a time. The first failure is passed up through all levels and
 * ends the translation. To compare two documents, both are decoded and then reduced by gist_of, so
 * that differences in writing are gone before the values meet.
 */
#include "cloud/typed_value.h"

#include "base/number.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

namespace pelisto::cloud::documents {
namespace {

// Where a value stands in a document.
enum class Scope : std::uint8_t { Root, Location, Nested };

constexpr std::string_view kRootTimes[] = {"shownAt",     "expireAt",    "raisedAt",         "createdAt",
                                           "claimedAt",   "clearedAt",   "lastSeenAt",       "observedAt",
                                           "dismissedAt", "deliveredAt", "lastInteractionAt"};

// Only place and name decide, not the look of the text. Nested has no times at all and ends up
// false.
bool is_timestamp(Scope scope, std::string_view name) {
    if (scope == Scope::Location) return name == "at";
    return scope == Scope::Root && std::ranges::find(kRootTimes, name) != std::end(kRootTimes);
}

// The scope for what is inside a member's value. Only "lastLocation" in the root opens Location;
// everything else is Nested, from which nothing leads back. So in
// {"in":{"lastLocation":{"at":"x"}}} the "at" is plain text.
Scope scope_of_member(Scope map, std::string_view name) {
    return map == Scope::Root && name == "lastLocation" ? Scope::Location : Scope::Nested;
}

json::Value typed(std::string_view type, json::Value content) {
    json::Value::Object object;
    object.push_back({std::string(type), std::move(content)});
    return object;
}

// ---- To the store ----

CloudResult<json::Value> encode_value(const json::Value& value, Scope scope, bool is_time);

// One walk for two containers: the root fills a map, where a repeated key keeps its last value,
// and a nested map fills an object, which keeps the order of its members.
template <class Map>
CloudResult<Map> encode_members(const json::Value::Object& members, Scope scope) {
    Map fields;
    for (const json::Value::Member& member : members) {
        // Whether the member is a time depends on the scope it stands in; the scope handed on is
        // that of its own members.
        auto value =
            encode_value(member.value, scope_of_member(scope, member.key), is_timestamp(scope, member.key));
        if (!value) return failure(value);
        if constexpr (std::same_as<Map, DocumentFields>) {
            fields.insert_or_assign(member.key, *std::move(value));
        } else {
            fields.push_back({member.key, *std::move(value)});
        }
    }
    return fields;
}

CloudResult<json::Value> encode_value(const json::Value& value, Scope scope, bool is_time) {
    // Before the check for times, so that a time which isn't set may be null.
    if (value.is_null()) return typed("nullValue", nullptr);
    const auto* text = value.as<std::string>();
    if (is_time) {
        // What isn't text is tried as an empty one, so that 5 is refused by the same check as
        // "today".
        const auto time = Timestamp::parse(text ? *text : std::string_view());
        if (!time) return std::unexpected(CloudFailure::InvalidData);
        return timestamp(*time);
    }
    if (text) return string(*text);
    if (const bool* flag = value.as<bool>()) return boolean(*flag);
    if (const double* number = value.as<double>()) return typed("doubleValue", *number);
    // As text, which keeps all 64 bits even for a reader that holds numbers as doubles.
    if (const auto* number = value.as<std::int64_t>()) return typed("integerValue", std::to_string(*number));
    if (const auto* items = value.as<json::Value::Array>()) {
        json::Value::Array values;
        for (const json::Value& item : *items) {
            auto encoded = encode_value(item, Scope::Nested, false);
            if (!encoded) return failure(encoded);
            values.push_back(*std::move(encoded));
        }
        return typed("arrayValue", typed("values", std::move(values)));
    }
    if (const auto* members = value.as<json::Value::Object>()) {
        auto fields = encode_members<json::Value::Object>(*members, scope);
        if (!fields) return failure(fields);
        return typed("mapValue", typed("fields", *std::move(fields)));
    }
    return std::unexpected(CloudFailure::InvalidData);  // an integer beyond what the store can hold
}

// ---- From the store ----

CloudResult<json::Value> decode_value(const json::Value& value, Scope scope, bool is_time);

// The counterpart of the loop in encode_members, for the root and for nested maps alike. On
// failure nothing is appended.
CloudResult<void> decode_member(std::string_view name, const json::Value& value, Scope scope,
                                json::Value::Object& to) {
    auto decoded = decode_value(value, scope_of_member(scope, name), is_timestamp(scope, name));
    if (!decoded) return failure(decoded);
    to.push_back({std::string(name), *std::move(decoded)});
    return {};
}

// The scope is that of the map itself. Without "fields" the result is an empty map, since an empty
// one may be written as {"mapValue":{}}; other keys beside it are passed over.
CloudResult<json::Value> decode_map(const json::Value::Object& content, Scope scope) {
    json::Value::Object members;
    for (const json::Value::Member& part : content) {
        if (part.key != "fields") continue;
        const auto* fields = part.value.as<json::Value::Object>();
        if (!fields) return std::unexpected(CloudFailure::InvalidData);
        members.reserve(fields->size());
        for (const json::Value::Member& field : *fields) {
            auto decoded = decode_member(field.key, field.value, scope, members);
            if (!decoded) return failure(decoded);
        }
    }
    return members;
}

// As with maps, a list without "values" is an empty one. Its items are never times, so a
// timestampValue among them is refused.
CloudResult<json::Value> decode_array(const json::Value& content) {
    json::Value::Array items;
    if (const json::Value* values = content.find("values")) {
        const auto* array = values->as<json::Value::Array>();
        if (!array) return std::unexpected(CloudFailure::InvalidData);
        items.reserve(array->size());
        for (const json::Value& value : *array) {
            auto decoded = decode_value(value, Scope::Nested, false);
            if (!decoded) return failure(decoded);
            items.push_back(*std::move(decoded));
        }
    }
    return items;
}

CloudResult<json::Value> decode_integer(std::string_view text) {
    // The plus of "+7" is dropped, but that of "+-5" stays and makes the reading fail; without it,
    // the text would pass as -5.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    const auto number = read_number<std::int64_t>(text);
    if (!number) return std::unexpected(CloudFailure::InvalidData);
    return *number;
}

CloudResult<json::Value> decode_value(const json::Value& value, Scope scope, bool is_time) {
    const auto* members = value.as<json::Value::Object>();
    // Exactly one type: a bare value, {} and two types at once all end here, and front() below
    // relies on it.
    if (!members || members->size() != 1) return std::unexpected(CloudFailure::InvalidData);
    const auto& [type, content] = members->front();
    const auto* text = content.as<std::string>();
    const auto* whole = content.as<std::int64_t>();

    if (type == "nullValue" && content.is_null()) return nullptr;
    // Refuses both mismatches at once: a timestampValue where no time belongs, and any other type
    // where one does. Null has already been dealt with above.
    if (is_time != (type == "timestampValue")) return std::unexpected(CloudFailure::InvalidData);
    if (is_time) {
        if (!text || !Timestamp::parse(*text)) return std::unexpected(CloudFailure::InvalidData);
        // Parsing was only a check. The text goes back as it was written, with its offset and all
        // its digits.
        return *text;
    }
    if (type == "stringValue" && text) return *text;
    if (type == "integerValue" && text) return decode_integer(*text);
    if (type == "integerValue" && whole) return *whole;
    if (type == "booleanValue" && content.as<bool>()) return *content.as<bool>();
    // A double without a fraction may arrive as a JSON integer: 3 becomes 3.0. Beyond 2^53 the
    // conversion rounds.
    if (type == "doubleValue") {
        if (const double* number = content.as<double>()) return *number;
        if (whole) return static_cast<double>(*whole);
        if (const auto* large = content.as<std::uint64_t>()) return static_cast<double>(*large);
    }
    if (type == "mapValue") {
        if (const auto* map = content.as<json::Value::Object>()) return decode_map(*map, scope);
    }
    if (type == "arrayValue" && content.as<json::Value::Object>()) return decode_array(content);
    // Unknown types end here, and so do known ones whose content is of another kind, such as
    // {"booleanValue":"true"}.
    return std::unexpected(CloudFailure::InvalidData);
}

// ---- What they mean ----

bool is_empty(const json::Value& value) {
    // False, 0 and an empty text do say something, and so aren't empty.
    const auto* items = value.as<json::Value::Array>();
    const auto* members = value.as<json::Value::Object>();
    return value.is_null() || (items && items->empty()) || (members && members->empty());
}

// The bare value with whole seconds for each time, and without the members that say nothing.
json::Value gist_of(json::Value value) {
    if (const auto* text = value.as<std::string>()) {
        // The scopes are gone by now, so each text is tried. One that is no time stays as it is.
        const auto time = Timestamp::parse(*text);
        if (time) return time->unix_seconds();
    } else if (auto* items = value.as<json::Value::Array>()) {
        // Items are reduced but not removed, as this would move the ones after them.
        for (json::Value& item : *items) item = gist_of(std::move(item));
    } else if (auto* members = value.as<json::Value::Object>()) {
        // Members are reduced before the empty ones go, so that emptiness spreads upwards:
        // {"a":{"b":null}} becomes {"a":{}} and then {}.
        for (json::Value::Member& member : *members) member.value = gist_of(std::move(member.value));
        std::erase_if(*members, [](const json::Value::Member& member) { return is_empty(member.value); });
    }
    return value;
}

}  // namespace

json::Value string(std::string_view text) {
    return typed("stringValue", text);
}

json::Value optional_string(const std::optional<std::string>& text) {
    return text ? string(*text) : typed("nullValue", nullptr);
}

json::Value boolean(bool value) {
    return typed("booleanValue", value);
}

// Always with six digits, so that equal times are equal texts.
json::Value timestamp(Timestamp time) {
    std::string text = Timestamp::from_unix(time.unix_seconds())->text();
    // The added million keeps the leading zeros: 5000 ns are 5 µs, giving "1000005" and, without
    // its first digit, "000005". The division cuts and doesn't round.
    const std::string microseconds = std::to_string(1'000'000 + time.nanoseconds() / 1000);
    // The text of whole seconds ends in "Z", whose place the fraction takes.
    text.replace(text.size() - 1, 1, "." + microseconds.substr(1) + "Z");
    return typed("timestampValue", std::move(text));
}

CloudResult<DocumentFields> encode_fields(const json::Value& object) {
    const auto* members = object.as<json::Value::Object>();
    if (!members) return std::unexpected(CloudFailure::InvalidData);
    return encode_members<DocumentFields>(*members, Scope::Root);
}

CloudResult<json::Value> decode_fields(const DocumentFields& fields) {
    json::Value::Object members;
    members.reserve(fields.size());
    for (const auto& [name, value] : fields) {
        auto decoded = decode_member(name, value, Scope::Root, members);
        if (!decoded) return failure(decoded);
    }
    return members;
}

// Nested, so that a map given here has no times inside, whatever its members are called. The flag
// speaks of the value itself alone.
CloudResult<json::Value> decode_value(const json::Value& typed, bool is_timestamp) {
    return decode_value(typed, Scope::Nested, is_timestamp);
}

bool say_the_same(const DocumentFields& one, const DocumentFields& other) {
    auto first = decode_fields(one);
    auto second = decode_fields(other);
    // Fields that can't be decoded are the same as nothing, not even as themselves.
    return first && second && gist_of(*std::move(first)) == gist_of(*std::move(second));
}

}  // namespace pelisto::cloud::documents
