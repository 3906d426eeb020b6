/*
 * Builds the XML answer to a WebDAV listing in one string. add() appends a response for each file
 * or folder, and finish() closes the document and gives it away. Names are escaped on the way in,
 * while addresses and versions are taken as they are. What isn't known, such as a time of 0, is
 * left out.
 */
#include "folders/dav_listing.h"

#include "base/text.h"
#include "base/time.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <optional>

namespace pelisto::folders {
namespace {

// A single character that XML can't have would make the whole document unreadable.
bool is_for_xml(char32_t code) {
    return !is_control(code) && code != 0xFFFE && code != 0xFFFF;
}

void append_text(std::string& document, std::string_view text) {
    while (!text.empty()) {
        const Character character = first_character(text);
        switch (character.code) {
            case '&': document += "&amp;"; break;
            case '<': document += "&lt;"; break;
            case '>': document += "&gt;"; break;
            default:
                // A character that XML can't have is dropped from the name shown. The file can
                // still be reached, as its address is written separately.
                if (is_for_xml(character.code)) append_utf8(document, character.code);
        }
        text.remove_prefix(character.size);
    }
}

// The text isn't escaped, so that it can be an element itself, like the one for folders. Names
// have to go through append_text().
void append_element(std::string& document, std::string_view name, std::string_view text) {
    document.append("<D:").append(name).append(">").append(text);
    document.append("</D:").append(name).append(">");
}

// 0 means that nobody knows it.
std::optional<Timestamp> known_time(std::uint64_t milliseconds) {
    // A number too large for the signed type becomes negative, and so counts as unknown as well.
    const auto time = static_cast<std::int64_t>(milliseconds);
    return time > 0 ? Timestamp::from_unix_milliseconds(time) : std::nullopt;
}

// The names are in tables because HTTP wants them in English, whatever the locale.
std::string http_date(Timestamp time) {
    using namespace std::chrono;
    static constexpr std::array kDays{"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr std::array kMonths{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                        "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const sys_seconds instant{seconds(time.unix_seconds())};
    // Splits the time into whole days and the rest: 86461 seconds are day 1 and 61 seconds, which
    // gives "Fri, 02 Jan 1970 00:01:01 GMT".
    const auto day = floor<days>(instant);
    const year_month_day date(day);
    const hh_mm_ss clock(instant - day);
    std::array<char, 40> text{};
    std::snprintf(text.data(), text.size(), "%s, %02u %s %04d %02d:%02d:%02d GMT",
                  kDays[weekday(day).c_encoding()], static_cast<unsigned>(date.day()),
                  kMonths[static_cast<unsigned>(date.month()) - 1], static_cast<int>(date.year()),
                  static_cast<int>(clock.hours().count()), static_cast<int>(clock.minutes().count()),
                  static_cast<int>(clock.seconds().count()));
    return text.data();
}

std::string with_offset(std::string utc) {
    // Puts the offset in place of the last character, so "00:00:01Z" becomes "00:00:01+00:00". The
    // text must not be empty.
    utc.replace(utc.size() - 1, 1, "+00:00");
    return utc;
}

}  // namespace

std::string date_of_change(const v1::FolderAttrs& attributes) {
    const auto time = known_time(attributes.modified_ms());
    return time ? http_date(*time) : "";
}

void DavListing::add(std::string_view address, std::string_view name, const v1::FolderAttrs& attributes,
                     std::string_view version) {
    const bool is_folder = attributes.kind() == v1::FolderAttrs::Folder;
    document_.append("<D:response><D:href>").append(address).append(is_folder ? "/" : "");
    document_ += "</D:href><D:propstat><D:prop><D:displayname>";
    append_text(document_, name);
    document_ += "</D:displayname>";
    // Files get this element too, but empty: that is how a client tells them from folders.
    append_element(document_, "resourcetype", is_folder ? "<D:collection/>" : "");
    if (!is_folder) append_element(document_, "getcontentlength", std::to_string(attributes.size()));
    if (const std::string date = date_of_change(attributes); !date.empty()) {
        append_element(document_, "getlastmodified", date);
    }
    if (!version.empty()) append_element(document_, "getetag", version);
    if (const auto created = known_time(attributes.created_ms())) {
        append_element(document_, "creationdate", with_offset(created->text()));
    }
    document_ += "</D:prop><D:status>HTTP/1.1 200 OK</D:status></D:propstat></D:response>";
}

// Moves the document out, so the listing is used up afterwards.
std::string DavListing::finish() && {
    return std::move(document_ += "</D:multistatus>");
}

}  // namespace pelisto::folders
