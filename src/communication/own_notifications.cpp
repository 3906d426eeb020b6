#include "communication/own_notifications.h"

#include "base/text.h"
#include "communication/telephony_requests.h"

#include <algorithm>
#include <utility>

namespace pelisto::communication {

using engine::EngineResult;
using Removed = v1::NotificationRemoved;

// ---- As peers see them ----

std::optional<OwnNotifications::Own> OwnNotifications::wire(const SourceNotification& source) const {
    if (!salt_ || source.source_key.empty()) return std::nullopt;
    v1::NotificationPosted notification = source.notification;
    notification.set_key(notification_key(*salt_, source.source_key));
    if (!notification.group_key().empty())
        notification.set_group_key(notification_key(*salt_, notification.group_key()));
    const int surplus = notification.conversation_size() - kLongestConversation;
    if (surplus > 0) notification.mutable_conversation()->DeleteSubrange(0, surplus);
    if (!valid_notification(notification)) return std::nullopt;
    return Own{source.source_key, source.is_local_only || source.is_mirrored || source.is_background,
               std::move(notification)};
}

bool OwnNotifications::included(const Own& own) const {
    return !own.stays && !excluded_.contains(own.notification->package_name());
}

const OwnNotifications::Own* OwnNotifications::find_included(const std::string& key) const {
    const auto found = all_.find(key);
    return found != all_.end() && included(found->second) ? &found->second : nullptr;
}

v1::NotificationSnapshot OwnNotifications::snapshot() const {
    v1::NotificationSnapshot snapshot;
    for (const auto& [key, own] : all_) {
        if (included(own)) *snapshot.add_notifications() = *own.notification;
    }
    return snapshot;
}

void OwnNotifications::greet(const Link& link) const {
    if (source_ && peers_.has(link->peer(), "notifications.sink")) peers_.send(link, snapshot());
}

// ---- What the machine tells ----

EngineResult<void> OwnNotifications::take(const NotificationEvent& event) {
    if (!peers_.self().has("notifications.source")) return {};
    return std::visit([&](const auto& each) { return take_event(each); }, event);
}

EngineResult<void> OwnNotifications::take_event(const NotificationsPresent& present) {
    if (present.notifications.size() > kMost) return refuse(kInvalid);
    std::map<std::string, Own> now;
    for (const SourceNotification& each : present.notifications) {
        const auto own = wire(each);
        if (!own || !now.emplace(own->notification->key(), *own).second) return refuse(kInvalid);
    }
    all_ = std::move(now);
    peers_.broadcast(snapshot(), {"notifications.sink"});
    return {};
}

EngineResult<void> OwnNotifications::take_event(const SourceNotification& posted) {
    auto own = wire(posted);
    if (!own) return refuse(kInvalid);
    const proto::Kept<v1::NotificationPosted> notification = own->notification;
    const std::string& key = notification->key();
    if (all_.size() >= kMost && !all_.contains(key)) return refuse(kFull);
    const bool was_included = find_included(key) != nullptr;
    all_.insert_or_assign(key, *std::move(own));
    if (find_included(key)) {
        peers_.broadcast(*notification, {"notifications.sink"}, kWorthAWake);
        codes_.publish_code(notification->title() + "\n" + notification->text(), notification->app_name(),
                            key, notification->posted_at_ms());
    } else if (was_included) {
        tell_removal(key, Removed::NoLongerShared);
    }
    return {};
}

EngineResult<void> OwnNotifications::take_event(const NotificationRemoval& removal) {
    if (!salt_) return refuse(kInvalid);
    const auto removed = all_.extract(notification_key(*salt_, removal.source_key));
    if (removed.empty()) return {};
    const bool was_requested = dismissing_.erase(removal.source_key) > 0;
    if (!included(removed.mapped())) return {};
    tell_removal(removed.key(), was_requested ? Removed::DismissedOnRequest : removal.reason);
    if (!was_requested && removal.reason == Removed::DismissedByPerson &&
        peers_.self().has("notifications.sink"))
        mirrored_.dismiss_duplicates(*removed.mapped().notification);
    return {};
}

void OwnNotifications::exclude(std::set<std::string> packages) {
    excluded_ = std::move(packages);
    if (peers_.self().has("notifications.source")) peers_.broadcast(snapshot(), {"notifications.sink"});
}

void OwnNotifications::tell_removal(const std::string& key, Removed::Reason reason) {
    Removed removed;
    removed.set_key(key);
    removed.set_reason(reason);
    peers_.broadcast(std::move(removed), {"notifications.sink"});
}

// ---- Dismissing ----

EngineResult<void> OwnNotifications::receive(const Link& /*link*/,
                                             const v1::NotificationDismissRequest& request) {
    if (!is_opaque_id(request.key())) return refuse(kInvalid);
    return dismiss(request.key());
}

EngineResult<void> OwnNotifications::receive(const Link& link, const Removed& removed) {
    if (!is_opaque_id(removed.key())) return refuse(kInvalid);
    const auto gone = mirrored_.remove(link->peer(), removed.key());
    const bool was_dismissed =
        removed.reason() == Removed::DismissedByPerson || removed.reason() == Removed::DismissedOnRequest;
    return gone && was_dismissed ? dismiss_duplicates(**gone) : EngineResult<void>();
}

EngineResult<void> OwnNotifications::dismiss_duplicates(const v1::NotificationPosted& dismissed) {
    if (!peers_.self().has("notifications.source") || !sink_ || !sink_->shown()) return {};
    for (const auto& [key, own] : all_) {
        if (!included(own) || !duplicates(*own.notification, dismissed)) continue;
        auto begun = dismiss(key);
        if (!begun) return begun;
    }
    return {};
}

EngineResult<void> OwnNotifications::dismiss(const std::string& key) {
    const Own* own = find_included(key);
    if (!own || dismissing_.contains(own->source_key)) return {};
    if (!source_) return refuse(kDenied);
    auto begun = jobs_.start(dismissal(own->source_key, key));
    if (begun) dismissing_.insert(own->source_key);
    return begun;
}

Jobs::Job OwnNotifications::dismissal(std::string source_key, std::string key) {
    auto dismissed = co_await bounded(source_->dismiss(source_key));
    dismissing_.erase(source_key);
    // Unless the machine has told of it already.
    if (dismissed && all_.erase(key) > 0) tell_removal(key, Removed::DismissedOnRequest);
    co_return dismissed;
}

// ---- What else peers ask for ----

EngineResult<void> OwnNotifications::receive(const Link& /*link*/,
                                             const v1::NotificationActionRequest& request) {
    if (!source_) return refuse(kDenied);
    const Own* own = find_included(request.key());
    if (!own) return refuse(kInvalid);
    const auto& actions = own->notification->actions();
    const auto action = std::ranges::find(actions, request.action_id(), &v1::NotificationAction::id);
    if (action == actions.end() ||
        !is_within(request.reply_text(), action->accepts_reply() ? kLongestReply : 0))
        return refuse(kInvalid);
    std::optional<std::string> reply;
    if (action->accepts_reply()) reply = request.reply_text();
    return jobs_.start(bounded(source_->act(own->source_key, request.action_id(), std::move(reply))));
}

EngineResult<void> OwnNotifications::receive(const Link& link, const v1::AppIconRequest& request) {
    const std::string& id = request.app_icon_id();
    if (!hex_digest(id)) return refuse(kInvalid);
    const bool is_named = std::ranges::any_of(all_, [&](const auto& each) {
        return included(each.second) && each.second.notification->app_icon_id() == id;
    });
    if (!is_named) return {};
    if (!source_) return refuse(kDenied);
    return jobs_.start(answer_icon(link, id));
}

Jobs::Job OwnNotifications::answer_icon(Link link, std::string id) {
    const auto png = co_await bounded(source_->icon(id));
    if (!png) co_return std::unexpected(png.error());
    if (!*png) co_return EngineResult<void>();
    v1::AppIcon icon;
    icon.set_app_icon_id(id);
    icon.set_png(std::string(text_of(**png)));
    if (!valid_icon(icon)) co_return refuse(kInvalid);
    co_return co_await peers_.answer(link, std::move(icon));
}

}  // namespace pelisto::communication
