/*
 * Pins the exact JSON texts and error messages that reading, validating and writing give. The
 * types at the top each carry different rules in their tables, and the tests send texts through
 * json::text, which reads one as T and writes the value again, so one line checks a round trip or
 * the first failure. Where an error's path, a tree or a C++ value matters, the tests call the read
 * and write functions directly. The tests share only constant tables, so they can run in any
 * order.
 */
#include "base/json.h"

#include "base/json_testing.h"
#include "base/time.h"

#include <cmath>
#include <limits>

#include <gtest/gtest.h>

namespace pelisto {
namespace {

using json::field, json::flattened;

enum class Colour : std::uint8_t { Red, DarkBlue };
// Texts pair with enumerators by position: RED is Colour::Red and DARK_BLUE is Colour::DarkBlue.
// Reorder both together.
constexpr auto json_names(Colour) {
    return json::names("RED", "DARK_BLUE");
}

// Holds a view, so the text behind it must outlive the error; the uses here pass string literals.
struct Invalid {
    std::string_view what;
    std::string text() const { return "invalid " + std::string(what); }
};

struct Name {
    std::string value;
    static Result<Name, Invalid> parse(std::string_view text) {
        // The empty check comes first because front() on an empty text is undefined.
        if (text.empty() || text.front() == '!') return std::unexpected(Invalid{"Name"});
        return Name{std::string(text)};
    }
    const std::string& text() const { return value; }
    // The ordering makes Name usable as the key of Placed::links.
    auto operator<=>(const Name&) const = default;
};

// One field for each way of being absent or one-sided: size is required, colour is written as
// null, points keeps its default, note is left out, secret is written but not read, version is
// read but not written.
struct Shape {
    // The narrow type puts the range errors within reach: -128 fits and 128 does not.
    std::int8_t size = 0;
    std::optional<Colour> colour;
    std::vector<double> points = {1.5};
    std::optional<std::string> note;
    std::string secret = "s";
    int version = 7;
    Result<void, Invalid> validate() const {
        // Runs after reading and before writing, so a 13 set in C++ is refused as well as one from
        // a text.
        if (size == 13) return std::unexpected(Invalid{"size"});
        return {};
    }
    bool operator==(const Shape&) const = default;
    static const json::Record json_table;
};
// The order here is the order of the written keys and of the positions in an array. An array skips
// the write-only secret, which leaves five positions: size, colour, points, note, version.
constinit const json::Record Shape::json_table{
    "Shape",
    {field<&Shape::size>("size"), field<&Shape::colour>("colour"),
     field<&Shape::points>("points", json::defaulted), field<&Shape::note>("note", json::omit_absent),
     field<&Shape::secret>("secret", json::write_only),
     field<&Shape::version>("version", json::read_only | json::defaulted)}};

struct Placed {
    Name id;
    Shape shape;
    // Both containers sort, and the set drops duplicates: [2,1,2] is written back as [1,2].
    std::map<Name, std::set<int>> links;
    static const json::Record json_table;
};
// Shape's keys stand beside id and links instead of under a key of their own. A record like this
// is read from an object only; "[]" is a type error.
constinit const json::Record Placed::json_table{
    "Placed", {field<&Placed::id>("id"), flattened<&Placed::shape>(), field<&Placed::links>("links")}};

struct Move {
    int by = 0;
    std::optional<Colour> colour;
    static const json::Record json_table;
};
constinit const json::Record Move::json_table{"Move",
                                              {field<&Move::by>("by"), field<&Move::colour>("colour")}};
struct Stop {};
using Step = std::variant<Move, Stop>;
// The parameter only selects the overload, so no Step has to exist. Texts follow the order of the
// alternatives: MOVE is index 0, STOP index 1.
constexpr auto json_union(const Step*) {
    return json::tagged("Step", "op", "MOVE", "STOP");
}

struct Strict {
    int x = 0;
    static const json::Record json_table;
};
// Without only_object, "[1]" would be read as x = 1.
constinit const json::Record Strict::json_table{
    "Strict", {field<&Strict::x>("x")}, json::refuse_unknown | json::only_object};
struct StrictStop {};
using StrictStep = std::variant<Strict, StrictStop>;
// The rule stands on the union too because StrictStop has no table that could refuse a key beside
// "op".
constexpr auto json_union(const StrictStep*) {
    return json::tagged("StrictStep", "op", "MOVE", "STOP") | json::refuse_unknown;
}

struct Wrapper {
    std::vector<int> numbers;
    static const json::Record json_table;
};
// The value is the bare array, with no "numbers" key around it.
constinit const json::Record Wrapper::json_table{
    "Wrapper", {field<&Wrapper::numbers>("numbers")}, json::transparent};

struct Pixel {
    int x = 0;
    int y = 0;
    static const json::Record json_table;
};
constinit const json::Record Pixel::json_table{
    "Pixel", {field<&Pixel::x>("x"), field<&Pixel::y>("y")}, json::as_array};

using Either = std::variant<Wrapper, Name>;
// Wrapper is tried before Name, so "[1]" ends as a Wrapper and "x" falls through to Name.
constexpr auto json_union(const Either*) {
    return json::untagged("Either");
}

// Skips the items that are no integers instead of failing: [1,"x",3] gives {1, 3}. Only a value
// that is no array at all is an error.
bool read_lenient(json::Reader& in, const json::Value& value, std::vector<int>& to) {
    const auto* items = value.as<json::Value::Array>();
    if (!items) return in.wrong_type(value, "a sequence of numbers");
    for (const json::Value& item : *items) {
        if (int number = 0; in.read(item, number)) to.push_back(number);
    }
    return true;
}
// Writes the count, not the items, so the output can't be read back by read_lenient.
json::Value write_count(const std::vector<int>& from) {
    return from.size();
}
struct Lenient {
    std::vector<int> numbers;
    static const json::Record json_table;
};
// The two functions take the place of the usual reading and writing of a vector.
constinit const json::Record Lenient::json_table{
    "Lenient", {field<&Lenient::numbers, read_lenient, write_count>("numbers")}};

TEST(Json, RecordsReadAndWrite) {
    // The unknown key "other" is ignored, keys come out in table order, and the integer 2 becomes
    // 2.0 because points holds doubles.
    json::text<Shape>(R"( {"note":"n","points":[2,-0.5],"colour":"DARK_BLUE","size":-128,"other":[{}]} )",
                      R"({"size":-128,"colour":"DARK_BLUE","points":[2.0,-0.5],"note":"n","secret":"s"})");
    // The 5 would be a type error if secret were read; the key is passed over and the default
    // stays.
    json::text<Shape>(R"({"size":1,"secret":5})", R"({"size":1,"colour":null,"points":[1.5],"secret":"s"})");
    // The 9 lands in version, which is read but does not show in the output.
    json::text<Shape>(R"([1,null,[],null,9])", R"({"size":1,"colour":null,"points":[],"secret":"s"})");
    // An optional may be missing from an object but not from an array: points could fall back to
    // its default, note has none.
    json::text<Shape>(R"([1,null])", "invalid length 2, expected struct Shape with 5 elements");
    // Four elements are enough, since the fifth, version, is defaulted.
    json::text<Shape>(R"([1,null,[],null])", R"({"size":1,"colour":null,"points":[],"secret":"s"})");
    json::text<Shape>(R"([1,null,[],null,9,9])", "invalid length 6, expected fewer elements in array");
    json::text<Placed>(
        R"({"links":{"b":[2,1,2],"a":[]},"size":1,"id":"i","id2":1})",
        R"({"id":"i","size":1,"colour":null,"points":[1.5],"secret":"s","links":{"a":[],"b":[1,2]}})");
    json::text<Wrapper>("[1,2]", "[1,2]");
    json::text<Pixel>("[1,2]", "[1,2]");
    json::text<Lenient>(R"({"numbers":[1,"x",3]})", R"({"numbers":2})");
    json::text<Lenient>(R"({"numbers":1})", "invalid type: integer `1`, expected a sequence of numbers");
    // 11:30 at +02:00 is 09:30 in UTC. A space for the T and one at the end are accepted, and the
    // fraction is filled up to milliseconds.
    json::text<Timestamp>(R"("2025-03-01 11:30:00.25+02:00 ")", R"("2025-03-01T09:30:00.250Z")");
    json::text<Timestamp>(R"("soon")",
                          "invalid type: string, expected an RFC 3339 formatted date and time string");
    // Written with the digits a float needs; widened to double it would be 0.10000000149011612.
    json::text<float>("0.1", "0.1");
}

TEST(Json, FailuresHaveTheirMessage) {
    json::text<Shape>(R"({"colour":null})", "missing field `size`");
    // The repeated key is reported before its value is looked at, or the message would be about
    // the string "x".
    json::text<Shape>(R"({"size":1,"size":"x"})", "duplicate field `size`");
    json::text<Shape>(R"({"size":null})", "invalid type: null, expected an integer");
    json::text<Shape>(R"({"size":1.0})", "invalid type: floating point `1.0`, expected an integer");
    json::text<Shape>(R"({"size":128})",
                      "invalid value: integer `128`, expected an integer from -128 to 127");
    // This is 2^64, one more than the largest unsigned 64-bit integer, so it is parsed as floating
    // point.
    json::text<Shape>(R"({"size":18446744073709551616})",
                      "invalid type: floating point `1.8446744073709552e19`, expected an integer");
    json::text<Shape>(R"({"size":1,"points":null})", "invalid type: null, expected a sequence");
    // Messages quote numbers and booleans but not the contents of strings, which may be
    // confidential.
    json::text<Shape>(R"({"size":1,"points":["secret"]})", "invalid type: string, expected a number");
    // validate runs only once all fields are read, so the wrong colour wins over the size of 13.
    json::text<Shape>(R"({"size":13,"colour":5})", "invalid type: integer `5`, expected string or map");
    json::text<Shape>(R"({"size":13})", "invalid size");
    json::text<Shape>("true", "invalid type: boolean `true`, expected struct Shape");
    json::text<Placed>(R"({"id":"!","size":[]})", "invalid Name");
    json::text<Placed>(R"({"id":"i","links":{}})", "missing field `size`");
    json::text<Placed>(R"({"id":"i","size":1,"size":1,"links":{}})", "duplicate field `size`");
    json::text<Placed>("[]", "invalid type: sequence, expected struct Placed");
    json::text<Strict>(R"({"x":1,"y":1})", "unknown field `y`, expected one of `x`");
    json::text<Strict>("[1]", "invalid type: sequence, expected struct Strict");

    const auto deep = json::read_text<std::vector<Placed>>(
        R"([{"id":"i","links":{},"size":1},{"id":"i","links":{"a":[1,"x"]}}])");
    // Must stop the test here, since error() on a successful result is undefined.
    ASSERT_FALSE(deep);
    // Element 1 of the outer array, key links, key a, then item 1, the "x".
    EXPECT_EQ(deep.error().path, ".1.links.a.1");
    EXPECT_EQ(json::write_text(Shape{.size = 13}).error().text(), "invalid size");
    // The path ends at the element: the flattened shape adds no step of its own.
    EXPECT_EQ(json::write_text(std::vector{Placed{.shape = {.size = 13}}}).error().path, ".0");
}

TEST(Json, EnumerationsAndUnions) {
    // A variant may also be an object with one key, whose value must be null for an enumerator.
    json::text<Colour>(R"({"RED":null})", R"("RED")");
    json::text<Colour>(R"({"RED":{}})", "invalid type: map, expected unit");
    json::text<Colour>(R"({"RED":null,"x":1})", "invalid value: map, expected map with a single key");
    json::text<Colour>(R"("red")", "unknown variant `red`, expected one of `RED`, `DARK_BLUE`");
    json::text<Placed>(R"({"id":"i","links":{},"size":1,"colour":{"RED":{}}})",
                       R"({"id":"i","size":1,"colour":"RED","points":[1.5],"secret":"s","links":{}})");

    // The tag may come after the fields it decides about, and is written first.
    json::text<Step>(R"({"by":2,"x":0,"op":"MOVE"})", R"({"op":"MOVE","by":2,"colour":null})");
    json::text<Step>(R"(["MOVE",2,null])", R"({"op":"MOVE","by":2,"colour":null})");
    // Stop has no fields, so "by" is ignored whatever its type.
    json::text<Step>(R"({"op":"STOP","by":"x"})", R"({"op":"STOP"})");
    // The tag is not counted: one element, 2, where Move needs two.
    json::text<Step>(R"(["MOVE",2])", "invalid length 1, expected struct variant Step::Move with 2 elements");
    json::text<Step>(R"({"by":"x"})", "missing field `op`");
    json::text<Step>(R"({"op":"MOVE","op":"STOP"})", "duplicate field `op`");
    json::text<Step>(R"({"op":"JUMP"})", "unknown variant `JUMP`, expected one of `MOVE`, `STOP`");
    json::text<Step>(R"({"op":0,"by":2})", "invalid type: integer `0`, expected variant identifier");
    json::text<Step>("5", "invalid type: integer `5`, expected internally tagged enum Step");
    json::text<StrictStep>(R"({"op":"MOVE","x":1,"y":2})", "unknown field `y`, expected one of `x`");
    json::text<StrictStep>(R"({"op":"STOP","y":2})", "unknown field `y`, there are no fields");

    // From a tree, the tag may also be the index of the alternative; the same text read directly
    // as a Step is refused above.
    const json::Value by_index = *json::read_text<json::Value>(R"({"op":0,"by":2})");
    EXPECT_EQ(std::get<Move>(*json::read_tree<Step>(by_index)).by, 2);
    EXPECT_EQ(json::read_tree<Step>(*json::read_text<json::Value>(R"({"op":2})")).error().text(),
              "invalid value: integer `2`, expected variant index 0 <= i < 2");

    json::text<Either>("[1]", "[1]");
    json::text<Either>(R"("x")", R"("x")");
    // The message names the union only, not why Name refused the text.
    json::text<Either>(R"("!")", "data did not match any variant of untagged enum Either");
}

TEST(Json, TextsThatAreNoJson) {
    // 128 levels are the most that is accepted; the next case adds one.
    const std::string open(128, '[');
    const std::string close(128, ']');
    json::text<json::Value>(open + close, open + close);
    json::text<json::Value>("[" + open + close + "]", "recursion limit exceeded");
    const auto refused = [](std::string_view text, int line, int column, std::string_view reason) {
        json::text<json::Value>(text, "syntax error at line " + std::to_string(line) + ", column " +
                                          std::to_string(column) + ": " + std::string(reason));
    };
    // The length is given because a plain literal would end at the zero byte.
    refused(std::string_view("{}\0x", 4), 1, 3, "unexpected zero byte, as in UTF-16");
    refused("\xEF\xBB\xBF{}", 1, 1, "unexpected byte order mark");
    refused("", 1, 1, "unexpected end of input");
    refused("{}\n\n{}", 3, 1, "unexpected '{'");
    // A carriage return with its line feed counts as one line break.
    refused("{\r\n  \"a\": 1,\r\n}", 3, 1, "unexpected '}'");
    // Column 14 is the line feed itself, after the 13 characters of the second line.
    refused("{\n\"a\": \"secret,\n\"b\": 1}", 2, 14,
            "invalid string: control character U+000A (LF) must be escaped to \\u000A or \\n");
    refused("[\"secret\", secret]", 1, 12, "invalid literal");
    refused("1e400", 1, 5, "invalid number");
    // Includes a lone surrogate, escaped and as raw bytes, and an overlong encoding of zero,
    // beside the usual near misses of JSON.
    for (const std::string_view broken : {"\"\\udc00\"", "\"\xC0\x80\"", "\"\xED\xA0\x80\"", "[1,]", "01",
                                          "nul", "{\"a\":1,}", "\"\t\"", "NaN", "'a'", "[1"}) {
        EXPECT_FALSE(json::read_text<json::Value>(broken)) << broken;
    }
}

TEST(Json, TreesKeepOrderOnlyWhereItCounts) {
    json::Value tree;
    tree["z"] = 1;
    tree["a"]["b"] = "x";
    // Assigning to an existing key keeps its place, so z is still written first.
    tree["z"] = nullptr;
    EXPECT_EQ(*json::write_text(tree), R"({"z":null,"a":{"b":"x"}})");
    tree["l"] = json::Value::Array{1, json::Value::Array{}, json::Value::Object{}};
    EXPECT_EQ(json::write_lines(tree), R"({
  "z": null,
  "a": {
    "b": "x"
  },
  "l": [
    1,
    [],
    {}
  ]
})");
    EXPECT_EQ(*tree.find("a")->find("b")->as<std::string>(), "x");
    // find looks at its own level only; this "b" lies under "a".
    EXPECT_EQ(tree.find("b"), nullptr);
    // A parsed object is sorted by key and the last of equal keys wins, while a record refuses
    // duplicates.
    json::text<json::Value>(R"({"b":1,"a":{"d":1,"c":2,"d":3},"b":2})", R"({"a":{"c":2,"d":3},"b":2})");

    const auto placed = json::read_text<Placed>(R"({"id":"i","size":1,"links":{}})");
    // Going through a tree loses the table's order: the keys come out sorted.
    EXPECT_EQ(*json::write_text(*json::write_tree(*placed)),
              R"({"colour":null,"id":"i","links":{},"points":[1.5],"secret":"s","size":1})");

    const auto value = [](std::string_view text) { return *json::read_text<json::Value>(text); };
    EXPECT_EQ(value(R"({"a":1,"b":[2]})"), value(R"({"b":[2],"a":1})"));
    EXPECT_NE(value("3"), value("3.0"));
    EXPECT_NE(value("[1,2]"), value("[2,1]"));
    // NaN differs from itself here too, although both are written as null.
    EXPECT_NE(json::Value(std::nan("")), json::Value(std::nan("")));
}

TEST(Json, NumbersAndTextsAreWrittenExactly) {
    // A double keeps a mark of its type: 41.0 has its fraction and 1e16 its exponent, so neither
    // is read back as an integer. In texts, the stray byte FF and the cut-off sequence E2 82 each
    // become one U+FFFD, while DEL and the slash stay as they are.
    const std::pair<json::Value, std::string_view> cases[] = {
        {41.0, "41.0"},
        {-0.0, "-0.0"},
        {0.1, "0.1"},
        {1e15, "1000000000000000.0"},
        {1e16, "1e16"},
        {1.5e-7, "1.5e-7"},
        {1e100, "1e100"},
        {std::nan(""), "null"},
        {std::numeric_limits<std::uint64_t>::max(), "18446744073709551615"},
        {std::numeric_limits<std::int64_t>::min(), "-9223372036854775808"},
        {"\"\\/\b\f\n\r\t\x1f\x7fğ😀", "\"\\\"\\\\/\\b\\f\\n\\r\\t\\u001f\x7fğ😀\""},
        {"a\xFFz\xE2\x82", "\"a\uFFFDz\uFFFD\""},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(*json::write_text(value), text);
}

}  // namespace
}  // namespace pelisto
