/*
 * Turns the kinds of types that JSON can hold into pairs of plain functions behind a Codec, so
 * that Engine and the tables of records can handle members through void pointers. Reading makes a
 * default value and a Reader, then the type's codec checks the JSON value and descends through the
 * codecs of its parts. A step that fails returns false at once, with the error left in the Reader,
 * or in the Error handed along when writing. Text passes through a Value tree in both directions:
 * it is parsed before a codec sees it and printed after the codecs are done.
 */
#pragma once

#include "base/json.h"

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

// How json.h reads and writes: one small codec for each kind of type. What needs no type is in json.cpp,
// once.
namespace pelisto::inline base::json {

// The void pointers carry no type, so they must point to a living object of exactly the type the
// codec was made for. Nothing checks this at run time; the templates below keep it by taking codec
// and pointer from the same T.
struct Codec {
    bool (*read)(Reader& in, const Value& value, void* to);
    bool (*write)(Error& error, const void* from, Value& to);
    // Set for std::optional, and for a field with its own reader or writer if its type has
    // has_value().
    bool may_be_absent = false;
};

// Left without a definition, so that a type of no known kind fails to compile. The specializations
// below must not overlap: a type that fits two of them equally well is ambiguous.
template <class T>
struct CodecOf;
// As an inline variable it has one address for each T in the whole program, so tables may keep
// pointers to it.
template <class T>
inline constexpr Codec codec = CodecOf<T>::codec;

// The static type of the target picks the codec, which keeps the untyped pointer and the codec in
// agreement.
template <class T>
bool Reader::read(const Value& value, T& to) {
    return codec<T>.read(*this, value, &to);
}

// What the templates below call: the code that is there once for all types.
struct Alternative {
    const Codec* codec;  // null for an empty struct
    // Replaces whatever the variant held with a default-made alternative and gives its address,
    // ready to be read into.
    void* (*emplace)(void* variant);
};
// An alternative's position in the variant is also its index in alternatives and, where the union
// has a tag, in names.
struct Union {
    std::string_view name;
    std::string_view tag;
    std::span<const std::string_view> names;
    std::span<const Alternative> alternatives;
    RecordRules rules;
};
// Reading codecs pass a false or a null from here straight on without setting an error, so these
// functions must record the failure before they return it.
struct Engine {
    static bool read_record(Reader& in, const Value& value, void* to, const Record& record);
    static bool write_record(Error& error, const void* from, Value& to, const Record& record);
    static bool read_union(Reader& in, const Value& value, void* to, const Union& table);
    // Takes the address of the held alternative and its index, since only the codec of the variant
    // knows the type needed to find them.
    static bool write_union(Error& error, const void* alternative, std::size_t index, Value& to,
                            const Union& table);
    static bool read_name(Reader& in, const Value& value, std::span<const std::string_view> names,
                          std::size_t& to);
    // One signature serves all integer types: low is at most 0, high is at least 0, and a negative
    // result travels in the unsigned target as its two's complement bits.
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

// The doubled parentheses ask for the type of the expression, which is an lvalue and so const
// Record&; with single ones the answer would be the declared type, const Record, and no table
// would match.
template <class T>
concept Described = requires { requires std::same_as<const Record&, decltype((T::json_table))>; };
// Asks only that both calls compile, not what they return.
template <class T>
concept Identifier = requires(const T& value) {
    T::parse(std::string_view());
    value.text();
};
// The argument T{} lets the overload of json_names be found in the namespace of the enumeration.
template <class T>
concept Named = std::is_enum_v<T> && requires { json_names(T{}); };

// Tells at compile time whether a number has a name in E, by looking at how the compiler spells
// the template argument in the name of this very function.
template <class E, E Value>
consteval bool is_enumerator() {
    // The compiler writes "(E)7" for a value without a name.
    constexpr std::string_view kText = __PRETTY_FUNCTION__;
    // "Value = " is 8 characters long, so this is the first character of the argument. It is a
    // letter or the like in "Value = Color::Red" but a parenthesis in "Value = (Color)3".
    // Searching from the end skips earlier text of the same form.
    return kText[kText.rfind("Value = ") + 8] != '(';
}

template <class M>
struct MemberType;
template <class C, class T>
struct MemberType<T C::*> {
    using Class = C;
    using Type = T;
};

// Makes a plain function out of a pointer to member, so that members of different types fit one
// table. A Field has only this accessor, so reading uses it too, and the record behind the const
// pointer must then really be modifiable.
template <auto Member>
const void* member(const void* record) {
    return &(static_cast<const typename MemberType<decltype(Member)>::Class*>(record)->*Member);
}

// Each direction falls back on the usual codec by itself. If both functions are given, codec<T> is
// never instantiated, so a type without a codec can still be a field.
template <class T, auto Read, auto Write>
struct OwnCodec {
    static bool read(Reader& in, const Value& value, void* to) {
        if constexpr (std::is_null_pointer_v<decltype(Read)>) {
            return codec<T>.read(in, value, to);
        } else {
            // The field's own reader must record its failure in the Reader, as nothing is added
            // here.
            return Read(in, value, *static_cast<T*>(to));
        }
    }
    static bool write(Error& error, const void* from, Value& to) {
        if constexpr (std::is_null_pointer_v<decltype(Write)>) {
            return codec<T>.write(error, from, to);
        } else {
            // A field's own writer returns a Value and has no way to report a failure.
            to = Write(*static_cast<const T*>(from));
            return true;
        }
    }
    // Keeps an optional member with its own reader or writer equal to one with the usual codec,
    // which also says that it may be absent.
    static constexpr bool kOptional = requires(T value) { value.has_value(); };
    static constexpr Codec kCodec{read, write, kOptional};
};

}  // namespace detail

template <auto Member, auto Read, auto Write>
consteval Field field(std::string_view key, FieldRules rules) {
    using T = typename detail::MemberType<decltype(Member)>::Type;
    if constexpr (std::is_null_pointer_v<decltype(Read)> && std::is_null_pointer_v<decltype(Write)>) {
        return {key, detail::member<Member>, &codec<T>, rules};
    } else {
        return {key, detail::member<Member>, &detail::OwnCodec<T, Read, Write>::kCodec, rules};
    }
}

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

// A full specialization, so it wins over the one for integers, which bool would fit as well.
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
        // The range check comes before the cast, so the cast cannot lose anything. For std::int8_t
        // the limits are -128 and 127; -5 comes back as 2^64 - 5, and its low 8 bits are -5 again.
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
        // For a float the double is then rounded to the nearest one, so 0.1 from the text becomes
        // 0.1f.
        if (!Engine::read_number(in, value, number)) return false;
        *static_cast<T*>(to) = static_cast<T>(number);
        return true;
    }
    static bool write(Error&, const void* from, Value& to) {
        // Merely widened, 0.1f would be the double 0.10000000149011612, with digits that the float
        // never meant.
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

// Null and an empty optional stand for each other. An optional whose content can itself be null,
// such as std::optional<Value>, therefore comes back empty after that null was written.
template <class T>
struct CodecOf<std::optional<T>> {
    static bool read(Reader& in, const Value& value, void* to) {
        auto& optional = *static_cast<std::optional<T>*>(to);
        if (value.is_null()) {
            optional.reset();
            return true;
        }
        // The content is made before it is read, so after a failure the optional holds a partly
        // read value.
        return in.read(value, optional.emplace());
    }
    static bool write(Error& error, const void* from, Value& to) {
        const auto& optional = *static_cast<const std::optional<T>*>(from);
        // The qualification is needed because the member named codec hides the template of that
        // name in here.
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
        // What the member held before, such as initial items, is replaced and not added to.
        items.clear();
        items.reserve(array->size());
        for (const Value& item : *array) {
            // The new item is already counted, so size() - 1 is its index: if the third item
            // fails, the path gets 2.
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
        // Elements of a set are const and cannot be read into, so they pass through a vector,
        // whose codec also puts the index into the path. The set is unchanged if this fails.
        if (!in.read(value, items)) return false;
        auto& set = *static_cast<std::set<T, Compare>*>(to);
        set.clear();
        // Duplicates are not an error: [3,1,3] gives a set of 1 and 3.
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
            // Made anew for each member, so nothing carries over from the previous one.
            K key{};
            T item{};
            // The key becomes a string Value so that the codec of K can read it; K therefore needs
            // a codec that accepts strings. A bad key and a bad item are both reported under the
            // member's key.
            if (!in.read(Value(member.key), key) || !in.read(member.value, item))
                return in.within(member.key);
            // Two different texts may give equal keys under Compare. The later item then replaces
            // the earlier one, while the key first inserted stays.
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
            // The codec of K gives a Value rather than text, so write_key makes the member from it
            // and may refuse.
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
    // Checks both ends of the table: with three names, 2 must be an enumerator and 3 must not.
    // Adding an enumerator at the end without its text thus stops the build.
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
        // The number of the enumerator is the index, so the value must be one of those that have a
        // name.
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
        // The record's own check comes last because it may compare several fields, which must all
        // have been read.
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
        // Where check_invariants() exists, validate() is not called in either direction.
        if constexpr (kValidated && !kKeepsInvariants) {
            const auto valid = static_cast<const T*>(from)->validate();
            if (!valid) {
                // The path starts empty; a vector or set around the record passes its index to
                // Engine::within as the failure returns.
                error = {std::string(valid.error().text()), {}};
                return false;
            }
        }
        return Engine::write_record(error, from, to, T::json_table);
    }
    static constexpr Codec codec{read, write};
};

// A record with a table stays an object in JSON even if it also has parse() and text(); without
// this condition the two specializations would be ambiguous.
template <detail::Identifier T>
    requires(!detail::Described<T>)
struct CodecOf<T> {
    static bool read(Reader& in, const Value& value, void* to) {
        constexpr bool kSaysWhatIsExpected = requires { T::expected; };
        const std::string* text = value.as<std::string>();
        if (text) {
            // With T::expected, a text that does not parse falls through to the message below, the
            // same as for a value that is no string. Without it, the parser's own error is
            // reported, and "a string" is left for values of other kinds.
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
    // A null pointer conveys the type without building a variant, and lets json_union be found in
    // the namespaces of the alternatives.
    static constexpr auto kNames = json_union(static_cast<const Variant*>(nullptr));
    static_assert(kNames.tag.empty() || kNames.names.size() == sizeof...(Ts),
                  "json_union must have one text for each alternative");

    // An empty struct has nothing to read or write beyond which alternative it is, so it needs no
    // codec. One that has a table keeps its codec.
    template <class T>
    static constexpr const Codec* codec_of() {
        if constexpr (std::is_empty_v<T> && !detail::Described<T>) {
            return nullptr;
        } else {
            return &json::codec<T>;
        }
    }
    // Choosing by type requires each type to occur only once in the variant, and each must be
    // default constructible.
    template <class T>
    static void* emplace(void* variant) {
        return &static_cast<Variant*>(variant)->template emplace<T>();
    }
    // Expanded in the order of Ts, so that variant.index() finds the matching entry.
    static constexpr Alternative kAlternatives[]{{codec_of<Ts>(), emplace<Ts>}...};
    static constexpr Union kUnion{kNames.name, kNames.tag, kNames.names, kAlternatives, kNames.rules};

    static bool read(Reader& in, const Value& value, void* to) {
        return Engine::read_union(in, value, to, kUnion);
    }
    static bool write(Error& error, const void* from, Value& to) {
        const auto& variant = *static_cast<const Variant*>(from);
        // Gives the address of the alternative inside the variant, not of a copy. A variant left
        // without a value by an exception makes std::visit throw.
        const void* alternative =
            std::visit([](const auto& held) { return static_cast<const void*>(&held); }, variant);
        return Engine::write_union(error, alternative, variant.index(), to, kUnion);
    }
    static constexpr Codec codec{read, write};
};

template <class T>
Result<T> read_tree(const Value& tree) {
    Reader in(Reader::Source::Tree);
    // A local value, so a failure halfway never reaches the caller as a partly read T.
    T value{};
    if (!in.read(tree, value)) return std::unexpected(std::move(in.error()));
    return value;
}

template <class T>
Result<T> read_text(std::string_view text) {
    auto tree = Engine::parse(text);
    if (!tree) return failure(tree);
    // A Value needs no codec: the parsed tree is the result, sorted like the trees from
    // write_tree. For other types the tree keeps the order of the text.
    if constexpr (std::same_as<T, Value>) {
        Engine::sort(*tree);
        return tree;
    }
    Reader in(Reader::Source::Text);
    T value{};
    if (!in.read(*tree, value)) return std::unexpected(std::move(in.error()));
    return value;
}

template <class T>
Result<std::string> write_text(const T& value) {
    Error error;
    Value tree;
    if (!codec<T>.write(error, &value, tree)) return std::unexpected(std::move(error));
    return Engine::print(tree);
}

template <class T>
Result<Value> write_tree(const T& value) {
    Error error;
    Value tree;
    if (!codec<T>.write(error, &value, tree)) return std::unexpected(std::move(error));
    // Sorting waits until the whole tree is built, since codecs add members in their own order,
    // such as that of a map's Compare.
    Engine::sort(tree);
    return tree;
}

}  // namespace pelisto::inline base::json
