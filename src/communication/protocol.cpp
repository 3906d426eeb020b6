/*
 * Tests messages field by field, and makes and compares what identifies a notification. The valid_
 * functions read their message and answer yes or no, so a caller can refuse it before anything has
 * changed. Texts go through is_within or required, numbers through is_between, and an icon also
 * has to bear the digest of its own bytes as its id. notification_key turns a source key into an
 * id of the form that valid_notification demands.
 */
#include "communication/protocol.h"

#include "base/digest.h"
#include "base/text.h"

#include <algorithm>
#include <set>
#include <span>

namespace pelisto::communication {
namespace {

constexpr std::size_t kLongestNumber = 256;
constexpr std::size_t kLongestPackage = 512;
constexpr std::size_t kLongestQuery = 512;
constexpr std::size_t kLargestPhoto = 128 << 10;
constexpr std::size_t kSmallestIcon = 33;  // the signature and the header of a PNG
constexpr std::size_t kLargestIcon = 256 << 10;
constexpr std::uint32_t kWidestIcon = 128;
constexpr std::uint64_t kSameMomentMs = 120'000;

// Signed and wide, so that a negative phase or action stays negative and fails, while a 32-bit
// unsigned limit still fits.
constexpr bool is_between(std::int64_t value, std::int64_t first, std::int64_t last) {
    return first <= value && value <= last;
}
constexpr bool is_page(std::uint32_t limit) {
    return is_between(limit, 1, 100);
}

std::uint32_t big_endian(std::string_view bytes) {
    std::uint32_t value = 0;
    // The cast keeps a byte from 0x80 up from being widened as a negative number where char is
    // signed. The bytes 00 00 00 80 give 128.
    for (const char byte : bytes.substr(0, 4)) value = value << 8 | static_cast<std::uint8_t>(byte);
    return value;
}

}  // namespace

// A unit takes one to three bytes, so that most texts need not be counted.
bool is_within(std::string_view text, std::size_t limit) {
    // With a limit of 128, a text of 128 bytes passes and one of 385 fails uncounted; 64
    // characters of four bytes each are counted, and their 128 units just pass.
    return text.size() <= limit || (text.size() <= 3 * limit && utf16_length(text) <= limit);
}

bool required(std::string_view text, std::size_t limit) {
    // The limit applies before trimming, so white space around a text uses it up too.
    return is_within(text, limit) && !trim(text).empty();
}

bool is_opaque_id(std::string_view text) {
    return lower_hex(text, 32);
}

bool hex_digest(std::string_view text) {
    return lower_hex(text, 64);
}

bool valid_call(const v1::CallState& call) {
    return required(call.call_id(), kLongestId) && is_between(call.phase(), 1, 5) &&
           call.contact_photo().size() <= kLargestPhoto;
}

bool valid_command(const v1::CallCommand& command) {
    // With another action the limit is 0, so a reply text has to be empty there. With this one it
    // may be empty or blank as well, since is_within asks for no content.
    const bool may_reply = command.action() == v1::CallCommand::ReplyWithText;
    return required(command.call_id(), kLongestId) && is_between(command.action(), 1, 8) &&
           is_within(command.reply_text(), may_reply ? kLongestReply : 0);
}

bool valid_dial(const v1::CallDialRequest& request) {
    return required(request.request_id(), kLongestId) && required(request.number(), kLongestNumber) &&
           (!request.has_sim_label() || required(request.sim_label(), kLongestId));
}

bool valid_send(const v1::SmsSend& request) {
    return required(request.request_id(), kLongestId) && required(request.address(), kLongestNumber) &&
           required(request.body(), kLongestReply) && is_within(request.sim_label(), kLongestId);
}

bool valid_threads(const v1::SmsThreadsRequest& request) {
    return required(request.request_id(), kLongestId) && is_page(request.thread_limit()) &&
           is_page(request.messages_per_thread());
}

bool valid_contacts(const v1::ContactsSearchRequest& request) {
    if (!required(request.request_id(), kLongestId)) return false;
    switch (request.selection_case()) {
        case v1::ContactsSearchRequest::kQuery:
            return is_page(request.limit()) && is_within(request.query(), kLongestQuery) &&
                   is_within(request.page_token(), kLongestPageToken);
        case v1::ContactsSearchRequest::kOwnContact:
            // A limit of 0 or 1 will do, for there is one owner and no further page.
            return request.own_contact() && request.page_token().empty() && request.limit() <= 1;
        case v1::ContactsSearchRequest::SELECTION_NOT_SET: break;
    }
    return false;
}

bool valid_history(const v1::CallHistoryRequest& request) {
    return required(request.request_id(), kLongestId) && is_page(request.limit()) &&
           is_within(request.page_token(), kLongestPageToken);
}

bool valid_icon(const v1::AppIcon& icon) {
    // The length is given because the literal contains zero bytes, at the first of which the view
    // would otherwise end.
    static constexpr std::string_view kHeader("\x89PNG\r\n\x1A\n\0\0\0\rIHDR", 16);
    const std::string_view png = icon.png();
    // The size comes first: substr throws when it starts beyond the end, and 33 bytes cover the
    // width at 16 and the height at 20. The digest, which reads the whole picture, comes last.
    return is_between(static_cast<std::int64_t>(png.size()), kSmallestIcon, kLargestIcon) &&
           png.starts_with(kHeader) && is_between(big_endian(png.substr(16)), 1, kWidestIcon) &&
           is_between(big_endian(png.substr(20)), 1, kWidestIcon) &&
           icon.app_icon_id() == to_hex(sha256(bytes_of(png)));
}

bool valid_notification(const v1::NotificationPosted& notification) {
    if (!is_opaque_id(notification.key()) || !required(notification.package_name(), kLongestPackage) ||
        notification.conversation_size() > kLongestConversation)
        return false;
    // The views point into the notification, which outlives the set. A second action with the same
    // id isn't inserted, and that makes the notification a bad one.
    std::set<std::string_view> ids;
    const bool actions_are_good = std::ranges::all_of(notification.actions(), [&](const auto& action) {
        return required(action.id(), kLongestId) && ids.insert(action.id()).second;
    });
    return actions_are_good && (notification.app_icon_id().empty() || hex_digest(notification.app_icon_id()));
}

std::string notification_key(const NotificationSalt& salt, std::string_view source_key) {
    Bytes salted(salt.begin(), salt.end());
    salted.insert(salted.end(), source_key.begin(), source_key.end());
    const Sha256 digest = sha256(salted);
    // Half of the digest, 16 bytes, gives the 32 digits that is_opaque_id accepts. Another salt
    // changes the key of the same notification.
    return to_hex(std::span(digest).first(16));
}

bool duplicates(const v1::NotificationPosted& one, const v1::NotificationPosted& other) {
    // Sorted first, because the times are unsigned and a negative difference would wrap to a huge
    // one. Times of 0 and 120,000 are still the same moment, 0 and 120,001 are not.
    const std::uint64_t first = std::min(one.posted_at_ms(), other.posted_at_ms());
    const std::uint64_t last = std::max(one.posted_at_ms(), other.posted_at_ms());
    return last - first <= kSameMomentMs && one.package_name() == other.package_name() &&
           one.title() == other.title() && one.text() == other.text();
}

}  // namespace pelisto::communication
