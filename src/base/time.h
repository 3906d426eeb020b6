#pragma once

#include "base/result.h"

#include <chrono>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::inline base {

// A length of time, to the nanosecond, up to 292 years either way.
using Duration = std::chrono::nanoseconds;

struct InvalidTimestamp {
    std::string_view text() const { return "invalid timestamp"; }
};

// An instant in UTC, to the nanosecond, within the years 0 to 9999: those that RFC 3339 can write.
class Timestamp {
public:
    constexpr Timestamp() = default;  // the start of 1970

    // RFC 3339 with any offset; a space may stand for the T, and white space may follow. Digits of a fraction
    // beyond the ninth are cut off. A leap second is the first moment of the next minute.
    static Result<Timestamp, InvalidTimestamp> parse(std::string_view text);
    static constexpr std::string_view expected = "an RFC 3339 formatted date and time string";

    // In UTC with a "Z", and a fraction of 3, 6 or 9 digits where there is one.
    std::string text() const;

    static constexpr Timestamp earliest() { return {kEarliestSecond, 0}; }
    static constexpr Timestamp latest() { return {kLatestSecond, 999'999'999}; }

    // Nothing where the years end.
    static constexpr std::optional<Timestamp> from_unix(std::int64_t seconds, std::int32_t nanoseconds = 0) {
        if (seconds < kEarliestSecond || seconds > kLatestSecond) return std::nullopt;
        if (nanoseconds < 0 || nanoseconds > 999'999'999) return std::nullopt;
        return Timestamp{seconds, nanoseconds};
    }
    static constexpr std::optional<Timestamp> from_unix_milliseconds(std::int64_t milliseconds) {
        const auto remainder = static_cast<std::int32_t>(milliseconds % 1000);
        return from_unix(floor_divide(milliseconds, 1000),
                         (remainder + (remainder < 0 ? 1000 : 0)) * 1'000'000);
    }

    constexpr std::int64_t unix_seconds() const { return seconds_; }
    constexpr std::int64_t unix_milliseconds() const { return seconds_ * 1000 + nanoseconds_ / 1'000'000; }
    constexpr std::int32_t nanoseconds() const { return nanoseconds_; }

    // Without what is smaller than a microsecond.
    constexpr Timestamp cut_to_microseconds() const { return {seconds_, nanoseconds_ - nanoseconds_ % 1000}; }

    friend constexpr auto operator<=>(const Timestamp&, const Timestamp&) = default;

    // Sums end at earliest() and latest(), differences at the ends of Duration.
    friend Timestamp operator+(Timestamp start, Duration length);
    friend Timestamp operator-(Timestamp start, Duration length);
    friend Duration operator-(Timestamp end, Timestamp start);

private:
    static constexpr std::int64_t kEarliestSecond = -62'167'219'200;
    static constexpr std::int64_t kLatestSecond = 253'402'300'799;

    constexpr Timestamp(std::int64_t seconds, std::int32_t nanoseconds)
        : seconds_(seconds),
          nanoseconds_(nanoseconds) {}

    static constexpr std::int64_t floor_divide(std::int64_t value, std::int64_t divisor) {
        return value / divisor - (value % divisor < 0 ? 1 : 0);
    }

    std::int64_t seconds_ = 0;
    std::int32_t nanoseconds_ = 0;
};

}  // namespace pelisto::inline base
