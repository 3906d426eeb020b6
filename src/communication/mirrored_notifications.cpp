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

bool DeviceNotifications::add(const MirroredNotification& mirrored) {
    const std::size_t bytes = mirrored.notification->SpaceUsedLong();
    if (all_.size() >= kMost || bytes > kMostBytes - bytes_) return false;
    bytes_ += bytes;
    all_.emplace(mirrored.notification->key(), mirrored);
    return true;
}

std::optional<MirroredNotification> DeviceNotifications::remove(const std::string& key) {
    const auto removed = all_.extract(key);
    if (removed.empty()) return std::nullopt;
    bytes_ -= removed.mapped().notification->SpaceUsedLong();
    return removed.mapped();
}

void DeviceNotifications::silence() {
    for (auto& [key, mirrored] : all_) mirrored.alert = false;
}

// ---- What peers say ----

EngineResult<void> MirroredNotifications::receive(const Link& link,
                                                  const v1::NotificationPosted& notification) {
    if (!valid_notification(notification)) return refuse(kInvalid);
    DeviceNotifications& its = known_.notifications[link->peer()];
    const auto before = its.remove(notification.key());
    const Notification kept(notification);
    const bool is_new = !before || before->notification != kept;
    const bool alert =
        notification.alerting() && is_new && presence_.is_winner("notifications.sink", link->peer());
    if (!its.add({kept, alert})) return refuse(kFull);
    request_icon(link, notification.app_icon_id());
    return {};
}

EngineResult<void> MirroredNotifications::receive(const Link& link,
                                                  const v1::NotificationSnapshot& snapshot) {
    if (std::cmp_greater(snapshot.notifications_size(), DeviceNotifications::kMost)) return refuse(kInvalid);
    DeviceNotifications now;
    std::set<std::string> icons;
    bool has_room = true;
    for (const v1::NotificationPosted& each : snapshot.notifications()) {
        if (!valid_notification(each) || now.all().contains(each.key())) return refuse(kInvalid);
        has_room &= now.add({each});
        icons.insert(each.app_icon_id());
    }
    known_.notifications.insert_or_assign(link->peer(), std::move(now));
    for (const std::string& icon : icons) request_icon(link, icon);
    return has_room ? EngineResult<void>() : refuse(kFull);
}

std::optional<Notification> MirroredNotifications::remove(const DeviceId& peer, const std::string& key) {
    const auto device = known_.notifications.find(peer);
    if (device == known_.notifications.end()) return std::nullopt;
    const auto removed = device->second.remove(key);
    if (!removed) return std::nullopt;
    return removed->notification;
}

void MirroredNotifications::forget_link(const DeviceId& peer) {
    icon_requests_.erase(peer);
    const auto device = known_.notifications.find(peer);
    if (device != known_.notifications.end()) device->second.silence();
}

bool MirroredNotifications::prune() {
    return std::erase_if(known_.notifications,
                         [&](const auto& device) { return !peers_.trusted(device.first); }) > 0;
}

// ---- Icons ----

void MirroredNotifications::request_icon(const Link& link, const std::string& id) {
    std::set<std::string>& requests = icon_requests_[link->peer()];
    if (id.empty() || known_.icons.contains(id) || requests.size() >= kMostIconRequests ||
        !requests.insert(id).second)
        return;
    v1::AppIconRequest request;
    request.set_app_icon_id(id);
    peers_.send(link, std::move(request));
}

EngineResult<void> MirroredNotifications::receive(const Link& link, const v1::AppIcon& icon) {
    const std::string& id = icon.app_icon_id();
    if (icon_requests_[link->peer()].erase(id) == 0 || !valid_icon(icon)) return refuse(kInvalid);
    std::erase(known_.icon_order, id);
    if (known_.icon_order.size() == kMostIcons) {
        known_.icons.erase(known_.icon_order.front());
        known_.icon_order.pop_front();
    }
    known_.icon_order.push_back(id);
    known_.icons.insert_or_assign(id, icon);
    return {};
}

// ---- What this device does with them ----

void MirroredNotifications::dismiss_duplicates(const v1::NotificationPosted& dismissed) {
    for (const auto& [peer, notifications] : known_.notifications) {
        const Link link = peers_.open_link(peer);
        if (!link || !peers_.has(peer, "notifications.source")) continue;
        for (const auto& [key, mirrored] : notifications.all()) {
            if (!duplicates(dismissed, *mirrored.notification)) continue;
            v1::NotificationDismissRequest request;
            request.set_key(key);
            peers_.send(link, std::move(request));
        }
    }
}

void MirroredNotifications::refresh(const std::vector<v1::NotificationPosted>& shown,
                                    const ScreenPrivacy& privacy, CommunicationView& view) const {
    if (!peers_.self().has("notifications.sink")) return;
    const bool is_private = privacy.is_locked == false && !privacy.is_shared;
    for (const auto& [peer, notifications] : known_.notifications) {
        if (!peers_.has(peer, "notifications.source")) continue;
        auto& mirrored = view.notifications[peer];
        for (const auto& [key, each] : notifications.all()) {
            const v1::NotificationPosted& notification = *each.notification;
            if (std::ranges::any_of(shown, [&](const auto& own) { return duplicates(own, notification); }))
                continue;
            const bool hides = notification.sensitive() && !is_private;
            mirrored.emplace_hint(
                mirrored.end(), key,
                MirroredNotification{hides ? without_content(notification) : each.notification, each.alert});
        }
    }
    view.icons = known_.icons;
}

}  // namespace pelisto::communication
