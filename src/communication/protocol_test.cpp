/*
 * Checks the limits of the protocol at their edges. In most tests a good message is built, often
 * as large as is allowed, and check applies one change after another to fresh copies of it and
 * compares the verdicts. The helper icon builds pictures of a chosen size with a matching id, so
 * that a case can break a single rule. The last test compares notification keys and the
 * recognition of duplicates directly.
 */
#include "communication/protocol.h"

#include "base/digest.h"

#include <functional>
#include <string>

#include <gtest/gtest.h>

namespace pelisto::communication {
namespace {

const std::string kKey(32, 'a');

// Repeats whole strings, since a character such as an emoji takes several bytes and the
// constructor of std::string repeats just one.
std::string times(int count, std::string_view text) {
    std::string all;
    for (int i = 0; i < count; ++i) all += text;
    return all;
}

// A message that is good, and what one change makes of it.
template <class Message>
struct Case {
    std::string name;
    std::function<void(Message& message)> change;
    // A case that leaves this out expects its change to be refused.
    bool valid = false;
};

template <class Message>
void check(const Message& good, bool (*valid)(const Message&), const std::vector<Case<Message>>& cases) {
    // If the unchanged message failed already, the refusals below would prove nothing about their
    // changes.
    EXPECT_TRUE(valid(good));
    for (const Case<Message>& each : cases) {
        // A copy for each case, so that changes don't add up.
        Message message = good;
        each.change(message);
        EXPECT_EQ(valid(message), each.valid) << each.name;
    }
}

TEST(Protocol, LimitsWhatCallsMaySay) {
    v1::CallState call;
    call.set_call_id("1");
    call.set_phase(v1::CallState::Ringing);
    using Call = v1::CallState;
    // 64 emoji take 256 bytes but 128 units, which is the limit; 65 take 130. The blank id has
    // white space beyond ASCII, which trimming has to know too. Phases run from 1 to 5, so 0, 6
    // and -1 are out. The photo is counted in bytes, up to 131,072.
    check<Call>(call, valid_call,
                {{"64 characters of two units", [](Call& m) { m.set_call_id(times(64, "😀")); }, true},
                 {"65 of them", [](Call& m) { m.set_call_id(times(65, "😀")); }},
                 {"white space of all kinds", [](Call& m) { m.set_call_id(" \t\u00a0\u2003"); }},
                 {"no phase", [](Call& m) { m.set_phase(Call::NoPhase); }},
                 {"a phase too many", [](Call& m) { m.set_phase(static_cast<Call::Phase>(6)); }},
                 {"a negative phase", [](Call& m) { m.set_phase(static_cast<Call::Phase>(-1)); }},
                 {"a large photo", [](Call& m) { m.set_contact_photo(std::string(131'072, 'x')); }, true},
                 {"a larger one", [](Call& m) { m.set_contact_photo(std::string(131'073, 'x')); }}});

    v1::CallCommand command;
    command.set_call_id("1");
    command.set_action(v1::CallCommand::ReplyWithText);
    // Spaces alone are a good reply, and 16,000 of them just fit.
    command.set_reply_text(std::string(16'000, ' '));
    using Command = v1::CallCommand;
    // The second case keeps the text of the good command, which action 3 may not carry.
    check<Command>(
        command, valid_command,
        {{"a long reply", [](Command& m) { m.set_reply_text(std::string(16'001, 'x')); }},
         {"a reply with another action", [](Command& m) { m.set_action(static_cast<Command::Action>(3)); }},
         {"no such action", [](Command& m) { m.set_action(static_cast<Command::Action>(9)); }}});

    v1::CallDialRequest dial;
    dial.set_request_id("1");
    dial.set_number("112");
    using Dial = v1::CallDialRequest;
    // Setting the label to an empty text still makes it present, and a present label must not be
    // blank.
    check<Dial>(dial, valid_dial,
                {{"a SIM card without a name", [](Dial& m) { m.set_sim_label(""); }},
                 {"a SIM card", [](Dial& m) { m.set_sim_label("1"); }, true}});
}

TEST(Protocol, LimitsWhatRequestsMayAsk) {
    v1::SmsThreadsRequest threads;
    // One space and 127 letters make exactly 128 units, so the space counts but does no harm.
    threads.set_request_id(" " + std::string(127, 'x'));
    threads.set_thread_limit(100);
    threads.set_messages_per_thread(100);
    using Threads = v1::SmsThreadsRequest;
    // Both limits stand at 100, the highest allowed, so one more thread is too many. 128 spaces
    // keep within the length but leave nothing after trimming.
    check<Threads>(threads, valid_threads,
                   {{"too many threads", [](Threads& m) { m.set_thread_limit(101); }},
                    {"no messages", [](Threads& m) { m.set_messages_per_thread(0); }},
                    {"no name", [](Threads& m) { m.set_request_id(std::string(128, ' ')); }}});

    v1::SmsSend send;
    send.set_request_id("1");
    send.set_address("112");
    send.set_body("Merhaba");
    using Send = v1::SmsSend;
    // A line break is trimmed away, and a cleared address is empty, so neither says anything.
    check<Send>(send, valid_send,
                {{"nothing to say", [](Send& m) { m.set_body("\n"); }},
                 {"nobody to say it to", [](Send& m) { m.clear_address(); }}});

    v1::ContactsSearchRequest contacts;
    contacts.set_request_id("1");
    // Setting even an empty query selects it, which is different from no selection at all; without
    // this line the good message would be refused.
    contacts.set_query("");
    contacts.set_limit(1);
    using Contacts = v1::ContactsSearchRequest;
    // Query and owner exclude each other, so setting the owner replaces the query. The limit of 1
    // from the good message suits both.
    check<Contacts>(contacts, valid_contacts,
                    {{"a long query", [](Contacts& m) { m.set_query(std::string(513, 'x')); }},
                     {"neither query nor owner", [](Contacts& m) { m.clear_selection(); }},
                     {"the owner", [](Contacts& m) { m.set_own_contact(true); }, true},
                     {"not the owner", [](Contacts& m) { m.set_own_contact(false); }},
                     {"two owners",
                      [](Contacts& m) {
                          m.set_own_contact(true);
                          m.set_limit(2);
                      }},
                     {"the owner's second page", [](Contacts& m) {
                          m.set_own_contact(true);
                          m.set_page_token("2");
                      }}});
}

v1::AppIcon icon(std::size_t size, char width, char height) {
    // 24 bytes, zeros included: the fixed start up to IHDR, then width and height in four bytes
    // each. The letters w and h hold the places of their last bytes, at 19 and 23.
    std::string png("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0w\0\0\0h", 24);
    png[19] = width;
    png[23] = height;
    // Cuts the picture off or fills it up with zero bytes. It has to come before the digest, or
    // the id would not match the final bytes.
    png.resize(size);
    v1::AppIcon icon;
    icon.set_app_icon_id(to_hex(sha256(bytes_of(png))));
    icon.set_png(png);
    return icon;
}

TEST(Protocol, TakesOnlySmallIconsWithTheirOwnName) {
    using Icon = v1::AppIcon;
    // 0x80 is 128, the widest allowed, and 0x81 is 129. 262,144 bytes are the most that pass, and
    // 32 fall one short of the least. The last case takes the id of a picture one byte longer, so
    // its form is right but its digest is not.
    check<Icon>(icon(33, 1, 1), valid_icon,
                {{"the largest", [](Icon& m) { m = icon(262'144, '\x80', '\x80'); }, true},
                 {"a larger one", [](Icon& m) { m = icon(262'145, 1, 1); }},
                 {"half a header", [](Icon& m) { m = icon(32, 1, 1); }},
                 {"no width", [](Icon& m) { m = icon(33, 0, 1); }},
                 {"too high", [](Icon& m) { m = icon(33, 1, '\x81'); }},
                 {"another's name", [](Icon& m) { m.set_app_icon_id(icon(34, 1, 1).app_icon_id()); }}});
}

TEST(Protocol, LimitsWhatNotificationsMaySay) {
    v1::NotificationPosted notification;
    notification.set_key(kKey);
    notification.set_package_name("app");
    notification.add_actions()->set_id("reply");
    // Ten messages are the most allowed, so the first case gets over the limit by adding one.
    for (int i = 0; i < 10; ++i) notification.add_conversation();
    using Notification = v1::NotificationPosted;
    // The doubled button repeats the id that the good message has. An icon's id needs 64 digits,
    // and capitals are no digits of a key.
    check<Notification>(notification, valid_notification,
                        {{"a long conversation", [](Notification& m) { m.add_conversation(); }},
                         {"a doubled button", [](Notification& m) { m.add_actions()->set_id("reply"); }},
                         {"an icon", [](Notification& m) { m.set_app_icon_id(std::string(64, 'f')); }, true},
                         {"half an icon", [](Notification& m) { m.set_app_icon_id(std::string(63, 'f')); }},
                         {"a key in capitals", [](Notification& m) { m.set_key(std::string(32, 'A')); }}});
}

TEST(Protocol, KnowsNotificationsByKeysThatTellNothing) {
    const NotificationSalt salt{1};
    // A key has the length of an opaque id whatever the length of its source. The next lines show
    // that it repeats for the same input and changes with the source or the salt.
    EXPECT_TRUE(is_opaque_id(notification_key(salt, "")));
    EXPECT_EQ(notification_key(salt, "0|app|7"), notification_key(salt, "0|app|7"));
    EXPECT_NE(notification_key(salt, "0|app|7"), notification_key(salt, "0|app|8"));
    EXPECT_NE(notification_key(salt, "0|app|7"), notification_key(NotificationSalt{2}, "0|app|7"));

    v1::NotificationPosted one;
    one.set_title("Ada");
    one.set_posted_at_ms(120'000);
    v1::NotificationPosted other = one;
    other.set_posted_at_ms(0);
    // The times are exactly 120,000 ms apart, which still counts, and the order of the two must
    // not matter.
    EXPECT_TRUE(duplicates(one, other) && duplicates(other, one));
    other.set_title("ada");
    EXPECT_FALSE(duplicates(one, other));
    // The titles agree again, so that the one millisecond too many decides alone.
    one.set_title("ada");
    one.set_posted_at_ms(120'001);
    EXPECT_FALSE(duplicates(one, other) || duplicates(other, one));
}

}  // namespace
}  // namespace pelisto::communication
