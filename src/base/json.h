#pragma once

#include "base/names.h"
#include "base/result.h"

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// Each record that is stored or exchanged as JSON is described once, by a table in its .cpp:
//
//     constinit const json::Record Cell::json_table{"Cell", {field<&Cell::x>("x"), field<&Cell::y>("y")}};
//
// for `static const json::Record json_table;` in the struct. Read and write it with the functions below.
// Also known are bool, integers, float, double, std::string, Value, std::optional, vector,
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

// ---- Reading and writing records, and all else that is known ----

// From a tree: fields of the cloud, commands of the local channel.
template <class T>
Result<T> read_tree(const Value& tree);

// From a text: files and lines. One value and nothing after it.
template <class T>
Result<T> read_text(std::string_view text);

// Keys in the order of the tables, without white space.
template <class T>
Result<std::string> write_text(const T& value);

// Keys in ascending order of their bytes.
template <class T>
Result<Value> write_tree(const T& value);

// For files that people read: a line for each member and item, two spaces deeper inside. No line feed at the
// end.
std::string write_lines(const Value& tree);

// ---- Tables ----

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

struct Codec;  // how a type is read and written, with its type forgotten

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

// A field of a record under its key. A field may have its own reader `bool (Reader&, const Value&, T&)` and
// its own writer `Value (const T&)`; nullptr stands for the usual one.
template <auto Member, auto Read = nullptr, auto Write = nullptr>
consteval Field field(std::string_view key, FieldRules rules = FieldRules::None);

// A record or union within a record whose keys stand among those of the outer one.
template <auto Member>
consteval Field flattened();

// Handed to a field's own reader, which gives what these give: whether it could be read.
class Reader {
public:
    enum class Source : std::uint8_t { Text, Tree };
    explicit Reader(Source source) : source_(source) {}

    template <class T>
    bool read(const Value& value, T& to);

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

}  // namespace pelisto::inline base::json

#include "base/json_codec.h"  // how all of this is done
