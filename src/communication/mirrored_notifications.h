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

// The notifications of other devices, with the icons of their apps.
class MirroredNotifications {
public:
    static constexpr std::size_t kMost = 10'000;  // of one device

    MirroredNotifications(Peers& peers, const Presence& presence) : peers_(peers), presence_(presence) {}

    engine::EngineResult<void> receive(const Link& link, const v1::NotificationPosted& notification);
    engine::EngineResult<void> receive(const Link& link, const v1::NotificationSnapshot& snapshot);
    engine::EngineResult<void> receive(const Link& link, const v1::AppIcon& icon);

    // Gives the notification that has gone, if there was one.
    std::optional<proto::Kept<v1::NotificationPosted>> remove(const model::DeviceId& peer,
                                                              const std::string& key);
    void forget(const model::DeviceId& peer);
    bool prune();

    // Has the other devices dismiss what says the same as one that was dismissed here.
    void dismiss_duplicates(const v1::NotificationPosted& dismissed);

    // Leaves out what this device shows by itself, and what others must not read on its screen.
    void refresh(const std::vector<v1::NotificationPosted>& shown, const ScreenPrivacy& privacy,
                 CommunicationView& view) const;

private:
    using ByKey = std::map<std::string, MirroredNotification>;

    void request_icon(const Link& link, const std::string& id);

    Peers& peers_;
    const Presence& presence_;
    ByDevice<ByKey> remote_;
    ByDevice<std::set<std::string>> icon_requests_;  // that wait for their answer
    std::map<std::string, proto::Kept<v1::AppIcon>> icons_;
    std::deque<std::string> icon_order_;  // as they came
};

}  // namespace pelisto::communication
