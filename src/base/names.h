#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

// What a type's own header says of its JSON form; the table of its fields stands in its .cpp (json.h).
namespace pelisto::inline base::json {

struct Record;

// The texts of an enumeration, one for each enumerator, found beside it:
//
//     enum class LinkPath : std::uint8_t { Direct, Relay };
//     constexpr auto json_names(LinkPath) { return json::names("DIRECT", "RELAY"); }
template <class... Texts>
constexpr std::array<std::string_view, sizeof...(Texts)> names(Texts... texts) {
    return {texts...};
}

enum class RecordRules : std::uint8_t {
    None = 0,
    RefuseUnknown = 1,
    OnlyObject = 2,
    Transparent = 4,
    AsArray = 8
};
constexpr RecordRules operator|(RecordRules one, RecordRules other) {
    return static_cast<RecordRules>(static_cast<int>(one) | static_cast<int>(other));
}
constexpr bool operator&(RecordRules rules, RecordRules rule) {
    return (static_cast<int>(rules) & static_cast<int>(rule)) != 0;
}

inline constexpr RecordRules refuse_unknown = RecordRules::RefuseUnknown;  // an unknown key is an error
inline constexpr RecordRules only_object = RecordRules::OnlyObject;        // not also an array of the fields
inline constexpr RecordRules transparent = RecordRules::Transparent;       // stands for its only field
inline constexpr RecordRules as_array = RecordRules::AsArray;  // written as an array of the fields

template <std::size_t Count>
struct UnionNames {
    std::string_view name;
    std::string_view tag;
    std::array<std::string_view, Count> names;
    RecordRules rules = RecordRules::None;

    constexpr UnionNames operator|(RecordRules rule) const { return {name, tag, names, rules | rule}; }
};

// A std::variant of records, told apart by a text under the key `tag`:
//
//     using ArrangementOp = std::variant<Place, Unplace>;
//     constexpr auto json_union(const ArrangementOp*) {
//         return json::tagged("ArrangementOp", "op", "PLACE", "UNPLACE");
//     }
template <class... Texts>
constexpr UnionNames<sizeof...(Texts)> tagged(std::string_view name, std::string_view tag, Texts... texts) {
    return {name, tag, {texts...}};
}

// A std::variant whose alternatives are tried in their order.
constexpr UnionNames<0> untagged(std::string_view name) {
    return {name, {}, {}};
}

}  // namespace pelisto::inline base::json
