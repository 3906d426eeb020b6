/*
 * Runs small JSON texts through the translation and compares the text that comes out, so that each
 * case shows exactly what is stored or read. A refusal is turned into its name, which lets good
 * and bad cases share one table. The last test compares whole documents that differ only in how
 * they are written, and then some that really differ.
 */
#include "cloud/typed_value.h"

#include <gtest/gtest.h>

namespace pelisto::cloud::documents {
namespace {

// Calls value() without a check, so that a slip in a case's own JSON stops the test and doesn't
// pass for a refusal.
json::Value tree(std::string_view text) {
    return json::read_text<json::Value>(text).value();
}

// The fields are a sorted map, so the expected texts have the root's names in alphabetical order:
// "b" before "a" comes out as "a" before "b". Maps further down keep the order they were given.
std::string encoded(std::string_view text) {
    const auto fields = encode_fields(tree(text));
    return fields ? json::write_text(*fields).value() : fields.error().debug_text();
}

// The fields have to be readable JSON in any case; only what decode_fields makes of them is under
// test.
std::string decoded(std::string_view text) {
    const auto object = decode_fields(json::read_text<DocumentFields>(text).value());
    return object ? json::write_text(*object).value() : object.error().debug_text();
}

TEST(TypedValue, TellsTypesAndTimesOnTheWayOut) {
    struct Case {
        std::string_view bare;
        std::string_view expected;
    };
    // 9223372036854775807 is the largest signed 64-bit integer, and one more has to be refused
    // rather than rounded to a double. The time with +02:00 shows two changes at once: 10:00
    // becomes 08:00 in UTC, and the seventh digit of its fraction is cut off.
    const Case cases[] = {
        {R"({"b":[true,-42,"x"],"a":{}})",
         R"({"a":{"mapValue":{"fields":{}}},"b":{"arrayValue":{"values":[{"booleanValue":true},)"
         R"({"integerValue":"-42"},{"stringValue":"x"}]}}})"},
        {R"({"lat":41.0,"none":null,"empty":[]})",
         R"({"empty":{"arrayValue":{"values":[]}},"lat":{"doubleValue":41.0},"none":{"nullValue":null}})"},
        {R"({"n":9223372036854775807})", R"({"n":{"integerValue":"9223372036854775807"}})"},
        {R"({"n":9223372036854775808})", "InvalidData"},

        // The same text is a time or not, by where it stands.
        {R"({"at":"2025-03-01T10:00:00Z","observedAt":"2025-03-01T10:00:00.1234567+02:00"})",
         R"({"at":{"stringValue":"2025-03-01T10:00:00Z"},)"
         R"("observedAt":{"timestampValue":"2025-03-01T08:00:00.123456Z"}})"},
        {R"({"lastLocation":{"at":"2025-03-01 10:00:00Z","observedAt":"x","in":{"at":"x"}}})",
         R"({"lastLocation":{"mapValue":{"fields":{"at":{"timestampValue":"2025-03-01T10:00:00.000000Z"},)"
         R"("in":{"mapValue":{"fields":{"at":{"stringValue":"x"}}}},"observedAt":{"stringValue":"x"}}}}})"},
        {R"({"in":{"lastLocation":{"at":"x"}},"shownAt":null})",
         R"({"in":{"mapValue":{"fields":{"lastLocation":{"mapValue":{"fields":{"at":{"stringValue":"x"}}}}}}},)"
         R"("shownAt":{"nullValue":null}})"},
        {R"({"observedAt":"today"})", "InvalidData"},
        {R"({"observedAt":5})", "InvalidData"},
        {R"([])", "InvalidData"},
    };
    for (const Case& each : cases) EXPECT_EQ(encoded(each.bare), each.expected) << each.bare;
}

TEST(TypedValue, ReadsOnlyWhatFits) {
    struct Case {
        std::string_view typed;
        std::string_view expected;
    };
    // Forms that are accepted though encode_fields writes others: maps and lists without content,
    // a double without a fraction, an integer with a plus or as a JSON number. Times keep their
    // nine digits and their offset, since decoding doesn't rewrite them.
    const Case cases[] = {
        {R"({"a":{"mapValue":{}},"b":{"arrayValue":{}},"c":{"doubleValue":3},"d":{"integerValue":"+7"},)"
         R"("e":{"integerValue":-7}})",
         R"({"a":{},"b":[],"c":3.0,"d":7,"e":-7})"},
        {R"({"createdAt":{"timestampValue":"2025-03-01T10:00:00.123456789+02:00"},"shownAt":{"nullValue":null}})",
         R"({"createdAt":"2025-03-01T10:00:00.123456789+02:00","shownAt":null})"},
        {R"({"lastLocation":{"mapValue":{"fields":{"at":{"timestampValue":"2025-03-01T10:00:00Z"}}}}})",
         R"({"lastLocation":{"at":"2025-03-01T10:00:00Z"}})"},
    };
    for (const Case& each : cases) EXPECT_EQ(decoded(each.typed), each.expected) << each.typed;

    // Each text has a single fault, so that no other check can hide a missing one.
    // 9223372036854775808 is one too many for a signed integer, and the times are good ones that
    // stand in the wrong place or under the wrong type.
    for (const std::string_view wrong : {
             R"({"a":"bare"})",
             R"({"a":{}})",
             R"({"a":{"stringValue":"x","nullValue":null}})",
             R"({"a":{"referenceValue":"x"}})",
             R"({"a":{"nullValue":0}})",
             R"({"a":{"booleanValue":"true"}})",
             R"({"a":{"doubleValue":"3"}})",
             R"({"a":{"integerValue":"1.5"}})",
             R"({"a":{"integerValue":"+-5"}})",
             R"({"a":{"integerValue":"9223372036854775808"}})",
             R"({"a":{"integerValue":""}})",
             R"({"a":{"mapValue":{"fields":[]}}})",
             R"({"a":{"arrayValue":{"values":{}}}})",
             R"({"a":{"timestampValue":"2025-03-01T10:00:00Z"}})",
             R"({"createdAt":{"stringValue":"2025-03-01T10:00:00Z"}})",
             R"({"createdAt":{"timestampValue":"today"}})",
             R"({"in":{"arrayValue":{"values":[{"timestampValue":"2025-03-01T10:00:00Z"}]}}})",
         }) {
        EXPECT_EQ(decoded(wrong), "InvalidData") << wrong;
    }
}

TEST(TypedValue, MeansTheSameHoweverItIsWritten) {
    const auto fields = [](std::string_view text) { return json::read_text<DocumentFields>(text).value(); };
    // Has an empty list and a null, which the texts below leave out, and a fraction of a second,
    // which some of them lack.
    const DocumentFields written = fields(
        R"({"capabilities":{"arrayValue":{"values":[]}},"createdAt":{"timestampValue":"2025-03-01T10:00:00.250000Z"},)"
        R"("customName":{"nullValue":null},"tiles":{"mapValue":{"fields":{"x":{"integerValue":"2"},)"
        R"("y":{"integerValue":"3"}}}}})");
    // The members are in another order, and one integer is a JSON number. The comma in front and
    // the last brace complete the start below.
    const std::string tiles =
        R"(,"tiles":{"mapValue":{"fields":{"y":{"integerValue":3},"x":{"integerValue":"2"}}}}})";
    // All are the same second: 12:00:00.25+02:00 is 10:00:00.25 in UTC.
    for (const char* time : {"10:00:00.250Z", "10:00:00.250000000Z", "10:00:00Z", "12:00:00.25+02:00"}) {
        const std::string start =
            R"({"createdAt":{"timestampValue":"2025-03-01T)" + std::string(time) + "\"}";
        EXPECT_TRUE(say_the_same(fields(start + tiles), written)) << time;
        // Without the tiles it isn't the same, since only what is empty may be left out.
        EXPECT_FALSE(say_the_same(fields(start + "}"), written));
    }
    // A whole second of difference counts, unlike a fraction.
    EXPECT_FALSE(
        say_the_same(fields(R"({"createdAt":{"timestampValue":"2025-03-01T10:00:01Z"})" + tiles), written));
}

}  // namespace
}  // namespace pelisto::cloud::documents
