/*
 * Checks the state document against sources whose values the tests set by hand. Sources stands in
 * for the running daemon, facts() hands its values to state_document, and the result is compared
 * field by field, as JSON or as a short line of text. The last test runs keep_state_document
 * itself on a loop with virtual time, to see when it publishes and when it keeps quiet.
 */
#include "async/line_stream.h"
#include "base/json.h"
#include "daemon/facts_testing.h"
#include "model/ids_testing.h"

#include <chrono>

#include <gtest/gtest.h>
#include <pelisto/v1/phone.pb.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::EngineError;
using engine::FeatureState;
using fleet::FleetHealth;
using ipc::FleetStatus;
using testing::Sources;

std::string text(const auto& record) {
    // A record that cannot be written fails at value() and is not compared as an empty text.
    return json::write_text(json::write_tree(record).value()).value();
}

// What the document says in the place of the fleet.
std::string told(const ipc::StateDocument& document) {
    // The status serves as an index into its list of names. The message and the offer follow if
    // they are there, as in "signed_out: Açılmadı. (sign in)".
    std::string all(json_names(document.status)[static_cast<std::size_t>(document.status)]);
    if (document.message) all += ": " + *document.message;
    if (document.can_sign_in) all += " (sign in)";
    return all;
}

TEST(StateDocument, TellsWhereTheFleetIs) {
    struct Case {
        FleetHealth fleet;
        SignIn::Status sign_in;
        std::string told;
        // Cases that leave this out get the value-initialised state, in which nothing is being
        // restored.
        OfflineAccount::Restoring restoring{};
    };
    // Shared by all cases. Each sets the same three sources again, so none depends on the one
    // before it.
    Sources sources;
    for (const auto& [fleet, sign_in, expected, restoring] : {
             // Among these, a failed sign-in goes unmentioned while the fleet is connecting, and a
             // running fleet still counts as loading because no account or update has been set.
             Case{{.state = FleetHealth::Stopped}, SignIn::Idle(), "stopped"},
             Case{{.state = FleetHealth::SignedOut}, SignIn::Idle(), "signed_out (sign in)"},
             Case{{.state = FleetHealth::SignedOut},
                  SignIn::Idle(),
                  "loading",
                  OfflineAccount::Restoring::UnderWay},
             Case{{.state = FleetHealth::SignedOut},
                  SignIn::Idle(),
                  "signed_out: Sistem kimlik bilgisi deposuna erişilemedi. (sign in)",
                  OfflineAccount::Restoring::KeyringClosed},
             Case{{.state = FleetHealth::SignedOut, .error = EngineError::LocalIdentityRevoked()},
                  SignIn::Idle(),
                  "signed_out: Bu kurulumun Pelisto erişimi kalıcı olarak kaldırıldı. Tekrar kullanmak için "
                  "kurulum verilerini silip yeniden kurun ve oturum açın. (sign in)"},
             Case{{.state = FleetHealth::SignedOut}, SignIn::Running(), "loading"},
             Case{{.state = FleetHealth::SignedOut},
                  SignIn::Running{.in_browser = true},
                  "signed_out: Google oturumunu tarayıcıda tamamlayın. (sign in)"},
             Case{{.state = FleetHealth::SignedOut},
                  SignIn::Failed("Açılmadı."),
                  "signed_out: Açılmadı. (sign in)"},
             Case{{.state = FleetHealth::SignedOut},
                  SignIn::Unavailable(),
                  "signed_out: Google istemcisi bu kurulumda yapılandırılmadı."},
             Case{{.state = FleetHealth::Connecting}, SignIn::Failed("Açılmadı."), "loading"},
             Case{{.state = FleetHealth::Running}, SignIn::Idle(), "loading"},
             Case{{.state = FleetHealth::Failed, .error = EngineError::Temporary("later")},
                  SignIn::Idle(),
                  "error: Temporary failure: later"},
             Case{{.state = FleetHealth::Failed,
                   .error = link::LinkError(link::LinkError::LostKey, "damaged")},
                  SignIn::Idle(),
                  "error: Bu cihazın anahtarı (link.key) okunamıyor. README.txt dosyasındaki \"Baştan "
                  "başlama\" bölümünü izleyin."},
             Case{{.state = FleetHealth::Failed,
                   .error = link::LinkError(link::LinkError::ReplacedKey, "the account knows another one")},
                  SignIn::Idle(),
                  "error: Bu cihazın anahtarı (link.key) değişmiş; hesabınız yenisini tanımıyor. Eski dosya "
                  "duruyorsa geri koyun, yoksa README.txt dosyasındaki \"Baştan başlama\" bölümünü izleyin."},
         }) {
        sources.health.set(fleet);
        sources.sign_in.set(sign_in);
        sources.restoring.set(restoring);
        EXPECT_EQ(told(state_document(sources.facts())), expected);
    }
    // Supplies what the running case above lacked, the account and the time of an update, so the
    // same function now says ready.
    sources.show_fleet();
    EXPECT_EQ(told(state_document(sources.facts())), "ready");
}

TEST(StateDocument, TellsTheHealthOfFeatures) {
    Sources sources;
    // Both sources know "ipc". This one says that it has stopped, and the document must not show
    // that.
    sources.features.set("ipc", {.state = FeatureState::Stopped});
    sources.features.set("credentials", {.state = FeatureState::Restarting,
                                         .error = EngineError::Temporary("later"),
                                         .restarts = 2,
                                         .retry_in = 1500ms});
    // Sets no state, so the default holds, which the expected text shows as running. The stopped
    // state from above is gone, and the restart count is that of the fleet engine.
    sources.fleet_features.set("ipc", {.restarts = 1});
    EXPECT_EQ(text(state_document(sources.facts()).features),
              R"({"credentials":{"error":"Temporary failure: later","restarts":2,"retryInMs":1500,)"
              R"("state":"restarting"},)"
              R"("ipc":{"error":null,"restarts":1,"retryInMs":null,"state":"running"}})");
}

TEST(StateDocument, ShowsTheFleetToStatusBarsAndTheDesktop) {
    Sources sources;
    // The battery level, which comes back below as the lowest of the fleet.
    sources.show_fleet(15);
    sources.alerts.set({{.source_id = model::SourceId::for_device(model::device_id(1))}});
    // The part before the dot leads "terminal.v1" to a module, while "something" has none. That is
    // why the host shows one question below, but the deadlines and the document's own list have
    // two.
    sources.questions.set(
        {{.id = 7, .peer_name = "Dizüstü", .feature = "terminal.v1"}, {.id = 8, .feature = "something"}});
    ipc::StateDocument document = state_document(sources.facts());
    EXPECT_EQ(text(document.devices), R"([{"displayName":"Masa","id":"00000000000000000000000000000001",)"
                                      R"("lastSeenAt":"2026-01-02T03:04:05Z","online":true}])");
    EXPECT_EQ(document.summary, (ipc::FleetSummary{.lowest_level = 15}));
    EXPECT_EQ(document.batteries.at(0).display_name, "Masa");
    EXPECT_EQ(document.desktop->fleet.alerts.size(), 1);
    EXPECT_EQ(document.desktop->host.pending_consents.size(), 1) << "no module asks for \"something\"";
    EXPECT_EQ(document.desktop->consent_deadlines.size(), 2);
    EXPECT_EQ(document.pending_consents->size(), 2);
    // No arrangement has been set, so the fleet falls back to read-only.
    EXPECT_EQ(document.desktop->fleet.arrangement_state,
              ui_core::ArrangementSyncState(ui_core::arrangement_sync::ReadOnly()));

    // The alert is still in its source; the switch alone keeps it out of the document.
    sources.alerts_shown.set(false);
    EXPECT_TRUE(state_document(sources.facts()).desktop->fleet.alerts.empty());

    // The window asks the clock of this machine, which is three hours ahead.
    fleet::FleetView view = sources.fleet.get();
    // A millisecond short of three hours, so that cutting off the fraction would give -179 and
    // rounding gives -180.
    view.clock_lag = -3h + 1ms;
    sources.fleet.set(view);
    const ipc::DesktopSnapshot desktop = *state_document(sources.facts()).desktop;
    EXPECT_EQ(desktop.clock_lag_minutes, -180);
    // Compared with the document from before the lag was set. The shift is exactly three hours, as
    // the deadline moves by the rounded lag and the millisecond does not show.
    EXPECT_EQ(desktop.consent_deadlines.at("7"), document.desktop->consent_deadlines.at("7") - 3h);
}

TEST(StateDocument, ShowsWhatTheOtherDevicesAreNotifiedOf) {
    Sources sources;
    sources.show_fleet();
    v1::NotificationPosted notification;
    notification.set_app_name("Sohbet");
    notification.set_title("Ada");
    notification.set_text("Merhaba");
    notification.set_posted_at_ms(7);
    communication::CommunicationView view;
    view.notifications[model::device_id(1)].emplace("a",
                                                    communication::MirroredNotification{notification, true});
    // The same notification from a device that the fleet does not list. The expected text has just
    // one entry, so this peer was passed over.
    view.notifications[model::device_id(2)] = view.notifications[model::device_id(1)];  // not of the account
    sources.communication.set(view);
    EXPECT_EQ(text(*state_document(sources.facts()).notifications),
              R"([{"alert":true,"appName":"Sohbet","key":"a","peer":"00000000000000000000000000000001",)"
              R"("postedAtMs":7,"sensitive":false,"text":"Merhaba","title":"Ada"}])");
}

// One that fills the document would take the whole window with it.
TEST(StateDocument, ShowsTheLatestNotificationsOfAPhoneThatHasMany) {
    Sources sources;
    sources.show_fleet();
    communication::CommunicationView view;
    for (int i = 0; i < 1000; ++i) {
        v1::NotificationPosted notification;
        // The newest is as long as a whole line and can fit no share. The others have 2000
        // characters each, and those with an odd number consist of line breaks, which take two
        // characters each in JSON: a budget that counted the raw text would let too many through.
        notification.set_text(std::string(i == 999 ? async::kLineLimit : 2000, i % 2 == 0 ? 'x' : '\n'));
        notification.set_posted_at_ms(static_cast<std::uint64_t>(i));
        // The keys run against the time: number 998 gets 2 and number 0 gets 1000. The final order
        // by key therefore puts the newest one kept at the front.
        view.notifications[model::device_id(1)].emplace(model::digits(1000 - i),
                                                        communication::MirroredNotification{notification});
    }
    sources.communication.set(view);
    const ipc::StateDocument document = state_document(sources.facts());
    // Measures the whole document, since it is the line as a whole that has a limit.
    EXPECT_LT(text(document).size(), async::kLineLimit);
    // Guards against the opposite mistake, that the oversized newest one ends the walk or uses up
    // the budget for those after it.
    EXPECT_GT(document.notifications->size(), 50);
    EXPECT_EQ(document.notifications->front().posted_at_ms, 998) << "the last one has no room";
}

TEST(StateDocument, ShowsWhoHasATerminalHere) {
    Sources sources;
    sources.show_fleet();
    const auto shown = [&] {
        // Asks for the full edition, because the sources' default profile has no terminals.
        const ipc::StateDocument document = state_document(sources.facts(ui_core::ReleaseProfile::Full));
        return text(document.desktop->features) + text(document.desktop->privacy);
    };
    EXPECT_EQ(shown(),
              R"({"terminal":{"sections":[{"actions":[],"rows":[],)"
              R"("title":"Bu bilgisayardaki oturumlar"}],"status":"Açık terminal oturumu yok."}}[])");

    auto session = sources.terminals.reserve("7");
    // A name from the other side, with a character that turns the writing direction and a line
    // break in it. The rows below expect plain "Dizüstü", so neither may reach the screen.
    session->publish({.label = "\u202EDiz\nüstü"});
    // The same action is expected twice, in the row of the session and in the privacy notice.
    const std::string stop = R"({"id":"terminal-stop:7","inputs":[],"label":"Oturumu durdur"})";
    const auto row = [&](const std::string& detail) {
        return R"({"terminal":{"sections":[{"actions":[],"rows":[{"actions":[)" + stop + R"(],"detail":")" +
               detail + R"(","title":"Dizüstü"}],"title":"Bu bilgisayardaki oturumlar"}],"status":null}})";
    };
    // A session that is reserved but not connected already has a row and can be stopped. The
    // privacy notice is still missing, as nobody uses the terminal yet.
    EXPECT_EQ(shown(), row("Bağlantı bekleniyor") + "[]");
    session->data_connected();
    EXPECT_EQ(shown(), row("Bağlı") + R"([{"stop":)" + stop +
                           R"(,"text":"Dizüstü bu bilgisayarda terminal kullanıyor"}])");
    EXPECT_TRUE(state_document(sources.facts()).desktop->features.empty()) << "the small edition has none";
}

TEST(StateDocument, DescribesTheSettingsOfWhoIsSignedIn) {
    Sources sources;
    const auto actions = [&] {
        std::string all;
        const ipc::StateDocument document = state_document(sources.facts());
        for (const ipc::FeatureSection& section : document.desktop->settings->sections) {
            for (const auto& row : section.rows) {
                // Fourteen characters keep "revoke-peer:" and the first two digits of the device
                // id, so the expected text stays short. Actions of rows are listed before those of
                // their section.
                for (const auto& action : row.actions) all += action.id.substr(0, 14) + " ";
            }
            for (const auto& action : section.actions) all += action.id + " ";
        }
        return all;
    };
    sources.show_fleet();
    // With nobody signed in and no other device, just the switch for the alerts is left. Its id
    // carries the value that it would set, hence false while they are shown.
    EXPECT_EQ(actions(), "battery-alerts:false ");

    // Two devices, yet one offer to revoke is expected: the local one gets none.
    sources.test_account.devices.set({sources.test_account.context.local, {.id = model::device_id(2)}});
    sources.user.set(model::SignedInUser{.user_id = "ada"});
    sources.offline_record.set(true);
    // Turns the switch round, so its action now ends in true.
    sources.alerts_shown.set(false);
    EXPECT_EQ(actions(), "revoke-peer:00 clear-offline-account battery-alerts:true sign-out delete-account ");
}

Task<> follow_sources() {
    // Held by pointer so that the sources can be destroyed in the middle of the test while the
    // task goes on with its own facts.
    auto sources = std::make_unique<Sources>();
    async::Watch<ipc::StateDocument> published;
    auto reader = published.subscribe();
    // True if a new document comes within that time. The time is virtual, so waiting an hour takes
    // no hour.
    const auto within = [&](Duration time) { return async::with_timeout(time, reader.changed()); };
    // Declared after the watch that the task writes to, so the handle is destroyed before it.
    const auto running = async::start(keep_state_document(sources->facts(), published));

    // The first document comes without any change of a source.
    EXPECT_TRUE(co_await within(1ms));
    EXPECT_EQ(reader.get().status, FleetStatus::Stopped);
    // The two-second tick builds the document many times in this hour, and since the result stays
    // equal none of them is published.
    EXPECT_FALSE(co_await within(1h)) << "nothing new";

    sources->health.set({.state = FleetHealth::SignedOut});
    EXPECT_TRUE(co_await within(1ms));
    EXPECT_EQ(reader.get().status, FleetStatus::SignedOut);

    // One source after the other goes, and the rest is still heard.
    sources.reset();
    // The sources are gone, but their last values remain and tell the same. Neither the closing
    // nor the ticks that follow may publish anything.
    EXPECT_FALSE(co_await within(1h));
}
TEST(StateDocument, IsPublishedAtOnceWhenItChanges) {
    async::Loop(async::Loop::Time::Virtual).run(follow_sources());
}

}  // namespace
}  // namespace pelisto::daemon
