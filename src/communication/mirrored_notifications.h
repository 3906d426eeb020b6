#pragma once

#include "communication/peers.h"
#include "communication/ports.h"
#include "communication/presence.h"
#include "communication/view.h"

#include <deque>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace pelisto::communication {

// Those of one device, as far as there is room for them.
class DeviceNotifications {
public:
    static constexpr std::size_t kMost = 10'000;
    static constexpr std::size_t kMostBytes = 32 << 20;  // as they stand in memory

    bool add(const MirroredNotification& mirrored);  // of a new key; false: no room
    std::optional<MirroredNotification> remove(const std::string& key);
    void silence();  // none draws attention any more

    const std::map<std::string, MirroredNotification>& all() const { return all_; }

private:
    std::map<std::string, MirroredNotification> all_;
    std::size_t bytes_ = 0;
};

// What the devices of an account have told. It outlives sessions, since no device has a reason to tell all
// again when only this one has switched the module off and on.
struct Mirrored {
    ByDevice<DeviceNotifications> notifications;
    std::map<std::string, proto::Kept<v1::AppIcon>> icons;
    std::deque<std::string> icon_order;  // as they came
};

// The notifications of other devices, with the icons of their apps. They stay when a link ends, which happens
// whenever nobody has anything to say: each device tells all of them anew when it comes again.
class MirroredNotifications {
public:
    MirroredNotifications(Peers& peers, const Presence& presence, Mirrored& known)
        : peers_(peers),
          presence_(presence),
          known_(known) {}

    engine::EngineResult<void> receive(const Link& link, const v1::NotificationPosted& notification);
    engine::EngineResult<void> receive(const Link& link, const v1::NotificationSnapshot& snapshot);
    engine::EngineResult<void> receive(const Link& link, const v1::AppIcon& icon);

    // Gives the notification that has gone, if there was one.
    std::optional<proto::Kept<v1::NotificationPosted>> remove(const model::DeviceId& peer,
                                                              const std::string& key);
    void forget_link(const model::DeviceId& peer);
    void forget(const model::DeviceId& peer) { known_.notifications.erase(peer); }
    bool prune();

    // Has the other devices dismiss what says the same as one that was dismissed here.
    void dismiss_duplicates(const v1::NotificationPosted& dismissed);

    // Leaves out what this device shows by itself, and what others must not read on its screen.
    void refresh(const std::vector<v1::NotificationPosted>& shown, const ScreenPrivacy& privacy,
                 CommunicationView& view) const;

private:
    void request_icon(const Link& link, const std::string& id);

    Peers& peers_;
    const Presence& presence_;
    Mirrored& known_;
    ByDevice<std::set<std::string>> icon_requests_;  // that wait for their answer
};

}  // namespace pelisto::communication
