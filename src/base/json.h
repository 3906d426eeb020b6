#pragma once

#include "base/names.h"
#include "base/result.h"

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

// Each record that is stored or exchanged as JSON is described once, by a table in its .cpp:
//
//     constinit const json::Record Cell::json_table{"Cell", {field<&Cell::x>("x"), field<&Cell::y>("y")}};
//
// for `static const json::Record json_table;` in the struct. Read and write it with the four functions at the
// end of this file. Also known are bool, integers, float, double, std::string, Value, std::optional, vector,
// set and map, enumerations and unions (names.h), and identifiers: types with `static Result<T, E>
// parse(string_view)` and `text()`, which are strings in JSON and may be keys of a map. If a record has
// `validate()`, it runs after reading and before writing. A record whose operations keep its rules has
// `check_invariants()`, which runs in its place, and only after reading.
namespace pelisto::inline base::json {

// Why something could not be read or written. The text may be shown and sent; it quotes no values but names
// and numbers. The path (".devices.3.name") is for logs.
struct Error {
    std::string message;
    std::string path;

    const std::string& text() const { return message; }
    bool operator==(const Error&) const = default;
};

template <class T>
using Result = base::Result<T, Error>;

// Any JSON value. An object keeps the order in which its members were added.
class Value {
public:
    struct Member;
    using Array = std::vector<Value>;
    using Object = std::vector<Member>;

    Value() noexcept;
    Value(std::nullptr_t) noexcept : Value() {}
    template <std::same_as<bool> T>
    Value(T value) noexcept : Value(Boolean{value}) {}
    template <std::integral T>
        requires(!std::same_as<T, bool>)
    Value(T number) noexcept : Value(Integer{number < 0, static_cast<std::uint64_t>(number)}) {}
    Value(double number) noexcept;
    Value(std::string text) noexcept;
    Value(std::string_view text);
    Value(const char* text);
    Value(Array items) noexcept;
    Value(Object members) noexcept;

    Value(const Value&);
    Value(Value&&) noexcept;
    Value& operator=(const Value&);
    Value& operator=(Value&&) noexcept;
    ~Value();

    bool is_null() const { return data_.index() == 0; }

    // The value as bool, std::int64_t, std::uint64_t (only what is too large for the former), double,
    // std::string, Array or Object; null if it is of another kind.
    template <class T>
    const T* as() const {
        return std::get_if<T>(&data_);
    }
    template <class T>
    T* as() {
        return std::get_if<T>(&data_);
    }

    // The member of an object; null where there is none.
    const Value* find(std::string_view key) const;

    // The member of an object, added if it is missing. A null becomes an object; other kinds are a fault.
    Value& operator[](std::string_view key);

    // By content, in whatever order members stand. 3 is not 3.0.
    friend bool operator==(const Value& one, const Value& other);

private:
    using Data =
        std::variant<std::monostate, bool, std::int64_t, std::uint64_t, double, std::string, Array, Object>;

    struct Boolean {
        bool value;
    };
    struct Integer {
        bool negative;
        std::uint64_t bits;
    };
    explicit Value(Boolean boolean) noexcept;
    explicit Value(Integer integer) noexcept;

    Data data_;
};

struct Value::Member {
    std::string key;
    Value value;
    friend bool operator==(const Member&, const Member&) = default;
};

class Reader;

// How a type is read and written, with its type forgotten.
struct Codec {
    bool (*read)(Reader& in, const Value& value, void* to);
    bool (*write)(Error& error, const void* from, Value& to);
    bool may_be_absent = false;
};

template <class T>
struct CodecOf;
template <class T>
inline constexpr Codec codec = CodecOf<T>::codec;

// Handed to a field's own reader, which gives what these give: whether it could be read.
class Reader {
public:
    enum class Source : std::uint8_t { Text, Tree };
    explicit Reader(Source source) : source_(source) {}

    template <class T>
    bool read(const Value& value, T& to) {
        return codec<T>.read(*this, value, &to);
    }

    // All of these give false.
    bool fail(std::string text);
    bool wrong_type(const Value& value, std::string_view expected);
    bool within(std::string_view key);  // says where in the document a failure happened
    bool within(std::size_t index);

    Error& error() { return error_; }

private:
    friend struct Engine;
    struct Taken;

    Error error_;
    Source source_;
    const Taken* taken_ = nullptr;  // members that belong to a record or union around the next record
    int buffered_ = 0;              // inside unions and flattened records
};

enum class FieldRules : std::uint8_t {
    None = 0,
    Defaulted = 1,
    WriteOnly = 2,
    ReadOnly = 4,
    OmitAbsent = 8,
    Flattened = 16
};
constexpr FieldRules operator|(FieldRules one, FieldRules other) {
    return static_cast<FieldRules>(static_cast<int>(one) | static_cast<int>(other));
}
constexpr bool operator&(FieldRules rules, FieldRules rule) {
    return (static_cast<int>(rules) & static_cast<int>(rule)) != 0;
}

inline constexpr FieldRules defaulted = FieldRules::Defaulted;  // missing: the member keeps its initial value
inline constexpr FieldRules write_only = FieldRules::WriteOnly;    // never read
inline constexpr FieldRules read_only = FieldRules::ReadOnly;      // never written
inline constexpr FieldRules omit_absent = FieldRules::OmitAbsent;  // left out instead of null

struct Field {
    std::string_view key;
    const void* (*member)(const void* record);
    const Codec* codec;
    FieldRules rules;
};

// The table of a record. Its order is that of the keys in a text, of the array form, and of messages on
// missing keys. At most 64 fields.
struct Record {
    std::string_view name;
    std::initializer_list<Field> fields;
    RecordRules rules = RecordRules::None;
};

// What the templates below call: the code that is there once for all types.
struct Alternative {
    const Codec* codec;  // null for an empty struct
    void* (*emplace)(void* variant);
};
struct Union {
    std::string_view name;
    std::string_view tag;
    std::span<const std::string_view> names;
    std::span<const Alternative> alternatives;
    RecordRules rules;
};
struct Engine {
    static bool read_record(Reader& in, const Value& value, void* to, const Record& record);
    static bool write_record(Error& error, const void* from, Value& to, const Record& record);
    static bool read_union(Reader& in, const Value& value, void* to, const Union& table);
    static bool write_union(Error& error, const void* alternative, std::size_t index, Value& to,
                            const Union& table);
    static bool read_name(Reader& in, const Value& value, std::span<const std::string_view> names,
                          std::size_t& to);
    static bool read_integer(Reader& in, const Value& value, std::int64_t low, std::uint64_t high,
                             std::uint64_t& to);
    static bool read_number(Reader& in, const Value& value, double& to);
    static bool read_string(Reader& in, const Value& value, std::string& to);
    static bool read_bool(Reader& in, const Value& value, bool& to);
    static bool read_value(Reader& in, const Value& value, Value& to);
    static const Value::Array* array(Reader& in, const Value& value);    // null after a failure
    static const Value::Object* object(Reader& in, const Value& value);  // null after a failure
    static Value shortest(float number);
    static bool write_key(Error& error, Value key, Value value, Value::Object& to);
    static bool within(Error& error, std::size_t index);

    static Result<Value> parse(std::string_view text);
    static std::string print(const Value& value);
    static void sort(Value& value);

private:
    static bool read_fields(Reader& in, const Value& object, void* to, const Record& record,
                            const Reader::Taken* taken);
    static bool read_array_form(Reader& in, const Value::Array& array, void* to, const Record& record,
                                const Reader::Taken* taken);
    static bool read_tag(Reader& in, const Value& value, const Union& table, std::size_t& to);
};

namespace detail {

template <class T>
concept Described = requires { requires std::same_as<const Record&, decltype((T::json_table))>; };
template <class T>
concept Identifier = requires(const T& value) {
    T::parse(std::string_view());
    value.text();
};
template <class T>
concept Named = std::is_enum_v<T> && requires { json_names(T{}); };

template <class E, E Value>
consteval bool is_enumerator() {
    // The compiler writes "(E)7" for a value without a name.
    constexpr std::string_view kText = __PRETTY_FUNCTION__;
    return kText[kText.rfind("Value = ") + 8] != '(';
}

template <class M>
struct MemberType;
template <class C, class T>
struct MemberType<T C::*> {
    using Class = C;
    using Type = T;
};

template <auto Member>
const void* member(const void* record) {
    return &(static_cast<const typename MemberType<decltype(Member)>::Class*>(record)->*Member);
}

template <class T, auto Read, auto Write>
struct OwnCodec {
    static bool read(Reader& in, const Value& value, void* to) {
        if constexpr (std::is_null_pointer_v<decltype(Read)>) {
            return codec<T>.read(in, value, to);
        } else {
            return Read(in, value, *static_cast<T*>(to));
        }
    }
    static bool write(Error& error, const void* from, Value& to) {
        if constexpr (std::is_null_pointer_v<decltype(Write)>) {
            return codec<T>.write(error, from, to);
        } else {
            to = Write(*static_cast<const T*>(from));
            return true;
        }
    }
    static constexpr bool kOptional = requires(T value) { value.has_value(); };
    static constexpr Codec kCodec{read, write, kOptional};
};

}  // namespace detail

// A field of a record under its key. A field may have its own reader `bool (Reader&, const Value&, T&)` and
// its own writer `Value (const T&)`; nullptr stands for the usual one.
template <auto Member, auto Read = nullptr, auto Write = nullptr>
consteval Field field(std::string_view key, FieldRules rules = FieldRules::None) {
    using T = typename detail::MemberType<decltype(Member)>::Type;
    if constexpr (std::is_null_pointer_v<decltype(Read)> && std::is_null_pointer_v<decltype(Write)>) {
        return {key, detail::member<Member>, &codec<T>, rules};
    } else {
        return {key, detail::member<Member>, &detail::OwnCodec<T, Read, Write>::kCodec, rules};
    }
}

// A record or union within a record whose keys stand among those of the outer one.
template <auto Member>
consteval Field flattened() {
    return {{},
            detail::member<Member>,
            &codec<typename detail::MemberType<decltype(Member)>::Type>,
            FieldRules::Flattened};
}

template <>
struct CodecOf<Value> {
    static bool read(Reader& in, const Value& value, void* to) {
        return Engine::read_value(in, value, *static_cast<Value*>(to));
    }
    static bool write(Error&, const void* from, Value& to) {
        to = *static_cast<const Value*>(from);
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <>
struct CodecOf<bool> {
    static bool read(Reader& in, const Value& value, void* to) {
        return Engine::read_bool(in, value, *static_cast<bool*>(to));
    }
    static bool write(Error&, const void* from, Value& to) {
        to = *static_cast<const bool*>(from);
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <std::integral T>
struct CodecOf<T> {
    static bool read(Reader& in, const Value& value, void* to) {
        std::uint64_t number = 0;
        using Limits = std::numeric_limits<T>;
        if (!Engine::read_integer(in, value, static_cast<std::int64_t>(Limits::min()),
                                  static_cast<std::uint64_t>(Limits::max()), number)) {
            return false;
        }
        *static_cast<T*>(to) = static_cast<T>(number);
        return true;
    }
    static bool write(Error&, const void* from, Value& to) {
        to = *static_cast<const T*>(from);
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <std::floating_point T>
struct CodecOf<T> {
    static bool read(Reader& in, const Value& value, void* to) {
        double number = 0;
        if (!Engine::read_number(in, value, number)) return false;
        *static_cast<T*>(to) = static_cast<T>(number);
        return true;
    }
    static bool write(Error&, const void* from, Value& to) {
        if constexpr (std::same_as<T, float>) {
            to = Engine::shortest(*static_cast<const T*>(from));
        } else {
            to = *static_cast<const T*>(from);
        }
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <>
struct CodecOf<std::string> {
    static bool read(Reader& in, const Value& value, void* to) {
        return Engine::read_string(in, value, *static_cast<std::string*>(to));
    }
    static bool write(Error&, const void* from, Value& to) {
        to = *static_cast<const std::string*>(from);
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <class T>
struct CodecOf<std::optional<T>> {
    static bool read(Reader& in, const Value& value, void* to) {
        auto& optional = *static_cast<std::optional<T>*>(to);
        if (value.is_null()) {
            optional.reset();
            return true;
        }
        return in.read(value, optional.emplace());
    }
    static bool write(Error& error, const void* from, Value& to) {
        const auto& optional = *static_cast<const std::optional<T>*>(from);
        if (optional) return json::codec<T>.write(error, &*optional, to);
        to = nullptr;
        return true;
    }
    static constexpr Codec codec{read, write, true};
};

template <class T>
struct CodecOf<std::vector<T>> {
    static_assert(!std::same_as<T, bool>, "std::vector<bool> has no elements that could be read into");
    static bool read(Reader& in, const Value& value, void* to) {
        const Value::Array* array = Engine::array(in, value);
        if (!array) return false;
        auto& items = *static_cast<std::vector<T>*>(to);
        items.clear();
        items.reserve(array->size());
        for (const Value& item : *array) {
            if (!in.read(item, items.emplace_back())) return in.within(items.size() - 1);
        }
        return true;
    }
    static bool write(Error& error, const void* from, Value& to) {
        const auto& items = *static_cast<const std::vector<T>*>(from);
        Value::Array array;
        array.reserve(items.size());
        for (const T& item : items) {
            if (!json::codec<T>.write(error, &item, array.emplace_back())) {
                return Engine::within(error, array.size() - 1);
            }
        }
        to = std::move(array);
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <class T, class Compare>
struct CodecOf<std::set<T, Compare>> {
    static bool read(Reader& in, const Value& value, void* to) {
        std::vector<T> items;
        if (!in.read(value, items)) return false;
        auto& set = *static_cast<std::set<T, Compare>*>(to);
        set.clear();
        for (T& item : items) set.insert(std::move(item));
        return true;
    }
    static bool write(Error& error, const void* from, Value& to) {
        Value::Array array;
        for (const T& item : *static_cast<const std::set<T, Compare>*>(from)) {
            if (!json::codec<T>.write(error, &item, array.emplace_back())) {
                return Engine::within(error, array.size() - 1);
            }
        }
        to = std::move(array);
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <class K, class T, class Compare>
struct CodecOf<std::map<K, T, Compare>> {
    static bool read(Reader& in, const Value& value, void* to) {
        const Value::Object* object = Engine::object(in, value);
        if (!object) return false;
        auto& map = *static_cast<std::map<K, T, Compare>*>(to);
        map.clear();
        for (const Value::Member& member : *object) {
            K key{};
            T item{};
            if (!in.read(Value(member.key), key) || !in.read(member.value, item))
                return in.within(member.key);
            map.insert_or_assign(std::move(key), std::move(item));
        }
        return true;
    }
    static bool write(Error& error, const void* from, Value& to) {
        Value::Object object;
        for (const auto& [key, item] : *static_cast<const std::map<K, T, Compare>*>(from)) {
            Value name;
            Value value;
            if (!json::codec<K>.write(error, &key, name) || !json::codec<T>.write(error, &item, value))
                return false;
            if (!Engine::write_key(error, std::move(name), std::move(value), object)) return false;
        }
        to = std::move(object);
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <detail::Named T>
struct CodecOf<T> {
    static constexpr auto kNames = json_names(T{});
    static_assert(detail::is_enumerator<T, static_cast<T>(kNames.size() - 1)>() &&
                      !detail::is_enumerator<T, static_cast<T>(kNames.size())>(),
                  "json_names must have one text for each enumerator, which count from 0");

    static bool read(Reader& in, const Value& value, void* to) {
        std::size_t index = 0;
        if (!Engine::read_name(in, value, kNames, index)) return false;
        *static_cast<T*>(to) = static_cast<T>(index);
        return true;
    }
    static bool write(Error&, const void* from, Value& to) {
        to = kNames[static_cast<std::size_t>(*static_cast<const T*>(from))];
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <detail::Described T>
struct CodecOf<T> {
    static constexpr bool kKeepsInvariants = requires(const T& record) { record.check_invariants(); };
    static constexpr bool kValidated = requires(const T& record) { record.validate(); };

    static bool read(Reader& in, const Value& value, void* to) {
        if (!Engine::read_record(in, value, to, T::json_table)) return false;
        if constexpr (kKeepsInvariants) {
            const auto kept = static_cast<const T*>(to)->check_invariants();
            if (!kept) return in.fail(std::string(kept.error().text()));
        } else if constexpr (kValidated) {
            const auto valid = static_cast<const T*>(to)->validate();
            if (!valid) return in.fail(std::string(valid.error().text()));
        }
        return true;
    }
    static bool write(Error& error, const void* from, Value& to) {
        if constexpr (kValidated && !kKeepsInvariants) {
            const auto valid = static_cast<const T*>(from)->validate();
            if (!valid) {
                error = {std::string(valid.error().text()), {}};
                return false;
            }
        }
        return Engine::write_record(error, from, to, T::json_table);
    }
    static constexpr Codec codec{read, write};
};

template <detail::Identifier T>
    requires(!detail::Described<T>)
struct CodecOf<T> {
    static bool read(Reader& in, const Value& value, void* to) {
        constexpr bool kSaysWhatIsExpected = requires { T::expected; };
        const std::string* text = value.as<std::string>();
        if (text) {
            if (auto parsed = T::parse(*text)) {
                *static_cast<T*>(to) = std::move(*parsed);
                return true;
            } else if constexpr (!kSaysWhatIsExpected) {
                return in.fail(std::string(parsed.error().text()));
            }
        }
        if constexpr (kSaysWhatIsExpected) {
            return in.wrong_type(value, T::expected);
        } else {
            return in.wrong_type(value, "a string");
        }
    }
    static bool write(Error&, const void* from, Value& to) {
        to = std::string(static_cast<const T*>(from)->text());
        return true;
    }
    static constexpr Codec codec{read, write};
};

template <class... Ts>
struct CodecOf<std::variant<Ts...>> {
    using Variant = std::variant<Ts...>;
    static constexpr auto kNames = json_union(static_cast<const Variant*>(nullptr));
    static_assert(kNames.tag.empty() || kNames.names.size() == sizeof...(Ts),
                  "json_union must have one text for each alternative");

    template <class T>
    static constexpr const Codec* codec_of() {
        if constexpr (std::is_empty_v<T> && !detail::Described<T>) {
            return nullptr;
        } else {
            return &json::codec<T>;
        }
    }
    template <class T>
    static void* emplace(void* variant) {
        return &static_cast<Variant*>(variant)->template emplace<T>();
    }
    static constexpr Alternative kAlternatives[]{{codec_of<Ts>(), emplace<Ts>}...};
    static constexpr Union kUnion{kNames.name, kNames.tag, kNames.names, kAlternatives, kNames.rules};

    static bool read(Reader& in, const Value& value, void* to) {
        return Engine::read_union(in, value, to, kUnion);
    }
    static bool write(Error& error, const void* from, Value& to) {
        const auto& variant = *static_cast<const Variant*>(from);
        const void* alternative =
            std::visit([](const auto& held) { return static_cast<const void*>(&held); }, variant);
        return Engine::write_union(error, alternative, variant.index(), to, kUnion);
    }
    static constexpr Codec codec{read, write};
};

// From a tree: fields of the cloud, commands of the local channel.
template <class T>
Result<T> read_tree(const Value& tree) {
    Reader in(Reader::Source::Tree);
    T value{};
    if (!in.read(tree, value)) return std::unexpected(std::move(in.error()));
    return value;
}

// From a text: files and lines. One value and nothing after it.
template <class T>
Result<T> read_text(std::string_view text) {
    auto tree = Engine::parse(text);
    if (!tree) return failure(tree);
    if constexpr (std::same_as<T, Value>) {
        Engine::sort(*tree);
        return tree;
    }
    Reader in(Reader::Source::Text);
    T value{};
    if (!in.read(*tree, value)) return std::unexpected(std::move(in.error()));
    return value;
}

// Keys in the order of the tables, without white space.
template <class T>
Result<std::string> write_text(const T& value) {
    Error error;
    Value tree;
    if (!codec<T>.write(error, &value, tree)) return std::unexpected(std::move(error));
    return Engine::print(tree);
}

// Keys in ascending order of their bytes.
template <class T>
Result<Value> write_tree(const T& value) {
    Error error;
    Value tree;
    if (!codec<T>.write(error, &value, tree)) return std::unexpected(std::move(error));
    Engine::sort(tree);
    return tree;
}

// For files that people read: a line for each member and item, two spaces deeper inside. No line feed at the
// end.
std::string write_lines(const Value& tree);

}  // namespace pelisto::inline base::json
