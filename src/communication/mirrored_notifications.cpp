#include "communication/mirrored_notifications.h"

#include "communication/protocol.h"

#include <algorithm>
#include <utility>

namespace pelisto::communication {

using engine::EngineResult;
using model::DeviceId;
using Notification = proto::Kept<v1::NotificationPosted>;

namespace {

constexpr std::size_t kMostIcons = 128;
constexpr std::size_t kMostIconRequests = 128;  // to one device, so that a silent one stops no other's icons

Notification without_content(v1::NotificationPosted notification) {
    notification.clear_title();
    notification.clear_text();
    notification.clear_sub_text();
    notification.clear_conversation();
    notification.clear_actions();
    return notification;
}

}  // namespace

// ---- What peers say ----

EngineResult<void> MirroredNotifications::receive(const Link& link,
                                                  const v1::NotificationPosted& notification) {
    if (!valid_notification(notification)) return refuse(kInvalid);
    ByKey& known = remote_[link->peer()];
    const auto before = known.find(notification.key());
    if (before == known.end() && known.size() >= kMost) return refuse(kFull);
    const Notification kept(notification);
    const bool is_new = before == known.end() || before->second.notification != kept;
    const bool alert =
        notification.alerting() && is_new && presence_.is_winner("notifications.sink", link->peer());
    known.insert_or_assign(notification.key(), MirroredNotification{kept, alert});
    request_icon(link, notification.app_icon_id());
    return {};
}

EngineResult<void> MirroredNotifications::receive(const Link& link,
                                                  const v1::NotificationSnapshot& snapshot) {
    if (std::cmp_greater(snapshot.notifications_size(), kMost)) return refuse(kInvalid);
    ByKey all;
    std::set<std::string> icons;
    for (const v1::NotificationPosted& each : snapshot.notifications()) {
        if (!valid_notification(each) || !all.emplace(each.key(), MirroredNotification{each}).second)
            return refuse(kInvalid);
        icons.insert(each.app_icon_id());
    }
    remote_.insert_or_assign(link->peer(), std::move(all));
    for (const std::string& icon : icons) request_icon(link, icon);
    return {};
}

std::optional<Notification> MirroredNotifications::remove(const DeviceId& peer, const std::string& key) {
    const auto device = remote_.find(peer);
    if (device == remote_.end()) return std::nullopt;
    const auto removed = device->second.extract(key);
    if (removed.empty()) return std::nullopt;
    return removed.mapped().notification;
}

void MirroredNotifications::forget(const DeviceId& peer) {
    remote_.erase(peer);
    icon_requests_.erase(peer);
}

bool MirroredNotifications::prune() {
    return std::erase_if(remote_, [&](const auto& device) {
               return !peers_.has(device.first, "notifications.source");
           }) > 0;
}

// ---- Icons ----

void MirroredNotifications::request_icon(const Link& link, const std::string& id) {
    std::set<std::string>& requests = icon_requests_[link->peer()];
    if (id.empty() || icons_.contains(id) || requests.size() >= kMostIconRequests ||
        !requests.insert(id).second)
        return;
    v1::AppIconRequest request;
    request.set_app_icon_id(id);
    peers_.send(link, std::move(request));
}

EngineResult<void> MirroredNotifications::receive(const Link& link, const v1::AppIcon& icon) {
    const std::string& id = icon.app_icon_id();
    if (icon_requests_[link->peer()].erase(id) == 0 || !valid_icon(icon)) return refuse(kInvalid);
    std::erase(icon_order_, id);
    if (icon_order_.size() == kMostIcons) {
        icons_.erase(icon_order_.front());
        icon_order_.pop_front();
    }
    icon_order_.push_back(id);
    icons_.insert_or_assign(id, icon);
    return {};
}

// ---- What this device does with them ----

void MirroredNotifications::dismiss_duplicates(const v1::NotificationPosted& dismissed) {
    for (const auto& [peer, notifications] : remote_) {
        const Link link = peers_.open_link(peer);
        if (!link || !peers_.has(peer, "notifications.source")) continue;
        for (const auto& [key, mirrored] : notifications) {
            if (!duplicates(dismissed, *mirrored.notification)) continue;
            v1::NotificationDismissRequest request;
            request.set_key(key);
            peers_.send(link, std::move(request));
        }
    }
}

void MirroredNotifications::refresh(const std::vector<v1::NotificationPosted>& shown,
                                    const ScreenPrivacy& privacy, CommunicationView& view) const {
    const bool is_private = privacy.is_locked == false && !privacy.is_shared;
    for (const auto& [peer, notifications] : remote_) {
        auto& mirrored = view.notifications[peer];
        for (const auto& [key, each] : notifications) {
            const v1::NotificationPosted& notification = *each.notification;
            if (std::ranges::any_of(shown, [&](const auto& own) { return duplicates(own, notification); }))
                continue;
            const bool hides = notification.sensitive() && !is_private;
            mirrored.emplace_hint(
                mirrored.end(), key,
                MirroredNotification{hides ? without_content(notification) : each.notification, each.alert});
        }
    }
    view.icons = icons_;
}

}  // namespace pelisto::communication
