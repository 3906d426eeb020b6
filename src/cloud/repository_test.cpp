/*
 * Tests how a repository checks identifiers and how mutate_at reads a document, asks a function
 * for the change and commits it, while a small cloud plays the other side. The coroutines take a
 * TestFleet and run through play(), which signs in and registers devices 1 and 2 first. They make
 * the cloud refuse or hold a request, alter its documents in between, and compare the failure, the
 * count of attempts and the logged requests with what is expected. The log is shared by the whole
 * fleet, so a test empties it before the part that it measures.
 */
#include "cloud/repository.h"

#include "cloud/repository_testing.h"
#include "model/ids_testing.h"

#include <functional>

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using model::accessory_id;
using ::testing::ElementsAre;
using testing::failure_of;
using testing::mouse_of;
using testing::play;
using testing::TestFleet;

// These are names as the cloud's log gives them; refuse() and hold() pick a request by the same
// text, so a change in spelling would break both uses.
const std::string kBegin = "POST documents:beginTransaction";
const std::string kRead = "POST documents:batchGet";
const std::string kCommit = "POST documents:commit";
const std::string kRollback = "POST documents:rollback";

TEST(Repository, KnowsWhatCanNameADocument) {
    const std::string longest(1500, 'x');
    for (const std::string& good : {std::string("a"), longest, std::string("__a"), std::string("a__"),
                                    std::string("_"), std::string("..."), std::string(" a")}) {
        EXPECT_TRUE(validate_id(good)) << good;
    }
    // The bounds are tight: 1500 characters pass and 1501 don't. Double underscores are refused
    // where they both open and close the name, even when they overlap as in "___", while "__a" and
    // "a__" pass. Blanks alone are refused, a no-break space among them, but " a" passes.
    for (const std::string& bad :
         {std::string(), longest + "x", std::string("a/b"), std::string("."), std::string(".."),
          std::string("__"), std::string("___"), std::string("__a__"), std::string(" \t\u00A0")}) {
        EXPECT_EQ(failure_of(validate_id(bad)), R"(InvalidInput("Firestore document ID"))") << bad;
    }
    const std::string source(accessory_id(1).text());
    EXPECT_TRUE(validate_alert_id(source + "__CRITICAL"));
    // An alert ID is a source, two underscores and one level in capitals. The list breaks that one
    // part at a time: small letters, no level, an empty level, two levels, and the parts in the
    // wrong order.
    for (const std::string& bad :
         {source + "__low", source, source + "__", source + "__LOW__LOW", "x__LOW" + source}) {
        EXPECT_EQ(failure_of(validate_alert_id(bad)), R"(InvalidInput("alert ID"))") << bad;
    }
}

// Counts its attempts; each is to write "n".
struct Counted {
    // The count stays with the caller, as the function object is handed over as a temporary and
    // its call operator is const.
    int& attempts;
    CloudResult<Mutation<int>> operator()(const Document*) const {
        ++attempts;
        // The count is also the mutation's result, so what mutate_at returns tells which attempt
        // got through.
        return Mutation{attempts, {.kind = DocumentChange::Write, .fields = {{"n", documents::string("x")}}}};
    }
};

Task<> meet_others(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    const std::string path = repository.path("commands", "x");
    int attempts = 0;

    // With five refusals in store and five attempts expected, the conflict is what the caller gets
    // in the end. Time is virtual here, so the pauses between the attempts can be compared to the
    // exact millisecond.
    fleet.cloud().refuse(kCommit, 409, "ABORTED", 5);
    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(failure_of(co_await repository.mutate_at(path, MutationGuard::None, Counted{attempts})),
              "Conflict");
    EXPECT_EQ(attempts, 5);
    EXPECT_EQ(async::MonoClock::now() - start, 225ms);

    attempts = 0;
    // Unlike a conflict, an unavailable cloud ends the mutation at the first commit.
    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE");
    EXPECT_EQ(failure_of(co_await repository.mutate_at(path, MutationGuard::None, Counted{attempts})),
              "NetworkUnavailable");
    EXPECT_EQ(attempts, 1);

    // Somebody creates the document after it was found missing, and removes it after it was found.
    for (const bool exists : {false, true}) {
        attempts = 0;
        fleet.cloud().take_log();
        // Holding the read leaves a gap between what the mutation was told and what the cloud has
        // by the time of the commit. The optional lets reset() release the request at a chosen
        // moment.
        auto held = std::make_optional(fleet.cloud().hold("GET documents/" + path));
        auto slow = async::start(repository.mutate_at(path, MutationGuard::None, Counted{attempts}));
        co_await held->arrived;
        if (exists) {
            fleet.cloud().documents.remove(path);
        } else {
            fleet.put_fields("commands/x", {{"m", documents::string("x")}});
        }
        held.reset();
        // The first commit rests on a state that is gone, so it fails and the function is asked
        // again with a fresh read: 2 is the count at that second call.
        EXPECT_EQ(co_await slow, 2);
        // In the first round "m" was put there meanwhile and is gone now: a change of the kind
        // Write replaces the document instead of merging into it.
        EXPECT_EQ(fleet.stored("commands/x"), R"({"n":{"stringValue":"x"}})");
        EXPECT_THAT(fleet.cloud().take_names(),
                    ElementsAre("GET documents/" + path, kCommit, "GET documents/" + path, kCommit));
    }

    // What was never there stays missing.
    fleet.cloud().refuse(kCommit, 404, "NOT_FOUND");
    attempts = 0;
    // Here the read found nothing and the commit says NOT_FOUND, so a new read could tell nothing
    // new. One attempt is made, in contrast to the document above that was removed after it was
    // found.
    EXPECT_EQ(failure_of(co_await repository.mutate_at(repository.path("commands", "y"), MutationGuard::None,
                                                       Counted{attempts})),
              "NotFound");
    EXPECT_EQ(attempts, 1);
}

TEST(Repository, BeginsAnewWhenSomebodyElseWasFaster) {
    play(meet_others);
}

Task<> leave_meanwhile(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    int attempts = 0;
    auto held = std::make_optional(fleet.cloud().hold(kCommit));
    auto slow = async::start(
        repository.mutate_at(repository.path("commands", "x"), MutationGuard::None, Counted{attempts}));
    // The commit must have arrived before the sign-out; otherwise the test would show a write that
    // was not sent rather than one whose answer comes too late.
    co_await held->arrived;
    EXPECT_TRUE(co_await fleet.session().sign_out());
    held.reset();
    EXPECT_EQ(failure_of(co_await slow), "Unauthorized");
    // The write did take place in the cloud. Unauthorized tells the caller that the answer no
    // longer belongs to the session, not that nothing was stored.
    EXPECT_NE(fleet.stored("commands/x"), "");
    EXPECT_EQ(failure_of(repository.check_epoch(1)), "Unauthorized");
}

TEST(Repository, SaysNothingWasDoneForWhoeverHasLeft) {
    play(leave_meanwhile);
}

// Changes nothing, so what be_guarded sees comes from the guard and the reads alone.
CloudResult<DocumentChange> keep(const Document*) {
    return DocumentChange{};
}

Task<> be_guarded(TestFleet& fleet) {
    fleet.cloud().documents.has_transactions = true;
    const std::string source(accessory_id(1).text());
    const std::string alert = source + "__LOW";
    fleet.put("batteries/" + source, mouse_of(1));
    fleet.put("devices/" + model::digits(3),
              model::DeviceFields{.name = "Old", .app_version = "1", .revoked = true});

    // An empty `expected` means success, and `reads` counts the batchGet requests between the
    // begin and the rollback.
    struct Case {
        int device;
        MutationGuard guard;
        std::string_view expected;
        int reads;
    };
    // For a reporter guard the battery is looked at before the device: a missing battery or
    // another reporter ends it after two reads, and a third is made when the battery fits. Device
    // 4 was not registered, hence NotFound. An alert that isn't stored yet has no reporter to
    // compare, so AlertReporter lets device 2 pass after one read.
    const Case cases[] = {{1, MutationGuard::ActiveDevice, "", 2},
                          {3, MutationGuard::ActiveDevice, "RuleDenied", 2},
                          {4, MutationGuard::ActiveDevice, "NotFound", 2},
                          {1, MutationGuard::reporter(accessory_id(1)), "", 3},
                          {1, MutationGuard::reporter(accessory_id(2)), "NotFound", 2},
                          {2, MutationGuard::reporter(accessory_id(1)), "RuleDenied", 2},
                          {2, MutationGuard::AlertReporter, "", 1}};
    for (const Case& each : cases) {
        fleet.cloud().take_log();
        const FirestoreFleetRepository repository = fleet.device(each.device);
        EXPECT_EQ(
            failure_of(co_await repository.mutate_at(repository.path("alerts", alert), each.guard, keep)),
            each.expected);
        std::vector<std::string> expected(static_cast<std::size_t>(each.reads), kRead);
        expected.insert(expected.begin(), kBegin);
        // Both outcomes end in a rollback, as a refused guard and a change that does nothing leave
        // nothing to commit.
        expected.push_back(kRollback);
        EXPECT_EQ(fleet.cloud().take_names(), expected) << each.device << ' ' << each.guard.kind;
    }

    // Now the alert exists and its source is reported by device 1, so the guard that let device 2
    // pass in the last case refuses it.
    fleet.put("alerts/" + alert,
              model::BatteryAlert{.source_id = accessory_id(1), .expire_at = Timestamp() + 1h});
    const FirestoreFleetRepository other = fleet.device(2);
    EXPECT_EQ(
        failure_of(co_await other.mutate_at(other.path("alerts", alert), MutationGuard::AlertReporter, keep)),
        "RuleDenied");
}

TEST(Repository, ChecksTheGuardInTheTransaction) {
    play(be_guarded);
}

// What the guard has looked at changes between that and the commit.
Task<> lose_the_right_meanwhile(TestFleet& fleet) {
    const std::string mouse = "batteries/" + std::string(accessory_id(1).text());
    const std::string device = "devices/" + model::digits(1);
    const auto report_mouse = [&](int reporter) { fleet.put(mouse, mouse_of(reporter)); };
    const auto register_device = [&](bool revoked) {
        fleet.put(device, model::DeviceFields{.name = "Desk", .app_version = "1", .revoked = revoked});
    };
    struct Case {
        std::function<void()> meanwhile;
        std::string_view expected;
    };
    const Case cases[] = {{[&] { report_mouse(2); }, "RuleDenied"},
                          {[&] { register_device(true); }, "RuleDenied"},
                          {[&] { fleet.remove(device); }, "NotFound"}};
    // The outcome has to be the same whether the cloud offers transactions or not.
    for (const bool has_transactions : {true, false}) {
        fleet.cloud().documents.has_transactions = has_transactions;
        const FirestoreFleetRepository repository = fleet.device();
        for (const Case& each : cases) {
            // Both records are put back before each case, since the case before has spoilt one of
            // them.
            report_mouse(1);
            register_device(false);
            int attempts = 0;
            EXPECT_EQ(failure_of(co_await repository.mutate_at(repository.path("alerts", "x"),
                                                               MutationGuard::reporter(accessory_id(1)),
                                                               [&](const Document* stored) {
                                                                   // This runs after the guard has passed and before
                                                                   // the commit, which is the gap under test.
                                                                   each.meanwhile();
                                                                   return Counted{attempts}(stored);
                                                               })),
                      each.expected);
            // The refusal comes without the function being asked a second time.
            EXPECT_EQ(attempts, 1);
            EXPECT_EQ(fleet.stored("alerts/x"), "");
        }
    }
}

TEST(Repository, CommitsNothingThatTheGuardWouldNowRefuse) {
    play(lose_the_right_meanwhile);
}

Task<> be_refused_transactions(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    const std::string path = repository.path("alerts", "x");
    const std::string device = "GET documents/" + repository.path("devices", model::digits(1));
    int attempts = 0;
    EXPECT_TRUE(co_await repository.mutate_at(path, MutationGuard::ActiveDevice, Counted{attempts}));
    fleet.cloud().take_log();

    // A copy makes the second write: what the first one learnt about transactions has to be shared
    // between copies. The log then shows plain reads of the document and the device, and no
    // attempt to begin.
    EXPECT_TRUE(co_await FirestoreFleetRepository(repository)
                    .mutate_at(path, MutationGuard::ActiveDevice, Counted{attempts}));
    EXPECT_THAT(fleet.cloud().take_names(), ElementsAre("GET documents/" + path, device, kCommit))
        << "asked again for what was refused";
}

TEST(Repository, RemembersThatItGetsNoTransactions) {
    play(be_refused_transactions);
}

}  // namespace
}  // namespace pelisto::cloud
