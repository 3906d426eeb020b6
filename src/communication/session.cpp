/*
 * Runs communication for one account: it joins the ports of this machine, the links to peers and
 * the parts that hold the state. run waits on many endless tasks at once, and the first that ends
 * gives the session its ending. Ports feed the parts through follow and take_each; each link gets
 * its own read_route, which greets or passes messages through the table of rules. Whoever changes
 * something notifies changed_, and keep_view then prunes and publishes a new view. What has to
 * outlast the session is in shared_.
 */
#include "communication/session.h"

#include "base/log.h"
#include "link/link_feature.h"

#include <chrono>
#include <functional>
#include <utility>
#include <variant>

#include <pelisto/v1/session.pb.h>

namespace pelisto::communication {

using async::Task;
using engine::EngineError;
using engine::EngineResult;
using link::LinkFeature;

namespace {

constexpr const char* kTarget = "pelisto_engine::communication::runtime";
constexpr Duration kTick = std::chrono::seconds(1);  // for what changes with time alone

// What a port has to offer, if there is one.
template <class Port, class Offer>
Offer offer_of(const std::shared_ptr<Port>& port, Offer (Port::*operation)()) {
    // Without a port the offer is an empty one. Those who read it test for that and wait for ever,
    // so a machine without telephony still has a session.
    return port ? (port.get()->*operation)() : Offer();
}

template <class T>
T value_of(const Changing<T>& changing) {
    // Reads without marking the value as seen, which is left to follow.
    return changing ? changing->get() : T();
}

// For a task with nothing to do. It must not return, as the end of one task in run ends the whole
// session.
Task<EngineError> never() {
    co_await async::sleep_until(async::Instant::max());
    std::unreachable();
}

}  // namespace

// The parts are built on one another: calls_ on peers_ and presence_, own_ on mirrored_ and
// codes_. Members are initialised in the order in which the class declares them, not in the order
// of this list, so moving a declaration can hand over a part that doesn't exist yet.
Session::Session(const CommunicationPorts& ports, Shared& shared, const engine::AccountContext& account)
    : ports_(ports),
      shared_(shared),
      devices_(account.devices),
      privacy_(offer_of(ports.notification_sink, &NotificationSink::privacy)),
      shown_(offer_of(ports.notification_sink, &NotificationSink::shown)),
      peers_(account, shared.failure, jobs_),
      presence_(peers_),
      calls_(peers_, presence_),
      codes_(peers_, presence_, jobs_, shared.codes),
      mirrored_(peers_, presence_, shared.remembered.mirrored),
      own_(peers_, mirrored_, codes_, jobs_, ports.notifications, ports.notification_sink),
      phone_(peers_, calls_, jobs_, {ports.telephony, ports.sms, ports.contacts, ports.call_log}),
      remote_phones_(peers_, shared.requests) {}

Session::Ending Session::run(link::FeatureSubscription phone,
                             std::optional<link::FeatureSubscription> everyday) {
    withdraw_notifications();
    // These live in the frame of the coroutine, because follow takes them by reference and goes on
    // using them for as long as the select runs.
    auto excluded = offer_of(ports_.notifications, &NotificationSource::excluded);
    auto calls = offer_of(ports_.telephony, &TelephonySource::calls);
    auto status = offer_of(ports_.telephony, &TelephonySource::status);
    // privacy_ and shown_ are followed with functions that do nothing: publish_view reads their
    // values itself, and just needs the notification that they have changed.
    auto ended = co_await async::select(
        follow(excluded, [this](auto packages) { own_.exclude(std::move(packages)); }),
        follow(calls, [this](const auto& all) { calls_.calls_change(all); }),
        follow(status, [this](auto now) { phone_.status_change(std::move(now)); }),
        follow(privacy_, [](const auto&) {}), follow(shown_, [](const auto&) {}), follow_presence(),
        take_notifications(),
        take_each(offer_of(ports_.sms, &SmsSource::incoming), Refusal("SMS source ended"),
                  [this](const ReceivedSms& sms) {
                      codes_.publish_code(sms.body, sms.address, "", sms.received_at_ms);
                  }),
        take_links(std::move(phone), LinkFeature::Phone),
        everyday ? take_links(*std::move(everyday), LinkFeature::Everyday) : never(), follow_devices(),
        watch_routes(), watch_jobs(), keep_view());
    // Every task ends with an EngineError, so one function serves whichever of them was first.
    co_return std::visit([](EngineError& error) { return std::move(error); }, ended);
}

// Notes a failure and lets the session go on, in contrast to the errors that tasks return.
void Session::note(const EngineResult<void>& done) {
    if (!done) peers_.record_failure(done.error());
}

// ---- This machine ----

template <class T, class Take>
Session::Ending Session::follow(Changing<T>& changing, Take take) {
    while (changing) {
        // Runs once at the start, for the value that is there already. Marking it before the wait
        // means that a change made in between is still noticed by changed.
        take(changing->get_and_mark());
        changed_.notify();
        const bool goes_on = co_await changing->changed();
        // A source that has ended is no reason to end the session. Resetting it leaves the loop,
        // and as it is the caller's own variable, value_of gives the default from then on.
        if (!goes_on) changing.reset();
    }
    co_return co_await never();
}

template <class T, class Take>
Session::Ending Session::take_each(Coming<T> coming, Refusal end, Take take) {
    // A missing source waits for ever, but one that stops later ends the session.
    if (!coming) co_return co_await never();
    // No item means that the source has ended, which gives the reason passed in. An item with an
    // error gives that error instead.
    while (const auto item = co_await coming->next()) {
        if (!*item) co_return item->error();
        take(**item);
        changed_.notify();
    }
    co_return end;
}

// The salt may be kept where somebody has to be asked first. Nothing else waits for it.
Session::Ending Session::take_notifications() {
    // The events are asked for after the salt has been set, so none is taken before own_ has it.
    // Without a port for the salt they are taken straight away.
    if (ports_.notification_salt) {
        const auto salt = co_await ports_.notification_salt->salt();
        if (!salt) co_return salt.error();
        own_.set_salt(*salt);
    }
    co_return co_await take_each(offer_of(ports_.notifications, &NotificationSource::events),
                                 Refusal("notification source ended"),
                                 [this](const NotificationEvent& event) { note(own_.take(event)); });
}

Session::Ending Session::follow_presence() {
    auto presence = offer_of(ports_.presence, &PresenceSource::presence);
    while (presence) {
        // Gives a time when the report came too soon after the last one. With no time the sleep
        // below lasts for ever, and just a change wakes the loop.
        const auto again = presence_.update(presence->get_and_mark());
        changed_.notify();
        const auto event = co_await async::select(presence->changed(),
                                                  async::sleep_until(again.value_or(async::Instant::max())));
        // Index 0 is the source, and false from it means that it has ended. When the sleep wins,
        // the loop hands over the value of that moment, which may be newer than the one put off.
        if (event.index() == 0 && !std::get<0>(event)) presence.reset();
    }
    // Reached without a source or after its end: this device's own report goes, so that an old one
    // doesn't take part in elections.
    presence_.update(std::nullopt);
    changed_.notify();
    co_return co_await never();
}

Session::Ending Session::follow_devices() {
    for (;;) {
        const bool goes_on = co_await devices_.changed();
        // A list that changes no more leaves the session running.
        if (!goes_on) co_return co_await never();
        changed_.notify();
    }
}

// ---- What goes on by itself ----

Session::Ending Session::watch_routes() {
    for (;;) {
        const auto ended = co_await routes_.next();
        // An exception that leaves a route ends the session here and isn't lost with its task.
        // Routes that end normally need nothing more.
        if (ended.error) std::rethrow_exception(ended.error);
    }
}

Session::Ending Session::watch_jobs() {
    for (;;) {
        const auto ended = co_await jobs_.next();
        if (ended.error) std::rethrow_exception(ended.error);
        // A job that fails is noted, while one that throws ends the session. The value is read
        // after the test for an exception.
        note(*ended.value);
        changed_.notify();
    }
}

Session::Ending Session::keep_view() {
    for (;;) {
        // The tick finds what nobody announces, such as things that prune drops because of their
        // age.
        const auto event = co_await async::select(changed_.notified(), async::sleep(kTick));
        const bool has_dropped = prune();
        // A tick alone publishes nothing unless something was dropped or there are calls, which
        // are then published once a second.
        if (event.index() == 0 || has_dropped || !calls_.empty()) publish_view();
    }
}

void Session::publish_view() {
    // Built from nothing each time, as the parts add their entries to it and rely on finding none
    // of their own there.
    CommunicationView view{.codes = codes_.offered(), .presence = presence_.reports()};
    mirrored_.refresh(value_of(shown_), value_of(privacy_), view);
    calls_.refresh_calls(view);
    remote_phones_.refresh(view);
    shared_.view.set_if_changed(std::move(view));
}

// ---- Peers ----

Session::Ending Session::take_links(link::FeatureSubscription links, LinkFeature feature) {
    for (;;) {
        auto next = co_await links.next();
        // An error of the subscription and its plain end both end the session, the second as
        // kLinkEnded.
        if (!next) co_return next.error();
        if (!*next) co_return kLinkEnded;
        // Each link is read by a task of its own, so a peer that has to wait for the list doesn't
        // hold up the others.
        routes_.spawn(read_route(**std::move(next), feature));
    }
}

// Ready once the account's list shows the device.
Task<> Session::known(model::DeviceId device) const {
    // A copy of its own, so that waiting here doesn't use up a change that follow_devices is to
    // see.
    auto devices = devices_;
    while (!peers_.trusted(device)) {
        const bool goes_on = co_await devices.changed();
        // If the list ends there is nothing left to wait for but the closing of the link, which
        // read_route selects on as well.
        if (!goes_on) co_await never();
    }
}

Task<> Session::read_route(link::FeatureLink opened, LinkFeature feature) {
    const Link link = opened.link;
    // A new device can be here before the list. What it says waits until then.
    co_await async::select(known(link->peer()), link->closed());
    for (;;) {
        const auto event = co_await opened.route.next();
        // Either the route has failed or it has ended. Both lead to the same farewell below.
        if (!event || !*event) break;
        const auto* envelope = std::get_if<proto::Envelope>(&**event);
        // First, so that whoever gets an answer finds what it says in the view.
        changed_.notify();
        if (!envelope) {
            // Something other than an envelope ends the whole link, not just this route. As the
            // link is closed, the test after the loop holds for the everyday feature too.
            peers_.record_failure(kFull);
            mirrored_.forget(link->peer());
            link->close();
            break;
        }
        // The rest of the everyday messages is for others.
        if (feature == LinkFeature::Phone || envelope->body.as<v1::PhoneStatus>())
            note(envelope->body.as<v1::Hello>() ? greet(link) : receive(link, envelope->body));
    }
    // The end of the everyday route alone doesn't make the peer leave, as its phone route may go
    // on over the same link.
    if (feature == LinkFeature::Phone || !link->is_open()) forget(link);
    changed_.notify();
}

EngineResult<void> Session::greet(const Link& link) {
    // A link that has been replaced, or whose device has left the list during the wait, gets no
    // greeting.
    if (!peers_.is_current(link) || !peers_.trusted(link->peer())) return refuse(kDenied);
    // What the peer said over its earlier link goes before the new one is greeted, also when the
    // same link greets twice. The link is copied because forget changes the map that holds it.
    if (const auto known = peers_.greeted().find(link->peer()); known != peers_.greeted().end())
        forget(Link(known->second));
    // Comes before the parts, which look up the peer's capabilities and send it their state.
    peers_.greet(link);
    log::info(kTarget, "Communication peer connected");
    presence_.greet(link);
    own_.greet(link);
    calls_.greet(link);
    phone_.greet(link);
    codes_.greet(link);
    return {};
}

void Session::forget(const Link& link) {
    // The parts forget by device, not by link. Without this test, the late end of an old link
    // would wipe out what the same peer has said over its new one. It also lets both read_route
    // and prune report the same link.
    if (!peers_.forget(link)) return;
    log::info(kTarget, "Communication peer disconnected");
    presence_.forget(link->peer());
    mirrored_.forget_link(link->peer());
    calls_.forget(link->peer());
    codes_.forget(link->peer());
    remote_phones_.forget(link);
}

// Peers show what they know until this device comes again. So it comes when it has stopped sharing.
void Session::withdraw_notifications() {
    const bool shares = peers_.self().has("notifications.source");
    // Stores the present state and gives the one from before. Just the step from sharing to not
    // sharing goes on: true then false reaches out to the peers, and the next session finds false
    // and stays quiet.
    const bool has_shared = std::exchange(shared_.remembered.shares_notifications, shares);
    if (shares || !has_shared) return;
    for (const model::DeviceId& peer : peers_.others_with({"notifications.sink"}))
        peers_.reach(peer, OwnNotifications::kWorthAWake);
}

// Whether anything has gone that is shown.
bool Session::prune() {
    // Collected first, since forget changes the map that the loop walks through.
    std::vector<Link> lost;
    for (const auto& [peer, link] : peers_.greeted()) {
        if (!link->is_open() || !peers_.trusted(peer)) lost.push_back(link);
    }
    for (const Link& link : lost) forget(link);
    // Its result isn't counted, as phone_ adds nothing to the view.
    phone_.prune();
    bool any = !lost.empty();
    // |= makes each part prune, where || would stop at the first that had dropped something.
    any |= mirrored_.prune();
    any |= calls_.prune();
    any |= codes_.prune();
    any |= remote_phones_.prune();
    return any;
}

// ---- What peers may say ----

struct Session::Rule {
    model::KnownCapability sender;              // the sender has it
    std::vector<model::KnownCapability> local;  // this device has one of them
    std::function<EngineResult<void>(Session& session, const Link& link, const proto::Body& message)> handle;
};

const std::map<std::uint32_t, Session::Rule>& Session::rules() {
    // Makes an entry of the table. The message is an empty sample: its type chooses the overload
    // of receive and its number becomes the key.
    const auto rule = []<class Message, class Part>(Part Session::* part, const Message& message,
                                                    model::KnownCapability sender,
                                                    std::vector<model::KnownCapability> local) {
        return std::pair(proto::Body(message).number(),
                         Rule{sender, std::move(local),
                              [part](Session& session, const Link& link, const proto::Body& body) {
                                  // The entry was found by the number of this type, so the body
                                  // holds such a message.
                                  return (session.*part).receive(link, *body.as<Message>());
                              }});
    };
    // Built at the first call and shared by all sessions. Rights have a direction: the state of a
    // call comes from a telephony.source to a device with telephony.control, and a command goes
    // the other way. For a code, one of two local capabilities is enough.
    static const std::map<std::uint32_t, Rule> kRules{
        rule(&Session::presence_, v1::Presence(), "presence.live", {"presence.live"}),

        rule(&Session::mirrored_, v1::NotificationPosted(), "notifications.source", {"notifications.sink"}),
        rule(&Session::mirrored_, v1::NotificationSnapshot(), "notifications.source", {"notifications.sink"}),
        rule(&Session::mirrored_, v1::AppIcon(), "notifications.source", {"notifications.sink"}),
        rule(&Session::own_, v1::NotificationRemoved(), "notifications.source", {"notifications.sink"}),
        rule(&Session::own_, v1::NotificationDismissRequest(), "notifications.sink",
             {"notifications.source"}),
        rule(&Session::own_, v1::NotificationActionRequest(), "notifications.sink", {"notifications.source"}),
        rule(&Session::own_, v1::AppIconRequest(), "notifications.sink", {"notifications.source"}),

        rule(&Session::calls_, v1::CallState(), "telephony.source", {"telephony.control"}),
        rule(&Session::phone_, v1::CallCommand(), "telephony.control", {"telephony.source"}),
        rule(&Session::phone_, v1::CallDialRequest(), "telephony.control", {"telephony.dial.v1"}),
        rule(&Session::phone_, v1::ContactsSearchRequest(), "telephony.control", {"telephony.contacts.v1"}),
        rule(&Session::phone_, v1::CallHistoryRequest(), "telephony.control", {"telephony.history.v1"}),
        rule(&Session::phone_, v1::SmsThreadsRequest(), "sms.sink", {"sms.source"}),
        rule(&Session::phone_, v1::SmsSend(), "sms.sink", {"sms.source"}),

        rule(&Session::remote_phones_, v1::PhoneStatus(), "telephony.status.v1", {"telephony.control"}),
        rule(&Session::remote_phones_, v1::ContactsList(), "telephony.contacts.v1", {"telephony.control"}),
        rule(&Session::remote_phones_, v1::CallHistoryList(), "telephony.history.v1", {"telephony.control"}),
        rule(&Session::remote_phones_, v1::SmsThreads(), "sms.source", {"sms.sink"}),
        rule(&Session::remote_phones_, v1::SmsSendResult(), "sms.source", {"sms.sink"}),

        rule(&Session::codes_, v1::OneTimeCode(), "otp.source", {"sms.sink", "notifications.sink"}),
    };
    return kRules;
}

EngineResult<void> Session::receive(const Link& link, const proto::Body& message) {
    // The state of a phone has a route of its own, and may be read before the greeting is.
    const bool is_heard = message.as<v1::PhoneStatus>() ? peers_.is_current(link) : peers_.has_greeted(link);
    // Tested before the rules, so what still arrives over a replaced link reaches no part.
    if (!is_heard) return refuse(kLinkEnded);
    const auto rule = rules().find(message.number());
    // A number without a rule is refused as invalid, so a new kind of message needs an entry in
    // rules.
    if (rule == rules().end()) return refuse(kInvalid);
    const bool may_hear =
        std::ranges::any_of(rule->second.local, [&](const auto& each) { return peers_.self().has(each); });
    // Both ends need their capability at this moment. It is asked anew for each message, so a
    // change in the list of devices takes effect on an open link.
    if (!may_hear || !peers_.has(link->peer(), rule->second.sender)) return refuse(kDenied);
    return rule->second.handle(*this, link, message);
}

}  // namespace pelisto::communication
