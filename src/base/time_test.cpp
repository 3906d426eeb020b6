/*
 * Checks that instants are read, written and calculated with exactly, up to both ends of the
 * calendar. Texts go through parse and back through text(); sums, differences and milliseconds are
 * tried before 1970 and at the limits, where rounding and overflow would show.
 */
#include "base/time.h"

#include <gtest/gtest.h>

namespace pelisto {
namespace {

using namespace std::chrono_literals;

// value() throws if the text can't be read, so a mistyped time ends the test instead of being
// compared.
Timestamp time(std::string_view text) {
    return Timestamp::parse(text).value();
}

TEST(Timestamp, ReadsAndWritesRfc3339) {
    // What is read, and what is written for it. The offsets lead across a day's end in both
    // directions, and both leap seconds fall on midnight in UTC, the second one only through its
    // offset.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"2025-03-01T09:30:00Z", "2025-03-01T09:30:00Z"},
        {"2025-03-01t09:30:00.2500000009z", "2025-03-01T09:30:00.250Z"},
        {"2025-03-01 01:00:00.000001+03:30 \t", "2025-02-28T21:30:00.000001Z"},
        {"2024-02-29T23:59:59.999999999-00:01", "2024-03-01T00:00:59.999999999Z"},
        {"2016-12-31T23:59:60.5Z", "2017-01-01T00:00:00.500Z"},
        {"2017-01-01T01:59:60+02:00", "2017-01-01T00:00:00Z"},
        {"0000-01-01T00:00:00Z", "0000-01-01T00:00:00Z"},
        {"1492-10-12T07:00:00.001Z", "1492-10-12T07:00:00.001Z"},
        {"9999-12-31T23:59:59.999999999Z", "9999-12-31T23:59:59.999999999Z"},
    };
    for (const auto& [in, out] : cases) {
        const auto parsed = Timestamp::parse(in);
        ASSERT_TRUE(parsed) << in;
        EXPECT_EQ(parsed->text(), out);
    }
    // Among them are a leap second in the middle of a day, a point without digits, an offset
    // without its colon, two offsets that lead out of the calendar and, at the end, a full-width
    // digit.
    for (const std::string_view broken :
         {"", "2025-03-01", "2025-03-01T09:30:00", "2025-02-29T00:00:00Z", "2025-13-01T00:00:00Z",
          "2025-00-10T00:00:00Z", "2025-03-01T24:00:00Z", "2025-03-01T09:60:00Z", "2025-03-01T09:30:60Z",
          "2025-03-01T09:30:00.Z", "2025-03-01T09:30:00+0100", "2025-03-01T09:30:00Zx", "25-03-01T09:30:00Z",
          "2025-03-01T09:30:00+24:00", "0000-01-01T00:00:00+00:01", "9999-12-31T23:59:59-00:01",
          "+2025-03-01T09:30:00Z", "2025-03-0１T09:30:00Z"}) {
        EXPECT_FALSE(Timestamp::parse(broken)) << broken;
    }
}

TEST(Timestamp, CalculatesToTheNanosecondAndEndsWhereTheCalendarEnds) {
    const Timestamp old = time("1492-10-12T07:00:00Z");
    const Timestamp now = time("2025-03-01T09:30:00.000000001Z");
    EXPECT_EQ(now - time("2025-03-01T09:20:00Z"), 10min + 1ns);
    EXPECT_EQ(time("2025-03-01T09:20:00Z") - now, -10min - 1ns);
    // A nanosecond before a full second has to borrow from the seconds, which are negative here.
    EXPECT_EQ(old - 1ns, time("1492-10-12T06:59:59.999999999Z"));
    EXPECT_EQ((old + 1ns).text(), "1492-10-12T07:00:00.000000001Z");
    // Some 532 years lie between the two, so the differences stop at the ends of Duration.
    EXPECT_EQ(now - old, Duration::max());
    EXPECT_EQ(old - now, Duration::min());
    EXPECT_EQ(Timestamp::latest() + 1ns, Timestamp::latest());
    EXPECT_EQ(Timestamp::earliest() - 1h, Timestamp::earliest());
    // Taking away a negative length goes forwards, here by one that can't be negated in 64 bits.
    EXPECT_EQ(Timestamp::latest() - Duration::min(), Timestamp::latest());
    EXPECT_LT(old, now);

    // Second -1 and 999 milliseconds: rounding towards zero would leave a negative fraction.
    EXPECT_EQ(Timestamp::from_unix_milliseconds(-1)->text(), "1969-12-31T23:59:59.999Z");
    EXPECT_EQ(Timestamp::from_unix_milliseconds(-1)->unix_milliseconds(), -1);
    // The last whole millisecond is .999, which is 999'999 nanoseconds before latest().
    EXPECT_EQ(Timestamp::from_unix_milliseconds(253'402'300'799'999), Timestamp::latest() - 999'999ns);
    // One millisecond more would be the start of the year 10000.
    EXPECT_FALSE(Timestamp::from_unix_milliseconds(253'402'300'800'000));
    EXPECT_FALSE(Timestamp::from_unix_milliseconds(std::numeric_limits<std::int64_t>::min()));
    EXPECT_EQ(now.cut_to_microseconds(), time("2025-03-01T09:30:00Z"));
}

}  // namespace
}  // namespace pelisto
