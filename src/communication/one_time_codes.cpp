#include "communication/one_time_codes.h"

#include "base/text.h"
#include "communication/pattern.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <utility>

namespace pelisto::communication {
namespace {

constexpr std::size_t kLongestText = 32'768;  // these three in UTF-16 units
constexpr std::size_t kLongestLabel = 40;
constexpr std::size_t kWidestGap = 48;
constexpr std::uint64_t kClockErrorMs = 120'000;
constexpr std::size_t kMostOffers = 32;

struct Patterns {
    Pattern word{R"([\p{L}\p{N}]+)"};
    Pattern token{R"([A-Za-z0-9]+)"};
    Pattern keyword{R"((?i)\A(?:kod(?:u|unuz|unuzun|unuzu|unuzdur)?|doğrulama|dogrulama)"
                    R"(|şifre(?:niz|si|nizi)?|sifre(?:niz|si|nizi)?)"
                    R"(|code|verification|otp|passcode|password)\z)"};
    // Phone numbers, dates, fractions and sums of money.
    Pattern excluded{R"((?i)(?:\+?[0-9][0-9 ()-]{8,}[0-9]))"
                     R"(|(?:[0-9]{1,4}[./-][0-9]{1,2}[./-][0-9]{1,4}))"
                     R"(|(?:[0-9]+[.,][0-9]+))"
                     R"(|(?:[0-9]+\s*(?:TL|TRY|EUR|USD|GBP|lira|dollars?)))"
                     R"(|(?:(?:[$€£]|USD|EUR|GBP|TRY)\s*[0-9]+))"};
    // What announces the number of an order, an account and the like, at the end of a text.
    Pattern reference{R"((?i)(?:sipariş|siparis|order|tracking|takip|telefon|phone|müşteri|musteri|customer)"
                      R"(|hesap|account|kart|card|tutar|amount)\s*)"
                      R"((?:numara(?:sı|si|nız|niz)?|number|no|id|kod(?:u)?|code)?\s*[:#=\-]?\s*\z)"};
};
const Patterns& patterns() {
    static const Patterns kPatterns;
    return kPatterns;
}

// The longest end of a text that has at most so many units.
std::string_view last_units(std::string_view text, std::size_t limit) {
    std::size_t start = text.size();
    for (std::size_t units = 0; start > 0;) {
        std::size_t before = start - 1;
        while (before > 0 && (static_cast<std::uint8_t>(text[before]) & 0xC0) == 0x80) --before;
        units += start - before == 4 ? 2 : 1;
        if (units > limit) break;
        start = before;
    }
    return text.substr(start);
}

bool is_narrow(std::string_view gap) {
    return gap.size() <= 3 * kWidestGap && gap.find_first_of("\n.!?") == std::string_view::npos &&
           utf16_length(gap) <= kWidestGap;
}

// One text, while its code is looked for. Its pieces are in order and don't overlap, so that only those next
// to a token matter.
class Search {
public:
    explicit Search(std::string_view text) : text_(text) {
        for (const Piece& word : patterns().word.find_all(text)) {
            if (patterns().keyword.find(word.of(text))) keywords_.push_back(word);
        }
        if (!keywords_.empty()) excluded_ = patterns().excluded.find_all(text);
    }

    bool has_keywords() const { return !keywords_.empty(); }

    bool is_code(const Piece& token) const {
        return !is_excluded(token) && is_announced(token) &&
               !patterns().reference.find(last_units(text_.substr(0, token.start), kLongestLabel));
    }

private:
    static auto first_ending_after(const std::vector<Piece>& pieces, std::size_t place) {
        return std::ranges::upper_bound(pieces, place, {}, &Piece::end);
    }

    bool is_excluded(const Piece& token) const {
        const auto next = first_ending_after(excluded_, token.start);
        return next != excluded_.end() && next->start < token.end;
    }

    // Keywords have no digits and tokens do, so neither is within the other.
    bool is_announced(const Piece& token) const {
        const auto next = first_ending_after(keywords_, token.start);
        const auto between = [&](std::size_t start, std::size_t end) {
            return is_narrow(text_.substr(start, end - start));
        };
        return (next != keywords_.begin() && between(std::prev(next)->end, token.start)) ||
               (next != keywords_.end() && between(token.end, next->start));
    }

    std::string_view text_;
    std::vector<Piece> keywords_;
    std::vector<Piece> excluded_;
};

}  // namespace

std::string_view OneTimeCodeExtractor::extract(std::string_view text) {
    if (text.size() > 3 * kLongestText || !is_utf8(text) || utf16_length(text) > kLongestText) return {};
    const Search search(text);
    if (!search.has_keywords()) return {};
    std::string_view code;
    for (const Piece& token : patterns().token.find_all(text)) {
        const std::string_view candidate = token.of(text);
        if (!valid_code(candidate) || candidate == code || !search.is_code(token)) continue;
        if (!code.empty()) return {};
        code = candidate;
    }
    return code;
}

bool valid_code(std::string_view code) {
    const auto is_digit = [](char each) { return each >= '0' && each <= '9'; };
    const auto is_letter = [](char each) {
        return (each >= 'a' && each <= 'z') || (each >= 'A' && each <= 'Z');
    };
    return code.size() >= 4 && code.size() <= 8 && std::ranges::any_of(code, is_digit) &&
           std::ranges::all_of(code, [&](char each) { return is_digit(each) || is_letter(each); });
}

Result<bool, CodeRejection> OfferedCodes::admit(const model::DeviceId& device, const v1::OneTimeCode& code,
                                                std::uint64_t now_ms) {
    constexpr auto kLatest = static_cast<std::uint64_t>(std::numeric_limits<std::int64_t>::max());
    const std::uint64_t received = code.received_at_ms();
    const std::uint64_t expires = code.expires_at_ms();
    if (now_ms > std::numeric_limits<std::uint64_t>::max() - kCodeLifeMs ||
        received > kLatest - kCodeLifeMs || expires != received + kCodeLifeMs)
        return std::unexpected(CodeRejection::BadWindow);
    if (received > now_ms && received - now_ms > kClockErrorMs)
        return std::unexpected(CodeRejection::TooEarly);
    if (now_ms > expires && now_ms - expires > kClockErrorMs) return std::unexpected(CodeRejection::TooLate);

    std::deque<Entry>& entries = devices_[device];
    const auto has_same_name = [&](const Entry& entry) {
        return entry.offer->code() == code.code() && entry.offer->origin() == code.origin();
    };
    const bool is_known = std::ranges::any_of(entries, [&](const Entry& entry) {
        return has_same_name(entry) && entry.offer->notification_key() == code.notification_key() &&
               entry.sender_received_at_ms == received;
    });
    if (is_known) return false;
    std::erase_if(entries, has_same_name);
    if (entries.size() == kMostOffers) entries.pop_front();
    v1::OneTimeCode offer = code;
    offer.set_received_at_ms(now_ms);
    offer.set_expires_at_ms(now_ms + kCodeLifeMs);
    entries.push_back({std::move(offer), async::MonoClock::now(), received});
    return true;
}

bool OfferedCodes::retain(const std::function<bool(const model::DeviceId& device)>& keeps) {
    const async::Instant now = async::MonoClock::now();
    const auto is_over = [&](const Entry& entry) {
        return now - entry.admitted_at >= std::chrono::milliseconds(kCodeLifeMs);
    };
    std::size_t dropped = 0;
    for (auto& [device, entries] : devices_) {
        dropped += keeps(device) ? std::erase_if(entries, is_over) : std::exchange(entries, {}).size();
    }
    std::erase_if(devices_, [](const auto& device) { return device.second.empty(); });
    return dropped > 0;
}

OfferedCodes::ByDevice OfferedCodes::snapshot() const {
    ByDevice all;
    for (const auto& [device, entries] : devices_) {
        for (const Entry& entry : entries) all[device].push_back(entry.offer);
    }
    return all;
}

}  // namespace pelisto::communication
