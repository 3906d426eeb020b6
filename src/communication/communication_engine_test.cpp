/*
 * Runs whole engines against each other on a network in memory and checks what each device ends up
 * showing and what the played phone was asked to do. Devices holds the account's records and the
 * network and starts a Device, whose view a test reads; PlayedPhone stands behind the phone's
 * ports and notes requests in its asked list. Where a peer must say what no engine would, played
 * links replace the network. Apart from the last two, the tests go through run() with virtual
 * time, so minutes of sleep cost nothing. Engines move on only while a test awaits, so it has to
 * sleep or poll with soon() before looking at results.
 */
#include "communication/communication_engine.h"

#include "async/testing.h"
#include "base/digest.h"
#include "communication/testing.h"
#include "communication/waiting_requests.h"
#include "engine/testing.h"
#include "link/devices_testing.h"
#include "link/testing.h"

#include <algorithm>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace pelisto::communication {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;
using engine::EngineError;
using engine::EngineResult;
using model::CapabilitySet;
using model::DeviceRecord;
using ::testing::ElementsAre;
using testing::PlayedPhone;

CapabilitySet capabilities(std::initializer_list<model::KnownCapability> all) {
    return {all.begin(), all.end()};
}
// It is a sink as well as a source of notifications, which lets two phones show each other's in
// dismiss_twins(). An engine that claims all this without the matching ports refuses to run, as
// refuse_to_start() checks.
const CapabilitySet kPhone =
    capabilities({"link.quic", "presence.live", "notifications.source", "notifications.sink",
                  "telephony.source", "telephony.dial.v1", "telephony.status.v1", "telephony.contacts.v1",
                  "telephony.history.v1", "sms.source", "otp.source"});
// It claims nothing that needs a source, so ports with nothing but telephony_control are enough
// for it. Those are the default in Devices::start().
const CapabilitySet kDesktop =
    capabilities({"link.quic", "notifications.sink", "sms.sink", "telephony.control"});

// Members are destroyed from the last to the first, so the running feature ends before the engine
// and the links that it uses. Keep running at the end.
struct Device {
    std::shared_ptr<link::QuicLinkSession> links;
    CommunicationEngine engine;
    async::Running<EngineResult<void>> running;

    CommunicationView view() const { return engine.view().get(); }
    // The result is unwrapped without a look at its error, so a test may call this only where the
    // peer can be reached.
    Task<Link> link_to(int device) const {
        const auto link = co_await links->ensure_connected(model::device_id(device), true);
        co_return link.value();
    }
};

// Devices of one account, each with an engine, on a network in memory. Numbered from 1.
class Devices {
public:
    explicit Devices(const std::vector<CapabilitySet>& kinds, int first_key = 0)
        : linked_(static_cast<int>(kinds.size())) {
        linked_.first_key = first_key;
        std::vector<DeviceRecord> records = linked_.records();
        for (std::size_t i = 0; i < kinds.size(); ++i) {
            // Device i + 1 has its record at index i. Only these two fields are laid over what
            // linked_ gives, so that the rest of the record still fits the links.
            records[i].fields.capabilities = kinds[i];
            records[i].fields.last_seen_at = async::utc_now();
        }
        account_.devices.set(std::move(records));
    }

    // Joins the network in memory and runs an engine on the new links. The callback keeps a
    // pointer to this object, so Devices has to outlive the sessions that it starts; tests declare
    // it first for that reason.
    Task<Device> start(int device, CommunicationPorts ports = {.telephony_control = true}) {
        auto links = co_await linked_.join(device, {}, [this, device](model::DeviceId peer) {
            return wake(peer, model::device_id(device));
        });
        // Held weakly, so that dropping a Device really ends its links. Starting the same number
        // again replaces the entry.
        online_[model::device_id(device)] = links;
        co_return start_on(std::move(links), device, std::move(ports));
    }

    // Here the session is not entered in online_ and gets no callback, so wake() plays no part.
    Task<Device> start_by_sockets(int device, CommunicationPorts ports = {.telephony_control = true}) {
        auto links = co_await linked_.join_by_sockets(device);
        co_return start_on(std::move(links), device, std::move(ports));
    }

    // Cuts only the network; the engine and its session go on. To play a crash, a test drops the
    // Device afterwards, as keep_in_step() does.
    void unplug(int device) { linked_.network.unplug(device); }
    void plug_in(int device) { linked_.network.plug_in(device); }

    // Whoever of them was touched last.
    void touch(int device) {
        std::vector<DeviceRecord> records = account_.devices.get();
        // Under virtual time, two touches without a sleep between them would bear the same time
        // and neither would be the last.
        records[static_cast<std::size_t>(device - 1)].fields.last_interaction_at = async::utc_now();
        account_.devices.set(std::move(records));
    }

    // The record stays in the list and is only marked. Running engines learn of it through the
    // watch, as they do of a touch.
    void revoke(int device) {
        std::vector<DeviceRecord> records = account_.devices.get();
        records[static_cast<std::size_t>(device - 1)].fields.revoked = true;
        account_.devices.set(std::move(records));
    }

    // As when the person switches the module, while the links go on.
    void switch_module(Device& device, int number, bool on) const {
        // The old run has to end first, for an engine refuses a second one while it is running.
        // The next gets the same session, so peers see no link break because of the switch.
        device.running.stop();
        const engine::AccountFeature feature = device.engine.feature();
        engine::AccountContext context = account(number);
        context.link = device.links;
        if (on) {
            device.running = async::start(feature.run(std::move(context)));
        } else if (feature.run_switched_off) {
            // Being switched off is a run of its own, in which the engine can still tell peers
            // that it shares nothing any more. Without such a run, device.running just stays
            // stopped.
            device.running = async::start(feature.run_switched_off(std::move(context)));
        }
    }

    // Leaves the link to the caller. refuse_to_start() uses the context just as it comes to show
    // that a run without links is refused.
    engine::AccountContext account(int device) const {
        engine::AccountContext account = account_.context;
        account.local = account_.devices.get()[static_cast<std::size_t>(device - 1)];
        return account;
    }

private:
    Device start_on(std::shared_ptr<link::QuicLinkSession> links, int device,
                    CommunicationPorts ports) const {
        CommunicationEngine engine(std::move(ports));
        engine::AccountContext context = account(device);
        // Copied here because the session itself is moved into the Device below. The local engine
        // may go out of scope, since its copy in the Device shares the same state.
        context.link = links;
        return {std::move(links), engine, async::start(engine.feature().run(std::move(context)))};
    }

    // In place of the cloud, which tells a device that another one wants a link.
    Task<link::LinkResult<void>> wake(model::DeviceId peer, model::DeviceId from) {
        // A peer that was never started, or whose Device is gone, gives null here and is passed
        // over. The wake-up is spawned and not awaited, and the answer is success either way, so
        // the caller notices an absent peer only by the link that doesn't come.
        if (const auto links = online_[peer].lock()) woken_.spawn(links->on_wake(from));
        co_return link::LinkResult<void>();
    }

    link::testing::LinkedDevices linked_;
    cloud::testing::TestFleet fleet_;
    // Built from fleet_, which therefore has to be declared before it.
    engine::testing::TestAccount account_{fleet_};
    std::map<model::DeviceId, std::weak_ptr<link::QuicLinkSession>> online_;
    // Declared last and so destroyed first: wake-ups still under way are dropped before the
    // network and the account go.
    async::TaskSet<link::LinkResult<Link>> woken_;
};

// Whether it comes to be within a minute.
template <class Condition>
Task<bool> soon(Condition condition) {
    // 600 looks, 100 ms apart, make the minute. The first look comes before any sleep, so a
    // condition that already holds costs no time. The condition is copied into the coroutine, but
    // whatever it captures by reference has to live until the wait is over.
    for (int i = 0; i < 600; ++i) {
        if (condition()) co_return true;
        co_await async::sleep(100ms);
    }
    co_return false;
}

void run(Task<> task) {
    Loop loop(Loop::Time::Virtual);
    // A fixed start, so that whatever compares times comes out the same on each run.
    loop.set_utc(*Timestamp::parse("2026-12-31T12:00:00Z"));
    loop.run(std::move(task));
}

std::uint64_t now_ms() {
    return static_cast<std::uint64_t>(async::utc_now().unix_milliseconds());
}

// The titles of what a device shows, with "!" for those that it draws attention to.
std::string titles(const Device& device) {
    std::string all;
    // The order is that of the keys in the view, not of posting, so tests with several titles look
    // for a part or compare lengths. The loop reads a member of the returned view, which keeps
    // that temporary alive until the loop ends.
    for (const auto& [peer, notifications] : device.view().notifications) {
        for (const auto& [key, each] : notifications)
            all += each.notification->title() + (each.alert ? "! " : " ");
    }
    return all;
}

// The key is the phone's own name for the notification, and peers see a salted one instead. Tests
// that play a peer and send the inner message themselves have to set its key first. Alerting and
// sensitive are left unset.
SourceNotification notification(std::string key, std::string title) {
    SourceNotification source{.source_key = std::move(key)};
    source.notification.set_package_name("chat");
    source.notification.set_app_name("Sohbet");
    source.notification.set_title(std::move(title));
    source.notification.set_posted_at_ms(now_ms());
    return source;
}

// ---- Notifications ----

Task<> mirror() {
    Devices devices({kPhone, kDesktop});
    const auto phone = std::make_shared<PlayedPhone>();
    phone->icon_png = Bytes(33);
    // The length is written out because the literal holds zero bytes, where a string_view would
    // otherwise stop. The last 9 of the 33 bytes stay as Bytes(33) made them.
    std::ranges::copy(std::string_view("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0\x10\0\0\0\x10", 24),
                      phone->icon_png->begin());
    // A notification names its icon by the digest of the picture. Ada and Alan carry the same one,
    // and the phone may be asked for it only once.
    const std::string icon = to_hex(sha256(*phone->icon_png));
    const Device one = co_await devices.start(1, PlayedPhone::ports(phone));
    const Device desktop = co_await devices.start(2);

    // The phone has the desktop come for it.
    SourceNotification ada = notification("1", "Ada");
    ada.notification.set_app_icon_id(icon);
    ada.notification.set_alerting(true);
    ada.notification.add_actions()->set_id("read");
    SourceNotification alan = ada;
    alan.source_key = "2";
    alan.notification.set_title("Alan");
    alan.notification.set_sensitive(true);
    devices.touch(2);
    phone->in_use.set(model::PresenceReport{});
    phone->notify(ada);
    phone->notify(alan);
    const bool shown = co_await soon([&] { return desktop.view().icons.contains(icon); });
    EXPECT_TRUE(shown);
    // Ada gives "Ada " with 4 characters, and Alan, whose title is withheld, gives a single space:
    // 5 in all. Alan's title or an alert on either would make it longer.
    EXPECT_EQ(titles(desktop).size(), std::string_view("Ada  ").size()) << "Alan's is nobody else's business";
    EXPECT_EQ(std::ranges::count(phone->asked, "icon"), 1);

    // A later one draws attention where the person is.
    phone->notify(notification("3", "Grace"));
    SourceNotification loud = notification("4", "Edsger");
    loud.notification.set_alerting(true);
    phone->notify(loud);
    co_await async::sleep(1s);
    EXPECT_THAT(titles(desktop),
                ::testing::AllOf(::testing::HasSubstr("Grace "), ::testing::HasSubstr("Edsger! ")));

    // However quickly it changes, the last word counts.
    for (int i = 0; i < 50; ++i) phone->notify(notification("5", "Bölüm " + std::to_string(i)));
    co_await async::sleep(1s);
    EXPECT_THAT(titles(desktop), ::testing::HasSubstr("Bölüm 49 "));

    // What the desktop does with them.
    const Link link = co_await desktop.link_to(1);
    // Forgets what was asked while starting, such as the icon, so that the exact list below holds
    // only what the desktop causes.
    phone->asked.clear();
    v1::NotificationActionRequest act;
    // The desktop knows the notification only by its salted key. The phone has to find its own key
    // again, which is the "1" in the entries expected below.
    act.set_key(notification_key(NotificationSalt{1}, "1"));
    act.set_action_id("read");
    co_await link->send(act);
    v1::NotificationDismissRequest dismiss;
    dismiss.set_key(act.key());
    co_await link->send(dismiss);
    // The second request finds the notification gone already, so the phone must be asked just
    // once.
    co_await link->send(dismiss);
    co_await async::sleep(1s);
    EXPECT_THAT(phone->asked, ElementsAre("act 1 read -", "dismiss 1"));
    EXPECT_THAT(titles(desktop), ::testing::Not(::testing::HasSubstr("Ada")));

    // What the phone no longer shares.
    phone->excluded_packages.set({"chat"});
    co_await async::sleep(1s);
    EXPECT_EQ(titles(desktop), "");
    // With no package excluded any more, it is is_local_only alone that has to take Edsger off the
    // desktop.
    phone->excluded_packages.set({});
    loud.is_local_only = true;
    phone->notify(loud);
    co_await async::sleep(1s);
    EXPECT_THAT(titles(desktop), ::testing::Not(::testing::HasSubstr("Edsger")));
}

TEST(CommunicationEngine, ShowsThePhonesNotificationsAndActsOnThem) {
    run(mirror());
}

// The phone has them, whatever happens to links and programs.
Task<> keep_in_step() {
    Devices devices({kPhone, kDesktop});
    const auto phone = std::make_shared<PlayedPhone>();
    Device one = co_await devices.start(1, PlayedPhone::ports(phone));
    std::optional<Device> desktop = co_await devices.start(2);
    const auto shown = [&](const std::string& all) {
        // The wait goes on after this lambda has returned, so it keeps its own copy of all. It
        // refers to desktop itself and looks into it each time, so it also works for the Device
        // that replaces the crashed one.
        return soon([&, all] { return titles(*desktop) == all; });
    };
    phone->notify(notification("1", "Ada"));
    EXPECT_TRUE(co_await shown("Ada "));

    // Long enough for an idle link to close. That must not empty the desktop, since a closed link
    // doesn't mean that the phone has removed anything.
    co_await async::sleep(3min);
    EXPECT_FALSE(one.links->connected(model::device_id(2))) << "nobody had anything to say";
    EXPECT_EQ(titles(*desktop), "Ada ");
    // Switched off, the desktop shows nothing. Switched on again, it gets Ada back although the
    // phone posts nothing new, so the phone's engine has to tell it afresh what is there.
    for (const bool on : {false, true}) {
        devices.switch_module(*desktop, 2, on);
        EXPECT_TRUE(co_await shown(on ? "Ada " : ""));
    }

    // After 1 second the link is still open; after 180 it has closed for want of traffic, as
    // above. The phone has to get its "nothing any more" across in both cases.
    for (const Duration quiet : {1s, 180s}) {
        co_await async::sleep(quiet);
        devices.switch_module(one, 1, false);
        EXPECT_TRUE(co_await shown("")) << "the phone shares nothing any more";
        devices.switch_module(one, 1, true);
        phone->notify(notification("1", "Ada"));
        EXPECT_TRUE(co_await shown("Ada "));
    }

    // The desktop crashes and is started again later, which the phone doesn't know.
    devices.unplug(2);
    // The network is cut before this, so nothing that the ending session might still send can
    // reach the phone.
    desktop.reset();
    phone->notify(notification("2", "Grace"));
    co_await async::sleep(150s);
    devices.plug_in(2);
    desktop = co_await devices.start(2);
    EXPECT_TRUE(
        co_await soon([&] { return titles(*desktop).size() == std::string_view("Ada Grace ").size(); }));

    // The phone itself says nothing here. The mark in the account's list has to be enough for the
    // desktop to drop what it shows of that device.
    devices.revoke(1);
    EXPECT_TRUE(co_await shown(""));
}

TEST(CommunicationEngine, ShowsWhatThePhoneStillHas) {
    run(keep_in_step());
}

// An app on two phones tells both the same, and it is enough to dismiss it on one.
Task<> dismiss_twins() {
    Devices devices({kPhone, kPhone});
    const std::array phones{std::make_shared<PlayedPhone>(), std::make_shared<PlayedPhone>()};
    const Device one = co_await devices.start(1, PlayedPhone::ports(phones[0]));
    const Device other = co_await devices.start(2, PlayedPhone::ports(phones[1]));
    const Link link = co_await one.link_to(2);
    // Neither engine has been told yet what its own phone shows, so at first each displays the
    // other's copy.
    for (const auto& phone : phones) phone->notify(NotificationsPresent{{notification("a", "Ada")}});
    const bool shown = co_await soon([&] { return titles(one) == "Ada " && titles(other) == "Ada "; });
    EXPECT_TRUE(shown);
    // Set for the first phone only. From now on its engine knows that the other's copy is a double
    // and hides it.
    phones[0]->own_notifications.set({notification("a", "Ada").notification});
    co_await async::sleep(100ms);
    EXPECT_EQ(titles(one), "") << "it shows the same itself";

    phones[0]->notify(NotificationRemoval{"a", v1::NotificationRemoved::DismissedByPerson});
    co_await async::sleep(1s);
    // The second phone has to dismiss its own copy once. The first, where the person did it, must
    // not be asked in return, or the two would keep telling each other.
    EXPECT_EQ(std::ranges::count(phones[1]->asked, "dismiss a"), 1);
    EXPECT_EQ(std::ranges::count(phones[0]->asked, "dismiss a"), 0);
    EXPECT_EQ(titles(other), "");
}

TEST(CommunicationEngine, DismissesTheSameNotificationEverywhere) {
    run(dismiss_twins());
}

// A new phone connects at once, while the account's list is still on its way.
Task<> come_early() {
    Devices devices({kDesktop, kPhone});
    const auto links = std::make_shared<link::testing::PlayedLinks>();
    engine::AccountContext account = devices.account(1);
    const std::vector<DeviceRecord> all = account.devices.get();
    // Starts with the desktop's own record alone and takes the place of the account's list, so
    // that the test decides when the phone becomes known.
    async::Watch<std::vector<DeviceRecord>> known({all.front()});
    account.devices = known.subscribe();
    account.link = links;
    const CommunicationEngine engine(CommunicationPorts{.telephony_control = true});
    const auto running = async::start(engine.feature().run(std::move(account)));
    co_await async::sleep(1s);
    const auto phone = links->come(model::device_id(2));
    v1::NotificationSnapshot snapshot;
    *snapshot.add_notifications() = notification("1", "Ada").notification;
    // The message goes straight into the link, past any engine that would give it a key, so it
    // gets one here.
    snapshot.mutable_notifications(0)->set_key(model::digits(1));
    phone->router.message({.body = snapshot});
    co_await async::sleep(1s);
    // The sender isn't in the list yet, so its snapshot must not be shown. It must not be thrown
    // away either: the phone doesn't repeat it, and it has to appear once the list arrives.
    EXPECT_TRUE(engine.view().get().notifications.empty());
    known.set(all);
    co_await async::sleep(1s);
    EXPECT_EQ(engine.view().get().notifications.size(), 1);
}

TEST(CommunicationEngine, HearsWhatANewDeviceSaysFirst) {
    run(come_early());
}

// ---- Calls ----

v1::CallState call(std::string id, v1::CallState::Phase phase) {
    v1::CallState call;
    call.set_call_id(std::move(id));
    call.set_phase(phase);
    return call;
}

// Who rings.
std::string ringing(std::initializer_list<const Device*> devices) {
    std::string all;
    // One mark for each call on each device, in the order given: "..!" is one call on three
    // devices, with only the third ringing. A device without calls leaves no mark, so a shorter
    // string doesn't tell which one is missing.
    for (const Device* device : devices) {
        for (const auto& [peer, calls] : device->view().calls) {
            for (const auto& [id, presented] : calls) all += presented.alert ? '!' : '.';
        }
    }
    return all;
}

Task<> ring() {
    Devices devices({kPhone, kDesktop, kDesktop});
    const auto phone = std::make_shared<PlayedPhone>();
    const Device one = co_await devices.start(1, PlayedPhone::ports(phone));
    const Device desktop = co_await devices.start(2);
    const Device laptop = co_await devices.start(3);
    devices.touch(3);
    phone->in_use.set(model::PresenceReport{});
    phone->own_calls.set({call("1", v1::CallState::Ringing)});
    const bool rings = co_await soon([&] { return ringing({&one, &desktop, &laptop}) == "..!"; });
    EXPECT_TRUE(rings) << ringing({&one, &desktop, &laptop});

    // The person goes to the other desk.
    co_await async::sleep(1s);
    devices.touch(2);
    co_await async::sleep(1s);
    EXPECT_EQ(ringing({&one, &desktop, &laptop}), ".!.");

    // Links stay open as long as the call is there, however quiet it is.
    phone->own_calls.set({call("1", v1::CallState::InProgress)});
    co_await async::sleep(30min);
    EXPECT_EQ(ringing({&one, &desktop, &laptop}), "...");
    EXPECT_TRUE(desktop.view().call_active);
    v1::CallCommand hang_up;
    hang_up.set_call_id("1");
    hang_up.set_action(static_cast<v1::CallCommand::Action>(2));
    const Link link = co_await desktop.link_to(1);
    co_await link->send(hang_up);
    co_await async::sleep(1s);
    EXPECT_EQ(phone->asked.back(), "command 1");

    // A list that contradicts itself changes nothing.
    phone->own_calls.set({call("2", v1::CallState::Ringing), call("2", v1::CallState::Ended)});
    // The same id comes once as ringing and once as ended, so the whole list is refused. The "..."
    // expected below is still call 1 on all three devices.
    co_await async::sleep(1s);
    EXPECT_EQ(one.engine.failure().get(), EngineError(kInvalid));
    EXPECT_EQ(ringing({&one, &desktop, &laptop}), "...");
    phone->own_calls.set({});
    co_await async::sleep(1s);
    EXPECT_EQ(ringing({&one, &desktop, &laptop}), "");
    // With the call gone, nothing keeps the link open any longer. That the test still holds it
    // doesn't count as a reason to stay connected.
    co_await async::sleep(3min);
    EXPECT_FALSE(link->is_open());
}

TEST(CommunicationEngine, RingsOnTheDeviceThatWasTouchedLast) {
    run(ring());
}

// ---- Text messages ----

Task<> write() {
    Devices devices({kPhone, kDesktop, kDesktop});
    const auto phone = std::make_shared<PlayedPhone>();
    // Slow enough for the link to be lost while the phone is still sending.
    phone->takes = 10s;
    const Device one = co_await devices.start(1, PlayedPhone::ports(phone));
    const Device desktop = co_await devices.start(2);
    v1::SmsSend message;
    message.set_request_id("7");
    message.set_address("112");
    message.set_body("Merhaba");
    const auto ask = [&](const Link& link) {
        // Called before the request goes out, so that the answer finds somebody waiting. It is
        // bound to the link: when that one ends, the wait ends empty.
        return desktop.engine.requests().expect(link, "7", ReplyKind::SendResult, 0);
    };

    // The third device is away, and however much there is to tell it keeps nobody else waiting.
    co_await async::sleep(10s);
    for (int i = 0; i < 300; ++i) {
        phone->notify(notification(std::to_string(i), "Ada"));
        // The pause lets the engine take up each post on its own, 300 within 3 seconds, so that
        // news for the third device, which is never started, piles up.
        co_await async::sleep(10ms);
    }
    const Link first = co_await desktop.link_to(1);
    co_await async::sleep(1s);
    auto lost = ask(first);
    co_await first->send(message);
    co_await first->send(message);
    co_await async::sleep(1s);
    // About one of the phone's 10 seconds has passed, so the message is still being sent when the
    // answer loses its way back.
    first->close();
    const auto nothing = co_await lost;
    EXPECT_FALSE(nothing) << "the link has ended";

    co_await async::sleep(1s);
    co_await one.link_to(2);
    const Link second = co_await desktop.link_to(1);
    co_await async::sleep(1s);
    auto answer = ask(second);
    // Some 3 of the 10 seconds are over, so the first sending is still under way. This request has
    // to wait for its result instead of beginning another.
    co_await second->send(message);
    const auto sent = co_await answer;
    EXPECT_TRUE(sent && sent->as<v1::SmsSendResult>()->sent());
    // Three requests with the id "7" over two links, and the phone has sent once.
    EXPECT_THAT(phone->asked, ElementsAre("salt", "send 112 Merhaba -"));

    auto again = ask(second);
    // By now the sending is finished, so the answer has to come from what the engine remembers
    // under this id.
    co_await second->send(message);
    const auto repeated = co_await again;
    EXPECT_EQ(repeated, sent);
    message.set_body("Güle güle");
    co_await second->send(message);
    co_await async::sleep(1s);
    EXPECT_EQ(one.engine.failure().get(), EngineError(kInvalid)) << "another message by the same name";
    // Still the salt and the one message: the changed text under the old id was refused without
    // reaching the phone.
    EXPECT_EQ(phone->asked.size(), 2);
}

TEST(CommunicationEngine, SendsATextMessageOnceHoweverOftenItIsAskedTo) {
    run(write());
}

Task<> read() {
    Devices devices({kPhone, kDesktop});
    const auto phone = std::make_shared<PlayedPhone>();
    phone->messages.resize(2);
    phone->cards = {{"Ev"}, "Ev"};
    v1::PhoneStatus network;
    network.set_signal_level(4);
    // Set before the engine starts, so the desktop can see it only if the present value is brought
    // to a new link, not just later changes.
    phone->network.set(network);
    const Device one = co_await devices.start(1, PlayedPhone::ports(phone));
    const Device desktop = co_await devices.start(2);
    const Link link = co_await desktop.link_to(1);
    co_await async::sleep(1s);
    EXPECT_EQ(desktop.view().phone_status.at(model::device_id(1))->signal_level(), 4);

    v1::SmsThreadsRequest threads;
    threads.set_request_id("1");
    threads.set_thread_limit(1);
    threads.set_messages_per_thread(2);
    // The last argument is the most that the answer may hold. The phone has 2 messages and 2 are
    // allowed, so this one passes; with 1, as further down, the same answer is refused.
    auto answer = desktop.engine.requests().expect(link, "1", ReplyKind::Threads, 2);
    co_await link->send(threads);
    const auto read = co_await answer;
    EXPECT_EQ(read->as<v1::SmsThreads>()->latest_size(), 2);
    EXPECT_EQ(desktop.view().sims.at(model::device_id(1)), phone->cards) << "known once the answer is there";

    // More than was asked for, and something else than was asked for.
    answer = desktop.engine.requests().expect(link, "1", ReplyKind::Threads, 1);
    co_await link->send(threads);
    co_await async::sleep(1s);
    EXPECT_EQ(desktop.engine.failure().get(), EngineError(kInvalid));
    // It has the same id "1" that the desktop is still waiting on, but its answer is of another
    // kind than Threads and so must not be taken for the one expected.
    v1::CallHistoryRequest calls;
    calls.set_request_id("1");
    calls.set_limit(1);
    co_await link->send(calls);
    // Neither the oversized answer nor the one of the wrong kind may reach the waiting side, so
    // there is nothing to be had after a second.
    const auto none = co_await async::with_timeout(1s, answer);
    EXPECT_FALSE(none);

    // No status at all has to remove the phone's entry from the desktop, not leave an empty one
    // behind.
    phone->network.set(std::nullopt);
    co_await async::sleep(1s);
    EXPECT_TRUE(desktop.view().phone_status.empty());
}

TEST(CommunicationEngine, ReadsThePhonesMessages) {
    run(read());
}

// ---- One-time codes ----

Task<> bring_code() {
    Devices devices({kPhone, kDesktop, kDesktop});
    const auto phone = std::make_shared<PlayedPhone>();
    const Device one = co_await devices.start(1, PlayedPhone::ports(phone));
    phone->receive_sms({"Kodunuz: 482913", "BANKA", now_ms()});
    phone->receive_sms({"Kodunuz: 111111", "BANKA", now_ms() - 600'000});  // it is over
    phone->notify(notification("1", "Kodunuz: 4821"));
    // A code 600'000 ms old, which is 10 minutes, counts as over. After 9 minutes the two fresh
    // ones must still be worth bringing to a device that only now appears.
    co_await async::sleep(9min);

    const Device desktop = co_await devices.start(2);
    // The reader gives only what comes after it was made, so nothing is awaited between the start
    // and this line.
    auto codes = desktop.engine.codes();
    devices.touch(2);
    // A set, because it isn't settled which of the two codes arrives first.
    std::set<std::string> heard;
    for (int i = 0; i < 2; ++i) {
        const auto code = co_await async::with_timeout(1min, codes.recv());
        if (code) heard.insert((*code->value)->code());
    }
    EXPECT_EQ(heard, (std::set<std::string>{"4821", "482913"}));
    EXPECT_EQ(desktop.view().codes.at(model::device_id(1)).size(), 2);

    // Too late for this one.
    co_await async::sleep(1min);
    const Device laptop = co_await devices.start(3);
    // Opened on purpose, so that the empty view below can't be put down to a missing link. More
    // than 10 minutes have passed since the codes came.
    const Link link = co_await laptop.link_to(1);
    co_await async::sleep(1min);
    EXPECT_TRUE(laptop.view().codes.empty());
}

TEST(CommunicationEngine, BringsCodesToDevicesThatComeLater) {
    run(bring_code());
}

// As when a laptop is closed, which its links don't know for a while.
Task<> lose_code() {
    Devices devices({kPhone, kDesktop});
    const auto phone = std::make_shared<PlayedPhone>();
    const Device one = co_await devices.start(1, PlayedPhone::ports(phone));
    const Device desktop = co_await devices.start(2);
    // The link has to exist before the network is cut, so that the code is given to a link that
    // looks open and is lost with it.
    co_await desktop.link_to(1);
    co_await async::sleep(1s);
    devices.unplug(2);
    phone->receive_sms({"Kodunuz: 482913", "BANKA", now_ms()});
    co_await async::sleep(3min);
    devices.plug_in(2);
    // The code has to be brought again over a new link. It is a little over 3 minutes old, well
    // within the time for which codes are kept.
    const bool arrived = co_await soon([&] { return !desktop.view().codes.empty(); });
    EXPECT_TRUE(arrived);
}

TEST(CommunicationEngine, BringsCodesThatWereLostWithTheirLink) {
    run(lose_code());
}

// ---- Peers that do harm ----

Task<> talk(Link link, int messages) {
    // Only 100 different keys, used over and over: what grows is the number of messages, not what
    // the desktop has to show. The link is taken by value because the caller starts this and goes
    // on without waiting.
    v1::NotificationPosted notification;
    notification.set_package_name("chat");
    for (int i = 0; i < messages; ++i) {
        notification.set_key(model::digits(i % 100));
        co_await link->send(notification);
    }
}

Task<> misbehave() {
    Devices devices({kDesktop, kPhone, kPhone, kPhone});
    const auto phone = std::make_shared<PlayedPhone>();
    const Device desktop = co_await devices.start(1);
    const Device honest = co_await devices.start(2, PlayedPhone::ports(phone));
    const Device liar = co_await devices.start(3, PlayedPhone::ports(std::make_shared<PlayedPhone>()));
    const Device ghost = co_await devices.start(4, PlayedPhone::ports(std::make_shared<PlayedPhone>()));
    co_await desktop.link_to(2);
    const Link to_ghost = co_await desktop.link_to(4);
    Link to_desktop = co_await liar.link_to(1);
    co_await async::sleep(1s);

    // What it may not say, and what nobody should.
    struct Case {
        proto::Body message;
        Refusal answer;
    };
    v1::NotificationSnapshot twins;
    for (int i = 0; i < 2; ++i) {
        *twins.add_notifications() = notification("1", "Ada").notification;
        // Both get the same key, which a snapshot must not contain twice.
        twins.mutable_notifications(i)->set_key(std::string(32, 'a'));
    }
    v1::OneTimeCode code;
    code.set_code("4821");
    // The dial request is denied because a desktop has nothing to dial with. The others are
    // invalid in themselves: a key given twice, an empty icon, a code with nothing but its digits
    // and a call without an id. They go one at a time because failure() holds only the latest.
    for (const auto& [message, answer] :
         {Case{v1::CallDialRequest(), kDenied}, Case{twins, kInvalid}, Case{v1::AppIcon(), kInvalid},
          Case{code, kInvalid}, Case{call("", v1::CallState::Ringing), kInvalid}}) {
        co_await to_desktop->send(message);
        co_await async::sleep(1s);
        EXPECT_EQ(desktop.engine.failure().get(), EngineError(answer)) << message.number();
    }
    // The snapshot was refused as a whole, so not even the first of the twins is shown.
    EXPECT_EQ(titles(desktop), "");

    // One vanishes in the middle of a call, and one says more than anybody can listen to.
    devices.unplug(4);
    auto flood = async::start(talk(to_desktop, 30'000));
    phone->notify(notification("1", "Grace"));
    co_await async::sleep(1s);
    EXPECT_THAT(titles(desktop), ::testing::HasSubstr("Grace"));
    // The flood is still going on, so Grace came through in the midst of it and not after it.
    EXPECT_TRUE(flood.is_running());
    EXPECT_TRUE(desktop.running.is_running());
}

TEST(CommunicationEngine, LetsNobodyHarmTheOthers) {
    run(misbehave());
}

// A phone that says what it likes, and a desktop that has to listen.
struct PlayedPeer {
    // The members below have their initial values before this body runs. The feature is started
    // only here because its context needs the links first.
    PlayedPeer() {
        engine::AccountContext account = devices.account(1);
        account.link = links;
        running.emplace(async::start(engine.feature().run(std::move(account))));
    }

    // The first message brings the link. It is kept from then on even if the engine closes it, so
    // that a test can look at it afterwards.
    void say(int key, std::size_t bytes) {
        if (!link) link = links->come(model::device_id(2));
        v1::NotificationPosted posted = notification("", std::string(bytes, 'a')).notification;
        posted.set_key(model::digits(key));
        link->router.message({.body = posted});
    }
    // The message is already handed over when this returns. Awaiting the result gives the engine a
    // second to read it.
    async::Sleep post(int key, std::size_t bytes) {
        say(key, bytes);
        return async::sleep(1s);
    }
    std::size_t shown() const {
        std::size_t all = 0;
        for (const auto& [device, notifications] : engine.view().get().notifications)
            all += notifications.size();
        return all;
    }

    Devices devices{{kDesktop, kPhone}};
    std::shared_ptr<link::testing::PlayedLinks> links = std::make_shared<link::testing::PlayedLinks>();
    CommunicationEngine engine{CommunicationPorts{.telephony_control = true}};
    std::optional<async::Running<EngineResult<void>>> running;
    std::shared_ptr<link::testing::PlayedLink> link;
};

// What comes faster than it is read is lost, and nobody could tell what is missing then. So the peer has to
// come again.
Task<> overflow() {
    PlayedPeer peer;
    co_await async::sleep(1s);
    co_await peer.post(1, 1);
    EXPECT_EQ(peer.shown(), 1);
    // Nothing is awaited between them, so the engine can't read a single one before all 300 are
    // there. They are tiny and share a key, so it is their number that is too much, not their
    // size.
    for (int i = 0; i < 300; ++i) peer.say(1, 1);
    co_await async::sleep(1s);
    EXPECT_FALSE(peer.link->open);
    // What was shown before the loss goes too, for it may have been changed or removed by one of
    // the lost messages.
    EXPECT_EQ(peer.shown(), 0);
    EXPECT_EQ(peer.engine.failure().get(), EngineError(kFull));
    EXPECT_TRUE(peer.running->is_running());
}

TEST(CommunicationEngine, CutsOffAPeerThatItCannotFollow) {
    run(overflow());
}

Task<> fill() {
    PlayedPeer peer;
    co_await async::sleep(1s);
    // Titles of 10 MiB each: three fit and a fourth doesn't, so the limit lies between 30 and 40
    // MiB. The two that find no room are refused, while the three before them stay.
    for (int i = 0; i < 5; ++i) co_await peer.post(i, 10 << 20);
    EXPECT_EQ(peer.shown(), 3);
    EXPECT_EQ(peer.engine.failure().get(), EngineError(kFull));
    // Replacing key 0 by a title of one byte has to give its 10 MiB back. Key 4 then fits, and 0,
    // 1, 2 and 4 are shown.
    co_await peer.post(0, 1);
    co_await peer.post(4, 10 << 20);
    EXPECT_EQ(peer.shown(), 4) << "there is room again";
}

TEST(CommunicationEngine, GivesThePhonesNotificationsOnlySoMuchRoom) {
    run(fill());
}

// ---- Starting and ending ----

Task<> refuse_to_start() {
    Devices devices({kPhone, kDesktop});
    link::testing::LinkedDevices elsewhere(2);
    const CommunicationEngine bare(CommunicationPorts{.telephony_control = true});
    // This context has no links either, but the missing ports are what is reported.
    const auto claims_too_much = co_await bare.feature().run(devices.account(1));
    EXPECT_EQ(claims_too_much.error().text(),
              "Local setup: communication capability requires a platform port");
    const auto has_no_links = co_await bare.feature().run(devices.account(2));
    EXPECT_EQ(has_no_links.error().text(), "Local setup: communication requires links to other devices");

    const Device first = co_await devices.start(2);
    co_await async::sleep(1s);
    engine::AccountContext second = devices.account(2);
    // Links of its own, so that the refusal below comes from the engine already running and not
    // from a context without links.
    second.link = co_await elsewhere.join(2);
    const auto again = co_await first.engine.feature().run(std::move(second));
    EXPECT_EQ(again.error().text(), "Local setup: communication already running");
    EXPECT_TRUE(first.running.is_running());
}

TEST(CommunicationEngine, RefusesToClaimWhatItCannotDo) {
    run(refuse_to_start());
}

// The engine, the phone and the links come from outside and outlive this task, so the caller can
// look at them wherever it is dropped. What belongs to the account is made anew each time.
Task<> live(CommunicationEngine engine, std::shared_ptr<PlayedPhone> phone,
            std::shared_ptr<link::testing::PlayedLinks> links) {
    Devices devices({kPhone, kDesktop});
    engine::AccountContext account = devices.account(1);
    account.link = links;
    phone->takes = 1s;
    const auto running = async::start(engine.feature().run(std::move(account)));
    co_await async::sleep(2s);
    const auto desktop = links->come(model::device_id(2));
    phone->own_calls.set({call("1", v1::CallState::Ringing)});
    phone->notify(notification("1", "Ada"));
    co_await async::sleep(1s);
    // A call and a notification are both there for the desktop, yet the engine holds the link just
    // once.
    EXPECT_EQ(desktop->leases(), 1);
    v1::NotificationDismissRequest dismiss;
    dismiss.set_key(notification_key(NotificationSalt{1}, "1"));
    desktop->router.message({.body = dismiss});
    // The phone takes 1 second to dismiss, so after 2 the desktop must have been told of the
    // removal.
    co_await async::sleep(2s);
    EXPECT_EQ(desktop->sent.back().as<v1::NotificationRemoved>()->key(), dismiss.key());
}

TEST(CommunicationEngine, LeavesNothingBehindWhereverItIsDropped) {
    const auto phone = std::make_shared<PlayedPhone>();
    const auto links = std::make_shared<link::testing::PlayedLinks>();
    // The same engine serves each turn. If an abandoned run left its state behind, the next would
    // be refused as already running.
    const CommunicationEngine engine(PlayedPhone::ports(phone));
    const int turns =
        async::testing::abandon_everywhere([&] { return live(engine, phone, links); },
                                           [&] {
                                               // Looked at after the task is gone: the view has to
                                               // be as if no account had ever been there, and no
                                               // link may still be held.
                                               EXPECT_EQ(engine.view().get(), CommunicationView());
                                               for (const auto& [peer, link] : links->links)
                                                   EXPECT_EQ(link->leases(), 0);
                                           });
    // Otherwise a task that ended early would pass with next to nothing tried.
    EXPECT_GT(turns, 10);
}

// The same over real sockets, in real time.
Task<> meet() {
    // Process numbers that differ modulo 8'192 give values at least 8 apart: 8'200 leaves 8 and
    // gives 64, and 8'201 gives 72. So test processes running side by side start from different
    // keys.
    Devices devices({kPhone, kDesktop}, 8 * (getpid() % 8'192));
    const auto phone = std::make_shared<PlayedPhone>();
    const Device one = co_await devices.start_by_sockets(1, PlayedPhone::ports(phone));
    const Device desktop = co_await devices.start_by_sockets(2);
    phone->notify(notification("1", "Ada"));
    phone->receive_sms({"Kodunuz: 482913", "BANKA", now_ms()});
    // On this loop a wait is real, so a failure here takes the full minute.
    const bool arrived =
        co_await soon([&] { return titles(desktop) == "Ada " && !desktop.view().codes.empty(); });
    EXPECT_TRUE(arrived);
    // Awaited while the loop still runs, so that both sessions have ended in order before the
    // Devices are destroyed.
    co_await one.links->shutdown();
    co_await desktop.links->shutdown();
}

TEST(CommunicationEngine, WorksOverRealSockets) {
    Loop().run(meet());
}

}  // namespace
}  // namespace pelisto::communication
