/*
 * Tests the offline record by starting the account again and again over the same folder, as new
 * runs of the daemon would. Each start gives one line with the user the record named and the
 * failure of the restore, so most checks compare a single string. In between, the tests cut off
 * the cloud, change the stored token, damage files or let calls fail. "nobody" speaks of the
 * record only: a session that did restore its user gives it too.
 */
#include "daemon/offline_account.h"

#include "base/file.h"
#include "daemon/testing.h"

#include <gmock/gmock.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::CloudResult;
using pelisto::testing::LogCapture;
using ::testing::ElementsAre;

// Time is virtual, so the hour that one test sleeps costs no real waiting.
void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

std::string failure_of(const CloudResult<void>& result) {
    return result ? "" : result.error().debug_text();
}

struct Device : testing::Device {
    using testing::Device::Device;

    // Whom a new run knows after it has tried to sign in, and how that went.
    Task<std::string> restore(const std::string& profile = "default", int device = 1) {
        // A new account object over the same files keeps nothing in memory from the run before.
        start(offline_account(profile, device));
        const auto result = co_await offline->restore(cloud.session);
        // The blank is always there: "nobody " is a success without a name from the record, and
        // "ada NetworkUnavailable" a fallback that worked.
        co_return offline->user_id().get().value_or("nobody") + " " + failure_of(result);
    }
    // A missing file reads as empty text. The limit is well above the 4096 bytes of a record, so
    // damaged ones could be read as well.
    std::string record() const { return read_file(file, 1 << 20).value_or(""); }

    std::filesystem::path file = folder / "offline-account.json";
    LogCapture log;
};

Task<> go_offline() {
    Device device;
    co_await device.cloud.sign_in();
    // The cloud answers, so the session knows the user and the record isn't needed.
    EXPECT_EQ(co_await device.restore(), "nobody ");
    const std::string record = device.record();
    EXPECT_THAT(record,
                ::testing::MatchesRegex(R"(\{"binding":\{"scope":\[[0-9,]+\],"credential":\[[0-9,]+\],)"
                                        R"("uid":"ada"\},"signature":\[[0-9,]+\]\})"));
    device.cloud.cloud.reachable = false;
    EXPECT_EQ(co_await device.restore(), "ada NetworkUnavailable");

    // For others it is no record at all, and stays.
    EXPECT_EQ(co_await device.restore("other"), "nobody NetworkUnavailable");
    // The scope is a hash of profile and device together, so changing either one is enough to make
    // the record somebody else's.
    EXPECT_EQ(co_await device.restore("default", 2), "nobody NetworkUnavailable");
    // Here the scope fits, but the hash of the token doesn't.
    const auto token = std::exchange(device.cloud.store->token, "another");
    EXPECT_EQ(co_await device.restore(), "nobody NetworkUnavailable");
    device.cloud.store->token = token;
    // A record for others isn't a damaged one, so no warning may come from these starts.
    EXPECT_THAT(device.log.lines(), ElementsAre());
    EXPECT_EQ(device.record(), record);
    EXPECT_EQ(co_await device.restore(), "ada NetworkUnavailable");
}

TEST(OfflineAccount, KnowsWhoWasSignedInLast) {
    play(go_offline());
}

Task<> damage_the_record() {
    Device device;
    co_await device.cloud.sign_in();
    co_await device.restore();
    const std::string record = device.record();
    device.cloud.cloud.reachable = false;
    // Changes the first place where the text is found, in a copy, so each case starts from the
    // good record.
    const auto edited = [&](std::string_view text, std::string_view other) {
        std::string copy = record;
        return copy.replace(copy.find(text), text.size(), other);
    };
    // Fills the file up to exactly 4096 bytes. That is still allowed, and blanks after the JSON
    // don't touch what was signed.
    const std::string spaces(4096 - record.size(), ' ');
    EXPECT_TRUE(replace_file(device.file, record + spaces));
    EXPECT_EQ(co_await device.restore(), "ada NetworkUnavailable");
    std::size_t warnings = 0;
    // In turn: one byte over the limit, another user under the old signature, a signature one byte
    // too long, a field given twice, an empty file, and JSON of the wrong shape.
    for (const std::string& damaged :
         {record + spaces + " ", edited("\"ada\"", "\"eda\""), edited("\"signature\":[", "\"signature\":[1,"),
          edited("\"uid\":\"ada\"", "\"uid\":\"ada\",\"uid\":\"ada\""), std::string(), std::string("[]")}) {
        EXPECT_TRUE(replace_file(device.file, damaged));
        EXPECT_EQ(co_await device.restore(), "nobody NetworkUnavailable");
        EXPECT_THAT(device.log.lines().back(),
                    ::testing::HasSubstr("Desktop offline account unavailable failure=\"The service "
                                         "returned invalid data\""));
        // One more for each start, because every new account object warns once by itself.
        EXPECT_EQ(device.log.lines().size(), ++warnings);
    }
}

TEST(OfflineAccount, BelievesNoDamagedRecord) {
    play(damage_the_record());
}

Task<> follow_the_session() {
    Device device;
    co_await device.cloud.sign_in();
    co_await device.restore();
    const std::string record = device.record();

    // A keyring that fails isn't an absent cloud: the record is neither used nor removed.
    device.cloud.store->broken = true;
    EXPECT_EQ(co_await device.restore(), "nobody CredentialStorage");
    device.cloud.store->broken = false;
    EXPECT_EQ(device.record(), record);

    // Now the service itself says that the token is no good. That is an answer, so the restore
    // succeeds with nobody and the record goes.
    device.cloud.cloud.refuse("POST token", 400, "INVALID_REFRESH_TOKEN");
    EXPECT_EQ(co_await device.restore(), "nobody ");
    EXPECT_FALSE(device.offline->recorded().get());
    EXPECT_EQ(co_await device.restore(), "nobody ") << "nothing to remove";

    co_await device.cloud.sign_in();
    co_await device.restore();
    EXPECT_TRUE(device.offline->recorded().get());
    // Whatever else answers in the identity service's place.
    for (const small_cloud::Response& answer :
         {small_cloud::Response{.body = "{}"}, {.status = 403}, {.status = 302}, {.body = "<html>"}}) {
        // Each answer is tried at both steps of a restore, eight starts in all, and none of them
        // may sign the person out.
        for (const char* request : {"POST token", "POST accounts:lookup"}) {
            device.cloud.cloud.respond(request, answer);
            EXPECT_EQ(co_await device.restore(), "ada NetworkUnavailable") << answer.status << request;
        }
    }
    // The token is still there after all those answers, and the session restores its user as
    // before.
    EXPECT_EQ(co_await device.restore(), "nobody ");
    EXPECT_TRUE(device.cloud.session->user().get());
}

TEST(OfflineAccount, ForgetsWhoIsNoLongerSignedIn) {
    play(follow_the_session());
}

// Nothing new can be written there, but nothing has to be.
Task<> start_with_a_full_keyring() {
    Device device;
    device.cloud.cloud.identity.keeps_refresh_tokens = true;
    co_await device.cloud.sign_in();
    // Without this the last check would prove little: now the record it finds can only come from
    // the start in between.
    std::filesystem::remove(device.file);
    device.cloud.store->full = true;
    EXPECT_EQ(co_await device.restore(), "nobody ");
    EXPECT_TRUE(device.cloud.session->user().get());
    device.cloud.cloud.reachable = false;
    EXPECT_EQ(co_await device.restore(), "ada NetworkUnavailable") << "with the record of the start before";
}

TEST(OfflineAccount, NeedsNoRoomForATokenThatStays) {
    play(start_with_a_full_keyring());
}

Task<> write_records() {
    Device device;
    const auto account = device.offline;
    // There is no record yet, so renew() writes none and confirm() finds nothing to move.
    co_await account->renew("ada", "token");
    co_await account->confirm();
    EXPECT_FALSE(account->recorded().get()) << "the person may have removed it";

    device.cloud.store->token = "token";
    device.cloud.cloud.reachable = false;
    // Quotes, a letter outside ASCII, a backslash, control characters and a slash. The ID has to
    // come back unchanged, since the signature is checked over JSON written anew from it.
    const std::string strange = "\"ş\\\x01\x1f\x7f\n/";
    co_await account->remember(strange, "token");
    co_await account->confirm();
    EXPECT_THAT(device.record(), ::testing::HasSubstr("\"uid\":\"\\\"ş\\\\\\u0001\\u001f\x7f\\n/\""));
    EXPECT_EQ(co_await device.restore(), strange + " NetworkUnavailable");

    const std::string record = device.record();
    // The record would be over the limit, so it is refused before anything is written, and the
    // confirm() after it must leave the old one in place.
    co_await account->remember(std::string(4096, 'x'), "token");
    co_await account->confirm();
    {
        const pelisto::testing::UnwritableFolder unwritable(device.folder.path());
        co_await account->remember("deniz", "token");
        co_await account->confirm();
        // Nothing can be removed from the folder either, and unlike a failed remember() this is
        // told to the caller.
        EXPECT_EQ(failure_of(co_await account->forget()), "CredentialStorage");
    }
    EXPECT_EQ(device.record(), record);
    // No ".next" file is left over from the attempts that failed.
    EXPECT_THAT(device.folder.names(), ElementsAre("link.key", "offline-account.json"));
    const std::string warning =
        "WARN pelisto_desktop_platform::daemon::offline: Could not save desktop offline account error=";
    // One for the record that was too long and one for the folder; confirm() and forget() add
    // none.
    EXPECT_THAT(device.log.lines(), ElementsAre(warning + "\"The service returned invalid data\"",
                                                warning + "\"Credential storage failed\""));
    EXPECT_TRUE(co_await account->forget());
    EXPECT_FALSE(account->recorded().get());
}

TEST(OfflineAccount, WritesARecordWholeOrNotAtAll) {
    play(write_records());
}

// Whoever has been signed in is known without the cloud, too, whatever went wrong at any moment before.
Task<> sign_in_and_lose_the_cloud(cloud::testing::Outside& outside) {
    // The disk fails by the same plan as the other calls outside, so trouble can also strike while
    // a record is written.
    const pelisto::testing::FailingDisk disk([&] { return outside.call() == outside.Failure; });
    Device device(&outside);
    const auto user = co_await device.cloud.sign_in();
    // Nobody was signed in, so there is nobody to remember.
    if (!user) co_return;
    co_await async::sleep(1h);
    co_await device.cloud.session->token(1);  // and a new refresh token comes with it
    device.cloud.store->open();

    // From here on only the cloud is missing; further failures would hide what the first run left
    // behind.
    device.cloud.store->outside = nullptr;
    device.cloud.cloud.reachable = false;
    const std::string restored = co_await device.restore();
    // The name may be missing only where the log admits that a record couldn't be saved.
    if (!device.log.contains("Could not save desktop offline account")) {
        EXPECT_EQ(restored, "ada NetworkUnavailable");
    }
}

TEST(OfflineAccount, HoldsForEachTokenThatIsKept) {
    EXPECT_GT(async::testing::trouble_everywhere(sign_in_and_lose_the_cloud), 6);
}

// The process ends while a new token is being kept: it was already, or was not yet.
Task<> end_in_the_middle() {
    for (const bool is_kept : {true, false}) {
        Device device;
        co_await device.cloud.sign_in();
        // Leaves a waiting record for "new" beside the one for the old token, without the
        // confirm() that would move it.
        co_await device.offline->renew("ada", "new");
        // If the token was kept, settle() moves the waiting record into place; if not, the old
        // record still fits the old token. Both ways lead to "ada".
        if (is_kept) device.cloud.store->token = "new";
        device.cloud.cloud.reachable = false;
        EXPECT_EQ(co_await device.restore(), "ada NetworkUnavailable");
    }
}

TEST(OfflineAccount, HoldsWheneverTheProcessEnds) {
    play(end_in_the_middle());
}

Task<> damage_the_key() {
    Device device;
    co_await device.cloud.sign_in();
    EXPECT_TRUE(replace_file(device.folder / "link.key", "nonsense"));
    // The cloud was reached and the user is signed in, but the lasting failure of the key removes
    // the record and is what restore() returns.
    EXPECT_EQ(co_await device.restore(), "nobody InvalidData");
    EXPECT_TRUE(device.cloud.session->user().get());
    EXPECT_FALSE(device.offline->recorded().get());
    EXPECT_TRUE(device.log.contains("Link key unavailable error=\"protected by another user or machine"));
}

TEST(OfflineAccount, TellsThatTheKeyIsDamaged) {
    play(damage_the_key());
}

Task<> tell_when_it_is_known() {
    Device device;
    using Restoring = OfflineAccount::Restoring;
    auto restoring = device.offline->restoring();
    EXPECT_EQ(restoring.get(), Restoring::UnderWay);
    device.cloud.store->broken = true;
    co_await device.offline->restore(device.cloud.session);
    EXPECT_EQ(restoring.get(), Restoring::KeyringClosed);
    device.cloud.store->broken = false;
    device.cloud.cloud.reachable = false;
    co_await device.offline->restore(device.cloud.session);
    // Done although the restore failed: the fallback has been tried, and nothing more can be known
    // without the cloud.
    EXPECT_EQ(restoring.get(), Restoring::Done);
}

TEST(OfflineAccount, TellsWhenItIsKnownWhoIsSignedIn) {
    play(tell_when_it_is_known());
}

}  // namespace
}  // namespace pelisto::daemon
