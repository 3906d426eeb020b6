/*
 * Runs whole daemons against a cloud held in memory, on a loop with virtual time, and checks what
 * their state documents say at given moments. Usually a test case hands a coroutine to play(),
 * which sets up a testing::Device, starts a DaemonRun on it and lets time pass. Daemons on one
 * device share its folder, so a later one finds what an earlier one left there, and two at once
 * compete for the same socket. Faults are set in the cloud, the token store or the files. Many
 * expected values depend on the waits between retries, so a changed wait moves them too.
 */
#include "daemon/desktop_daemon.h"

#include "async/testing.h"
#include "base/file.h"
#include "communication/testing.h"
#include "daemon/consent.h"
#include "daemon/testing.h"
#include "ipc/client.h"
#include "link/devices_testing.h"
#include "platform/session_bus_testing.h"

#include <stdexcept>

#include <gmock/gmock.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::EngineError;
using pelisto::testing::LogCapture;
using testing::DaemonRun;
using ::testing::IsEmpty;
using testing::session_of;

// In a desktop session that shows no icons.
void play(Task<> test) {
    // Declared before the loop runs, so that the bus is there for the whole test and goes away
    // only after the last daemon has ended. Virtual time lets the sleeps of minutes and hours
    // below pass without waiting.
    const platform::testing::TestBus session;
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// This is compared as text with the whole features object, so the order of the keys counts, and an
// additional entry such as credentials would fail the check.
constexpr std::string_view kRunning =
    R"({"ipc":{"error":null,"restarts":0,"retryInMs":null,"state":"running"},)"
    R"("tray":{"error":null,"restarts":0,"retryInMs":null,"state":"running"}})";

// The daemon gets an error in place of a session. It has to keep running all the same, serve the
// local channel and pass the reason on.
Task<> run_without_a_session() {
    const LogCapture log;
    testing::Device device;
    DaemonRun scene(device, std::unexpected(EngineError::LocalSetup("desktop.json cannot be opened")));
    // Without any time passing, the document still has its first value. The error shows only after
    // the loop has had a turn.
    EXPECT_EQ(co_await scene.after(0s, {"status"}), "\"loading\"");
    EXPECT_EQ(co_await scene.after(1s, {"status"}), "\"error\"");
    EXPECT_EQ(co_await scene.after(0s, {"message"}), "\"Local setup: desktop.json cannot be opened\"");
    EXPECT_EQ(co_await scene.after(0s, {"edition"}), "\"battery\"");
    EXPECT_EQ(co_await scene.after(0s, {"features"}), kRunning);

    // Over the socket the same text arrives as the failure of the request, not as a document with
    // a message in it.
    const auto shown = co_await ipc::snapshot(device.folder / "pelisto.sock");
    EXPECT_EQ(shown.error().detail, "Local setup: desktop.json cannot be opened");

    // The run has to be awaited after the cancelling, since the socket file may still be there
    // until it has ended. An empty folder then shows as well that no preferences were written.
    scene.daemon.shutdown_token().cancel();
    co_await scene.running;
    EXPECT_THAT(device.folder.names(), IsEmpty());
    EXPECT_THAT(log.lines(), ElementsAre(::testing::HasSubstr("desktop.json cannot be opened")));
}

TEST(DesktopDaemon, SaysWhatIsWrongWithoutASession) {
    play(run_without_a_session());
}

// Four daemons follow each other on one device: nobody signed in, somebody signed in, the cloud
// out of reach, and a damaged key. Each depends on what those before it left in the folder and in
// the token store.
Task<> follow_the_account() {
    const LogCapture log;
    testing::Device device;
    {
        // The inner scope ends this daemon before the next one wants the same socket.
        DaemonRun scene(device, session_of(device));
        async::WatchReader<ipc::StateDocument> document = scene.handle.document;
        while (document.get().status == ipc::FleetStatus::Loading) co_await document.changed();
        // The loop above stops at the first status that is not Loading, so a passing "ready" or
        // "error" would be caught here, which a look after a whole second could miss.
        EXPECT_EQ(document.get().status, ipc::FleetStatus::SignedOut) << "before anybody is told otherwise";
        EXPECT_EQ(co_await scene.after(1s, {"status"}), "\"signed_out\"");
        EXPECT_EQ(co_await scene.after(0s, {"features"}), kRunning) << "there was nobody to sign in";
    }
    co_await device.cloud.sign_in();
    {
        DaemonRun scene(device, session_of(device));
        EXPECT_EQ(co_await scene.after(0s, {"status"}), "\"loading\"") << "nobody has asked yet who is there";
        EXPECT_EQ(co_await scene.after(1s, {"status"}), "\"ready\"");
    }
    // The daemon before has been ready once and is gone by now, so this one can know the account
    // only from what was kept on the device.
    device.cloud.cloud.reachable = false;
    DaemonRun scene(device, session_of(device));
    // The figures fit waits of 1, 2 and 4 s: tries fail at 0, 1 and 3 s, and the next is due at 7
    // s. So 6.5 s lies within the third wait, and retryInMs gives its full length, not the half
    // second that is left.
    EXPECT_EQ(co_await scene.after(6500ms, {"status"}), "\"ready\"") << "as the one who was signed in last";
    EXPECT_EQ(co_await scene.after(0s, {"features", "credentials"}),
              R"({"error":"The service is temporarily unavailable","restarts":3,"retryInMs":4000,)"
              R"("state":"restarting"})");
    // The cloud is back at 6.5 s and the check comes at 7.5 s, just after the try that is due at 7
    // s.
    device.cloud.cloud.reachable = true;
    EXPECT_EQ(co_await scene.after(1s, {"features", "credentials"}), "null") << "it has done its work";

    // With another key the kept account cannot be restored. That is a fault of the local setup,
    // which trying again would not mend, so the feature stops and retryInMs is null. The daemon
    // before still runs, but only the credentials entry is looked at here.
    EXPECT_TRUE(replace_file(device.folder / "link.key", "nonsense"));
    DaemonRun nobody(device, session_of(device));
    EXPECT_EQ(co_await nobody.after(1s, {"features", "credentials"}),
              R"({"error":"Local setup: could not restore desktop account","restarts":0,"retryInMs":null,)"
              R"("state":"stopped"})");
}

TEST(DesktopDaemon, SignsInWhomItRemembers) {
    play(follow_the_account());
}

// For how many seconds the cloud has been away, by the window's own clock; none where nothing is said of it.
std::optional<double> outage(const DaemonRun& scene) {
    // value() throws where the document has no desktop yet, so this can be asked only once the
    // daemon knows an account.
    const ipc::DesktopSnapshot& desktop = scene.handle.document.get().desktop.value();
    if (!desktop.cloud_away_since) return std::nullopt;
    // Both times come from the snapshot and not from UTC, which is why setting the machine's clock
    // ahead by five hours leaves the result as it is.
    return std::chrono::duration<double>(desktop.now() - *desktop.cloud_away_since).count();
}

Task<> lose_the_cloud() {
    const LogCapture log;
    testing::Device device;
    bool& reachable = device.cloud.cloud.reachable;
    co_await device.cloud.sign_in();
    // The alert has to outlast the test, or its return at the end would prove nothing. The first
    // daemon uses up about 6 h 40 min of the 24 h, five of them by the jump of the clock.
    const model::BatteryAlert alert{.source_id = model::SourceId::for_device(model::device_id(2)),
                                    .raised_at = async::utc_now(),
                                    .raised_by = model::device_id(2),
                                    .expire_at = async::utc_now() + 24h};
    // Written straight into the account's documents, so the daemon has to fetch it from the cloud.
    device.cloud.cloud.documents.put("apps/pelisto/users/ada/alerts/" + alert.id(),
                                     json::write_text(cloud::documents::encode(alert).value()).value());
    const auto alerts = [](const DaemonRun& scene) {
        return scene.handle.document.get().desktop->fleet.alerts.size();
    };
    {
        const DaemonRun scene(device, session_of(device));
        // The cloud comes and goes every ten seconds. It is switched after the checks: on for i
        // from 0 to 9, off from 10 to 19, and so on. The last stretch, from 300 on, is on, so the
        // outage below starts from a cloud that has just been reached.
        for (int i = 0; i < 310; ++i) {
            co_await async::sleep(1s);
            EXPECT_EQ(outage(scene), std::nullopt) << "it is never away for long";
            EXPECT_EQ(alerts(scene), 1);
            reachable = i / 10 % 2 == 0;
        }
        reachable = false;
        // An outage is told only once it has lasted: nothing at 14 s, but at 22 s it is there. It
        // then counts from about the last contact, hence 20 and not a few seconds.
        co_await async::sleep(14s);
        EXPECT_EQ(outage(scene), std::nullopt);
        EXPECT_EQ(alerts(scene), 1);
        co_await async::sleep(8s);
        EXPECT_NEAR(outage(scene).value(), 20, 5);
        EXPECT_EQ(alerts(scene), 0) << "the battery may have been charged";
        co_await async::sleep(1h);
        // The sleeps add up to 22 + 3600 + 5 = 3627 s. Were the outage measured in UTC, the jump
        // would add another 18000.
        async::Loop::current().set_utc(async::utc_now() + 5h);
        co_await async::sleep(5s);
        EXPECT_NEAR(outage(scene).value(), 3625, 5) << "whatever the clock of this machine says";
        reachable = true;
        co_await async::sleep(1min);
        EXPECT_EQ(outage(scene), std::nullopt);

        // A cloud that answers with something useless counts as away, just like one that does not
        // answer.
        for (const small_cloud::Response& nonsense :
             {small_cloud::Response{.status = 404, .body = "{}"}, {.body = "[{"}, {.body = "{}"}}) {
            device.cloud.cloud.between = [&](const small_cloud::Request&) { return std::optional(nonsense); };
            co_await async::sleep(10min);
            // value_or(0) turns a missing outage into a failed check, where value() would throw
            // and end the test without naming the case.
            EXPECT_NEAR(outage(scene).value_or(0), 600, 6) << nonsense.status << nonsense.body;
            EXPECT_EQ(alerts(scene), 0) << nonsense.status << nonsense.body;
            device.cloud.cloud.between = nullptr;
            // The alert was hidden and not deleted, so it comes back with the first good answers.
            co_await async::sleep(10s);
            EXPECT_EQ(outage(scene), std::nullopt) << nonsense.status << nonsense.body;
            EXPECT_EQ(alerts(scene), 1) << nonsense.status << nonsense.body;
        }
    }
    reachable = false;
    // This daemon has not reached the cloud at all, so the outage counts from its start. It has a
    // desktop to show because the account was kept on the device.
    const DaemonRun scene(device, session_of(device));
    co_await async::sleep(1min);
    EXPECT_NEAR(outage(scene).value(), 60, 3) << "it was away at the start";
    reachable = true;
    co_await async::sleep(30s);
    EXPECT_EQ(outage(scene), std::nullopt);
}

TEST(DesktopDaemon, TellsSinceWhenTheCloudIsAway) {
    play(lose_the_cloud());
}

// Asks little of a cloud that refuses, and is whole again within a minute after it.
Task<> outlive(std::string_view refused, int status) {
    const LogCapture log;
    testing::Device device;
    small_cloud::SmallCloud& cloud = device.cloud.cloud;
    co_await device.cloud.sign_in();
    const DaemonRun scene(device, session_of(device));
    // At 200 ms an answer, asking again without a pause would come to 3000 requests in ten
    // minutes, far above the limit below.
    cloud.delay = [] { return 200ms; };
    co_await async::sleep(58min);  // so the token runs out soon
    // Counts the log lines about changes of the state. The same count before and after the trouble
    // shows that the person was not signed out in between, not even briefly.
    const auto states = [&] {
        return std::ranges::count_if(
            log.lines(), [](const std::string& line) { return line.contains("Fleet state changed"); });
    };
    const auto before = states();
    // A request whose name contains `refused` gets the bare status. For the others nullopt lets
    // the cloud give its own answer.
    cloud.between = [&](const small_cloud::Request& request) {
        const bool is_refused = request.name.contains(refused);
        return is_refused ? std::optional(small_cloud::Response{.status = status}) : std::nullopt;
    };
    // The first three minutes do not count: the token runs out and the waits between tries grow.
    // Taking the log then leaves only the ten minutes that follow to be counted.
    co_await async::sleep(3min);
    cloud.take_log();
    co_await async::sleep(10min);
    const std::vector<std::string> asked = cloud.take_names();
    // 15 in ten minutes is one request for a token every 40 s.
    EXPECT_LE(std::ranges::count(asked, "POST token"), 15);
    EXPECT_LE(asked.size(), 1300) << "in good times 680";

    cloud.between = nullptr;
    co_await async::sleep(1min);
    // The names were taken at the end of the trouble, so a commit found here was made after it.
    EXPECT_THAT(cloud.take_names(), ::testing::Contains("POST documents:commit")) << "a sign of life";
    EXPECT_EQ(states(), before) << "the session has ended meanwhile";
}

TEST(DesktopDaemon, IsGentleWithACloudInTrouble) {
    constexpr const char* kAnything = "";
    // A refused token request, even with 400, must not be taken for the end of the session. Each
    // case runs on a device, bus and loop of its own, so no wait carries over to the next.
    for (const auto& [refused, status] : {std::pair("POST token", 400),
                                          {"POST token", 429},
                                          {"documents", 403},
                                          {kAnything, 403},
                                          {kAnything, 500}}) {
        SCOPED_TRACE(std::string(refused) + ' ' + std::to_string(status));
        play(outlive(refused, status));
    }
}

// A keyring with a fault in its first answer.
struct FaultyStore final : cloud::RefreshTokenStore {
    // The first call throws, which is a fault in the feature and not an answer. Later calls return
    // `failure`, the ordinary way to report a problem.
    Task<cloud::CloudResult<std::optional<std::string>>> read() override {
        if (reads++ == 0) throw std::runtime_error("a fault");
        co_return failure;
    }
    Task<cloud::CloudResult<void>> replace(std::optional<std::string>) override {
        co_return cloud::CloudResult<void>();
    }
    // To be set before the daemon starts: by default it is a success without a token, which means
    // that nobody is signed in.
    cloud::CloudResult<std::optional<std::string>> failure;
    int reads = 0;
};

Task<> fail() {
    struct Case {
        cloud::CloudFailure failure;
        std::string_view error;
        std::string_view state;
    };
    const Case cases[] = {
        {cloud::CloudFailure::CredentialStorage, "\"Temporary failure: credential store unavailable\"",
         "\"restarting\""},
        {cloud::CloudFailure::Unauthorized, "\"The service is temporarily unavailable\"", "\"restarting\""}};
    // In both cases the thrown fault shows at 0.5 s. The feature is started again after about a
    // second, so at 1.5 s the error is that of the second read.
    for (const Case& each : cases) {
        testing::Device device;
        const auto store = std::make_shared<FaultyStore>();
        store->failure = std::unexpected(each.failure);
        DesktopSession session = session_of(device);
        // Replaces the cloud services by ones that use the faulty store, and gives them no offline
        // account, so there is nobody to fall back on and the status becomes signed_out.
        session.cloud = {model::device_id(1), cloud::testing::small_cloud_config(), session.http, store};
        DaemonRun scene(device, std::move(session));
        EXPECT_EQ(co_await scene.after(500ms, {"features", "credentials", "error"}),
                  "\"Temporary failure: feature panicked\"");
        EXPECT_EQ(co_await scene.after(1s, {"features", "credentials", "error"}), each.error);
        EXPECT_EQ(co_await scene.after(0s, {"features", "credentials", "state"}), each.state);
        EXPECT_EQ(co_await scene.after(0s, {"status"}), "\"signed_out\"");
    }
}

TEST(DesktopDaemon, OutlivesTheFaultsOfItsFeatures) {
    const LogCapture log;
    play(fail());
}

Task<> take_turns() {
    const LogCapture log;
    testing::Device device;
    // An optional, so that the first daemon can be ended with reset() while the second goes on.
    std::optional<DaemonRun> first;
    first.emplace(device, session_of(device));
    // Gives the first daemon time to take the socket before the second one wants it.
    co_await async::sleep(500ms);
    DaemonRun second(device, session_of(device));
    EXPECT_EQ(co_await second.after(500ms, {"features", "ipc", "error"}),
              "\"Temporary failure: desktop IPC unavailable\"");
    EXPECT_TRUE(log.contains("Desktop IPC unavailable error=\"Address already in use\""));
    first.reset();
    // The second daemon tries again by itself. It began half a second before the first was ended,
    // so its try after one second falls before this check.
    EXPECT_EQ(co_await second.after(1s, {"features", "ipc", "state"}), "\"running\"");
}

TEST(DesktopDaemon, WaitsForAnotherOneToGiveUpTheLocalChannel) {
    play(take_turns());
}

Task<link::LinkResult<std::shared_ptr<link::LinkSession>>> open_links(link::testing::LinkedDevices& network,
                                                                      int number, link::LinkRequest request) {
    // The request is held by value, so it lives in the coroutine while the join is awaited. The
    // network is only referred to and has to outlive the links.
    co_return co_await network.join(number, request.device.fields.capabilities, std::move(request.wake));
}

// The full edition on a device of whoever is signed in to the cloud of the first, with links in memory.
DesktopSession full_session(testing::Device& device, testing::Device& first, int number,
                            link::testing::LinkedDevices& network, model::KnownCapability capability,
                            communication::CommunicationPorts ports) {
    // With the same store this device is signed in as the same person. For the first device itself
    // the assignment changes nothing.
    device.cloud.store = first.cloud.store;
    DesktopSession session = session_of(device);
    session.device = {
        model::device_id(number),
        {.name = "Device", .app_version = "1.0.0", .capabilities = {model::kPeerLink, capability}}};
    // The transport leads to the cloud of the first device, so that both daemons find each other
    // in one fleet.
    session.cloud = {session.device.id, cloud::testing::small_cloud_config(),
                     std::make_shared<cloud::testing::DirectTransport>(first.cloud.cloud), device.cloud.store,
                     device.offline};
    // Without this the profile would be BatteryV1, the default of a session.
    session.release_profile = ui_core::ReleaseProfile::Full;
    session.communication = std::move(ports);
    session.ports.links = [&network, number](link::LinkRequest request) {
        return open_links(network, number, std::move(request));
    };
    return session;
}

Task<> mirror_a_phone() {
    const LogCapture log;
    // Declared before the daemons, whose link ports refer to it, so that it is destroyed after
    // them.
    link::testing::LinkedDevices network(2);
    testing::Device device;
    co_await device.cloud.sign_in();
    testing::Device desk;
    // Shared, so that the test can still raise notifications on the phone after its ports have
    // gone to the daemon.
    const auto phone = std::make_shared<communication::testing::PlayedPhone>();
    const DaemonRun there(device, full_session(device, device, 2, network, "notifications.source",
                                               communication::testing::PlayedPhone::ports(phone)));
    const DaemonRun here(
        desk, full_session(desk, device, 1, network, "notifications.sink", {.telephony_control = true}));
    EXPECT_EQ(co_await here.after(2min, {"notifications"}), "[]") << "by now they know each other";
    communication::SourceNotification notification{.source_key = "1"};
    notification.notification.set_package_name("chat");
    notification.notification.set_title("Ada");
    phone->notify(notification);
    EXPECT_THAT(co_await here.after(10s, {"notifications"}), ::testing::HasSubstr(R"("title":"Ada")"));

    co_await async::sleep(3min);
    EXPECT_THAT(co_await here.after(0s, {"notifications"}), ::testing::HasSubstr(R"("title":"Ada")"))
        << "the link has ended, and the phone still has it";
    // This goes to the socket in the folder of the phone's daemon, not of the desk. The switch is
    // made at the source, and the desk has to learn of it and clear its list.
    const auto switched =
        co_await ipc::request_action(device.folder / "pelisto.sock",
                                     ipc::request::SetModule(model::SyncFeatureModule::Communication, false));
    EXPECT_TRUE(switched);
    EXPECT_EQ(co_await here.after(10s, {"notifications"}), "[]") << "the phone shares nothing any more";
}

TEST(DesktopDaemon, ShowsWhatAPhoneIsNotifiedOf) {
    play(mirror_a_phone());
}

// Passes through signing in, starting, running and answering a request, so that there is something
// to break off in each of them. What the snapshot says does not matter.
Task<> run_for_a_while(testing::Device& device) {
    co_await device.cloud.sign_in();
    DaemonRun scene(device, session_of(device));
    co_await async::sleep(3s);
    co_await ipc::snapshot(device.folder / "pelisto.sock");
}

TEST(DesktopDaemon, CanBeDroppedAtAnyMoment) {
    const LogCapture log;
    testing::Device device;
    // The device is kept for all the turns, so a socket file left behind by one of them would be
    // found by the check.
    const int turns = async::testing::abandon_everywhere(
        [&] { return run_for_a_while(device); },
        [&] { EXPECT_FALSE(std::filesystem::exists(device.folder / "pelisto.sock")); });
    EXPECT_GT(turns, 10);
}

TEST(DesktopDaemon, StartsWithAnyPreferences) {
    // The loop is never run here. What is logged comes from building the daemon alone, which reads
    // the preferences at once.
    async::Loop loop(async::Loop::Time::Virtual);
    const LogCapture log;
    testing::Device device;
    const std::filesystem::path file = device.folder / "preferences.json";
    // The result is worked out before `scene` is destroyed, so lines logged at its end are not
    // counted.
    const auto warnings = [&] {
        const std::size_t before = log.lines().size();
        const DaemonRun scene(device, session_of(device));
        return log.lines().size() - before;
    };
    EXPECT_EQ(warnings(), 0) << "a new installation";
    for (const auto& [text, expected] : {std::pair<std::string, std::size_t>{R"({"modules":["camera"]})", 0},
                                         {R"({"modules":[],"modules":[]})", 1},
                                         {"", 1}}) {
        EXPECT_TRUE(replace_file(file, text));
        EXPECT_EQ(warnings(), expected) << text;
        // A file that could not be understood has to stay as it is, so that starting the daemon
        // does not cost the person their preferences.
        EXPECT_EQ(read_file(file, 1000), text);
    }
    std::filesystem::remove(file);
    // A folder in place of the file makes the reading itself fail. That too costs one warning and
    // no more.
    std::filesystem::create_directory(file);
    EXPECT_EQ(warnings(), 1);
    EXPECT_THAT(log.lines().back(),
                "WARN pelisto_desktop_platform::daemon: Could not load desktop preferences "
                "error=\"Is a directory\"");
}

}  // namespace
}  // namespace pelisto::daemon
