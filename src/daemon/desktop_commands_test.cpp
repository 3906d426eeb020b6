/*
 * Drives a running daemon over its local socket and checks what each desktop command answers, what
 * the returned snapshot shows, and what is left in the played cloud, the keyring store and the
 * device folder. Each test hands a coroutine to play, which makes a new Desk and a loop on virtual
 * time, starts the daemon and then runs the coroutine. Commands go through Desk::ask, which gives
 * an empty string for success and the error text otherwise, and keeps the snapshot of a success in
 * shown. Tests that need a restart call start_daemon again, which keeps the same folder, keyring
 * store and cloud.
 */
#include "base/json.h"
#include "base/testing.h"
#include "cloud/repository_writes.h"
#include "daemon/testing.h"
#include "ipc/client.h"
#include "link/testing.h"
#include "model/ids_testing.h"
#include "tests/cloud/configuration.h"

#include <chrono>

#include <gmock/gmock.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using ipc::DesktopSnapshot;
using model::device_id;
using testing::DaemonRun;

namespace command = ipc::desktop_command;
namespace effect = ui_core::effect;
namespace scope = ipc::action_scope;

// The document behind the earbuds that Desk::start publishes. Tests read it to see whether the
// record outlives a command, and write it to play a report from another device.
const std::string kEarbuds = "apps/pelisto/users/ada/batteries/" + std::string(model::accessory_id(7).text());

// Ada's desk, with her phone and its earbuds, as the desktop application sees them.
struct Desk {
    // Device 1 is the one under test and device 2 the phone. Both phone records are in the cloud
    // before the daemon starts, so it finds them on its first look.
    Task<> start() {
        co_await device.cloud.sign_in();
        // Made for device 2 but with this device's session, so that the writes below count as the
        // phone's own.
        const auto phone =
            cloud::FirestoreFleetRepository::create(device.cloud.session, device_id(2), "ada").value();
        co_await cloud::upsert_device(
            phone, {device_id(2), {.name = "Telefon", .app_version = "1", .last_seen_at = async::utc_now()}});
        co_await cloud::publish_battery(phone, {model::accessory_id(7),
                                                {.reporter = device_id(2),
                                                 .kind = model::SourceKind::Accessory,
                                                 .accessory_type = model::AccessoryType::Earbuds,
                                                 .name = "Kulaklık",
                                                 .components = {{.level_percent = 60}},
                                                 .observed_at = async::utc_now()}});
        start_daemon();
        // Virtual time for the daemon to start and read the fleet before a test sends its first
        // command.
        co_await async::sleep(3s);
    }
    // Safe to repeat within a test: the old run is destroyed first, so two daemons never share the
    // folder and its socket.
    void start_daemon() {
        run.reset();
        DesktopSession session = testing::session_of(device);
        session.release_profile = ui_core::ReleaseProfile::Full;
        session.terminals = terminals;
        // Looked at only here, so a test has to set links before it calls start_daemon; otherwise
        // the session keeps the port it came with.
        if (links) {
            session.ports.links = [this](const link::LinkRequest&) { return open_links(); };
        }
        const auto client = cloud::InstalledGoogleClient::from_json(
            small_cloud::client_configuration("127.0.0.2:5001"), session.cloud.auth->config());
        // The daemon builds its sign-in part only when the session has such a client. This has to
        // happen before the session is moved into the run.
        session.google_sign_in = std::make_shared<cloud::DesktopGoogleSignIn>(
            client.value(), std::make_shared<cloud::testing::MemoryTokenStore>(), session.cloud.auth,
            session.http);
        run.emplace(device, std::move(session));
    }
    // Hands out the same object at each opening, so the test can look into the links that the
    // daemon uses.
    Task<link::LinkResult<std::shared_ptr<link::LinkSession>>> open_links() const { co_return links; }
    // Nothing for a success, else what the person reads. Keeps what is shown then.
    Task<std::string> ask(ipc::DesktopCommand wanted) {
        auto answer = co_await ipc::execute(device.folder / "pelisto.sock", std::move(wanted));
        if (!answer) co_return answer.error().text();
        // Replaced only by a success, so after an error text shown still holds the last snapshot
        // that arrived.
        shown = *std::move(answer);
        co_return "";
    }
    Task<std::string> change(ipc::DesktopEffect wanted) {
        return ask(command::Apply{.effect = std::move(wanted)});
    }
    // Presses a button on a screen. An argument may follow a colon in the action, as in
    // "terminal-stop:7", and fields holds what was typed, such as the confirming word.
    Task<std::string> press(ipc::ActionScope on, std::string action,
                            std::map<std::string, std::string> fields = {}) {
        return ask(command::Feature(std::move(on), std::move(action), std::move(fields)));
    }

    // Members are destroyed from the last to the first, so run ends before the links, terminals
    // and device that it works with.
    pelisto::testing::LogCapture log;
    testing::Device device;
    Terminals terminals;
    std::shared_ptr<link::testing::PlayedLinks> links;  // none in the shipped edition
    std::optional<DaemonRun> run;
    DesktopSnapshot shown;
};

// Virtual time lets a test sleep for ten minutes without waiting, and compare elapsed times
// exactly. The loop is declared before the Desk, so it is there for as long as the Desk is.
void play(Task<> (*test)(Desk&)) {
    async::Loop loop(async::Loop::Time::Virtual);
    Desk desk;
    // Test and desk are passed as parameters because a coroutine keeps its parameters in its own
    // frame, while captures would stay in the lambda object.
    loop.run([](Task<> (*its_test)(Desk&), Desk& its_desk) -> Task<> {
        co_await its_desk.start();
        co_await its_test(its_desk);
    }(test, desk));
}

Task<> change_the_fleet(Desk& desk) {
    // Blanks around a name are dropped before it is stored, here and for the accessory below.
    EXPECT_EQ(co_await desk.change(effect::RenameDevice(device_id(2), " Cep ")), "");
    EXPECT_EQ(desk.shown.fleet.devices.at(1).display_name(), "Cep");
    EXPECT_EQ(co_await desk.change(effect::RenameAccessory(model::accessory_id(7), "Kulak ")), "");
    EXPECT_EQ(desk.shown.fleet.batteries.at(0).fields.custom_name, "Kulak");
    // 65 letters are too many for a name.
    EXPECT_EQ(co_await desk.change(effect::RenameDevice(device_id(2), std::string(65, 'x'))),
              "invalid customName");

    const auto place = [](int device, int x) {
        return model::ArrangementOp(model::Place(device_id(device), {x, 0}));
    };
    EXPECT_EQ(co_await desk.change(effect::ChangeArrangement({place(1, 0), place(2, 1)})), "");
    EXPECT_EQ(desk.shown.fleet.arrangement.tiles.size(), 2);
    // The fleet has devices 1 and 2 only, so there is no device 3 to place.
    EXPECT_EQ(co_await desk.change(effect::ChangeArrangement({place(3, 2)})),
              "Cihaz haritaya yerleştirilemiyor.");
    EXPECT_EQ(co_await desk.change(effect::ChangeArrangement({model::Unplace(device_id(2))})), "");
    EXPECT_EQ(desk.shown.fleet.arrangement.tiles.size(), 1);

    // One entry, for the single reading that start published. Accessory 8 has never reported, so
    // asking for its history fails.
    EXPECT_EQ(co_await desk.ask(command::BatteryHistory(model::accessory_id(7))), "");
    EXPECT_EQ(desk.shown.host.battery_history.size(), 1);
    EXPECT_EQ(co_await desk.ask(command::BatteryHistory(model::accessory_id(8))),
              "Pil kaydı artık kullanılamıyor.");

    EXPECT_EQ(co_await desk.change(effect::DeleteAccessory(model::accessory_id(7))), "");
    EXPECT_TRUE(desk.shown.fleet.batteries.empty());
    // This source is the phone's own battery, which goes only with the phone itself.
    EXPECT_EQ(co_await desk.change(effect::DeleteAccessory(model::SourceId::for_device(device_id(2)))),
              "Invalid input: SELF sources cannot be removed as accessories");
    EXPECT_EQ(co_await desk.change(effect::RevokeDevice(device_id(2))), "");
    EXPECT_EQ(desk.shown.fleet.devices.size(), 1);
}
TEST(DesktopCommands, ChangeTheFleetAndShowIt) {
    play(change_the_fleet);
}

// Each finds the map as the others leave it.
Task<> arrange_at_once(Desk& desk) {
    const auto place = [&](int device, int x) {
        return desk.change(effect::ChangeArrangement({model::Place(device_id(device), {x, 0})}));
    };
    // Each device is moved twice, and the four spots have x from 0 to 3. Since no two are the
    // same, no order of the edits can put one device on top of the other, and all four have to
    // succeed.
    const auto done = co_await async::join(place(1, 0), place(2, 1), place(1, 2), place(2, 3));
    EXPECT_EQ(done, std::tuple("", "", "", ""));
}
TEST(DesktopCommands, TakeEditsOfTheMapAtOnce) {
    play(arrange_at_once);
}

// Another device writes a document a moment after this edit has, so what the edit has led to is never shown.
Task<> be_overtaken(Desk& desk, ipc::DesktopEffect edit, std::string path, std::string fields) {
    small_cloud::SmallCloud& cloud = desk.device.cloud.cloud;
    // Stops the commit on its way, which gives the test a moment in the middle of the edit.
    std::optional<small_cloud::Held> held = cloud.hold("POST documents:commit");
    const async::Instant start = async::MonoClock::now();
    auto editing = async::start(desk.change(std::move(edit)));
    co_await held->arrived;
    // The commit has taken effect by now and only its answer is outstanding, so this write lands
    // on top of it. If it came first, the commit would overwrite it and the edit would be shown
    // after all.
    cloud.documents.put(path, fields);
    held.reset();
    EXPECT_EQ(co_await editing, "");
    // The command must not wait for its own result to appear in the fleet, as that will not
    // happen.
    EXPECT_LT(async::MonoClock::now() - start, 1s);
}
Task<> edit_what_others_edit(Desk& desk) {
    const auto& documents = desk.device.cloud.cloud.documents;
    const std::string phone = "apps/pelisto/users/ada/devices/" + model::digits(2);
    std::string renamed = documents.fields(phone);
    // Goes in just behind the opening brace, so {"name":…} becomes {"customName":…,"name":…}. The
    // trailing comma needs at least one field after it.
    renamed.insert(1, R"("customName":{"stringValue":"Telefonum"},)");
    co_await be_overtaken(desk, effect::RenameDevice(device_id(2), "Cep"), phone, renamed);
    EXPECT_EQ(desk.shown.fleet.devices.at(1).display_name(), "Telefonum");

    // The fields are read before the call begins, so the phone puts back exactly what the deletion
    // has removed.
    co_await be_overtaken(desk, effect::DeleteAccessory(model::accessory_id(7)), kEarbuds,
                          documents.fields(kEarbuds));
    EXPECT_EQ(desk.shown.fleet.batteries.size(), 1) << "it has reported again";
}
TEST(DesktopCommands, DontWaitForWhatOthersHaveChangedSince) {
    play(edit_what_others_edit);
}

Task<> refuse(Desk& desk) {
    const std::string missing = "Bu masaüstü işlemi bu kurulumda kullanılamıyor.";
    const std::string unconfirmed = "İşlem için EVET onayı gerekli.";
    EXPECT_EQ(co_await desk.ask(command::Setup(ipc::DesktopSetupStep::Pam)), missing);
    // An Apply with neither an effect nor a preference change has nothing to do and is refused
    // like an unknown action.
    EXPECT_EQ(co_await desk.ask(command::Apply()), missing);
    EXPECT_EQ(co_await desk.change(effect::SetEdgeCrossing(true)), missing);
    EXPECT_EQ(co_await desk.change(effect::AnswerConsent("-1", true, false)), "Onay kimliği geçersiz.");
    EXPECT_EQ(co_await desk.press(scope::Privacy(), "refresh"), missing);
    // The same action gets two answers: on the privacy screen it is known but finds no terminal 7,
    // while the settings screen has no such action.
    EXPECT_EQ(co_await desk.press(scope::Privacy(), "terminal-stop:7"), "Terminal oturumu artık açık değil.");
    EXPECT_EQ(co_await desk.press(scope::Settings(), "terminal-stop:7"), missing);
    // The field is what is wrong here, since use_screens presses the same button without fields
    // and succeeds.
    EXPECT_EQ(co_await desk.press(scope::Diagnostics(), "refresh", {{"a", "b"}}), missing);
    EXPECT_EQ(co_await desk.press(scope::Settings(), "battery-alerts:maybe"), missing);
    EXPECT_EQ(co_await desk.press(scope::Settings(), "privacy-policy"),
              "Yayımlanmış gizlilik bağlantısı yapılandırılmadı.");
    // The word has to match exactly: small letters, a trailing blank and an empty field are all
    // refused.
    for (const char* word : {"evet", "EVET ", ""}) {
        EXPECT_EQ(co_await desk.press(scope::Settings(), "delete-account", {{"confirm", word}}), unconfirmed);
    }
    // The confirmation is right, but device 1 is this device, which this button does not remove.
    // remove_itself does it with the RevokeDevice effect.
    EXPECT_EQ(
        co_await desk.press(scope::Settings(), "revoke-peer:" + model::digits(1), {{"confirm", "EVET"}}),
        "Cihaz erişimi artık iptal edilemiyor.");

    // A change names the preferences it started from. These differ from the current ones, so the
    // change is refused rather than applied over newer settings.
    ui_core::Preferences stale;
    stale.modules.clear();
    stale.setup_cursor = ui_core::SetupStep();
    EXPECT_EQ(co_await desk.ask(command::Apply{.preferences = ipc::PreferenceChange(stale, {})}),
              "Tercihler değişti. Güncel durumla yeniden deneyin.");
    const std::string phone = "apps/pelisto/users/ada/devices/" + model::digits(2);
    EXPECT_NE(desk.device.cloud.cloud.documents.fields(phone), "") << "the account is still there";
}
TEST(DesktopCommands, SayWhyNothingWasDone) {
    play(refuse);
}

Task<> use_screens(Desk& desk) {
    EXPECT_EQ(co_await desk.press(scope::Diagnostics(), "refresh"), "");
    EXPECT_EQ(co_await desk.press(scope::Settings(), "battery-alerts:false"), "");
    EXPECT_THAT(desk.device.folder.names(), ::testing::Contains("alerts.json"));

    // Starts from the current preferences, so it isn't stale; what is refused is the change
    // itself, with another text than in refuse.
    const ui_core::Preferences before = desk.shown.preferences;
    ui_core::Preferences after = before;
    after.toggles.off[device_id(1)].insert(model::kBatteryReport);
    EXPECT_EQ(co_await desk.ask(command::Apply{.preferences = ipc::PreferenceChange(before, after)}),
              "İstenen tercih değişikliği geçersiz.");

    small_cloud::SmallCloud& cloud = desk.device.cloud.cloud;
    // Fails only requests whose name ends in "/devices"; nullopt lets the others through. The
    // revocation has to succeed and show one device fewer even so.
    cloud.between = [](const small_cloud::Request& request) {
        const bool is_hit = request.name.ends_with("/devices");
        return is_hit ? std::optional(small_cloud::Response{.status = 503}) : std::nullopt;
    };
    EXPECT_EQ(
        co_await desk.press(scope::Settings(), "revoke-peer:" + model::digits(2), {{"confirm", "EVET"}}), "");
    EXPECT_EQ(desk.shown.fleet.devices.size(), 1);
    // Later steps need the cloud to answer in full again.
    cloud.between = nullptr;
    EXPECT_NE(cloud.documents.fields(kEarbuds), "") << "it isn't cleared away";

    // Another device's terminal here, which takes a moment to end.
    auto session = desk.terminals.admin.reserve("7");
    const async::CancelToken stop;
    // Copies of a token share their state, so the test sees through its own copy when the daemon
    // asks this terminal to stop.
    session->publish({.device = device_id(2), .label = "Telefon", .stop_token = stop});
    auto stopping = async::start(desk.press(scope::Privacy(), "terminal-stop:7"));
    EXPECT_TRUE(co_await async::with_timeout(1s, stop.cancelled()));
    // The stop has been asked for, but the command answers only once the terminal is gone. Giving
    // up on this wait leaves the command running, and it is awaited again below.
    EXPECT_FALSE(co_await async::with_timeout(1s, stopping));
    // Letting go of the reservation is what ends the terminal.
    session.reset();
    EXPECT_EQ(co_await stopping, "");
    EXPECT_TRUE(desk.shown.privacy.empty());

    EXPECT_EQ(co_await desk.press(scope::Settings(), "delete-account", {{"confirm", "EVET"}}), "");
    EXPECT_EQ(desk.shown.fleet.devices.size(), 1) << "what was there before";
    EXPECT_EQ(co_await desk.run->after(3s, {"status"}), "\"signed_out\"");
    EXPECT_THAT(desk.device.folder.names(), ::testing::Not(::testing::Contains("offline-account.json")));
}
TEST(DesktopCommands, CarryOutTheActionsOfScreens) {
    play(use_screens);
}

// Expected both when the cloud answers 503 and when it can't be reached at all.
constexpr const char* kAway = "Buluta şu anda ulaşılamıyor. Ağ bağlantınızı denetleyip yeniden deneyin.";

// A lost device loses its shell first. Then the cloud may take its time, and longer for its batteries.
Task<> revoke_in_foul_weather(Desk& desk) {
    // Has to come before the restart, since the daemon that play started was given no links.
    desk.links = std::make_shared<link::testing::PlayedLinks>();
    desk.start_daemon();
    co_await async::sleep(3s);
    small_cloud::SmallCloud& cloud = desk.device.cloud.cloud;
    std::string earbuds = cloud.documents.fields(kEarbuds);
    // PlayedLinks holds one reference itself, so a count above one means that the daemon is still
    // holding on to its refusal.
    const auto is_refused = [&] { return desk.links->refused.use_count() > 1; };
    const auto revoke = [&](bool on_the_map) {
        if (on_the_map) return desk.change(effect::RevokeDevice(device_id(2)));
        return desk.press(scope::Settings(), "revoke-peer:" + model::digits(2), {{"confirm", "EVET"}});
    };
    cloud.delay = [] { return 20s; };
    // The failing round comes first, so the phone is still in the fleet for the second. The first
    // round uses the settings button and the second the map.
    for (const bool fails : {true, false}) {
        if (fails) cloud.refuse("POST documents:commit", 503, "UNAVAILABLE");
        const auto link = desk.links->come(device_id(2));
        const async::Instant start = async::MonoClock::now();
        auto revoking = async::start(revoke(!fails));
        // The link ends within a second, although the cloud takes twenty to answer: cutting it off
        // doesn't wait for the commit, and happens even if the commit then fails.
        EXPECT_TRUE(co_await async::with_timeout(1s, link->ended.cancelled()));
        EXPECT_TRUE(is_refused());
        EXPECT_EQ(co_await revoking, fails ? kAway : "");
        // Exactly one slow answer from the cloud, with no further waiting on top.
        EXPECT_EQ(async::MonoClock::now() - start, 20s);
        EXPECT_FALSE(is_refused()) << "the list tells now";
    }
    EXPECT_EQ(desk.shown.fleet.devices.size(), 1);
    // Clearing the batteries goes on after the command has answered, and each request still takes
    // 20 seconds.
    co_await async::sleep(10min);
    EXPECT_EQ(cloud.documents.fields(kEarbuds), "");

    // Nor does it fail for this device, which loses the sign-in with it.
    earbuds.replace(earbuds.find(model::digits(2)), model::digits(2).size(), model::digits(1));
    // The record now names device 1 as its reporter, so revoking this device leaves a battery of
    // its own behind.
    cloud.documents.put(kEarbuds, earbuds);
    EXPECT_EQ(co_await desk.change(effect::RevokeDevice(device_id(1))), "");
}
TEST(DesktopCommands, PutADeviceOutBeforeTheCloudKnows) {
    play(revoke_in_foul_weather);
}

Task<> sign_out(Desk& desk) {
    const auto press = [&] { return desk.press(scope::Settings(), "sign-out", {{"confirm", "EVET"}}); };
    // With the keyring failing the token can't be removed, so the command has to fail and the
    // daemon has to stay signed in.
    desk.device.cloud.store->broken = true;
    EXPECT_EQ(co_await press(), "Oturum kapatılamadı. Sistem kimlik bilgisi deposuna erişilemedi.");
    EXPECT_EQ(co_await desk.run->after(3s, {"status"}), "\"ready\"");
    desk.device.cloud.store->broken = false;
    EXPECT_EQ(co_await press(), "");
    EXPECT_EQ(co_await desk.run->after(3s, {"status"}), "\"signed_out\"");
    EXPECT_FALSE(desk.device.cloud.store->token) << "nor does the next start bring anybody back";
}
TEST(DesktopCommands, SignOutOrSayThatTheyCouldNot) {
    play(sign_out);
}

// Whoever is in the keyring needs no browser.
Task<> open_the_keyring(Desk& desk) {
    desk.device.cloud.store->broken = true;
    desk.start_daemon();
    // Even after ten minutes the message still stands.
    EXPECT_EQ(co_await desk.run->after(10min, {"message"}),
              "\"Sistem kimlik bilgisi deposuna erişilemedi.\"");
    desk.device.cloud.store->broken = false;
    // A plain request rather than a desktop command, so no snapshot comes back. The daemon tries
    // to restore the stored account, and one second is enough for that.
    const auto asked =
        co_await ipc::request_action(desk.device.folder / "pelisto.sock", ipc::request::GoogleSignIn());
    EXPECT_TRUE(asked);
    EXPECT_EQ(co_await desk.run->after(1s, {"status"}), "\"ready\"");
}
TEST(DesktopCommands, SignInWithWhatTheKeyringHas) {
    play(open_the_keyring);
}

Task<> remove_itself(Desk& desk) {
    EXPECT_EQ(co_await desk.change(effect::RevokeDevice(device_id(1))), "");
    EXPECT_EQ(co_await desk.run->after(3s, {"status"}), "\"signed_out\"");
    EXPECT_THAT(co_await desk.run->after(0s, {"message"}), ::testing::HasSubstr("kalıcı olarak kaldırıldı"));
    // The record stays in the cloud and is marked as revoked.
    EXPECT_THAT(
        desk.device.cloud.cloud.documents.fields("apps/pelisto/users/ada/devices/" + model::digits(1)),
        ::testing::HasSubstr(R"("revoked":{"booleanValue":true})"));
    EXPECT_FALSE(desk.device.cloud.store->token);
}
TEST(DesktopCommands, TakeThisDeviceOutOfTheFleet) {
    play(remove_itself);
}

// Without a network for long, and then without a person's patience.
Task<> ask_for_the_fleet(Desk& desk) {
    desk.device.cloud.cloud.reachable = false;
    desk.start_daemon();
    // Long enough for the daemon's own attempts to have failed many times over.
    co_await async::sleep(10min);
    EXPECT_EQ(co_await desk.press(scope::Diagnostics(), "refresh"),
              "İşlem zamanında tamamlanamadı. Yeniden deneyin.");
    desk.device.cloud.cloud.reachable = true;
    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(co_await desk.press(scope::Diagnostics(), "refresh"), "");
    // The person's request leads to a new attempt at once, whatever pause the daemon was in.
    EXPECT_LT(async::MonoClock::now() - start, 1s);
}
TEST(DesktopCommands, LookAgainAtOnceForAPerson) {
    play(ask_for_the_fleet);
}

Task<> edit_offline(Desk& desk) {
    // The daemon is already running and signed in when the network goes, so these edits fail on
    // their way to the cloud.
    desk.device.cloud.cloud.reachable = false;
    EXPECT_EQ(co_await desk.change(effect::RenameDevice(device_id(2), "Cep")), kAway);
    EXPECT_EQ(co_await desk.press(scope::Settings(), "delete-account", {{"confirm", "EVET"}}), kAway);
    // From here the daemon has started without a network and knows the account only from what is
    // stored on this device.
    desk.start_daemon();
    co_await async::sleep(3s);
    EXPECT_EQ(co_await desk.run->after(0s, {"status"}), "\"ready\"");
    EXPECT_EQ(co_await desk.change(effect::ChangeArrangement({model::Place(device_id(2), {1, 0})})), "");
    // One edit is waiting to be sent.
    EXPECT_EQ(desk.shown.fleet.arrangement_state,
              ui_core::ArrangementSyncState(ui_core::arrangement_sync::Offline(1)));
    // Another text than before the restart, because there is now no online session at all.
    EXPECT_EQ(co_await desk.press(scope::Settings(), "delete-account", {{"confirm", "EVET"}}),
              "Hesabı silmek için çevrimiçi oturum açın.");
    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(co_await desk.change(effect::RenameDevice(device_id(2), "Cep")), kAway);
    EXPECT_EQ(
        co_await desk.press(scope::Settings(), "revoke-peer:" + model::digits(2), {{"confirm", "EVET"}}),
        kAway);
    EXPECT_EQ(async::MonoClock::now(), start) << "nobody waits for what can't be done";

    // Another start with the cloud: nothing is lost.
    desk.device.cloud.cloud.reachable = true;
    // A new daemon, so the waiting edit can only come from what the last one has stored.
    desk.start_daemon();
    EXPECT_EQ(co_await desk.run->after(5s, {"desktop", "fleet", "arrangement_state"}),
              R"({"state":"synced"})");
    EXPECT_THAT(co_await desk.run->after(0s, {"desktop", "fleet", "arrangement", "tiles"}),
                ::testing::HasSubstr(model::digits(2)));
}
TEST(DesktopCommands, KeepWhatIsArrangedWithoutANetwork) {
    play(edit_offline);
}

}  // namespace
}  // namespace pelisto::daemon
