/*
 * Runs the repository's functions against a real emulator process, while an in-process small cloud
 * plays the identity service. One coroutine starts both, signs Ada in once and passes the same
 * account to each step. The steps share the stored documents, so their order matters: the first
 * writes the devices and the battery that later ones change, refuse or delete. Expected refusals
 * show that the deployed rules are at work and not just the repository's own checks. Without an
 * installed emulator the test is skipped.
 */
#include "async/async.h"
#include "async/stream.h"
#include "base/testing.h"
#include "cloud/arrangement_document.h"
#include "cloud/http_client.h"
#include "cloud/repository_alerts.h"
#include "cloud/repository_commands.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_testing.h"
#include "cloud/repository_writes.h"
#include "cloud/typed_value.h"
#include "model/ids_testing.h"
#include "platform/child.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"

#include <array>
#include <tuple>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

// The repository on the document store's own emulator, under the rules that a maker deploys. It tells what
// the small cloud can't: whether that speaks as the real store does.
namespace pelisto::cloud {
namespace {

using async::Task;
using model::accessory_id;
using model::device_id;
using testing::failure_of;

// The shell's own status for a command that it can't find. The script below ends with the same
// number when the emulator isn't executable or there is no java, so both cases read as "not
// installed".
constexpr int kNotInstalled = 127;

// Replaced by the emulator, so that this is what ends with the test.
constexpr const char* kStart = R"sh(
exec >"$0" 2>/dev/null
sdk=$(dirname "$(readlink -f "$(command -v gcloud)")")/..
emulator=$sdk/platform/cloud-firestore-emulator/cloud_firestore_emulator
[ -x "$emulator" ] && command -v java || exit 127
cd "${2%/*}" # it can't read a path with a blank
JAVA='exec java' exec "$emulator" start --host="$1" --port=8080 --rules="${2##*/}"
)sh";

// Owns the emulator's process and the pipe that it prints to. The constructor only starts it;
// nothing may be asked of it until started() has returned without a status.
class Emulator {
public:
    explicit Emulator(const std::string& address) : address_(address) {
        const std::string output = folder_ / "output";
        // A named pipe, so that the output can be awaited like any other stream.
        EXPECT_EQ(::mkfifo(output.c_str(), 0600), 0);
        // Open for reading and writing, a pipe on Linux neither waits for a writer nor reports an
        // end when the writer goes. So the script can open it at once, and the end of the process
        // has to be noticed through ended().
        output_ = async::Stream(::open(output.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
        // After "-c" and the script, the next arguments are $0, $1 and $2: the pipe, the address
        // to listen on and the file with the rules.
        process_ = platform::Child::start("sh", {"-c", kStart, output, address, PELISTO_RULES}).value();
    }

    std::string host() const { return address_ + ":8080"; }

    // Once it serves; else its exit status.
    Task<std::optional<int>> started() {
        // Gathers everything printed so far, as the awaited words may be split between two reads.
        std::string printed;
        std::array<std::uint8_t, 4096> bytes{};
        while (!printed.contains("is now running")) {
            // Whichever comes first: more output, or the end of the process. Without the second, a
            // start that failed would be waited for without end.
            const auto event = co_await async::select(output_->read_some(bytes), process_->ended());
            if (event.index() == 1) co_return std::get<1>(event);
            printed.append(bytes.begin(), bytes.begin() + std::get<0>(event));
        }
        co_return std::nullopt;
    }

private:
    // Members go in reverse order: the process first, then the stream, and last the folder that
    // holds the pipe.
    pelisto::testing::TestFolder folder_;
    std::string address_;
    std::optional<async::Stream> output_;
    std::optional<platform::Child> process_;
};

// The emulator gives transactions to everybody, the real store doesn't.
struct Network final : HttpTransport {
    Task<CloudResult<HttpResponse>> send(HttpRequest request) override {
        // Answered here without asking the emulator, in the form of the store's own refusal, so
        // that the repository has to manage without a transaction.
        if (!has_transactions && request.url.target().ends_with(":beginTransaction")) {
            co_return HttpResponse{.status = 403, .body = R"({"error":{"status":"PERMISSION_DENIED"}})"};
        }
        request.limit = std::chrono::minutes(5);  // it may be slow to warm up
        co_return co_await client->send(std::move(request));
    }

    std::shared_ptr<HttpTransport> client = http_client();
    // Switched by claim_alerts for each round. Its last round leaves this false, so the steps that
    // follow it run without transactions, too.
    bool has_transactions = true;
};

// One signed-in session that several devices share. Each call of device() makes another repository
// on it, which differs from the others only by its device's id.
struct Account {
    std::shared_ptr<FirebaseAuthSession> session;
    FirestoreFleetRepository device(int number) const {
        return FirestoreFleetRepository::create(session, device_id(number), "ada").value();
    }
};

// With transactions the devices take turns: where two wait for each other, the emulator needs half a minute
// to end one of them.
Task<> claim_alerts(Account account, Network& network) {
    // The id follows from the accessory and the kind of alert, so all four rounds raise, claim and
    // clear the same document.
    const std::string id = model::BatteryAlert::id_for(accessory_id(1), model::AlertKind::Low);
    for (int round = 0; round < 4; ++round) {
        // Round 0 has transactions, rounds 1 to 3 do without.
        network.has_transactions = round == 0;
        const std::array devices{account.device(1), account.device(2)};
        const Timestamp now = async::utc_now();
        // Takes an index, not a device's number: claim(0) is for device 1 and claim(1) for device
        // 2. It refers to locals of this round, which is fine as both claims are awaited before
        // the round ends.
        const auto claim = [&](int number) {
            return claim_alert(devices.at(number), id, devices.at(number).device(), now);
        };
        const model::BatteryAlert alert{.source_id = accessory_id(1),
                                        .raised_at = now,
                                        .raised_by = device_id(1),
                                        .expire_at = now + std::chrono::hours(1)};
        EXPECT_EQ(failure_of(co_await raise_alert(devices[0], alert)), "");

        std::array<CloudResult<bool>, 2> won{false, false};
        if (network.has_transactions) {
            won[0] = co_await claim(0);
            won[1] = co_await claim(1);
        } else {
            // Both claims are under way at once, so that they can really meet at the same
            // document.
            std::tie(won[0], won[1]) = co_await async::join(claim(0), claim(1));
        }
        // This asks whether both calls succeeded, the next line whether their answers differ:
        // losing is a valid answer of false, not a failure, and exactly one device may win.
        EXPECT_TRUE(won[0] && won[1]) << failure_of(won[0]) << failure_of(won[1]);
        EXPECT_NE(won[0], won[1]);
        // Compared with true, since the result by itself would only tell that the call succeeded.
        const auto& winner = devices.at(won[0] == true ? 0 : 1);
        EXPECT_EQ(failure_of(co_await mark_alert_shown(winner, id, now)), "");
        // Device 1 clears the alert whoever has won, and the next round can raise it anew.
        EXPECT_EQ(failure_of(co_await clear_alert(devices[0], id, now)), "");
    }
}

Task<> run_the_repository(Account account) {
    const FirestoreFleetRepository desk = account.device(1);
    const Timestamp now = async::utc_now();
    for (const int number : {1, 2}) {
        const model::DeviceRecord record{device_id(number), {.name = "Desk", .app_version = "1"}};
        // The first time creates the document and the second meets it there; the rules have to
        // admit both.
        for (int time = 0; time < 2; ++time) {
            EXPECT_EQ(failure_of(co_await upsert_device(account.device(number), record)), "");
        }
    }
    EXPECT_EQ(failure_of(co_await heartbeat(desk, desk.device(), now, now)), "");
    // Four upserts, but two ids, hence two devices.
    EXPECT_EQ((co_await list_devices(desk)).value().size(), 2);

    const model::BatterySource mouse{accessory_id(1), testing::mouse_of(1)};
    EXPECT_EQ(failure_of(co_await publish_battery(desk, mouse)), "");
    // The same mouse that device 1 has just published is refused from device 2.
    EXPECT_EQ(failure_of(co_await publish_battery(account.device(2), mouse)), "RuleDenied");
    const model::BatterySample sample{accessory_id(1),
                                      {.observed_at = now,
                                       .levels = {{model::ComponentRole::Main, 9}},
                                       .expire_at = now + model::kSampleLifetime}};
    EXPECT_EQ(failure_of(co_await append_battery_sample(desk, sample)), "");
    EXPECT_TRUE((co_await latest_battery_sample(desk, accessory_id(1))).value());

    const Timestamp sent = async::utc_now();
    const model::FleetCommand ring{"ring",
                                   {.type = model::CommandType::Ring,
                                    .from = device_id(1),
                                    .to = device_id(2),
                                    .created_at = sent,
                                    .expire_at = sent + std::chrono::minutes(1)}};
    EXPECT_EQ(failure_of(co_await send_command(desk, ring)), "");
    auto commands = commands_for(account.device(2), device_id(2));
    const auto listed = co_await commands.next();
    EXPECT_EQ(listed.value().value().front().id, "ring");
    // The receiver deletes the command, not device 1, which sent it.
    EXPECT_EQ(failure_of(co_await delete_command(account.device(2), "ring")), "");

    // The rules let the arrangement only go on.
    const std::uint64_t epoch = desk.epoch();
    const std::string arrangement = desk.arrangement_path();
    // Column 0 gives revision 1 and column 1 gives revision 2.
    for (int column = 0; column < 2; ++column) {
        const auto placed =
            co_await change_arrangement(desk, epoch, {model::Place{device_id(1), {column, 0}}}, {});
        EXPECT_EQ(placed.value().revision, column + 1);
    }
    const auto current = co_await desk.firestore().get(epoch, arrangement);
    // Sends the fields back just as they were read, so the revision stays at 2 instead of going
    // on. This goes past change_arrangement, to have the rules themselves refuse it.
    const auto rewritten = desk.firestore().update(arrangement, current.value()->fields,
                                                   current.value()->version().value(), false);
    EXPECT_EQ(failure_of(co_await desk.firestore().commit(epoch, rewritten)), "RuleDenied");
}

// A device that was revoked stays so, whatever its program does with its token.
Task<> revoke_a_device(Account account) {
    // Made before the revocation and used after it, with the same session as before.
    const FirestoreFleetRepository lost = account.device(2);
    const std::string id(lost.device().text());
    EXPECT_EQ(failure_of(co_await revoke_device(account.device(1), lost.device())), "");
    // Another device may still change the name of a revoked one; only the mark itself is fixed.
    EXPECT_EQ(failure_of(co_await rename_device(account.device(1), lost.device(), "Lost")), "");
    EXPECT_EQ(failure_of(co_await patch(lost, "devices", id, "revoked", documents::boolean(false))),
              "RuleDenied");
    // Deleting would take the mark away together with the document, so this way out has to be
    // closed as well.
    json::Value deletion;
    deletion["delete"] = lost.firestore().resource(lost.path("devices", id));
    EXPECT_EQ(failure_of(co_await lost.firestore().commit(lost.epoch(), deletion)), "RuleDenied");
}

// Whoever has a device's key is that device to the others, so the first one stays.
Task<> give_a_device_another_key(FirestoreFleetRepository device) {
    const std::string id(device.device().text());
    const auto set = [&](const std::optional<std::string>& key) {
        return patch(device, "devices", id, "nodeId", documents::optional_string(key));
    };
    // From no key to a first key is allowed, and so is writing the value again that is already
    // there.
    for (const auto& key : {std::optional<std::string>(), std::optional<std::string>("key")}) {
        EXPECT_EQ(failure_of(co_await set(key)), "");
        EXPECT_EQ(failure_of(co_await set(key)), "");
    }
    EXPECT_EQ(failure_of(co_await set("another key")), "RuleDenied");
    EXPECT_EQ(failure_of(co_await set(std::nullopt)), "RuleDenied");

    const std::string path = device.path("devices", id);
    auto stored = (co_await device.firestore().get(device.epoch(), path)).value();
    // A third way to lose the key: the whole document is written without the field, where the
    // patches above name it.
    stored->fields.erase("nodeId");
    const auto without = device.firestore().update(path, stored->fields, stored->version().value(), false);
    EXPECT_EQ(failure_of(co_await device.firestore().commit(device.epoch(), without)), "RuleDenied");
    // A change that leaves the key alone still passes.
    EXPECT_EQ(failure_of(co_await rename_device(device, device.device(), "Mine")), "");
}

// Deniz asks for a document of Ada's.
Task<> ask_for_a_foreign_document(const FirebaseConfig& config, std::string token, Network& network) {
    HttpRequest request = get(config.firestore);
    for (const char* part : {"projects", "small-cloud", "databases", "(default)", "documents", "apps",
                             "pelisto", "users", "ada", "devices"}) {
        request.url.append_segment(part);
    }
    // The path is Ada's but the token is Deniz's, and the request goes out without the account's
    // session, which would speak for Ada.
    request.bearer = std::move(token);
    EXPECT_EQ((co_await network.send(std::move(request))).value().status, 403);
}

// False: there is none on this machine.
Task<bool> meet_the_emulator() {
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer identity(cloud);
    // The emulator gets the identity server's address without the port. That address is drawn at
    // random, so the emulator's fixed port 8080 doesn't collide with that of a test running beside
    // this one.
    Emulator emulator(identity.host().substr(0, identity.host().find(':')));
    if (const auto ended = co_await emulator.started()) {
        // Any other status means that an installed emulator didn't start, which fails the test.
        EXPECT_EQ(ended, kNotInstalled);
        co_return false;
    }

    const auto network = std::make_shared<Network>();
    // Sign-in goes to the small cloud and documents go to the emulator, so tokens from the one are
    // shown to the other.
    const FirebaseConfig config = FirebaseConfig::from_web_config(small_cloud::web_configuration())
                                      ->with_emulators(identity.host(), emulator.host())
                                      .value();
    const Account account{std::make_shared<FirebaseAuthSession>(config, network, nullptr)};
    const auto ada =
        co_await account.session->sign_in_with_google_id_token(cloud.provider.id_token(small_cloud::kAda));
    EXPECT_EQ(failure_of(ada), "");
    co_await run_the_repository(account);
    co_await claim_alerts(account, *network);
    co_await give_a_device_another_key(account.device(1));
    // After the steps that need device 2 in good standing, as a revocation can't be taken back.
    // Device 1 remains usable for the deletion below.
    co_await revoke_a_device(account);
    co_await ask_for_a_foreign_document(config, cloud.tokens.issue(small_cloud::Use::Id, small_cloud::kDeniz),
                                        *network);
    const auto deleted = co_await delete_battery_at(account.device(1), accessory_id(1), std::nullopt,
                                                    account.session->epoch());
    // True, as run_the_repository stored this battery and nothing since has removed it.
    EXPECT_EQ(deleted, true);
    co_return true;
}

TEST(DocumentsEmulator, TakesWhatTheRepositorySends) {
    if (!async::Loop().run(meet_the_emulator())) {
        GTEST_SKIP() << "`gcloud emulators firestore` is not installed, so nothing was tried";
    }
}

}  // namespace
}  // namespace pelisto::cloud
