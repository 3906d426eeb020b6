/*
 * Reads and writes RFC 3339 instants and calculates with them. An instant is a number of whole
 * seconds since 1970, rounded down, and nanoseconds that count forwards from there, before 1970 as
 * well. Reading goes through a Cursor that remembers a failure, so the parts are read in one go
 * and judged afterwards, first by the cursor and then by the calendar. Sums and differences are
 * made in 128 bits, where they can't overflow, and are then brought back into the range of their
 * result.
 */
#include "base/time.h"

#include "base/text.h"

#include <charconv>
#include <limits>

namespace pelisto::inline base {
namespace {

__extension__ using Wide = __int128;  // nanoseconds of the whole calendar need 69 bits

constexpr std::int64_t kDay = 86'400;
constexpr Wide kSecond = 1'000'000'000;

// Reads a text from the left; once something is missing it stays failed.
class Cursor {
public:
    explicit Cursor(std::string_view text) : rest_(text) {}

    // Takes exactly that many digits; a missing one counts as 0 and leaves the cursor failed. Only
    // the upper end is checked here: month 0 passes and is left to the calendar.
    std::int32_t number(std::size_t digits, std::int32_t highest) {
        std::int32_t value = 0;
        for (std::size_t i = 0; i < digits; ++i) value = value * 10 + digit();
        if (value > highest) failed_ = true;
        return value;
    }

    char one_of(std::string_view characters) {
        // After a failure nothing more is taken, so a later part can't match by chance and hide
        // it.
        if (failed_ || rest_.empty() || !characters.contains(rest_.front())) {
            failed_ = true;
            return '\0';
        }
        const char found = rest_.front();
        rest_.remove_prefix(1);
        return found;
    }

    // The digits after a point, as nanoseconds; 0 without a point.
    std::int32_t fraction() {
        if (failed_ || !rest_.starts_with('.')) return 0;
        rest_.remove_prefix(1);
        // A point must be followed by a digit, so ".Z" fails here.
        std::int32_t value = digit();
        std::int32_t unit = 100'000'000;
        value *= unit;
        while (!failed_ && !rest_.empty() && rest_.front() >= '0' && rest_.front() <= '9') {
            // The ninth digit has the unit 1 and the tenth the unit 0, so further digits are read
            // but add nothing: .2500000009 gives 250'000'000.
            unit /= 10;
            value += digit() * unit;
        }
        return value;
    }

    bool at_end() const { return !failed_ && trim(rest_).empty(); }

private:
    std::int32_t digit() {
        const char found = one_of("0123456789");
        return failed_ ? 0 : found - '0';
    }

    std::string_view rest_;
    bool failed_ = false;
};

Wide since_1970(const Timestamp& time) {
    return Wide{time.unix_seconds()} * kSecond + time.nanoseconds();
}

Timestamp within_calendar(Wide nanoseconds) {
    // Both ends are dealt with before the division. What remains lies inside the calendar, so
    // from_unix below has a value to give.
    if (nanoseconds <= since_1970(Timestamp::earliest())) return Timestamp::earliest();
    if (nanoseconds >= since_1970(Timestamp::latest())) return Timestamp::latest();
    Wide seconds = nanoseconds / kSecond;
    // Division rounds towards zero, which is a second too late before 1970: -1 nanosecond gives
    // second 0, then -1, with 999'999'999 nanoseconds left over.
    if (nanoseconds % kSecond < 0) --seconds;
    return *Timestamp::from_unix(static_cast<std::int64_t>(seconds),
                                 static_cast<std::int32_t>(nanoseconds - seconds * kSecond));
}

// Fills up with zeros to the width but never cuts. The value must not be negative, or the minus
// would stand behind the zeros.
void append_digits(std::string& text, std::int64_t value, std::size_t width) {
    char digits[20];
    const auto end = std::to_chars(std::begin(digits), std::end(digits), value).ptr;
    const auto count = static_cast<std::size_t>(end - digits);
    if (count < width) text.append(width - count, '0');
    text.append(digits, count);
}

}  // namespace

Result<Timestamp, InvalidTimestamp> Timestamp::parse(std::string_view text) {
    const auto invalid = std::unexpected(InvalidTimestamp{});
    Cursor in(text);
    const std::int32_t year = in.number(4, 9999);
    in.one_of("-");
    const std::int32_t month = in.number(2, 12);
    in.one_of("-");
    const std::int32_t day = in.number(2, 31);
    in.one_of("Tt ");
    const std::int64_t hour = in.number(2, 23);
    in.one_of(":");
    const std::int64_t minute = in.number(2, 59);
    in.one_of(":");
    // 60 is let through for leap seconds; whether one may stand there is decided once the offset
    // is known.
    const std::int32_t second = in.number(2, 60);
    const std::int32_t nanoseconds = in.fraction();
    const char zone = in.one_of("Zz+-");
    std::int64_t offset = 0;
    if (zone == '+' || zone == '-') {
        offset = std::int64_t{in.number(2, 23)} * 3600;
        in.one_of(":");
        offset += std::int64_t{in.number(2, 59)} * 60;
        if (zone == '-') offset = -offset;
    }
    // The first look at the cursor's failures: until here, numbers may be zeros that stand for
    // missing digits.
    if (!in.at_end()) return invalid;

    const std::chrono::year_month_day date{std::chrono::year{year},
                                           std::chrono::month{static_cast<unsigned>(month)},
                                           std::chrono::day{static_cast<unsigned>(day)}};
    // Rejects what the single limits let through, such as day 0 or February 29 of 2025.
    if (!date.ok()) return invalid;
    const std::int64_t days = std::chrono::sys_days{date}.time_since_epoch().count();
    // The offset is taken away to get UTC: 01:00 at +03:30 is 21:30 of the day before.
    const std::int64_t seconds = days * kDay + hour * 3600 + minute * 60 + second - offset;
    // Second 60 has already run over into the next minute, which must be the start of a day in
    // UTC. 01:59:60+02:00 comes to 00:00:00 and passes; 09:30:60Z comes to 09:31:00 and doesn't.
    const bool misplaced_leap_second = second == 60 && floor_divide(seconds, kDay) * kDay != seconds;
    if (misplaced_leap_second) return invalid;
    const auto time = from_unix(seconds, nanoseconds);
    // An offset can lead out of the calendar: year 0 begins a minute too late for
    // 0000-01-01T00:00:00+00:01.
    if (!time) return invalid;
    return *time;
}

std::string Timestamp::text() const {
    // Rounded down, so that the second of the day is 0 to 86'399 before 1970, too: second -1 is
    // second 86'399 of day -1.
    const std::int64_t days = floor_divide(seconds_, kDay);
    const std::int64_t second = seconds_ - days * kDay;
    const std::chrono::year_month_day date{std::chrono::sys_days{std::chrono::days{days}}};
    std::string text;
    text.reserve(30);
    append_digits(text, static_cast<int>(date.year()), 4);
    text += '-';
    append_digits(text, static_cast<unsigned>(date.month()), 2);
    text += '-';
    append_digits(text, static_cast<unsigned>(date.day()), 2);
    text += 'T';
    append_digits(text, second / 3600, 2);
    text += ':';
    append_digits(text, second / 60 % 60, 2);
    text += ':';
    append_digits(text, second % 60, 2);
    if (nanoseconds_ != 0) {
        text += '.';
        // Takes the shortest of the three widths that loses nothing: 250'000'000 becomes .250, and
        // 1000 becomes .000001.
        if (nanoseconds_ % 1'000'000 == 0) {
            append_digits(text, nanoseconds_ / 1'000'000, 3);
        } else if (nanoseconds_ % 1000 == 0) {
            append_digits(text, nanoseconds_ / 1000, 6);
        } else {
            append_digits(text, nanoseconds_, 9);
        }
    }
    text += 'Z';
    return text;
}

Timestamp operator+(Timestamp start, Duration length) {
    return within_calendar(since_1970(start) + length.count());
}

// Not written as a sum with -length, because Duration::min() has no counterpart in 64 bits.
Timestamp operator-(Timestamp start, Duration length) {
    return within_calendar(since_1970(start) - length.count());
}

Duration operator-(Timestamp end, Timestamp start) {
    // Instants can lie nearly 10'000 years apart, far more than a Duration holds, so the ends are
    // tested before the cast.
    const Wide difference = since_1970(end) - since_1970(start);
    if (difference > Duration::max().count()) return Duration::max();
    if (difference < Duration::min().count()) return Duration::min();
    return Duration{static_cast<std::int64_t>(difference)};
}

}  // namespace pelisto::inline base
