#pragma once

#include "base/bytes.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include <pelisto/v1/phone.pb.h>

// What makes a message about calls, text messages, contacts or notifications a good one. Whoever receives one
// that isn't refuses it whole.
namespace pelisto::communication {

// Limits count UTF-16 units, of the text with all its white space.
bool is_within(std::string_view text, std::size_t limit);
// The same for a text that has to say something.
bool required(std::string_view text, std::size_t limit);

bool is_opaque_id(std::string_view text);  // 32 digits, 0 to 9 and a to f
bool hex_digest(std::string_view text);    // 64 of them

inline constexpr std::size_t kLongestId = 128;
inline constexpr std::size_t kLongestReply = 16'000;
inline constexpr std::size_t kLongestPageToken = 1024;
inline constexpr int kLongestConversation = 10;  // messages in a notification

bool valid_call(const v1::CallState& call);
bool valid_command(const v1::CallCommand& command);
bool valid_dial(const v1::CallDialRequest& request);
bool valid_send(const v1::SmsSend& request);
bool valid_threads(const v1::SmsThreadsRequest& request);
bool valid_contacts(const v1::ContactsSearchRequest& request);
bool valid_history(const v1::CallHistoryRequest& request);
bool valid_icon(const v1::AppIcon& icon);
bool valid_notification(const v1::NotificationPosted& notification);

// Random, and known to this device alone.
using NotificationSalt = std::array<std::uint8_t, 32>;

// By which peers know a notification of this device. It tells them nothing of the machine's own key.
std::string notification_key(const NotificationSalt& salt, std::string_view source_key);

// Whether both are the same message to the person, as when an app is on two devices: the same app, title and
// text, within two minutes.
bool duplicates(const v1::NotificationPosted& one, const v1::NotificationPosted& other);

}  // namespace pelisto::communication
