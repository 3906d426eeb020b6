#pragma once

#include "async/item_stream.h"
#include "async/watch.h"
#include "base/bytes.h"
#include "communication/protocol.h"
#include "communication/sim_inventory.h"
#include "engine/error.h"
#include "model/election.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include <pelisto/v1/everyday.pb.h>

// What a machine lends to the communication engine, each a class of its own. A phone has all of them; a
// desktop has none, and only receives and asks. Whatever they are asked for may take its time: the engine
// drops the task after half a minute. All texts are UTF-8: a peer ends its link over any other.
namespace pelisto::communication {

template <class T>
using Changing = std::optional<async::WatchReader<T>>;  // none where the machine can't tell
template <class T>
using Coming = std::optional<async::ItemStream<engine::EngineResult<T>>>;
template <class T>
using Asked = async::Task<engine::EngineResult<T>>;

class PresenceSource {
public:
    virtual ~PresenceSource() = default;

    // How the person uses this device; none while that is unknown.
    virtual Changing<std::optional<model::PresenceReport>> presence() = 0;
};

// A notification of this machine. It stays here as long as any of the flags is set.
struct SourceNotification {
    std::string source_key;                 // the machine's own
    v1::NotificationPosted notification{};  // its keys are replaced before it leaves
    bool is_local_only = false;             // its app wants it nowhere else
    bool is_mirrored = false;               // it shows what another device has
    bool is_background = false;             // it only tells that an app is running
};

struct NotificationsPresent {
    std::vector<SourceNotification> notifications;
};
struct NotificationRemoval {
    std::string source_key;
    v1::NotificationRemoved::Reason reason = v1::NotificationRemoved::NoReason;
};
// All that there are, one that is new or has changed, or one that has gone.
using NotificationEvent = std::variant<NotificationsPresent, SourceNotification, NotificationRemoval>;

class NotificationSource {
public:
    virtual ~NotificationSource() = default;

    virtual Coming<NotificationEvent> events() = 0;
    virtual Changing<std::set<std::string>> excluded() = 0;  // packages whose notifications stay here

    virtual Asked<void> dismiss(std::string source_key) = 0;
    virtual Asked<void> act(std::string source_key, std::string action_id,
                            std::optional<std::string> reply) = 0;
    virtual Asked<std::optional<Bytes>> icon(std::string app_icon_id) = 0;  // a PNG
};

// Who else may see the screen.
struct ScreenPrivacy {
    std::optional<bool> is_locked;  // none while that is unknown
    bool is_shared = false;         // with an audience

    bool operator==(const ScreenPrivacy&) const = default;
};

class NotificationSink {
public:
    virtual ~NotificationSink() = default;

    virtual Changing<ScreenPrivacy> privacy() = 0;

    // What the apps of this device show by themselves. Only package, title, text and time count.
    virtual Changing<std::vector<v1::NotificationPosted>> shown() = 0;
};

class NotificationSaltStore {
public:
    virtual ~NotificationSaltStore() = default;

    // The same each time, so that peers know a notification again.
    virtual Asked<NotificationSalt> salt() = 0;
};

class TelephonySource {
public:
    virtual ~TelephonySource() = default;

    virtual Changing<std::vector<v1::CallState>> calls() = 0;
    virtual Changing<std::optional<v1::PhoneStatus>> status() = 0;

    virtual Asked<void> command(v1::CallCommand command) = 0;
    virtual Asked<void> dial(std::string number, std::optional<std::string> sim_label) = 0;
};

struct ReceivedSms {
    std::string body;
    std::string address;
    std::uint64_t received_at_ms = 0;
};

class SmsSource {
public:
    virtual ~SmsSource() = default;

    virtual Coming<ReceivedSms> incoming() = 0;

    virtual Asked<std::vector<v1::SmsMessage>> threads(std::uint32_t thread_limit,
                                                       std::uint32_t messages_per_thread) = 0;
    virtual Asked<SmsSimInventory> inventory() = 0;
    virtual Asked<void> send(std::string address, std::string body, std::optional<std::string> sim_label) = 0;
};

template <class Item>
struct Page {
    std::vector<Item> items;
    std::string next_page_token;  // empty on the last page
};
using ContactPage = Page<v1::ContactsList::Contact>;
using CallLogPage = Page<v1::CallHistoryList::Entry>;

class ContactsSource {
public:
    virtual ~ContactsSource() = default;

    virtual Asked<ContactPage> search(std::string query, std::uint32_t limit, std::string page_token) = 0;
    virtual Asked<std::optional<v1::ContactsList::Contact>> single_contact() = 0;  // the owner's own
};

class CallLogSource {
public:
    virtual ~CallLogSource() = default;

    virtual Asked<CallLogPage> page(std::uint32_t limit, std::string page_token) = 0;
};

}  // namespace pelisto::communication
