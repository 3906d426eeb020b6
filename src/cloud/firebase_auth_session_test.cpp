/*
 * Runs the session against a simulated cloud and a token store that can be broken, locked or full,
 * and compares results, published user, epoch, stored token and requests sent. Scenarios are
 * coroutines, mostly played on virtual time, so an hour's sleep costs nothing and pauses can be
 * measured. A TestSession ties cloud, store and session together; its start() makes another
 * session over the same store, as the next run of the daemon would. The first sign-in of a fresh
 * session makes the epoch 1, which is why later calls pass a plain 1. Answers set up with
 * respond() serve one request, after which the simulated cloud answers for itself again.
 */
#include "cloud/firebase_auth_session.h"

#include "async/testing.h"
#include "base/testing.h"
#include "cloud/testing.h"

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using pelisto::testing::LogCapture;
using small_cloud::kAda;
using small_cloud::kDeniz;
using small_cloud::Use;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using testing::TestSession;

// The clock moves with what the tasks wait for, not with the computer, so tests may compare points
// in time for equality.
void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// Success becomes the empty string, so that a table can hold expected failures and successes in
// one column.
template <class T>
std::string failure_of(const CloudResult<T>& result) {
    return result ? "" : result.error().debug_text();
}

const SignedInUser kAdaUser{"ada", "ada@example.com", "Ada"};

// The epoch goes 1 for Ada, 2 for Deniz, 3 for Ada again and 4 for nobody. Signing in the same
// person and signing out nobody leave it as it is.
Task<> sign_in_and_out() {
    TestSession test;
    FirebaseAuthSession& session = *test.session;
    // Both readers exist before the first sign-in. get_and_mark() marks a value as seen, so a
    // later has_changed() speaks of newer publications alone.
    auto user = session.user();
    auto epochs = session.epochs();

    EXPECT_EQ(co_await test.sign_in(), kAdaUser);
    EXPECT_EQ(user.get_and_mark(), kAdaUser);
    EXPECT_EQ(epochs.get_and_mark(), 1);
    // The store must hold a refresh token that the cloud knows as Ada's, not just some string.
    EXPECT_EQ(test.cloud.tokens.find(Use::Refresh, test.store->token.value()), &kAda);
    EXPECT_THAT(test.cloud.take_names(), ElementsAre("POST accounts:signInWithIdp"));

    // The same person again is no change; another one is.
    co_await test.sign_in();
    EXPECT_FALSE(user.has_changed() || epochs.has_changed());
    const std::string custom = test.cloud.tokens.issue(Use::Custom, kDeniz);
    EXPECT_EQ((co_await session.sign_in_with_custom_token(custom))->user_id, "deniz");
    EXPECT_EQ(epochs.get_and_mark(), 2);
    const std::string access = test.cloud.tokens.issue(Use::ProviderAccess, kAda);
    EXPECT_EQ(co_await session.sign_in_with_google_access_token(access), kAdaUser);
    EXPECT_EQ(epochs.get_and_mark(), 3);

    test.store->broken = true;
    EXPECT_EQ(failure_of(co_await session.sign_out()), "CredentialStorage");
    // While the store can't remove the refresh token, signing out must fail as a whole: otherwise
    // the next run would find the token and bring the user back.
    EXPECT_EQ(user.get_and_mark(), kAdaUser) << "still signed in";
    test.store->broken = false;
    EXPECT_TRUE(co_await session.sign_out());
    EXPECT_EQ(user.get(), std::nullopt);
    EXPECT_EQ(session.epoch(), 4);
    EXPECT_EQ(test.store->token, std::nullopt);
    // Nobody is signed in any more, which is a success but no change, so the epoch stays 4.
    EXPECT_TRUE(co_await session.sign_out());
    EXPECT_EQ(session.epoch(), 4);
}

TEST(FirebaseAuthSession, FollowsWhoIsSignedIn) {
    play(sign_in_and_out());
}

// The members follow a comma, so there has to be at least one for the result to be JSON. With
// "expiresIn":"3600" it is an answer that has tokens and a lifetime but doesn't say whose they
// are.
std::string sign_in_answer(std::string_view members) {
    return R"({"idToken":"i","refreshToken":"r",)" + std::string(members) + "}";
}

// Ada is signed in throughout while Deniz fails to sign in, in one way after another. User, epoch
// and stored token are compared once at the end, which covers the whole series.
Task<> fail_to_sign_in() {
    TestSession test;
    co_await test.sign_in();
    const std::string remembered = *test.store->token;
    const std::string custom = test.cloud.tokens.issue(Use::Custom, kDeniz);
    test.cloud.take_log();

    constexpr std::string_view kGoogle = "POST accounts:signInWithIdp";
    constexpr std::string_view kCustom = "POST accounts:signInWithCustomToken";
    constexpr std::string_view kLookup = "POST accounts:lookup";
    struct Case {
        std::string_view request;
        std::string body;
        std::string_view expected;
    };
    // The lifetime must be a string with a positive number: 3600 without quotes fails, and so does
    // "0". A blank user ID counts as none. The lookup has to name exactly one user, with an ID.
    const Case cases[] = {
        {kGoogle, sign_in_answer(R"("expiresIn":"3600")"), "InvalidData"},  // whose?
        {kGoogle, sign_in_answer(R"("expiresIn":"3600","localId":" ")"), "InvalidData"},
        {kGoogle, sign_in_answer(R"("expiresIn":3600,"localId":"deniz")"), "InvalidData"},
        {kGoogle, sign_in_answer(R"("expiresIn":"0","localId":"deniz")"), "InvalidData"},
        {kCustom, sign_in_answer(R"("expiresIn":"3600")"), "Unauthorized"},  // the lookup knows no token "i"
        {kLookup, R"({"users":[]})", "InvalidData"},
        {kLookup, R"({"users":[{"localId":"ada"},{"localId":"deniz"}]})", "InvalidData"},
        {kLookup, R"({"users":[{"localId":""}]})", "InvalidData"},
    };
    for (const Case& each : cases) {
        test.cloud.respond(std::string(each.request), {.body = each.body});
        // An answer to the custom token names no user, so that way goes on to the lookup. This is
        // why the lookup cases take it, too.
        const auto result = each.request == kGoogle
                                ? co_await test.sign_in(kDeniz)
                                : co_await test.session->sign_in_with_custom_token(custom);
        EXPECT_EQ(failure_of(result), each.expected) << each.body;
    }
    // Empties the log, so that the check below sees what the blank token caused: no request at
    // all.
    test.cloud.take_log();
    EXPECT_EQ((co_await test.session->sign_in_with_custom_token(" \t")).error(),
              CloudFailure::invalid_input("ID or custom token"));
    EXPECT_THAT(test.cloud.take_log(), IsEmpty());
    // Here the cloud accepts Deniz and the failure comes last, when the refresh token is to be
    // stored. Nothing of the new session may have been published by then.
    test.store->broken = true;
    EXPECT_EQ(failure_of(co_await test.sign_in(kDeniz)), "CredentialStorage");

    EXPECT_EQ(test.session->user().get(), kAdaUser);
    EXPECT_EQ(test.session->epoch(), 1);
    EXPECT_EQ(test.store->token, remembered);
}

TEST(FirebaseAuthSession, AFailedSignInChangesNothing) {
    play(fail_to_sign_in());
}

// Ten tasks that need a token at the same moment.
Task<std::vector<std::string>> ask_ten_times(std::shared_ptr<FirebaseAuthSession> session) {
    // The session is a parameter and not a capture: parameters live in the coroutine's frame,
    // captures in the lambda object, which a suspended coroutine doesn't keep alive.
    const auto ask = [](std::shared_ptr<FirebaseAuthSession> its_session) -> Task<std::string> {
        const auto token = co_await its_session->token(its_session->epoch());
        co_return token ? *token : token.error().debug_text();
    };
    // The ten are spawned before the first answer is awaited, so that their calls overlap.
    async::TaskSet<std::string> asking;
    for (int i = 0; i < 10; ++i) asking.spawn(ask(session));
    std::vector<std::string> answers;
    while (asking.size() > 0) answers.push_back(*(co_await asking.next()).value);
    co_return answers;
}

Task<> renew_tokens() {
    TestSession test;
    // Zero is the current epoch here, but nobody is signed in, and so there is no token to give.
    EXPECT_EQ(failure_of(co_await test.session->token(0)), "Unauthorized");
    co_await test.sign_in();
    test.cloud.take_log();
    const auto first = co_await test.session->token(1, "ada");
    // The token lasts 3600 s and must be good for another 60 s when it is handed out. At 3539 s it
    // still is; one second later, below, it has to be renewed.
    co_await async::sleep(3539s);
    EXPECT_EQ(co_await test.session->token(1), first);
    EXPECT_THAT(test.cloud.take_names(), IsEmpty());
    EXPECT_EQ(failure_of(co_await test.session->token(0)), "Unauthorized") << "the epoch has passed";
    EXPECT_EQ(failure_of(co_await test.session->token(1, "deniz")), "Unauthorized");

    co_await async::sleep(1s);
    // Keeps the renewal under way for a second, while the other nine ask. Without sharing, the log
    // would show more than one request.
    test.cloud.delay = [] { return 1s; };
    const auto answers = co_await ask_ten_times(test.session);
    EXPECT_THAT(answers, ::testing::Each(answers.front()));
    EXPECT_EQ(test.cloud.tokens.find(Use::Id, answers.front()), &kAda);
    EXPECT_THAT(test.cloud.take_names(), ElementsAre("POST token"));
    // The renewal brought another refresh token, too, and the store must have it, or the next run
    // would start with an old one.
    EXPECT_EQ(test.cloud.tokens.find(Use::Refresh, test.store->token.value()), &kAda);
    EXPECT_EQ(test.session->epoch(), 1);
}

TEST(FirebaseAuthSession, RenewsTheTokenOnceForAllWhoAsk) {
    play(renew_tokens());
}

// A failed renewal signs out when the service rejects the refresh token itself, or answers with
// tokens of another user. A fault of the service, of the API key or of the answer's form leaves
// the user and the stored token alone.
Task<> meet_refusals() {
    struct Case {
        int status;
        std::string body;
        std::string_view expected;
        bool signed_in;
    };
    // The status alone doesn't decide: API_KEY_INVALID and TOKEN_EXPIRED both come with 400, and
    // the user stays signed in after the first but not after the second.
    const Case cases[] = {
        {503, "", "NetworkUnavailable", true},
        {400, R"({"error":{"message":"API_KEY_INVALID"}})", "Unauthorized", true},
        {200, R"({"user_id":"ada","id_token":"i","refresh_token":"r","expires_in":3600})", "InvalidData",
         true},
        {200, R"({"user_id":" ","id_token":"i","refresh_token":"r","expires_in":"3600"})", "InvalidData",
         true},
        {400, R"({"error":{"message":"TOKEN_EXPIRED"}})", "InvalidRefreshToken", false},
        {200, R"({"user_id":"deniz","id_token":"i","refresh_token":"r","expires_in":"3600"})",
         "InvalidRefreshToken", false},
    };
    for (const Case& each : cases) {
        const LogCapture log;
        // A new session for each case, so that neither a pause nor a sign-out carries over to the
        // next.
        TestSession test;
        co_await test.sign_in();
        const auto remembered = test.store->token;
        // After an hour the old token has run out completely. Any earlier, token() could still
        // hand it out and hide the failure.
        co_await async::sleep(1h);
        test.cloud.respond("POST token", {each.status, each.body});
        EXPECT_EQ(failure_of(co_await test.session->token(1)), each.expected) << each.body;
        EXPECT_EQ(test.session->user().get().has_value(), each.signed_in);
        EXPECT_EQ(log.contains("Signed out"), !each.signed_in) << each.body;
        EXPECT_EQ(test.store->token, each.signed_in ? remembered : std::nullopt);
        // What has passed by itself is asked again.
        co_await async::sleep(3s);
        // Three seconds outlast the first pause, and the prepared answer is used up, so whoever is
        // still signed in gets a token. For the others epoch 1 has passed.
        EXPECT_EQ(failure_of(co_await test.session->token(1)), each.signed_in ? "" : "Unauthorized");
    }

    // A keyring that refuses keeps nobody signed in.
    TestSession test;
    co_await test.sign_in();
    co_await async::sleep(1h);
    test.store->broken = true;
    test.cloud.refuse("POST token", 400, "INVALID_REFRESH_TOKEN");
    const LogCapture log;
    EXPECT_EQ(failure_of(co_await test.session->token(1)), "CredentialStorage");
    EXPECT_TRUE(log.contains("Could not remove rejected Firebase credentials error=\"CredentialStorage\""));
    // Unlike with sign_out(), the user goes although the store failed: the service has rejected
    // the refresh token, so staying signed in would be of no use.
    EXPECT_EQ(test.session->user().get(), std::nullopt);
}

TEST(FirebaseAuthSession, SignsOutOnlyWhoseRefreshTokenIsRefused) {
    play(meet_refusals());
}

Task<> replace_refused_tokens() {
    TestSession test;
    co_await test.sign_in();
    const std::string first = *co_await test.session->token(1);
    EXPECT_EQ(failure_of(co_await test.session->replace_token(0, first)), "Unauthorized");
    test.cloud.take_log();
    const std::string second = *co_await test.session->replace_token(1, first);
    EXPECT_NE(second, first);
    // The refused token is no longer the current one, so the caller gets the current one without a
    // request.
    EXPECT_EQ(co_await test.session->replace_token(1, first), second) << "somebody else has asked already";
    // This time the current token is the refused one, and the last replacement was less than five
    // minutes ago. The log below has one request for the three calls.
    EXPECT_EQ(failure_of(co_await test.session->replace_token(1, second)), "NetworkUnavailable");
    EXPECT_THAT(test.cloud.take_names(), ElementsAre("POST token"));

    // A failure counts for its own pause alone, and the token itself may be good.
    co_await async::sleep(5min);
    test.cloud.refuse("POST token", 403, "PERMISSION_DENIED");
    EXPECT_EQ(failure_of(co_await test.session->replace_token(1, second)), "RuleDenied");
    // Stopped by the pause after the failure, before any request. token() still gives the old one,
    // which is minutes old and far from its end.
    EXPECT_EQ(failure_of(co_await test.session->replace_token(1, second)), "NetworkUnavailable");
    EXPECT_EQ(co_await test.session->token(1), second);
    EXPECT_EQ(test.cloud.take_names().size(), 1);
    EXPECT_EQ(test.session->user().get(), kAdaUser);

    // Enough for the pause to pass but not for another five minutes: a failed replacement doesn't
    // use up the allowance.
    co_await async::sleep(3s);
    test.cloud.tokens.end_sessions(kAda);
    EXPECT_EQ(failure_of(co_await test.session->replace_token(1, second)), "InvalidRefreshToken");
    EXPECT_EQ(test.session->user().get(), std::nullopt);
    EXPECT_EQ(test.store->token, std::nullopt);
}

TEST(FirebaseAuthSession, ReplacesARefusedTokenNowAndThen) {
    play(replace_refused_tokens());
}

// Until the service is asked for a token again, by ten tasks that all need one.
Task<> expect_pause(TestSession& test, Duration length) {
    const async::Instant start = async::MonoClock::now();
    // Forgets earlier requests, so that the loop ends with the next one.
    test.cloud.take_log();
    while (test.cloud.take_log().empty()) {
        co_await async::sleep(100ms);
        co_await ask_ten_times(test.session);
    }
    const Duration pause = async::MonoClock::now() - start;
    // Asking every 100 ms finds the end of a pause up to 100 ms late. A length of 4 s thus allows
    // 4 to 8.1 s, one of 40 s allows 40 to 50.1 s, and 0 s means the first try.
    EXPECT_TRUE(length <= pause && pause <= std::min<Duration>(2 * length, 50s) + 100ms)
        << length / 1s << ' ' << pause / 1ms;
}

Task<> leave_the_service_alone() {
    TestSession test;
    co_await test.sign_in();
    co_await async::sleep(1h);
    test.cloud.take_log();
    small_cloud::Response refusal{.status = 429};
    // Holds the refusal by reference, so that the wishes set further down show in later answers.
    test.cloud.between = [&](const small_cloud::Request&) { return refusal; };
    EXPECT_THAT(co_await ask_ten_times(test.session), ::testing::Each("NetworkUnavailable"));
    EXPECT_EQ(test.cloud.take_names().size(), 1);
    // The pause doubles with each failure until it reaches 40 s, and stays there.
    for (const Duration length : {2s, 4s, 8s, 16s, 32s, 40s, 40s}) co_await expect_pause(test, length);

    // Whatever else is there again may have brought it back, and then pauses are short again.
    test.session->comeback().tell();
    co_await expect_pause(test, 0s);
    co_await expect_pause(test, 2s);

    // As the service wishes, but not forever.
    for (const std::chrono::seconds wish : {20s, 1'000'000s}) {
        // The wish reaches the session with the next refusal. So the pause is ended first, the
        // request at 0 s collects the wish, and the second measurement shows its effect: 20 s as
        // wished, but 40 s instead of a million.
        refusal.retry_after = wish;
        test.session->comeback().tell();
        co_await expect_pause(test, 0s);
        co_await expect_pause(test, std::min(wish, 40s));
    }

    // Nobody waits for it who starts the daemon, signs in or deletes their account.
    test.cloud.between = nullptr;
    EXPECT_EQ(failure_of(co_await test.session->token(1)), "NetworkUnavailable");
    EXPECT_EQ(co_await test.start()->restore(), kAdaUser);
    EXPECT_TRUE(co_await test.sign_in());
    EXPECT_TRUE(co_await test.session->token(1));
    // The token has run out again and its renewal has just failed, so the deletion has to succeed
    // at a time when token() is refused.
    co_await async::sleep(1h);
    test.cloud.refuse("POST token", 500, "");
    EXPECT_FALSE(co_await test.session->token(1));
    EXPECT_TRUE(co_await test.session->delete_account("ada"));
}

TEST(FirebaseAuthSession, LeavesAServiceInTroubleAlone) {
    play(leave_the_service_alone());
}

// Short troubles of the service are over before anybody notices.
Task<> use_up_a_token() {
    TestSession test;
    co_await test.sign_in();
    const std::string first = *co_await test.session->token(1);
    co_await async::sleep(3540s);
    // With pauses of at least 2, 4, 8 and 16 s, the fifth refusal comes after 30 s or later. The
    // pause of at least 32 s that follows it lasts beyond the 60 s that the old token has left.
    test.cloud.refuse("POST token", 503, "UNAVAILABLE", 5);
    for (int second = 0; second < 60; ++second) {
        EXPECT_EQ(co_await test.session->token(1), first) << second;
        co_await async::sleep(1s);
    }
    EXPECT_EQ(failure_of(co_await test.session->token(1)), "NetworkUnavailable");
    // The fifth pause is over by now and the five refusals are used up, so the next renewal
    // succeeds.
    co_await async::sleep(20s);
    EXPECT_NE(*co_await test.session->token(1), first);
}

TEST(FirebaseAuthSession, UsesATokenUpWhileThereIsNoOther) {
    play(use_up_a_token());
}

// What says nothing of the service begins no pause.
Task<> fail_at_home() {
    TestSession test;
    co_await test.sign_in();
    co_await async::sleep(1h);
    // The service gives new tokens, but the refresh token can't be stored. The first caller hears
    // of it; the session has the new ID token all the same, for the next one.
    test.store->broken = true;
    EXPECT_EQ(failure_of(co_await test.session->token(1)), "CredentialStorage");
    EXPECT_TRUE(co_await test.session->token(1)) << "the new one";

    co_await async::sleep(1h);
    auto held = test.cloud.hold("POST token");
    auto asking = async::start(test.session->token(1));
    // Makes sure that the renewal is waiting for its answer, with the lock held, before somebody
    // wants to sign out.
    co_await held.arrived;
    EXPECT_EQ(failure_of(co_await test.session->sign_out()), "CredentialStorage");
    // The wish to sign out ended the request, though signing out then failed at the store. Such an
    // end tells nothing about the service, so the next token() may ask at once.
    EXPECT_EQ(failure_of(co_await asking), "Conflict");
    test.store->broken = false;
    EXPECT_TRUE(co_await test.session->token(1));
}

TEST(FirebaseAuthSession, AsksAgainAtOnceAfterAFailureOfItsOwn) {
    play(fail_at_home());
}

Task<> restore_sessions() {
    TestSession test;
    EXPECT_EQ(co_await test.session->restore(), std::nullopt);
    EXPECT_THAT(test.cloud.take_log(), IsEmpty());
    co_await test.sign_in();
    const auto remembered = test.store->token;

    // The same store with a new session, as after a restart of the daemon.
    auto next = test.start();
    test.cloud.refuse("POST token", 503, "UNAVAILABLE");
    EXPECT_EQ(failure_of(co_await next->restore()), "NetworkUnavailable");
    EXPECT_EQ(test.store->token, remembered);
    test.cloud.take_log();
    // Sets the cloud's clock three hours back. The session's clock must follow it as soon as
    // restore() has returned.
    test.cloud.documents.ahead = -3h;
    EXPECT_EQ(co_await next->restore(), kAdaUser);
    EXPECT_LT(next->clock().now(), async::utc_now() - 2h) << "the cloud's time, from the first moment on";
    EXPECT_EQ(next->user().get(), kAdaUser);
    EXPECT_EQ(next->epoch(), 1);
    EXPECT_NE(test.store->token, remembered);
    // Somebody is signed in already, so this gives the user without a request: the log below has
    // one renewal and one lookup.
    EXPECT_EQ(co_await next->restore(), kAdaUser);
    EXPECT_THAT(test.cloud.take_names(), ElementsAre("POST token", "POST accounts:lookup"));

    next = test.start();
    // The lookup names somebody else than the refresh token belongs to, and such an answer signs
    // nobody in.
    test.cloud.respond("POST accounts:lookup", {.body = R"({"users":[{"localId":"deniz"}]})"});
    EXPECT_EQ(failure_of(co_await next->restore()), "InvalidData");
    test.store->broken = true;
    EXPECT_EQ(failure_of(co_await next->restore()), "CredentialStorage");
    test.store->broken = false;
    test.cloud.tokens.end_sessions(kAda);
    const LogCapture log;
    test.store->full = true;
    // The stored token is worthless since the sessions ended, but while the store fails, restore()
    // must report that and not claim that nobody is remembered.
    EXPECT_EQ(failure_of(co_await next->restore()), "CredentialStorage");
    EXPECT_FALSE(log.contains("Signed out")) << "it is tried again and again";
    test.store->full = false;
    EXPECT_EQ(co_await next->restore(), std::nullopt);
    EXPECT_TRUE(log.contains("Signed out"));
    EXPECT_EQ(test.store->token, std::nullopt);
    // Nobody was signed in during this run, so removing the remembered token is no change.
    EXPECT_EQ(next->epoch(), 0);
}

TEST(FirebaseAuthSession, RestoresWhomTheVaultRemembers) {
    play(restore_sessions());
}

Task<> delete_accounts() {
    struct Case {
        int status;
        std::string body;
        std::string_view expected;
    };
    // Even a 200 may carry an error. A result needs its three members, the data must be gone, and
    // the sign-in may remain exactly when other apps are named: true with "Mail" contradicts
    // itself, and so does false with an empty list.
    const Case failures[] = {
        {403, R"({"error":{"status":"RECENT_SIGN_IN_REQUIRED"}})", "RecentSignInRequired"},
        {200, R"({"error":{"status":"RECENT_SIGN_IN_REQUIRED"}})", "RecentSignInRequired"},
        {500, "", "NetworkUnavailable"},
        {200, "done", "InvalidData"},
        {200, "{}", "InvalidData"},
        {200, R"({"result":{"dataDeleted":true,"signInDeleted":true}})", "InvalidData"},
        {200, R"({"result":{"dataDeleted":false,"signInDeleted":true,"otherApps":[]}})", "InvalidData"},
        {200, R"({"result":{"dataDeleted":true,"signInDeleted":false,"otherApps":[]}})", "InvalidData"},
        {200, R"({"result":{"dataDeleted":true,"signInDeleted":true,"otherApps":["Mail"]}})", "InvalidData"},
        {200, R"({"result":{"dataDeleted":true,"signInDeleted":false,"otherApps":["Mail"," "]}})",
         "InvalidData"},
    };
    TestSession test;
    co_await test.sign_in();
    for (const Case& each : failures) {
        test.cloud.respond("POST deleteAccount", {each.status, each.body});
        EXPECT_EQ(failure_of(co_await test.session->delete_account("ada")), each.expected) << each.body;
    }
    test.cloud.take_log();
    // Somebody else's ID is turned down before any request, so that the wrong account can't be
    // deleted.
    EXPECT_EQ(failure_of(co_await test.session->delete_account("deniz")), "Unauthorized");
    EXPECT_THAT(test.cloud.take_log(), IsEmpty());
    EXPECT_EQ(test.session->user().get(), kAdaUser);

    // It may take minutes.
    auto held = test.cloud.hold("POST deleteAccount");
    auto deleting = async::start(test.session->delete_account("ada"));
    // A deletion may be silent for far longer than other requests: after 269 s its answer must
    // still be accepted.
    co_await async::sleep(269s);
    held.release.send({});
    EXPECT_EQ(co_await deleting, (AccountDeletion{{}, true, true}));
    EXPECT_EQ(test.session->user().get(), std::nullopt);
    EXPECT_EQ(test.store->token, std::nullopt);

    const LogCapture log;
    co_await test.sign_in();
    test.cloud.respond(
        "POST deleteAccount",
        {.body = R"({"result":{"dataDeleted":true,"signInDeleted":false,"otherApps":["Mail"]}})"});
    test.store->broken = true;
    // The last member tells whether the stored token was removed. The account is gone in the
    // cloud, so the user is signed out even where it was not.
    EXPECT_EQ(co_await test.session->delete_account("ada"), (AccountDeletion{{"Mail"}, false, false}));
    EXPECT_EQ(test.session->user().get(), std::nullopt);
    test.store->broken = false;
    co_await test.sign_in();
    test.store->lock();
    // The locked keyring would wait for the person. The deletion doesn't, and reports the token as
    // not removed.
    EXPECT_EQ(co_await test.session->delete_account("ada"), (AccountDeletion{{}, true, false}));
    EXPECT_EQ(test.session->user().get(), std::nullopt);
    const auto warning =
        "WARN pelisto_cloud::deletion: Could not remove the stored refresh token after deletion "
        "error=\"CredentialStorage\"";
    EXPECT_THAT(log.lines(), ElementsAre(warning, warning));
}

TEST(FirebaseAuthSession, DeletesTheAccountAndSignsOut) {
    play(delete_accounts());
}

// Whatever is silent, whoever is signed in gets a token in the end, and the wait for it has one.
Task<> need_tokens(testing::Outside& outside) {
    TestSession test(&outside);
    const async::Instant start = async::MonoClock::now();
    const auto user = co_await test.sign_in();
    EXPECT_LE(async::MonoClock::now() - start, 33s);
    // The trouble may hit the sign-in itself. Then there is no session to ask, and the time it
    // took was all there was to check.
    if (!user) co_return;
    co_await async::sleep(1h);
    const async::Instant renewal = async::MonoClock::now();
    const auto token = co_await test.session->token(1);
    EXPECT_LE(async::MonoClock::now() - renewal, 33s);
    co_await async::sleep(3s);
    // The renewal may fail once. Three seconds later, after the first pause, the next one has to
    // succeed.
    EXPECT_TRUE(token || co_await test.session->token(1));
}

TEST(FirebaseAuthSession, GivesTokensWhileTheKeyringWaits) {
    EXPECT_EQ(async::testing::trouble_everywhere(need_tokens), 4);
}

// The service mostly gives the same refresh token again.
Task<> renew_with_the_same_refresh_token() {
    TestSession test;
    const auto sign_in = [&] {
        test.cloud.respond("POST accounts:signInWithIdp",
                           {.body = sign_in_answer(R"("expiresIn":"3600","localId":"ada")")});
        return test.sign_in();
    };
    constexpr const char* kRenewal =
        R"({"user_id":"ada","id_token":"new","refresh_token":"r","expires_in":"3600"})";

    EXPECT_TRUE(co_await sign_in());
    test.store->lock();
    co_await async::sleep(1h);
    test.cloud.respond("POST token", {.body = kRenewal});
    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(co_await test.session->token(1), "new");
    // The renewal brought "r", which the store has already. Had the locked store been asked, time
    // would have passed.
    EXPECT_EQ(async::MonoClock::now(), start) << "the keyring was asked for what it has";

    EXPECT_TRUE(co_await sign_in()) << "which the keyring doesn't get to know";
    // In fail_at_home() a broken store makes such a renewal fail, because the refresh token is a
    // new one there. Here it is the same "r", and token() succeeds.
    test.store->broken = true;
    co_await async::sleep(1h);
    test.cloud.respond("POST token", {.body = kRenewal});
    EXPECT_EQ(co_await test.session->token(1), "new");
}

TEST(FirebaseAuthSession, NeedsNoKeyringForATokenThatItHas) {
    play(renew_with_the_same_refresh_token());
}

Task<> sign_out_of_a_silent_network() {
    TestSession test;
    co_await test.sign_in();
    co_await async::sleep(1h);
    test.cloud.delay = [] { return Duration(24h); };
    auto asking = async::start(ask_ten_times(test.session));
    co_await async::sleep(1s);
    const async::Instant start = async::MonoClock::now();
    EXPECT_TRUE(co_await test.session->sign_out());
    // Ten callers wait for an answer that takes a day, and still signing out takes no time: the
    // request under the lock is given up for it.
    EXPECT_EQ(async::MonoClock::now(), start);
    EXPECT_EQ(test.session->user().get(), std::nullopt);

    // The same while the daemon starts.
    test.store->token = "old";
    const auto next = test.start();
    auto restoring = async::start(next->restore());
    co_await async::sleep(1s);
    EXPECT_TRUE(co_await next->sign_out());
    // The second is the sleep just above; neither of the two sign-outs added to it.
    EXPECT_EQ(async::MonoClock::now() - start, 1s);
    EXPECT_EQ(failure_of(co_await restoring), "Conflict");
    // restore() had published nobody yet, but signing out must remove the remembered token even
    // so.
    EXPECT_EQ(test.store->token, std::nullopt);
}

TEST(FirebaseAuthSession, SignsOutWithoutWaitingForTheNetwork) {
    play(sign_out_of_a_silent_network());
}

Task<> sign_out_before_the_keyring_opens() {
    TestSession test;
    test.store->lock();
    EXPECT_TRUE(co_await test.sign_in());
    // sign_out() does wait for the person at the keyring, and the user stays signed in meanwhile.
    auto signing_out = async::start(test.session->sign_out());
    co_await async::sleep(1h);
    EXPECT_TRUE(test.session->user().get()) << "the next run would find the token";
    test.store->open();
    EXPECT_TRUE(co_await signing_out);
    // The sign-in's own wish to store its token was still waiting, too. It must not be carried out
    // after the removal.
    EXPECT_EQ(test.store->token, std::nullopt);

    // Nor does a run that begins with a locked keyring keep anybody from signing in, or bring back the one
    // before.
    test.store->token = "old";
    test.store->lock();
    const auto next = test.start();
    // Waits for the locked keyring, but must not keep the sign-in below from going ahead.
    auto restoring = async::start(next->restore());
    co_await async::sleep(1h);
    EXPECT_TRUE(co_await next->sign_in_with_google_id_token(test.cloud.provider.id_token(kDeniz)));
    test.store->open();
    // When the keyring opens, the session belongs to Deniz. restore() gives this user and leaves
    // the "old" token unused.
    EXPECT_EQ((co_await restoring)->value().user_id, "deniz");
}

TEST(FirebaseAuthSession, BringsNobodyBackWithALateToken) {
    play(sign_out_before_the_keyring_opens());
}

TEST(FirebaseAuthSession, AnAbandonedChangeLeavesItFree) {
    // Lives outside the task, so that the session can still be looked at when the task has been
    // dropped. Each run puts a new one in its place.
    std::optional<TestSession> test;
    const auto change = [&] {
        test.emplace();
        return [](TestSession& its_test) -> Task<> {
            co_await its_test.sign_in();
            co_await its_test.session->delete_account("ada");
        }(*test);
    };
    // Wherever the task is dropped, the gate must be free again. It is only ever tried, not waited
    // for, so one left locked would turn away every later change.
    async::testing::abandon_everywhere(change, [&] { EXPECT_FALSE(test->session->is_changing()); });
}

}  // namespace
}  // namespace pelisto::cloud
