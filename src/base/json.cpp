/*
 * Keeps JSON as a tree of values, converts it from and to text, and moves typed data in and out of
 * it by means of tables. Text goes through the library's event parser into Builder, which grows
 * the tree. Typed reading descends from records and unions through the codecs in their tables,
 * while Reader carries the error and what surrounds a flattened record or a tagged alternative. A
 * failure returns false all the way up, and each level puts its key or index in front of the
 * error's path. Writing uses the same tables in the other direction, and the resulting tree can be
 * printed compactly or over several lines.
 */
#include "base/json.h"

#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include <nlohmann/json.hpp>

namespace pelisto::inline base::json {

Value::Value() noexcept = default;
Value::Value(double number) noexcept : data_(number) {}
Value::Value(std::string text) noexcept : data_(std::move(text)) {}
Value::Value(std::string_view text) : data_(std::string(text)) {}
Value::Value(const char* text) : data_(std::string(text)) {}
Value::Value(Array items) noexcept : data_(std::move(items)) {}
Value::Value(Object members) noexcept : data_(std::move(members)) {}
Value::Value(Boolean boolean) noexcept : data_(boolean.value) {}
// A number that fits is held as signed, whatever type it came from, so that equal integers compare
// equal. Only from 9223372036854775808 on is it held as unsigned. For a negative number the bits
// are its two's complement, which the cast turns back: all ones become -1.
Value::Value(Integer integer) noexcept {
    if (integer.negative || integer.bits <= std::numeric_limits<std::int64_t>::max()) {
        data_ = static_cast<std::int64_t>(integer.bits);
    } else {
        data_ = integer.bits;
    }
}
Value::Value(const Value&) = default;
Value::Value(Value&&) noexcept = default;
Value& Value::operator=(const Value&) = default;
Value& Value::operator=(Value&&) noexcept = default;
Value::~Value() = default;

// Null stands both for a missing key and for a value that is no object. Among equal keys this
// finds the first one, while sorting keeps the last.
const Value* Value::find(std::string_view key) const {
    const Object* object = as<Object>();
    if (!object) return nullptr;
    const auto found = std::ranges::find(*object, key, &Member::key);
    return found == object->end() ? nullptr : &found->value;
}

// Null becomes an object, so that nested members can be assigned in one go; std::get throws for
// other kinds. The reference holds only until the object gets another member, which may move the
// ones before.
Value& Value::operator[](std::string_view key) {
    if (is_null()) data_ = Object{};
    auto& object = std::get<Object>(data_);
    const auto found = std::ranges::find(object, key, &Member::key);
    if (found != object.end()) return found->value;
    return object.emplace_back(std::string(key), Value()).value;
}

namespace {

// Limits how deeply parsed text may be nested, and so how deep the recursive functions here go on
// a parsed tree.
constexpr std::size_t kDeepest = 128;

// ---- Comparing and sorting ----

void sort_members(Value::Object& object) {
    const auto by_key = [](const Value::Member& one, const Value::Member& other) {
        return one.key < other.key;
    };
    // Must be stable: equal keys keep their order of appearance, and the loop below depends on
    // that to find the last one.
    if (!std::ranges::is_sorted(object, by_key)) std::ranges::stable_sort(object, by_key);
    // Of equal keys the last one counts.
    std::size_t kept = 0;
    // Closes the gaps in place. With a:1, a:2, b:3 the first is skipped, the second moves to place
    // 0 and the third to place 1, and two members are kept.
    for (std::size_t i = 0; i < object.size(); ++i) {
        if (i + 1 < object.size() && object[i].key == object[i + 1].key) continue;
        if (kept != i) object[kept] = std::move(object[i]);
        ++kept;
    }
    object.resize(kept);
}

bool equal(const Value::Object& one, const Value::Object& other) {
    // The same keys in the same order need no copies. Otherwise sorted copies are compared, so
    // {"a":1,"b":2} equals {"b":2,"a":1}.
    if (std::ranges::equal(one, other, {}, &Value::Member::key, &Value::Member::key)) {
        return std::ranges::equal(one, other);
    }
    Value::Object sorted_one = one;
    Value::Object sorted_other = other;
    sort_members(sorted_one);
    sort_members(sorted_other);
    return std::ranges::equal(sorted_one, sorted_other);
}

}  // namespace

// The order of members doesn't matter, at any depth, since the items of arrays and objects come
// back to this operator. Apart from that the kinds must agree: the integer 1 is not equal to 1.0.
bool operator==(const Value& one, const Value& other) {
    if (const auto* object = one.as<Value::Object>()) {
        const auto* other_object = other.as<Value::Object>();
        return other_object && equal(*object, *other_object);
    }
    return one.data_ == other.data_;
}

// The members are sorted before their values, so no work goes into duplicates that are dropped.
void Engine::sort(Value& value) {
    if (auto* object = value.as<Value::Object>()) {
        sort_members(*object);
        for (Value::Member& member : *object) sort(member.value);
    } else if (auto* array = value.as<Value::Array>()) {
        for (Value& item : *array) sort(item);
    }
}

// ---- Text to tree ----

namespace {

// The byte at which it was noticed counts from 0.
Error syntax_error(std::string_view text, std::size_t byte, std::string_view reason) {
    const std::string_view before = text.substr(0, byte);
    const auto line = 1 + std::ranges::count(before, '\n');
    const std::size_t column = before.size() - (before.rfind('\n') + 1) + 1;
    return {"syntax error at line " + std::to_string(line) + ", column " + std::to_string(column) + ": " +
                std::string(reason),
            {}};
}

// What the parser complains of, such as "unexpected '}'". Its whole message quotes the document, in which
// there may be secrets.
std::string_view reason_in(std::string_view message) {
    constexpr std::string_view kBefore = " - ";
    const std::size_t start = message.find(kBefore);
    // The message for a number that is too large, such as 1e999, has no such separator and quotes
    // the number, so a fixed text takes its place.
    if (start == std::string_view::npos) return "invalid number";
    message.remove_prefix(start + kBefore.size());
    return message.substr(0, message.find(';'));
}

// Builds the tree while the parser goes through the text.
class Builder {
public:
    // Keeps a view for the positions in errors, so the text has to outlive the builder.
    explicit Builder(std::string_view text) : text_(text) {}

    // The parser goes on as long as these handlers return true and stops at the first false.
    bool null() { return put(Value()); }
    bool boolean(bool value) { return put(value); }
    bool number_integer(std::int64_t value) { return put(value); }
    bool number_unsigned(std::uint64_t value) { return put(value); }
    bool number_float(double value, const std::string&) { return put(value); }
    bool string(std::string& value) { return put(std::string_view(value)); }
    // Belongs to the library's binary formats; JSON text has no such value.
    bool binary(nlohmann::json::binary_t&) { return false; }

    bool start_object(std::size_t) { return open(Value::Object{}); }
    bool start_array(std::size_t) { return open(Value::Array{}); }
    bool end_object() { return close(); }
    bool end_array() { return close(); }
    bool key(std::string& key) {
        // The member is added with null at once, and the value that follows is put into it. Equal
        // keys stay separate members here, which lets read_fields() notice duplicates.
        open_.back()->as<Value::Object>()->emplace_back(key, Value());
        return true;
    }

    bool parse_error(std::size_t position, const std::string&, const nlohmann::json::exception& error) {
        // The parser counts the bytes it has read, with the offending one, so the index from 0 is
        // one less.
        error_ = syntax_error(text_, position - 1, reason_in(error.what()));
        return false;
    }

    Result<Value> result(bool complete) {
        // A tree that was begun before the error is not handed out. The root is moved, so this is
        // for one call at the end.
        if (!complete) return std::unexpected(std::move(error_));
        return std::move(root_);
    }

private:
    Value& put(Value value, Value*& place) {
        // The place for a value is the root where nothing is open, a new last item in an array, or
        // the member that key() has just added.
        if (open_.empty()) {
            place = &root_;
        } else if (auto* array = open_.back()->as<Value::Array>()) {
            place = &array->emplace_back();
        } else {
            place = &open_.back()->as<Value::Object>()->back().value;
        }
        return *place = std::move(value);
    }
    bool put(Value value) {
        Value* place = nullptr;
        put(std::move(value), place);
        return true;
    }
    bool open(Value container) {
        // 128 containers may be open at once, and the next one is refused. The error is set here
        // because the parser doesn't call parse_error() when a handler stops it.
        if (open_.size() == kDeepest) {
            error_ = {"recursion limit exceeded", {}};
            return false;
        }
        Value* place = nullptr;
        put(std::move(container), place);
        // Pushed only after put(), which needs the parent at the end of open_. The address is that
        // of the container in the tree, not of the argument, so later values land in the tree.
        open_.push_back(place);
        return true;
    }
    bool close() {
        open_.pop_back();
        return true;
    }

    std::string_view text_;
    Value root_;
    std::vector<Value*> open_;  // stay in place: a container grows only while nothing in it is open
    Error error_;
};

}  // namespace

Result<Value> Engine::parse(std::string_view text) {
    // The parser takes both for white space, in a way: it ends at the one and skips the other.
    const std::size_t nul = text.find('\0');
    if (nul != std::string_view::npos) {
        return std::unexpected(syntax_error(text, nul, "unexpected zero byte, as in UTF-16"));
    }
    if (text.starts_with("\xEF\xBB\xBF")) {
        return std::unexpected(syntax_error(text, 0, "unexpected byte order mark"));
    }
    // What the parser says to that depends on its version.
    if (text.empty()) return std::unexpected(syntax_error(text, 0, "unexpected end of input"));
    Builder builder(text);
    // Strict by default: anything but white space after the first value is an error as well.
    const bool complete = nlohmann::json::sax_parse(text.begin(), text.end(), &builder);
    return builder.result(complete);
}

// ---- Tree to text ----

namespace {

// Copies runs of bytes that need no change in one go: `plain` is where the current run starts, `i`
// where the loop stands. Valid characters beyond ASCII stay within the run. Broken ones are
// replaced, so the output is valid UTF-8 even if the text isn't.
void print_string(std::string_view text, std::string& out) {
    out += '"';
    std::size_t plain = 0;  // start of what can be copied as it is
    for (std::size_t i = 0; i < text.size();) {
        const auto byte = static_cast<std::uint8_t>(text[i]);
        if (byte >= 0x20 && byte < 0x80 && byte != '"' && byte != '\\') {
            ++i;
            continue;
        }
        if (byte >= 0x80) {
            // The loop relies on a size of at least 1 for a broken character too, or it would
            // never get past it.
            const Character character = first_character(text.substr(i));
            if (!character.valid) {
                out.append(text, plain, i - plain);
                append_utf8(out, kReplacementCharacter);
                plain = i + character.size;
            }
            i += character.size;
            continue;
        }
        out.append(text, plain, i - plain);
        // The two lists run in parallel: a line break is at index 4 of kShort, and index 4 of
        // kLetters is the n for its escape.
        constexpr std::string_view kShort = "\"\\\b\f\n\r\t";
        constexpr std::string_view kLetters = "\"\\bfnrt";
        constexpr std::string_view kDigits = "0123456789abcdef";
        if (const std::size_t found = kShort.find(text[i]); found != std::string_view::npos) {
            out += '\\';
            out += kLetters[found];
        } else {
            // Only control characters below 0x20 get here, so two digits are enough: 0x1f gives 1
            // and f after the zeros.
            out += "\\u00";
            out += kDigits[byte >> 4];
            out += kDigits[byte & 15];
        }
        plain = ++i;
    }
    out.append(text, plain);
    out += '"';
}

template <class T>
void print_integer(T number, std::string& out) {
    // Enough for the 20 characters that the longest 64-bit numbers take, the minus sign counted.
    char digits[24];
    out.append(digits, std::to_chars(std::begin(digits), std::end(digits), number).ptr);
}

// The shortest digits that read back as the same number, with a point or an exponent.
void print_double(double number, std::string& out) {
    // JSON has no notation for infinity or NaN.
    if (!std::isfinite(number)) {
        out += "null";
        return;
    }
    char digits[40];
    const double size = std::abs(number);
    // Zero is below the lower bound but belongs here, or it would be printed with an exponent.
    // Negative zero keeps its sign, as -0.0.
    if (size == 0 || (size >= 1e-5 && size < 1e16)) {
        const auto end =
            std::to_chars(std::begin(digits), std::end(digits), number, std::chars_format::fixed).ptr;
        const std::string_view text(digits, end);
        out += text;
        // 100 becomes 100.0, so that it is read back as floating point and not as an integer.
        if (!text.contains('.')) out += ".0";
        return;
    }
    const auto end =
        std::to_chars(std::begin(digits), std::end(digits), number, std::chars_format::scientific).ptr;
    std::string_view text(digits, end);
    // Drops the plus sign and the leading zeros that to_chars() puts into the exponent: 1e+16
    // becomes 1e16, and 1.5e-07 becomes 1.5e-7.
    const std::size_t exponent = text.find('e');
    out += text.substr(0, exponent + 1);
    text.remove_prefix(exponent + 1);
    if (text.front() == '-') out += '-';
    text.remove_prefix(std::min(text.find_first_not_of("+-0"), text.size()));
    out += text;
}

// Within objects and arrays that are spread over lines; on one line where there is no depth.
void start_line(std::optional<std::size_t> depth, std::string& out) {
    if (depth) out.append("\n").append(2 * *depth, ' ');
}

void print_to(const Value& value, std::string& out, std::optional<std::size_t> depth = std::nullopt) {
    // No depth stays no depth all the way down, so a tree is either compact throughout or spread
    // throughout.
    const auto inner = depth ? std::optional(*depth + 1) : depth;
    if (const auto* text = value.as<std::string>()) {
        print_string(*text, out);
    } else if (const auto* object = value.as<Value::Object>()) {
        out += '{';
        for (const Value::Member& member : *object) {
            // Comparing addresses tells the first member, which has no comma before it.
            if (&member != object->data()) out += ',';
            start_line(inner, out);
            print_string(member.key, out);
            out += depth ? ": " : ":";
            print_to(member.value, out, inner);
        }
        // The closing brace gets a line of its own, at the depth of the opening one. An empty
        // object stays {}.
        if (!object->empty()) start_line(depth, out);
        out += '}';
    } else if (const auto* array = value.as<Value::Array>()) {
        out += '[';
        for (const Value& item : *array) {
            if (&item != array->data()) out += ',';
            start_line(inner, out);
            print_to(item, out, inner);
        }
        if (!array->empty()) start_line(depth, out);
        out += ']';
    } else if (const auto* integer = value.as<std::int64_t>()) {
        print_integer(*integer, out);
    } else if (const auto* large = value.as<std::uint64_t>()) {
        print_integer(*large, out);
    } else if (const auto* number = value.as<double>()) {
        print_double(*number, out);
    } else if (const auto* boolean = value.as<bool>()) {
        out += *boolean ? "true" : "false";
    } else {
        out += "null";
    }
}

}  // namespace

std::string Engine::print(const Value& value) {
    std::string out;
    print_to(value, out);
    return out;
}

std::string write_lines(const Value& tree) {
    std::string out;
    // Depth 0 is not the same as none: it turns on the lines, with the outermost braces at the
    // margin.
    print_to(tree, out, 0);
    return out;
}

// Takes the way over the float's shortest digits. Converted directly, 0.1f would become
// 0.10000000149011612 and be printed like that; this way it becomes the double 0.1.
Value Engine::shortest(float number) {
    if (!std::isfinite(number)) return nullptr;
    char digits[64];
    const auto end = std::to_chars(std::begin(digits), std::end(digits), number).ptr;
    double value = 0;
    std::from_chars(std::begin(digits), end, value);
    return value;
}

// ---- Messages ----

namespace {

// Numbers and booleans are shown with their value, as in integer `5`. Strings and containers are
// named by their kind only, which keeps their contents out of these messages.
std::string found_kind(const Value& value) {
    if (value.as<std::string>()) return "string";
    if (value.as<Value::Array>()) return "sequence";
    if (value.as<Value::Object>()) return "map";
    std::string text;
    print_to(value, text);
    if (value.as<bool>()) return "boolean `" + text + "`";
    if (value.as<double>()) return "floating point `" + text + "`";
    if (value.as<std::int64_t>() || value.as<std::uint64_t>()) return "integer `" + text + "`";
    return "null";
}

std::string in_backquotes(std::string_view name) {
    return "`" + std::string(name) + "`";
}

std::string one_of(std::span<const std::string_view> names) {
    std::string text = ", expected one of ";
    for (const std::string_view& name : names) {
        if (&name != names.data()) text += ", ";
        text += in_backquotes(name);
    }
    return text;
}

std::string elements(std::size_t count) {
    return std::to_string(count) + (count == 1 ? " element" : " elements");
}

bool wrong_value(Reader& in, const Value& value, std::string_view expected) {
    return in.fail("invalid value: " + found_kind(value) + ", expected " + std::string(expected));
}

}  // namespace

// Returns false so that a caller can fail in one return statement. The path starts empty at the
// innermost place, and the levels above add to it. A later failure replaces an earlier one, which
// read_union() uses.
bool Reader::fail(std::string text) {
    error_ = {std::move(text), {}};
    return false;
}

bool Reader::wrong_type(const Value& value, std::string_view expected) {
    return fail("invalid type: " + found_kind(value) + ", expected " + std::string(expected));
}

bool Reader::within(std::string_view key) {
    // Called from the inside outwards, so each key goes to the front: ".b" becomes ".2.b" and then
    // ".a.2.b".
    error_.path.insert(0, "." + std::string(key));
    return false;
}

bool Reader::within(std::size_t index) {
    return within(std::to_string(index));
}

// The counterpart for writing, where there is an Error but no Reader.
bool Engine::within(Error& error, std::size_t index) {
    error.path.insert(0, "." + std::to_string(index));
    return false;
}

// ---- Simple values ----

bool Engine::read_value(Reader&, const Value& value, Value& to) {
    // The copy is put in order, with the last of equal keys kept; the source stays as it was.
    to = value;
    sort(to);
    return true;
}

bool Engine::read_bool(Reader& in, const Value& value, bool& to) {
    const bool* boolean = value.as<bool>();
    if (!boolean) return in.wrong_type(value, "a boolean");
    to = *boolean;
    return true;
}

bool Engine::read_string(Reader& in, const Value& value, std::string& to) {
    const std::string* text = value.as<std::string>();
    if (!text) return in.wrong_type(value, "a string");
    to = *text;
    return true;
}

bool Engine::read_number(Reader& in, const Value& value, double& to) {
    // Integers are accepted as well, because 1 and 1.0 are both numbers in JSON. Beyond 2^53 they
    // may be rounded.
    if (const auto* number = value.as<double>()) {
        to = *number;
    } else if (const auto* integer = value.as<std::int64_t>()) {
        to = static_cast<double>(*integer);
    } else if (const auto* large = value.as<std::uint64_t>()) {
        to = static_cast<double>(*large);
    } else {
        return in.wrong_type(value, "a number");
    }
    return true;
}

// A signed lower and an unsigned upper bound cover the ranges of both 64-bit types. The result is
// handed over as bits, so -1 arrives as 2^64 - 1 and has to be cast back to a signed type.
bool Engine::read_integer(Reader& in, const Value& value, std::int64_t low, std::uint64_t high,
                          std::uint64_t& to) {
    if (const auto* integer = value.as<std::int64_t>()) {
        // A negative number must not reach the unsigned comparison, where it would look huge. With
        // a range from -128 to 127, -5 passes by its sign and 200 fails against 127.
        if (*integer >= low && (*integer < 0 || static_cast<std::uint64_t>(*integer) <= high)) {
            to = static_cast<std::uint64_t>(*integer);
            return true;
        }
    } else if (const auto* large = value.as<std::uint64_t>()) {
        // Numbers held as unsigned are beyond the signed range, hence above any lower bound.
        if (*large <= high) {
            to = *large;
            return true;
        }
    } else {
        return in.wrong_type(value, "an integer");
    }
    return wrong_value(in, value, "an integer from " + std::to_string(low) + " to " + std::to_string(high));
}

const Value::Array* Engine::array(Reader& in, const Value& value) {
    const auto* array = value.as<Value::Array>();
    // The error is set here, so a caller that gets null has only to pass the failure on.
    if (!array) in.wrong_type(value, "a sequence");
    return array;
}

const Value::Object* Engine::object(Reader& in, const Value& value) {
    const auto* object = value.as<Value::Object>();
    if (!object) in.wrong_type(value, "a map");
    return object;
}

bool Engine::write_key(Error& error, Value key, Value value, Value::Object& to) {
    // Keys come as values because they were written by a codec of their own. A number is refused
    // rather than turned into text.
    auto* text = key.as<std::string>();
    if (!text) {
        error = {"key must be a string", {}};
        return false;
    }
    to.emplace_back(std::move(*text), std::move(value));
    return true;
}

// A text, or an object with that one key and null.
bool Engine::read_name(Reader& in, const Value& value, std::span<const std::string_view> names,
                       std::size_t& to) {
    const std::string* name = value.as<std::string>();
    // With a variant "red", both "red" and {"red": null} are accepted. An object with several keys
    // would leave the choice open.
    if (const auto* object = value.as<Value::Object>()) {
        if (object->size() != 1) return in.fail("invalid value: map, expected map with a single key");
        name = &object->front().key;
        const Value& content = object->front().value;
        const auto* empty = content.as<Value::Object>();
        // Within a flattened field or a union, an empty object passes for null too.
        const bool counts_as_unit = content.is_null() || (in.buffered_ > 0 && empty && empty->empty());
        // The content is complained of only if the name is known. Otherwise the error about the
        // name, further down, is the more useful one.
        if (!counts_as_unit && std::ranges::find(names, *name) != names.end())
            return in.wrong_type(content, "unit");
    }
    if (!name) return in.wrong_type(value, "string or map");
    const auto found = std::ranges::find(names, *name);
    if (found == names.end()) return in.fail("unknown variant " + in_backquotes(*name) + one_of(names));
    to = static_cast<std::size_t>(found - names.begin());
    return true;
}

// ---- Records ----

// What stands around a record in the same object or array: an outer record that it is flattened into, or the
// union that it is an alternative of. Their members are none of its business.
struct Reader::Taken {
    // The links are local variables of read_fields() and read_union(), so a chain is valid only
    // while those calls run.
    const Taken* outer;
    const Record* record;  // null for a union
    const Union* table;    // null for a record

    static bool has(const Taken* taken, std::string_view key);
    static const Union* union_of(const Taken* taken) { return taken ? taken->table : nullptr; }
};

namespace {

// One more than the highest index that fits: read_fields() notes the fields in a mask of 64 bits,
// so a record may have at most 64.
constexpr std::size_t kNoField = 64;

bool is_flattened(const Field& field) {
    return field.rules & FieldRules::Flattened;
}
// A flattened field has no member under its own key, and one that is only written is not expected.
// A member with such a key is treated as unknown.
bool is_read(const Field& field) {
    return !is_flattened(field) && !(field.rules & write_only);
}

// Members mostly come in the order of the table, so the search begins where the last one was found.
std::size_t find_field(const Record& record, std::string_view key, std::size_t likely) {
    const std::size_t count = record.fields.size();
    const Field* fields = record.fields.begin();
    // Goes round the table once. With 4 fields and a likely index of 2 the order is 2, 3, 0, 1; an
    // index past the end starts at 0.
    for (std::size_t n = 0, i = likely < count ? likely : 0; n < count; ++n, i = i + 1 == count ? 0 : i + 1) {
        if (fields[i].key == key && is_read(fields[i])) return i;
    }
    return kNoField;
}

std::vector<std::string_view> keys_read(const Record& record) {
    std::vector<std::string_view> keys;
    for (const Field& field : record.fields) {
        if (is_read(field)) keys.push_back(field.key);
    }
    return keys;
}

bool unknown_key(Reader& in, std::string_view key, std::span<const std::string_view> known) {
    return in.fail("unknown field " + in_backquotes(key) +
                   (known.empty() ? ", there are no fields" : one_of(known)));
}

void* member_of(const Field& field, void* record) {
    // The table's accessor takes and gives const pointers. The cast is allowed because the records
    // that get here are being read into.
    return const_cast<void*>(field.member(record));
}

}  // namespace

bool Reader::Taken::has(const Taken* taken, std::string_view key) {
    // Asks each surrounding level in turn: a union claims its tag, a record the keys of the fields
    // that it reads.
    for (; taken; taken = taken->outer) {
        if (taken->table ? taken->table->tag == key : find_field(*taken->record, key, 0) != kNoField)
            return true;
    }
    return false;
}

bool Engine::read_record(Reader& in, const Value& value, void* to, const Record& record) {
    // Taken out of the reader at once, since it concerns this record alone. Left there, it would
    // also hide keys from records nested in the fields.
    const Reader::Taken* taken = std::exchange(in.taken_, nullptr);
    // A transparent record leaves no trace in the tree: its one field gets the whole value.
    if (record.rules & transparent) {
        const Field& only = *record.fields.begin();
        return only.codec->read(in, value, member_of(only, to));
    }
    if (value.as<Value::Object>()) return read_fields(in, value, to, record, taken);
    // Items of an array go by position, so this form is out of the question for a flattened
    // record, which shares the object of another, and for one with flattened fields. Inside a
    // tagged union it is possible.
    const bool has_array_form = !(record.rules & only_object) && (!taken || taken->table) &&
                                std::ranges::none_of(record.fields, is_flattened);
    const auto* array = value.as<Value::Array>();
    if (array && has_array_form) return read_array_form(in, *array, to, record, taken);
    return in.wrong_type(value, "struct " + std::string(record.name));
}

bool Engine::read_fields(Reader& in, const Value& object, void* to, const Record& record,
                         const Reader::Taken* taken) {
    const Union* table = Reader::Taken::union_of(taken);
    // A union that refuses unknown members does so for its alternatives too.
    const bool refuses_unknown = record.rules & refuse_unknown || (table && table->rules & refuse_unknown);
    const Field* fields = record.fields.begin();
    std::uint64_t seen = 0;
    std::size_t likely = 0;
    for (const Value::Member& member : *object.as<Value::Object>()) {
        const std::size_t index = find_field(record, member.key, likely);
        // Comes before the checks below, so a union's tag is neither an unknown field nor a
        // duplicate, even where this record has a field of that name.
        if (taken && Reader::Taken::has(taken, member.key)) continue;
        if (index == kNoField) {
            if (refuses_unknown) return unknown_key(in, member.key, keys_read(record));
            continue;
        }
        // Bit i stands for field i, so the second member with the same key finds its bit set.
        if (seen >> index & 1) return in.fail("duplicate field " + in_backquotes(member.key));
        seen |= std::uint64_t{1} << index;
        if (!fields[index].codec->read(in, member.value, member_of(fields[index], to)))
            return in.within(member.key);
        likely = index + 1;
    }
    // A field that is not there is accepted if the table gives it a default or its codec can do
    // without a value.
    for (std::size_t i = 0; i < record.fields.size(); ++i) {
        const bool required =
            is_read(fields[i]) && !(fields[i].rules & defaulted) && !fields[i].codec->may_be_absent;
        if (required && !(seen >> i & 1)) return in.fail("missing field " + in_backquotes(fields[i].key));
    }
    for (const Field& field : record.fields) {
        // Flattened fields read the same object once more. They get this record as a link of the
        // chain, so they pass over the keys that it has claimed, and those of the levels around
        // it.
        if (!is_flattened(field)) continue;
        const Reader::Taken here{taken, &record, nullptr};
        in.taken_ = &here;
        ++in.buffered_;
        const bool complete = field.codec->read(in, object, member_of(field, to));
        --in.buffered_;
        // A codec need not have taken the link out. It must not stay behind, because `here` ends
        // with this round of the loop.
        in.taken_ = nullptr;
        // Nothing is added to the path, since the key of a flattened field doesn't occur in the
        // document.
        if (!complete) return false;
    }
    return true;
}

bool Engine::read_array_form(Reader& in, const Value::Array& array, void* to, const Record& record,
                             const Reader::Taken* taken) {
    const Union* table = Reader::Taken::union_of(taken);
    const std::size_t start = table ? 1 : 0;  // the tag comes first
    // Can't go below 0: with a union there is at least the tag, because read_tag() refuses an
    // empty array.
    const std::size_t present = array.size() - start;
    std::size_t index = 0;
    for (const Field& field : record.fields) {
        // Fields that are not read take no place in the array, so `index` can fall behind the
        // position in the table.
        if (!is_read(field)) continue;
        if (index < present) {
            const Value& item = array[start + index];
            // The path counts the tag: with ["move", 1, 2] the second field is item 2 of the
            // array.
            if (!field.codec->read(in, item, member_of(field, to))) return in.within(start + index);
        } else if (!(field.rules & defaulted)) {
            const std::string kind =
                table ? "struct variant " + std::string(table->name) + "::" : std::string("struct ");
            return in.fail("invalid length " + std::to_string(present) + ", expected " + kind +
                           std::string(record.name) + " with " + elements(keys_read(record).size()));
        }
        ++index;
    }
    // Items left over are an error here, whether or not the record refuses unknown fields.
    if (index < present) {
        return in.fail("invalid length " + std::to_string(present) + ", expected fewer elements in array");
    }
    return true;
}

bool Engine::write_record(Error& error, const void* from, Value& to, const Record& record) {
    if (record.rules & transparent) {
        const Field& only = *record.fields.begin();
        return only.codec->write(error, only.member(from), to);
    }
    Value::Object object;
    object.reserve(record.fields.size());
    for (const Field& field : record.fields) {
        if (field.rules & read_only) continue;
        Value value;
        if (!field.codec->write(error, field.member(from), value)) {
            if (!is_flattened(field)) error.path.insert(0, "." + std::string(field.key));
            return false;
        }
        if (is_flattened(field)) {
            // The codec of a flattened field has to write an object, as its members move into this
            // one.
            std::ranges::move(*value.as<Value::Object>(), std::back_inserter(object));
        } else if (!(field.rules & omit_absent) || !value.is_null()) {
            object.emplace_back(std::string(field.key), std::move(value));
        }
    }
    // The keys are dropped, and the items keep the order of the table, which is what
    // read_array_form() goes by.
    if (record.rules & as_array) {
        Value::Array items;
        items.reserve(object.size());
        for (Value::Member& member : object) items.push_back(std::move(member.value));
        to = std::move(items);
    } else {
        to = std::move(object);
    }
    return true;
}

// ---- Unions ----

bool Engine::read_tag(Reader& in, const Value& value, const Union& table, std::size_t& to) {
    const Value* tag = nullptr;
    if (const auto* object = value.as<Value::Object>()) {
        // Looks at all members even after the tag was found, to notice a second one.
        for (const Value::Member& member : *object) {
            if (member.key != table.tag) continue;
            if (tag) return in.fail("duplicate field " + in_backquotes(table.tag));
            tag = &member.value;
        }
    } else if (const auto* array = value.as<Value::Array>()) {
        if (!array->empty()) tag = &array->front();
    } else {
        return in.wrong_type(value, "internally tagged enum " + std::string(table.name));
    }
    if (!tag) return in.fail("missing field " + in_backquotes(table.tag));

    if (const auto* name = tag->as<std::string>()) {
        const auto found = std::ranges::find(table.names, *name);
        if (found == table.names.end())
            return in.fail("unknown variant " + in_backquotes(*name) + one_of(table.names));
        to = static_cast<std::size_t>(found - table.names.begin());
        return true;
    }
    const auto* index = tag->as<std::int64_t>();
    // In text a variant goes by its name alone. Other sources may give its index in table.names,
    // with 0 for the first.
    if (!index || in.source_ == Reader::Source::Text) return in.wrong_type(*tag, "variant identifier");
    // The sign is checked first, because the cast would turn a negative index into a huge one.
    if (*index < 0 || static_cast<std::size_t>(*index) >= table.names.size()) {
        return wrong_value(in, *tag, "variant index 0 <= i < " + std::to_string(table.names.size()));
    }
    to = static_cast<std::size_t>(*index);
    return true;
}

bool Engine::read_union(Reader& in, const Value& value, void* to, const Union& table) {
    const Reader::Taken* taken = std::exchange(in.taken_, nullptr);
    const auto read = [&](const Alternative& alternative, const Reader::Taken* around) {
        // The alternative is put in place before its content is read into it. One without a codec
        // has no content and is finished with that.
        void* place = alternative.emplace(to);
        if (!alternative.codec) return true;
        in.taken_ = around;
        ++in.buffered_;
        const bool complete = alternative.codec->read(in, value, place);
        --in.buffered_;
        in.taken_ = nullptr;
        return complete;
    };
    if (table.tag.empty()) {
        // The first alternative that can be read wins, so their order in the table matters: a
        // narrower one has to stand before a wider one. The errors of the single attempts give way
        // to one message.
        for (const Alternative& alternative : table.alternatives) {
            if (read(alternative, taken)) return true;
        }
        return in.fail("data did not match any variant of untagged enum " + std::string(table.name));
    }

    std::size_t index = 0;
    if (!read_tag(in, value, table, index)) return false;
    const Reader::Taken here{taken, nullptr, &table};
    const auto* object = value.as<Value::Object>();
    // Without a codec no record will check the members, so it is done here. Only the tag and the
    // keys of the surroundings may be present.
    if (!table.alternatives[index].codec && object && table.rules & refuse_unknown) {
        for (const Value::Member& member : *object) {
            if (!Reader::Taken::has(&here, member.key)) return unknown_key(in, member.key, {});
        }
    }
    return read(table.alternatives[index], &here);
}

bool Engine::write_union(Error& error, const void* alternative, std::size_t index, Value& to,
                         const Union& table) {
    const Codec* codec = table.alternatives[index].codec;
    // Nothing marks the choice in the output, so an alternative of an untagged union needs a codec
    // to write it.
    if (table.tag.empty()) return codec->write(error, alternative, to);
    // Starts as an empty object, so that an alternative without a codec is written as its tag
    // alone. A codec has to leave an object here too, whose members follow the tag.
    Value content = Value::Object{};
    if (codec && !codec->write(error, alternative, content)) return false;
    Value::Object object;
    object.emplace_back(std::string(table.tag), Value(table.names[index]));
    std::ranges::move(*content.as<Value::Object>(), std::back_inserter(object));
    to = std::move(object);
    return true;
}

}  // namespace pelisto::inline base::json
