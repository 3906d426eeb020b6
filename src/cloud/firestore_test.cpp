/*
 * Runs the store against an imitation of the cloud and checks what each answer, or its absence,
 * comes to. Every scenario is a coroutine that a TEST below it runs to its end. It sets answers
 * for requests by their names, calls the store, then compares the failure, where an empty text
 * means success, with the requests that were sent, the lines in the log and the sign of a
 * comeback. Answers for one name are used up in the order they were set, so that order is part of
 * a scenario.
 */
#include "cloud/firestore.h"

#include "async/async.h"
#include "base/testing.h"
#include "cloud/repository_testing.h"
#include "model/ids_testing.h"

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using async::Task;
using pelisto::testing::LogCapture;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::failure_of;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::play;
using testing::TestFleet;

const std::string kDevice = "apps/pelisto/users/ada/devices/x";
const std::string kGet = "GET documents/" + kDevice;
// What probe() asks for when a request was denied. The text has to match the path built there, or
// the answers set for it are never used.
const std::string kProbe = "GET documents/apps/pelisto/users/ada/devices/session";
// The full name that resource() makes of kDevice. A get takes a document only if it bears exactly
// this name.
const std::string kName = "projects/small-cloud/databases/(default)/documents/" + kDevice;

bool is_signed_in(const TestFleet& fleet) {
    return fleet.session().user().get().has_value();
}

Task<> meet_refusals() {
    // The count of requests takes in the probe and the request for a new token, not only the
    // reads.
    struct Case {
        int answer;
        std::string body;
        int probe;  // 0: none is expected
        std::string_view expected;
        std::size_t requests;
        int again = 0;  // the answer to the same request after the probe; 0: what is right
    };
    const std::string json = "{}";
    // The line break in front makes sure that leading white space doesn't hide a page:
    // is_of_a_stranger judges by the first character after it.
    const std::string page = "\n<html>";
    // In the first case the read is denied, the probe's 404 shows that the token is taken, and the
    // read is denied again: three requests and an outage. If the probe is denied as well, the
    // token is to blame: read, probe, new token and read make four, and the last succeeds. A plain
    // 401 needs no probe, which makes three. A 404 means a missing document only if it comes in
    // JSON; with a page or bare words it is a stranger's.
    for (const Case& each :
         {Case{403, json, 404, "NetworkUnavailable", 3, 403}, Case{403, json, 200, "", 3},
          Case{403, json, 500, "NetworkUnavailable", 2}, Case{403, json, 400, "NetworkUnavailable", 2, 403},
          Case{403, page, 403, "", 4}, Case{403, json, 401, "", 4}, Case{401, page, 0, "", 3},
          Case{409, json, 0, "Conflict", 1}, Case{400, json, 0, "NetworkUnavailable", 1},
          Case{407, page, 0, "NetworkUnavailable", 1}, Case{503, page, 0, "NetworkUnavailable", 1},
          Case{302, "", 0, "NetworkUnavailable", 1}, Case{200, page, 0, "NetworkUnavailable", 1},
          Case{404, page, 0, "NetworkUnavailable", 1},
          Case{404, "no such backend", 0, "NetworkUnavailable", 1},
          Case{200, "", 0, "NetworkUnavailable", 1}}) {
        TestFleet fleet;
        co_await fleet.start();
        const Firestore store = fleet.device().firestore();
        fleet.cloud().respond(kGet, {.status = each.answer, .body = each.body});
        if (each.probe) fleet.cloud().respond(kProbe, {.status = each.probe, .body = json});
        if (each.again) fleet.cloud().respond(kGet, {.status = each.again, .body = json});
        EXPECT_EQ(failure_of(co_await store.get(fleet.session().epoch(), kDevice)), each.expected);
        // Holds for every row: whatever the store answers, even to both the read and the probe,
        // the person stays signed in.
        EXPECT_TRUE(is_signed_in(fleet)) << each.answer << ' ' << each.probe;
        EXPECT_EQ(fleet.cloud().take_names().size(), each.requests);
    }
}

TEST(Firestore, TakesARefusalForOneOnlyIfItStands) {
    // Every case needs a fresh fleet, so the loop is run directly here, not through play, which
    // hands over a single one.
    async::Loop(async::Loop::Time::Virtual).run(meet_refusals());
}

Task<> be_refused_together(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    // Twenty refusals are for ten readers: each is denied once before the probe and once after it.
    // With fewer, some of the repeated reads would succeed.
    fleet.cloud().refuse(kGet, 403, "PERMISSION_DENIED", 20);
    // The delay keeps all ten reads on their way together. A probe's answer serves only those who
    // were refused before it began, with the same token: if they saw number 0, the probe that
    // takes number 1 is new enough for them.
    fleet.cloud().delay = [] { return std::chrono::seconds(1); };
    async::TaskSet<CloudResult<std::optional<Document>>> asking;
    for (int i = 0; i < 10; ++i) asking.spawn(store.get(fleet.session().epoch(), kDevice));
    while (asking.size() > 0) EXPECT_EQ(failure_of(*(co_await asking.next()).value), "NetworkUnavailable");
    EXPECT_EQ(std::ranges::count(fleet.cloud().take_names(), kProbe), 1);
}

TEST(Firestore, ProbesATokenOnceForAllWhoWereRefused) {
    play(be_refused_together);
}

// Everybody may read their own account, but not write all that they like.
Task<> be_denied_twice(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    for (const char* name : {"POST documents:batchGet", "POST documents/apps/pelisto/users/ada:runQuery",
                             "POST documents:commit", "POST documents:beginTransaction"}) {
        // Twice, since ask_with sends a denied request once more after the probe has found the
        // token good. Only the second refusal decides.
        fleet.cloud().refuse(name, 403, "PERMISSION_DENIED", 2);
    }
    EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice, "t")), "NetworkUnavailable");
    EXPECT_EQ(failure_of(co_await store.query(epoch, store.account(), 7)), "NetworkUnavailable");
    // A commit is no read, so its refusal stands as the answer: the rules may well forbid a write.
    EXPECT_EQ(failure_of(co_await store.commit(epoch, {})), "RuleDenied");
    // Being denied a transaction is no failure. The store remembers it, and its copies share that,
    // so later calls of begin send nothing.
    EXPECT_EQ((co_await store.begin(epoch)).value(), std::nullopt);
}

TEST(Firestore, TakesADeniedReadForAnOutage) {
    play(be_denied_twice);
}

// A fault in its rules, say. It is no reason to sign anybody out, however long it lasts.
Task<> be_refused_for_an_hour(TestFleet& fleet) {
    const LogCapture log;
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    const auto back = fleet.session().comeback().subscribe();
    // Denies whatever goes to the document store, the probe included. Requests for tokens get no
    // answer here and go on to the identity service, so new tokens are there to be had and are
    // refused in turn.
    fleet.cloud().between = [](const small_cloud::Request& request) {
        const bool is_for_store = request.name.contains("documents");
        return is_for_store ? std::optional(small_cloud::Response{.status = 403}) : std::nullopt;
    };
    for (int minute = 0; minute < 60; ++minute) {
        EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice)), "NetworkUnavailable");
        co_await async::sleep(std::chrono::minutes(1));
    }
    // There is a new token every five minutes at the soonest, and 60 / 5 = 12.
    EXPECT_LE(std::ranges::count(fleet.cloud().take_names(), "POST token"), 12);
    // The outage began with the first failure, and away_since keeps that time, as nothing has
    // worked since. It lies before logged_until, so the later refusals add no line.
    EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Are its rules deployed?")))
        << "for whoever made the cloud";
    EXPECT_FALSE(back.has_changed());
    fleet.cloud().between = nullptr;
    // The document isn't there, and a NotFound doesn't end the outage in notice(). The list below
    // does, because it has something in it, and after an hour, far more than kOutage, the comeback
    // is told.
    EXPECT_TRUE(co_await store.get(epoch, kDevice));
    EXPECT_FALSE(back.has_changed()) << "a store in trouble may find nothing, too";
    EXPECT_TRUE(co_await store.list(epoch, store.collection("devices")));
    EXPECT_TRUE(back.has_changed());
}

TEST(Firestore, SignsNobodyOutWhenItRefusesEverything) {
    play(be_refused_for_an_hour);
}

// A proxy that wants a password of its own answers in place of the identity service, too.
Task<> be_refused_by_a_stranger(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    for (const int status : {400, 401, 403}) {
        // Answers everything, also what is meant for the identity service. In the scenario above
        // that one could still be reached.
        fleet.cloud().between = [status](const small_cloud::Request&) {
            return std::optional(small_cloud::Response{.status = status, .body = "<html>"});
        };
        // With 401 or 403 the store wants a new token at once, and the stranger answers that
        // request, too. A 400 with a page ends in ask_once already, so the identity service is
        // asked only after the hour below.
        if (status != 400) EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice)), "NetworkUnavailable");
        co_await async::sleep(std::chrono::hours(1));  // the token is to be renewed
        EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice)), "NetworkUnavailable") << status;
        fleet.cloud().between = nullptr;
        co_await async::sleep(std::chrono::seconds(50));
        // Still the epoch from the beginning: had one of the answers signed the person out, this
        // would be Unauthorized.
        EXPECT_TRUE(co_await store.get(epoch, kDevice));
    }
}

TEST(Firestore, TakesNoStrangerForTheIdentityService) {
    play(be_refused_by_a_stranger);
}

// Only some requests fail: then nothing has been away.
Task<> fail_now_and_then(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    // Subscribed before the first failure, so that a comeback told in any of the rounds would
    // show.
    const auto back = fleet.session().comeback().subscribe();
    for (int i = 0; i < 10; ++i) {
        fleet.cloud().refuse("POST documents:commit", 503, "UNAVAILABLE");
        EXPECT_FALSE(co_await store.commit(epoch, {}));
        co_await async::sleep(std::chrono::seconds(5));
        EXPECT_TRUE(co_await store.get(epoch, kDevice));
    }
    EXPECT_FALSE(back.has_changed());
}

TEST(Firestore, ComesBackOnlyFromAnOutage) {
    play(fail_now_and_then);
}

// However short the last one was, or however long a single collection has been in trouble.
Task<> log_outages(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    const LogCapture log;
    for (std::size_t outages = 1; outages <= 3; ++outages) {
        // Begins like JSON, so it isn't taken for a stranger's, but can't be read. That is
        // trouble, which is logged, and not merely a missing network.
        fleet.cloud().respond(kGet, {.body = "[{"});
        EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice)), "NetworkUnavailable");
        // An answer with something in it ends the outage. It lasted less than kOutage, so
        // logged_until stays, and only the ten minutes below let the next outage be logged.
        EXPECT_TRUE(co_await store.list(epoch, store.collection("devices")));
        EXPECT_EQ(log.lines().size(), outages);
        // Just kSameTrouble. The comparison with logged_until is strict, so an outage that begins
        // at that very moment is logged again.
        co_await async::sleep(std::chrono::minutes(10));
    }
    // Without a document the list would be answered by "{}", from which notice() concludes
    // nothing, and the outage would never end in between.
    fleet.put("batteries/" + std::string(model::accessory_id(1).text()), testing::mouse_of(1));
    fleet.cloud().between = [](const small_cloud::Request& request) {
        const bool is_hit = request.name.contains("/devices/");
        return is_hit ? std::optional(small_cloud::Response{.status = 403, .body = "{}"}) : std::nullopt;
    };
    // About 83 minutes, in which each list of batteries ends the outage anew, so away_since can't
    // keep the log quiet. What does is that every further refusal of a new token moves
    // logged_until on by ten minutes, and those come more often than that. So there is one line
    // more than the three above.
    for (int i = 0; i < 1000; ++i) {
        EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice)), "NetworkUnavailable");
        EXPECT_TRUE(co_await store.list(epoch, store.collection("batteries")));
        co_await async::sleep(std::chrono::seconds(5));
    }
    EXPECT_EQ(log.lines().size(), 4);
}

TEST(Firestore, LogsEachOutageOnce) {
    play(log_outages);
}

Task<> change_the_account_meanwhile(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    FirebaseAuthSession& session = fleet.session();
    const std::string good_token = fleet.cloud().provider.id_token(small_cloud::kAda);

    {
        auto held = fleet.cloud().hold("POST accounts:signInWithIdp");
        auto sign_in = async::start(session.sign_in_with_google_id_token(good_token));
        co_await held.arrived;
        // Empties the record, so that what is found in it below can only come from the get.
        fleet.cloud().take_log();
        EXPECT_EQ(failure_of(co_await store.get(session.epoch(), kDevice)), "Conflict");
        EXPECT_THAT(fleet.cloud().take_names(), IsEmpty());
        {
            // Takes over the hold and lets the request go at the end of this block. Otherwise the
            // hold would last beyond the wait for the sign-in, which could then never end.
            const auto release = std::move(held);
        }
        co_await sign_in;
    }

    // Refused for a token that is no longer the current one.
    auto refused = std::make_optional(fleet.cloud().hold(kGet));
    // From here on the cloud refuses the token that the held request carries. Signing in again as
    // the same person keeps the epoch, so the late get may ask once more, with the current token,
    // and succeeds.
    fleet.cloud().tokens.end_sessions(small_cloud::kAda);
    auto late = async::start(store.get(session.epoch(), kDevice));
    co_await refused->arrived;
    EXPECT_TRUE(co_await session.sign_in_with_google_id_token(good_token));
    refused.reset();
    EXPECT_EQ(failure_of(co_await late), "");
    EXPECT_TRUE(is_signed_in(fleet));

    // A good answer for somebody who has left.
    auto held = std::make_optional(fleet.cloud().hold(kGet));
    late = async::start(store.get(session.epoch(), kDevice));
    co_await held->arrived;
    // Unlike the sign-in above, this ends the epoch. ask() compares it once more after the answer
    // has come, and so drops even a good one.
    EXPECT_TRUE(co_await session.sign_out());
    held.reset();
    EXPECT_EQ(failure_of(co_await late), "Unauthorized");
}

TEST(Firestore, HandsNothingOutAfterTheAccountHasChanged) {
    play(change_the_account_meanwhile);
}

// As the owner of a stream of lists does, which waits for one request and then for another.
Task<> leave_a_request_alone(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    co_await async::sleep(std::chrono::hours(1));
    fleet.cloud().delay = [] { return std::chrono::seconds(1); };
    auto left = store.get(epoch, kDevice);
    // The renewal takes a second and is left after half of one; from then on nobody resumes this
    // get until the end. The session's work goes on only because ask() starts it as a task of its
    // own. Otherwise the next get would wait for it until its timeout.
    co_await async::select(left, async::sleep(std::chrono::milliseconds(500)));  // it renews the token
    const auto other = co_await async::with_timeout(std::chrono::minutes(1), store.get(epoch, kDevice));
    EXPECT_TRUE(other && *other);
    EXPECT_EQ(failure_of(co_await left), "");
}

TEST(Firestore, ARequestThatNobodyAsksForHoldsUpNoOther) {
    play(leave_a_request_alone);
}

Task<> get_documents(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    fleet.put_fields("devices/x", {});
    EXPECT_EQ((co_await store.get(epoch, kDevice)).value()->name, kName);
    EXPECT_FALSE((co_await store.get(epoch, kDevice + "y")).value());
    // A document under another name is nonsense, and outside a transaction that counts as an
    // outage.
    fleet.cloud().respond(kGet, {.body = R"({"name":"another"})"});
    EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice)), "NetworkUnavailable");

    // In a transaction.
    struct Case {
        std::string answer;
        std::string_view expected;
    };
    const std::string quoted = '"' + kName + '"';
    // In a transaction, JSON of the wrong form stays InvalidData, since read_batch judges it and
    // doesn't pass it through outage(). The last answer can't be read at all, which send() has
    // already turned into an outage.
    const Case cases[] = {{R"([{"missing":)" + quoted + "}]", "missing"},
                          {R"([{"found":{"name":)" + quoted + "}}]", "found"},
                          {R"([{"missing":"another"}])", "InvalidData"},
                          {R"([{"found":{"name":"another"}}])", "InvalidData"},
                          {R"([{"missing":)" + quoted + "},{}]", "InvalidData"},
                          {R"([{"error":{"code":409,"status":"ABORTED"}}])", "Conflict"},
                          {"[]", "InvalidData"},
                          {"{}", "InvalidData"},
                          {"[", "NetworkUnavailable"}};
    for (const Case& each : cases) {
        fleet.cloud().respond("POST documents:batchGet", {.body = each.answer});
        const auto read = co_await store.get(epoch, kDevice, "t");
        EXPECT_EQ(read ? *read ? "found" : "missing" : failure_of(read), each.expected) << each.answer;
    }
    // A missing document is reported inside a successful answer, so a 404 for the whole request is
    // a failure and not an empty result.
    fleet.cloud().refuse("POST documents:batchGet", 404, "NOT_FOUND");
    EXPECT_EQ(failure_of(co_await store.get(epoch, kDevice, "t")), "NotFound");
    EXPECT_EQ(fleet.cloud().take_log().back().body, R"({"documents":[)" + quoted + R"(],"transaction":"t"})");
}

TEST(Firestore, TellsAMissingDocumentFromAFailure) {
    play(get_documents);
}

Task<> list_documents(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    const std::string request = "GET documents/" + store.collection("alerts");
    struct Case {
        std::vector<std::string> pages;
        std::string_view expected;
    };
    // A plain "{}" is an empty list, and so is the end of one with an empty token. A page token
    // that comes a second time would lead round in a circle, so the list fails there, and the
    // documents collected so far are not handed out.
    const Case cases[] = {
        {{"{}"}, "[]"},
        {{R"({"documents":[1,2],"nextPageToken":"a+/="})", R"({"documents":[3],"nextPageToken":""})"},
         "[1,2,3]"},
        {{R"({"documents":[1],"nextPageToken":"a"})", R"({"nextPageToken":"a"})"}, "NetworkUnavailable"},
        {{R"({"documents":[1],"nextPageToken":"a"})", R"([])"}, "NetworkUnavailable"},
        {{R"({"documents":{}})"}, "NetworkUnavailable"},
        {{R"({"nextPageToken":5})"}, "NetworkUnavailable"},
        {{""}, "NetworkUnavailable"},
    };
    for (const Case& each : cases) {
        for (const std::string& page : each.pages) fleet.cloud().respond(request, {.body = page});
        const auto listed = co_await store.list(epoch, store.collection("alerts"));
        EXPECT_EQ(listed ? json::write_text(*listed).value() : failure_of(listed), each.expected);
        const auto log = fleet.cloud().take_log();
        // As many requests as pages: nothing is asked for after the last page, nor again after a
        // bad one.
        EXPECT_EQ(log.size(), each.pages.size());
        EXPECT_THAT(log.front().target, EndsWith("/alerts?pageSize=300"));
        if (each.expected == "[1,2,3]") {
            EXPECT_THAT(log[1].target, EndsWith("/alerts?pageSize=300&pageToken=a%2B%2F%3D"));
        }
    }
    fleet.cloud().respond("POST documents/apps/pelisto/users/ada:runQuery",
                          {.body = R"([{"readTime":"x"},{"document":1},5])"});
    // Results without a document are passed over, whether they tell only a time or are no objects
    // at all.
    EXPECT_EQ(json::write_text((co_await store.query(epoch, store.account(), 7)).value()), "[1]");
    EXPECT_EQ(fleet.cloud().take_log().front().body, R"({"structuredQuery":7})");

    // An answer that has begun well can still end in an error.
    for (const auto& [error, expected] :
         {std::pair(R"({"code":503,"status":"UNAVAILABLE"})", "NetworkUnavailable"),
          std::pair(R"({"code":403,"status":"PERMISSION_DENIED"})", "NetworkUnavailable"),
          std::pair("5", "NetworkUnavailable")}) {
        // The document before the error is dropped. A 403 at this point counts as an outage as
        // well, because the request itself had been let through.
        fleet.cloud().respond("POST documents/apps/pelisto/users/ada:runQuery",
                              {.body = R"([{"document":1},{"error":)" + std::string(error) + "}]"});
        EXPECT_EQ(failure_of(co_await store.query(epoch, store.account(), 7)), expected);
    }
}

TEST(Firestore, ListsAllPagesOrNothing) {
    play(list_documents);
}

Task<> write_documents(TestFleet& fleet) {
    const Firestore store = fleet.device().firestore();
    const std::uint64_t epoch = fleet.session().epoch();
    fleet.cloud().documents.has_transactions = true;
    for (const char* answer : {"{}", R"({"transaction":""})", R"({"transaction":5})"}) {
        // An identifier is needed for the commit, so one that is absent, empty or no text is a
        // failure, not a store without transactions.
        fleet.cloud().respond("POST documents:beginTransaction", {.body = answer});
        EXPECT_EQ(failure_of(co_await store.begin(epoch)), "InvalidData") << answer;
    }

    // Given as b, a but written as a, b, in the fields as well as in the mask. The texts compared
    // below rely on that order.
    const DocumentFields fields{{"b", documents::string("1")}, {"a", documents::boolean(true)}};
    json::Value missing;
    missing["exists"] = false;
    const json::Value whole = store.update(kDevice, fields, missing, false);
    EXPECT_TRUE(co_await store.commit(epoch, whole));
    EXPECT_EQ(fleet.stored("devices/x"), R"({"a":{"booleanValue":true},"b":{"stringValue":"1"}})");
    const std::string written =
        R"({"currentDocument":{"exists":false},"update":{"fields":{"a":{"booleanValue":true},"b":)"
        R"({"stringValue":"1"}},"name":")" +
        kName + R"("})";
    // The commit is the last request in the record, so its answer named a commit time and
    // confirm() had nothing to read.
    EXPECT_EQ(fleet.cloud().take_log().back().body, R"({"writes":[)" + written + "}]}");
    const json::Value some = store.update(kDevice, fields, missing, true);
    EXPECT_EQ(failure_of(co_await store.commit(epoch, some, "t")), "Unexpected") << "no such transaction";
    EXPECT_EQ(fleet.cloud().take_log().back().body,
              R"({"transaction":"t","writes":[)" + written + R"(,"updateMask":{"fieldPaths":["a","b"]}}]})");

    // An empty success is good enough for a commit, but it names no commit time, so confirm()
    // reads the document. To a read an empty answer is a stranger's, hence the outage. Neither
    // answer reaches the session's clock, or it would be off by three hours.
    fleet.cloud().documents.ahead = std::chrono::hours(3);
    fleet.cloud().between = [](const small_cloud::Request&) {
        return std::optional(small_cloud::Response());
    };
    EXPECT_EQ(failure_of(co_await store.commit(epoch, some)), "NetworkUnavailable");
    EXPECT_EQ(fleet.session().clock().now(), async::utc_now()) << "a stranger's clock";
    fleet.cloud().between = nullptr;

    const LogCapture log;
    fleet.cloud().refuse("POST documents:rollback", 503, "UNAVAILABLE");
    co_await store.rollback(epoch, "t");
    EXPECT_THAT(
        log.lines(),
        ElementsAre(HasSubstr(R"(Firestore transaction rollback failed error="NetworkUnavailable")")));
    // With an epoch that isn't the session's the rollback ends as Unauthorized, which is passed
    // over in silence, so the log keeps its one line.
    co_await store.rollback(epoch + 1, "t");
    EXPECT_EQ(log.lines().size(), 1);
}

TEST(Firestore, WritesUnderAPrecondition) {
    play(write_documents);
}

}  // namespace
}  // namespace pelisto::cloud
