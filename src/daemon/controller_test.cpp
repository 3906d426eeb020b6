/*
 * Runs a Controller against played sources and checks the exact texts it gives back for requests,
 * desktop commands and shell openings. Each test is a coroutine that play() runs to its end, and
 * most of them build a Desk, which owns the controller together with the other ends of its inputs.
 * A test changes those inputs between two requests, so the order of its steps decides which
 * refusal comes next. An empty text stands for success throughout.
 */
#include "daemon/controller.h"

#include "base/testing.h"
#include "daemon/consent.h"
#include "daemon/facts_testing.h"
#include "link/testing.h"
#include "model/ids_testing.h"

#include <array>

#include <gtest/gtest.h>
#include <pelisto/v1/terminal.pb.h>

namespace pelisto::daemon {
namespace {

using async::Task;
using model::SyncFeatureModule;
using ui_core::ReleaseProfile;

// The loop runs on virtual time, so the sleeps and time limits in the tests don't have to pass for
// real.
void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// Plays everything around the controller: the tests set the account and fleet through sources,
// take window requests from windows, and read saved preferences from the settings object that the
// controller itself changes.
struct Desk {
    explicit Desk(ReleaseProfile profile = ReleaseProfile::Full, std::optional<Terminals> terminals = {})
        : settings(std::make_shared<Settings>(folder / "preferences.json", profile)) {
        // The sender goes to the controller and the receiver stays here, so a test acts as the
        // window. Both windows and controller are optional because they can only be built in this
        // body, once the queue and the facts exist.
        auto [sender, receiver] = async::queue<UiRequest>(1);
        windows.emplace(std::move(receiver));
        const Facts facts = sources.facts(profile);
        controller.emplace(Controller::Parts{
            .profile = profile,
            .settings = settings,
            .consent = consent,
            .fleet = fleet::FleetHandle{.view = facts.fleet,
                                        .health = facts.health,
                                        .features = facts.fleet_features,
                                        .inbox = inbox.subscribe()},
            .terminals = std::move(terminals),
            .windows = std::move(sender),
            .user = facts.user,
            .account = facts.account,
            .arrangement = facts.arrangement,
            .document = document.subscribe(),
        });
    }

    // Nothing for a success, else what the person reads.
    Task<std::string> ask(std::string request) {
        // The text has to be a readable request. Only what the controller says about it comes back
        // as a string.
        const auto done = co_await controller->execute(ipc::read_request(request).value());
        co_return done ? "" : done.error();
    }

    // The order of these members matters: settings is initialised from the folder's path, so the
    // folder comes first, and the controller comes last so that it is destroyed before what it
    // reads from.
    pelisto::testing::TestFolder folder;
    pelisto::testing::LogCapture log;
    testing::Sources sources;
    std::shared_ptr<DesktopConsent> consent = std::make_shared<DesktopConsent>();
    std::shared_ptr<Settings> settings;
    async::Watch<std::optional<async::Sender<fleet::Event>>> inbox;
    // No test here sets this, so it stays without a desktop, and desktop commands get no further
    // than that check.
    async::Watch<ipc::StateDocument> document;
    std::optional<async::Receiver<UiRequest>> windows;
    std::optional<Controller> controller;
};

Task<std::string> why_no_ssh(Controller& controller, model::DeviceId peer) {
    const auto opened = co_await controller.open_ssh(peer);
    co_return opened ? "" : opened.error();
}

// The text form of model::device_id(1), which the capability test looks up after sending this. It
// must stay above the two requests built from it, since these strings are initialised in the order
// they are written.
const std::string kDevice = "00000000000000000000000000000001";
const std::string kRing = R"({"op":"device_action","device":")" + kDevice + R"(","action":"ring"})";
const std::string kTerminalOff = R"({"op":"set_module","module":"terminal","enabled":false})";
constexpr const char* kNoSession = "Etkin masaüstü oturumu yok.";

Task<> refuse() {
    struct Case {
        std::string request;
        std::string answer;
    };
    // Neither an account nor a fleet has been set yet, so each request below meets its first
    // missing condition.
    Desk desk;
    for (const auto& [request, answer] : {
             Case{R"({"op":"snapshot"})", "Request is handled by the IPC server"},
             Case{R"({"op":"viewer_release","id":""})", "İzleyici kullanılamıyor."},
             Case{R"({"op":"google_sign_in"})", "Google istemcisi bu kurulumda yapılandırılmadı."},
             Case{R"({"op":"lock_all"})", "Fleet lock is unavailable"},
             Case{kRing, kNoSession},
             Case{kTerminalOff, kNoSession},
             Case{R"({"op":"answer_consent","id":1,"allow":true,"remember":false})",
                  "Consent request has expired"},
         }) {
        EXPECT_EQ(co_await desk.ask(request), answer) << request;
    }
    // With an account but no fleet, the same ring request gets past the session check and stops at
    // the next one.
    desk.sources.account.set(desk.sources.test_account.context);
    EXPECT_EQ(co_await desk.ask(kRing), "Filo henüz yüklenmedi.");
    EXPECT_EQ((co_await desk.controller->open_ssh({})).error(), "Terminal engine is unavailable");

    // The bare string "setup" can't be read as a command and is refused as invalid. The object can
    // be read, and is refused only because the state document has no desktop, although an account
    // is set by now.
    const json::Value setup = json::read_text<json::Value>(R"({"kind":"setup","step":"pam"})").value();
    EXPECT_EQ((co_await desk.controller->desktop_command("setup")).error(), "Geçersiz masaüstü komutu.");
    EXPECT_EQ((co_await desk.controller->desktop_command(setup)).error(), kNoSession);
}
TEST(Controller, SaysWhyNothingWasDone) {
    play(refuse());
}

Task<> open_windows() {
    Desk desk;
    for (const bool popup : {false, true}) {
        // The request runs as a task of its own because it ends only after the reply is sent
        // below. Awaiting it here would leave nobody to send that reply.
        auto asked = async::start(desk.ask(popup ? R"({"op":"toggle_sync_manager"})" : R"({"op":"show"})"));
        auto request = co_await desk.windows->recv();
        EXPECT_EQ(request->popup, popup);
        request->reply.send(std::unexpected("Pencere açılamadı."));
        EXPECT_EQ(co_await asked, "Pencere açılamadı.");
    }
    auto unanswered = async::start(desk.ask(R"({"op":"show"})"));
    // The received request is dropped at the end of this statement, and its reply channel with it.
    // The waiting side has to notice that instead of waiting on.
    co_await desk.windows->recv();
    EXPECT_EQ(co_await unanswered, "Desktop window closed before applying command");
    // Without a receiver the next request can't even be handed over, which gives a different text
    // from a window that took it and went away.
    desk.windows.reset();
    EXPECT_EQ(co_await desk.ask(R"({"op":"show"})"), "Desktop window is unavailable");
}
TEST(Controller, HasWindowsBroughtForward) {
    play(open_windows());
}

Task<> answer_consent() {
    Desk desk;
    desk.sources.show_fleet();
    auto peer = async::start(desk.consent->ask(model::device_id(1), "Masa", "terminal", "kabuk"));
    // Gives the peer's question a turn to be registered, so that there is something to answer
    // under id 1.
    co_await async::yield();
    // Refusing to remember must leave the question open: the next line answers the same id and
    // succeeds.
    EXPECT_EQ(co_await desk.ask(R"({"op":"answer_consent","id":1,"allow":true,"remember":true})"),
              "Bu isteğe yalnız bir defalık izin verilebilir.");
    EXPECT_EQ(co_await desk.ask(R"({"op":"answer_consent","id":1,"allow":true,"remember":false})"), "");
    EXPECT_EQ(co_await peer, engine::ConsentAnswer::Allow);
}
TEST(Controller, PassesConsentOnOnce) {
    play(answer_consent());
}

Task<> switch_modules_and_capabilities() {
    Desk desk;
    // This list decides what may be switched below: battery.report is in it and can be turned off,
    // screen.sink.v1 is not and is refused.
    desk.sources.test_account.context.local.fields.capabilities = {model::kBatteryReport};
    desk.sources.show_fleet();
    EXPECT_EQ(co_await desk.ask(kTerminalOff), "");
    EXPECT_FALSE(desk.settings->preferences().get().modules.contains(SyncFeatureModule::Terminal));

    const std::string off =
        R"({"op":"set_capability","node":")" + kDevice + R"(","enabled":false,"capability":)";
    EXPECT_EQ(co_await desk.ask(off + R"("battery.report"})"), "");
    EXPECT_FALSE(
        desk.settings->preferences().get().toggles.is_enabled(model::device_id(1), model::kBatteryReport));
    EXPECT_EQ(co_await desk.ask(off + R"("screen.sink.v1"})"),
              "Invalid fleet or capability: invalid unsupported capability");

    // The request that succeeded under the full profile is refused under this one, with the fleet
    // shown in both cases.
    Desk small(ReleaseProfile::BatteryV1);
    small.sources.show_fleet();
    EXPECT_EQ(co_await small.ask(kTerminalOff), "Bu sürümde yalnız pil ve cihaz ayarları değiştirilebilir.");
}
TEST(Controller, ChangesWhatThePersonHasSwitched) {
    play(switch_modules_and_capabilities());
}

// ---- The secure shell of another device ----

Task<> open_ssh() {
    // Terminals that are present but empty get past the check for a missing terminal engine, so
    // the later reasons can be reached.
    Desk desk(ReleaseProfile::Full, Terminals());
    const model::DeviceId peer = model::device_id(2);
    const auto open = [&] { return why_no_ssh(*desk.controller, peer); };
    EXPECT_EQ(co_await open(), "No active account");

    auto& account = desk.sources.test_account;
    desk.sources.show_fleet();
    EXPECT_EQ(co_await open(), "Device does not offer a terminal");
    // A revoked device counts as offering no terminal, even with the capability in its record. The
    // next step changes nothing but that flag and gets as far as the link.
    account.devices.set({account.context.local, {peer, {.capabilities = {kTerminalHost}, .revoked = true}}});
    EXPECT_EQ(co_await open(), "Device does not offer a terminal");
    account.devices.set({account.context.local, {peer, {.capabilities = {kTerminalHost}}}});
    EXPECT_EQ(co_await open(), "Device link is unavailable");

    const auto links = std::make_shared<link::testing::PlayedLinks>();
    engine::AccountContext linked = account.context;
    linked.link = links;
    desk.sources.account.set(linked);
    links->refusal = link::LinkError::TimedOut;
    EXPECT_EQ(co_await open(), "Link operation timed out");
    links->refusal.reset();

    // Nobody answers there. One question is put after the other, and taken back by who gives up.
    std::array waiting{async::start(open()), async::start(open()), async::start(open())};
    // Time for the first question to go out while the other two wait their turn.
    co_await async::sleep(std::chrono::seconds(1));
    waiting[0].stop();
    EXPECT_EQ(co_await waiting[1], "Operation timed out");
    EXPECT_EQ(co_await waiting[2], "Operation timed out");
    // One more turn for what is left to do after the last answer, before leases and messages are
    // counted.
    co_await async::yield();
    const auto& link = *links->links.at(peer);
    EXPECT_EQ(link.leases(), 0);
    std::string sent;
    for (const proto::Body& message : link.sent) sent += message.as<v1::TerminalRequest>() ? '?' : '.';
    EXPECT_EQ(sent, "?.?.?.");

    // A switch on either side is enough to refuse: the host capability of the peer or the client
    // capability of this device. Each round replaces the whole set, so the second doesn't profit
    // from the first.
    for (const auto& [node, capability] :
         {std::pair{peer, kTerminalHost}, {account.context.local.id, kTerminalClient}}) {
        co_await desk.settings->change_preferences([&](ui_core::Preferences now) {
            now.toggles.off = {{node, {capability}}};
            return Result<ui_core::Preferences, std::string>(now);
        });
        EXPECT_EQ(co_await open(), "Terminal access is disabled");
    }
}
TEST(Controller, SaysWhyThereIsNoWayToAShell) {
    play(open_ssh());
}

// A question that can't be taken back there is none of the other devices' business.
Task<> open_ssh_beside_silent_device() {
    Desk desk(ReleaseProfile::Full, Terminals());
    auto& account = desk.sources.test_account;
    const auto links = std::make_shared<link::testing::PlayedLinks>();
    account.context.link = links;
    desk.sources.show_fleet();
    std::vector devices{account.context.local};
    for (const int peer : {2, 3})
        devices.push_back({model::device_id(peer), {.capabilities = {kTerminalHost}}});
    account.devices.set(devices);

    auto given_up = async::start(why_no_ssh(*desk.controller, model::device_id(2)));
    co_await async::sleep(std::chrono::seconds(1));
    // The link stalls only after the question has gone out, so it is the taking back that hangs.
    links->links.at(model::device_id(2))->stalls = true;
    given_up.stop();
    // The expected text is the opening's own time limit. Had the opening been stuck behind the
    // other device, the minute here would run out and give an empty value, which doesn't equal
    // that text.
    const auto other = co_await async::with_timeout(std::chrono::minutes(1),
                                                    why_no_ssh(*desk.controller, model::device_id(3)));
    EXPECT_EQ(other, "Operation timed out") << "its person was never asked";
}
TEST(Controller, AsksForShellsBesideASilentDevice) {
    play(open_ssh_beside_silent_device());
}

}  // namespace
}  // namespace pelisto::daemon
