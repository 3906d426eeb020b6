#pragma once

#include "communication/code_exchange.h"
#include "communication/mirrored_notifications.h"
#include "communication/peers.h"
#include "communication/ports.h"

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

namespace pelisto::communication {

// The notifications of this device, for peers to show and to act on. Some stay here: those that the machine
// marks so, and those of packages that the person has excluded.
class OwnNotifications {
public:
    static constexpr std::size_t kMost = DeviceNotifications::kMost;
    static constexpr Duration kWorthAWake = std::chrono::minutes(5);

    OwnNotifications(Peers& peers, MirroredNotifications& mirrored, CodeExchange& codes, Jobs& jobs,
                     std::shared_ptr<NotificationSource> source, std::shared_ptr<NotificationSink> sink)
        : peers_(peers),
          mirrored_(mirrored),
          codes_(codes),
          jobs_(jobs),
          source_(std::move(source)),
          sink_(std::move(sink)) {}

    // Before that, there are no notifications to tell of.
    void set_salt(const NotificationSalt& salt) { salt_ = salt; }

    // What the machine tells.
    engine::EngineResult<void> take(const NotificationEvent& event);
    void exclude(std::set<std::string> packages);

    // The peer shows these alone, even if there are none any more.
    void greet(const Link& link) const;

    // Those that peers may not know of are left alone, as if they weren't there.
    engine::EngineResult<void> receive(const Link& link, const v1::NotificationDismissRequest& request);
    engine::EngineResult<void> receive(const Link& link, const v1::NotificationActionRequest& request);
    engine::EngineResult<void> receive(const Link& link, const v1::AppIconRequest& request);

    // One of the peer's has gone. If its person has dismissed it, what says the same here goes too.
    engine::EngineResult<void> receive(const Link& link, const v1::NotificationRemoved& removed);

private:
    struct Own {
        std::string source_key;
        bool stays = false;
        proto::Kept<v1::NotificationPosted> notification;  // as peers know it
    };

    engine::EngineResult<void> take_event(const NotificationsPresent& present);
    engine::EngineResult<void> take_event(const SourceNotification& posted);
    engine::EngineResult<void> take_event(const NotificationRemoval& removal);

    std::optional<Own> wire(const SourceNotification& source) const;
    bool included(const Own& own) const;
    const Own* find_included(const std::string& key) const;
    v1::NotificationSnapshot snapshot() const;
    void tell_removal(const std::string& key, v1::NotificationRemoved::Reason reason);

    engine::EngineResult<void> dismiss(const std::string& key);
    engine::EngineResult<void> dismiss_duplicates(const v1::NotificationPosted& dismissed);
    Jobs::Job dismissal(std::string source_key, std::string key);
    Jobs::Job answer_icon(Link link, std::string id);

    Peers& peers_;
    MirroredNotifications& mirrored_;
    CodeExchange& codes_;
    Jobs& jobs_;
    const std::shared_ptr<NotificationSource> source_;
    const std::shared_ptr<NotificationSink> sink_;
    std::optional<NotificationSalt> salt_;
    std::map<std::string, Own> all_;  // by the keys that peers know
    std::set<std::string> excluded_;
    std::set<std::string> dismissing_;  // the machine's keys
};

}  // namespace pelisto::communication
