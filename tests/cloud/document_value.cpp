/*
 * Brings typed values into the one form in which they are stored, and makes keys from them for
 * comparing. A value is an object with a single member whose name is its kind; stored_value looks
 * the kind up in a table and hands the content to the function for it. Maps and lists come back to
 * stored_form and stored_value for what is in them, so a bad value at any depth spoils the whole.
 * Inside, an empty optional means "no value"; only stored_form turns it into a text.
 */
#include "tests/cloud/document_value.h"

#include "base/number.h"

#include <cmath>
#include <optional>
#include <vector>

namespace pelisto::small_cloud {
namespace {

using json::Value;

struct Map {
    Fields fields;
    static const json::Record json_table;
};
constinit const json::Record Map::json_table{
    "Map", {json::field<&Map::fields>("fields", json::defaulted)}, json::refuse_unknown | json::only_object};

struct List {
    std::vector<Value> values;
    static const json::Record json_table;
};
constinit const json::Record List::json_table{"List",
                                              {json::field<&List::values>("values", json::defaulted)},
                                              json::refuse_unknown | json::only_object};

// Declared ahead because lists call it for their items, while its own table needs the function for
// lists.
std::optional<Value> stored_value(const Value& value);

std::optional<Value> stored_map(const Value& content) {
    const auto map = json::read_tree<Map>(content);
    // The error from inside is dropped, so the message names the outermost field: a bad "b" within
    // the map "a" is reported as "a".
    const auto fields = map ? stored_form(map->fields) : std::unexpected(std::string());
    if (!fields) return std::nullopt;
    Value stored{Value::Object()};
    // An empty map stays {} without the member, which Map can read again since its fields are
    // defaulted.
    if (!fields->empty()) stored["fields"] = json::write_tree(*fields).value();
    return stored;
}

std::optional<Value> stored_list(const Value& content) {
    const auto list = json::read_tree<List>(content);
    if (!list) return std::nullopt;
    Value::Array items;
    for (const Value& item : list->values) {
        auto stored = stored_value(item);
        if (!stored) return std::nullopt;
        items.push_back(std::move(*stored));
    }
    Value stored{Value::Object()};
    if (!items.empty()) stored["values"] = std::move(items);
    return stored;
}

// Integers travel as text, since not every program has 64 bits for them.
std::optional<Value> stored_integer(const Value& content) {
    // The number 5 and the text "5" both end as the text "5". Printing the parsed number again,
    // rather than keeping the text that came, gives equal numbers one form.
    if (const auto* number = content.as<std::int64_t>()) return std::to_string(*number);
    const auto* text = content.as<std::string>();
    if (!text) return std::nullopt;
    const auto number = read_number<std::int64_t>(*text);
    if (!number) return std::nullopt;
    return std::to_string(*number);
}

// A whole number becomes an integer in the JSON: 2.0 is kept as 2, while 2.5 stays as it is. The
// bound of 1e15 comes before the cast, which would be undefined for numbers that do not fit 64
// bits; it also keeps infinities out, and NaN fails the first comparison because it equals
// nothing.
std::optional<Value> stored_float(const Value& content) {
    if (content.as<std::int64_t>()) return content;
    const double* number = content.as<double>();
    if (!number) return std::nullopt;
    const bool whole = std::trunc(*number) == *number && std::abs(*number) < 1e15;
    return whole ? Value(static_cast<std::int64_t>(*number)) : content;
}

std::optional<Value> stored_time(const Value& content) {
    const auto* text = content.as<std::string>();
    const auto time = text ? Timestamp::parse(*text) : std::unexpected(InvalidTimestamp());
    if (!time) return std::nullopt;
    return time->cut_to_microseconds().text();
}

// For kinds with only one form: the content has to be of type T and is then copied unchanged.
template <class T>
std::optional<Value> as_it_is(const Value& content) {
    return content.as<T>() ? std::optional(content) : std::nullopt;
}

std::optional<Value> stored_value(const Value& value) {
    struct Kind {
        std::string_view name;
        std::optional<Value> (*stored)(const Value& content);
    };
    static constexpr std::array<Kind, 8> kKinds{{{"nullValue", as_it_is<std::monostate>},
                                                 {"booleanValue", as_it_is<bool>},
                                                 {"integerValue", stored_integer},
                                                 {"doubleValue", stored_float},
                                                 {"timestampValue", stored_time},
                                                 {"stringValue", as_it_is<std::string>},
                                                 {"arrayValue", stored_list},
                                                 {"mapValue", stored_map}}};
    const auto* members = value.as<Value::Object>();
    // Exactly one member, so {} is no value, and neither is an object that names two kinds at
    // once. This also makes front() valid below.
    if (!members || members->size() != 1) return std::nullopt;
    for (const Kind& kind : kKinds) {
        if (members->front().key != kind.name) continue;
        auto content = kind.stored(members->front().value);
        if (!content) return std::nullopt;
        Value stored;
        stored[kind.name] = std::move(*content);
        return stored;
    }
    return std::nullopt;
}

}  // namespace

Result<Fields, std::string> stored_form(const Fields& fields) {
    Fields stored;
    for (const auto& [name, value] : fields) {
        auto form = stored_value(value);
        if (!form) return std::unexpected("the field \"" + name + "\" is no value");
        stored.emplace(name, std::move(*form));
    }
    return stored;
}

SortKey sort_key(const Value& value) {
    // Brought into the stored form first, so that 2.0 in a filter and a stored 2 give the same
    // key. What is no value gets the empty key, whose kind is the empty text.
    const auto stored = stored_value(value).value_or(Value());
    const auto* members = stored.as<Value::Object>();
    if (!members) return {};
    const auto& [kind, content] = members->front();
    // Keys compare by kind first, then number, time and text. A key fills at most one of these
    // three and leaves the others at their defaults, so among keys of one kind only that one
    // decides.
    SortKey key{.kind = kind};
    if (const auto* whole = content.as<std::int64_t>()) key.number = static_cast<double>(*whole);
    if (const auto* number = content.as<double>()) key.number = *number;
    if (const auto* text = content.as<std::string>()) {
        if (kind == "integerValue") {
            key.number = std::stod(*text);
        } else if (kind == "timestampValue") {
            key.time = Timestamp::parse(*text).value();
        } else {
            key.text = *text;
        }
    }
    return key;
}

}  // namespace pelisto::small_cloud
