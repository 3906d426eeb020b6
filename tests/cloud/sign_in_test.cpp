/*
 * Tests the small cloud itself: the way from the sign-in page to a session, renewal and deletion
 * of an account, scripted failures, and real sockets. The helpers on top build requests in just
 * the form that the services accept, and seen and error turn responses and expectations into texts
 * that can be compared whole. Each test runs one coroutine on a loop in virtual time, so waiting
 * an hour takes no real hour. Numbers in codes and tokens follow from the order of requests, so
 * moving a step can change later expectations.
 */
#include "base/bytes.h"
#include "base/digest.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"

#include <gmock/gmock.h>

namespace pelisto::small_cloud {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using namespace std::chrono_literals;

// The page gets only the hash of this and the exchange gets the text itself, so sign_in_page and
// code_exchange must both use it.
constexpr std::string_view kVerifier = "what-only-the-program-knows";

Request identity(std::string_view operation, std::string body) {
    const std::string target = "/identitytoolkit.googleapis.com/v1/" + std::string(operation);
    // The key has to be the only parameter, since Identity::answer compares the whole query.
    return {.method = "POST",
            .target = target + "?key=small-cloud-key",
            .content_type = "application/json",
            .body = std::move(body)};
}

Request refresh(const std::string& token) {
    // The token goes in unencoded, which suits tokens without '&', '%' or '+'.
    return {.method = "POST",
            .target = "/securetoken.googleapis.com/v1/token?key=small-cloud-key",
            .content_type = "application/x-www-form-urlencoded",
            .body = "grant_type=refresh_token&refresh_token=" + token};
}

Request code_exchange(const std::string& code, const std::string& redirect) {
    return {.method = "POST",
            .target = "/provider/code",
            .content_type = "application/x-www-form-urlencoded",
            .body = "grant_type=authorization_code&code=" + code + "&redirect_uri=" + encode_value(redirect) +
                    "&code_verifier=" + std::string(kVerifier) + "&client_id=" + std::string(kClientId) +
                    "&client_secret=small-cloud-secret"};
}

std::string sign_in_page(const std::string& redirect) {
    // The state decodes to "a+b", while the bare pluses in the scope decode to spaces. This shows
    // whether the state comes back unharmed.
    return "http://somewhere/provider/sign-in?client_id=" + std::string(kClientId) +
           "&redirect_uri=" + encode_value(redirect) +
           "&response_type=code&scope=openid+email+profile&state=a%2Bb&nonce=once&code_challenge=" +
           to_base64url(sha256(bytes_of(kVerifier))) +
           "&code_challenge_method=S256&access_type=offline&prompt=consent";
}

// A member of an answer that is an object.
std::string member(const Response& response, std::string_view key) {
    // A body that is not JSON throws here and so fails the test. A member that is missing or not a
    // string gives an empty text.
    const auto body = json::read_text<json::Value>(response.body).value();
    const json::Value* value = body.find(key);
    return value && value->as<std::string>() ? *value->as<std::string>() : "";
}

std::string error(int status, std::string_view members) {
    // Written without spaces, since the whole body is compared as text.
    return std::to_string(status) + R"( {"error":)" + std::string(members) + "}";
}
std::string seen(const std::optional<Response>& response) {
    return response ? std::to_string(response->status) + ' ' + response->body : "no answer";
}

async::Task<> sign_in_through_the_browser() {
    SmallCloud cloud;
    SmallCloud program;  // its log shows what the browser brings back
    const HttpServer callback(program);
    const std::string redirect = "http://" + callback.host() + "/callback";

    // Clicks the link for Ada, the default name, which uses the first code. The second click opens
    // a new page, which makes further codes.
    co_await click(cloud, sign_in_page(redirect));
    co_await click(cloud, sign_in_page(redirect), "Cancel");
    const auto brought = program.take_log();
    // The state went in as "a%2Bb" and returns with a small letter, because it was decoded and
    // then encoded anew by encode_value.
    EXPECT_EQ(brought.at(0).target, "/callback?state=a%2bb&code=code%2f1");
    EXPECT_EQ(brought.at(1).target, "/callback?state=a%2bb&error=access_denied");

    // The redirect address is not the one that the page was opened with. The refusal is the same
    // as for an unknown code.
    const auto other_program = co_await cloud.ask(code_exchange("code/3", "http://127.0.0.1:1/callback"));
    EXPECT_EQ(seen(other_program), error(400, R"("invalid_grant")"));
    const auto tokens = co_await cloud.ask(code_exchange("code/1", redirect));
    // The exchange before has removed the grant, so the same correct request now fails.
    const auto again = co_await cloud.ask(code_exchange("code/1", redirect));
    EXPECT_EQ(seen(again), error(400, R"("invalid_grant")"));
    // The exchange issues the access token first and this one after it, which fits the number 2.
    EXPECT_EQ(member(*tokens, "refresh_token"), "ada-provider-refresh-token-2");

    const std::string id_token = member(*tokens, "id_token");
    const std::size_t dot = id_token.find('.');
    // The claims stand between the first and the last dot. In "h.c.s" the dots are at 1 and 3, so
    // the length is 3 - 1 - 1 = 1.
    const auto claims = from_base64url(id_token.substr(dot + 1, id_token.rfind('.') - dot - 1));
    EXPECT_THAT(std::string(text_of(claims.value())),
                testing::AllOf(HasSubstr(R"("aud":"pelisto.apps.googleusercontent.com")"),
                               HasSubstr(R"("nonce":"once")")));

    const auto session = co_await cloud.ask(
        identity("accounts:signInWithIdp", R"({"postBody":"id_token=)" + id_token +
                                               R"(&providerId=google.com","requestUri":"http://localhost",)"
                                               R"("returnSecureToken":true})"));
    EXPECT_EQ(member(*session, "localId"), "ada");
    EXPECT_EQ(member(*session, "expiresIn"), "3600");
    // Refused requests are in the log too, hence three exchanges. The visits to the callback are
    // missing because they went to the other cloud.
    EXPECT_THAT(cloud.take_names(), ElementsAre("GET sign-in", "GET sign-in", "POST code", "POST code",
                                                "POST code", "POST accounts:signInWithIdp"));
}

TEST(SignIn, LeadsFromThePageInTheBrowserToASession) {
    async::Loop(async::Loop::Time::Virtual).run(sign_in_through_the_browser());
}

async::Task<> keep_and_end_a_session() {
    SmallCloud cloud;
    // Takes the place of a server that hands out custom tokens, so the test can begin at the
    // sign-in.
    const std::string custom = cloud.tokens.issue(Use::Custom, kDeniz);
    const auto session = co_await cloud.ask(identity(
        "accounts:signInWithCustomToken", R"({"returnSecureToken":true,"token":")" + custom + R"("})"));
    const std::string id_token = member(*session, "idToken");
    const std::string look_up = R"({"idToken":")" + id_token + R"("})";
    const auto account = co_await cloud.ask(identity("accounts:lookup", look_up));
    EXPECT_THAT(account->body, HasSubstr(R"("users":[{"localId":"deniz","email":"deniz@example.com")"));

    // Exactly the lifetime of 3600 seconds: at its end the ID token is no longer good, while the
    // refresh token still is.
    co_await async::sleep(1h);
    const auto late = co_await cloud.ask(identity("accounts:lookup", look_up));
    EXPECT_EQ(seen(late), error(400, R"({"code":400,"message":"INVALID_ID_TOKEN"})"));
    const auto renewed = co_await cloud.ask(refresh(member(*session, "refreshToken")));
    EXPECT_EQ(member(*renewed, "user_id"), "deniz");
    EXPECT_EQ(member(*renewed, "expires_in"), "3600");

    Request deletion{.method = "POST",
                     .target = "/small-cloud/europe-west3/deleteAccount",
                     .authorization = "Bearer " + id_token,
                     .content_type = "application/json",
                     .body = R"({"data":{}})"};
    const auto refused = co_await cloud.ask(deletion);
    EXPECT_EQ(refused->status, 401);
    EXPECT_THAT(refused->body, HasSubstr(R"("status":"UNAUTHENTICATED")"));
    // Gives the deletion some data to remove.
    cloud.documents.put("apps/pelisto/users/deniz/devices/a", "{}");
    // The same request as before with nothing but the token changed, so the token alone explains
    // the different outcome.
    deletion.authorization = "Bearer " + member(*renewed, "id_token");
    const auto deleted = co_await cloud.ask(deletion);
    EXPECT_EQ(seen(deleted), R"(200 {"result":{"dataDeleted":true,"signInDeleted":true,"otherApps":[]}})");
    EXPECT_EQ(cloud.documents.fields("apps/pelisto/users/deniz/devices/a"), "");
    // Even the newest refresh token is worthless after the deletion.
    const auto gone = co_await cloud.ask(refresh(member(*renewed, "refresh_token")));
    EXPECT_EQ(seen(gone), error(400, R"({"code":400,"message":"INVALID_REFRESH_TOKEN"})"));
}

TEST(SignIn, LastsUntilTheAccountIsDeleted) {
    async::Loop(async::Loop::Time::Virtual).run(keep_and_end_a_session());
}

async::Task<> follow_scripts() {
    SmallCloud cloud;
    const Request request = refresh("unknown");
    const std::string usual = error(400, R"({"code":400,"message":"INVALID_REFRESH_TOKEN"})");

    // The scripts for one name are used up in the order they were set: two refusals, one odd
    // answer, one lost answer. The fifth request finds none left and gets the usual refusal.
    cloud.refuse("POST token", 503, "UNAVAILABLE", 2);
    cloud.respond("POST token", {200, "no JSON"});
    cloud.lose("POST token");
    // No request here goes to this operation, so this script must not affect the others.
    cloud.refuse("POST accounts:lookup", 500, "never asked for");
    for (const std::string& expected : {error(503, R"({"code":503,"message":"UNAVAILABLE"})"),
                                        error(503, R"({"code":503,"message":"UNAVAILABLE"})"),
                                        std::string("200 no JSON"), std::string("no answer"), usual}) {
        const auto response = co_await cloud.ask(request);
        EXPECT_EQ(seen(response), expected);
    }

    std::optional<Held> held = cloud.hold("POST token");
    auto asking = async::start(cloud.ask(request));
    // Waiting for the arrival makes sure that the request is held before the time goes on.
    // Otherwise the check below could pass for a request not yet sent.
    co_await held->arrived;
    co_await async::sleep(1h);
    EXPECT_TRUE(asking.is_running());
    // Letting go of the held request allows its answer to go out.
    held.reset();
    const auto response = co_await asking;
    EXPECT_EQ(seen(response), usual);

    // Five requests from the loop and the held one. Taking the names also empties the log, on
    // which the last check relies.
    EXPECT_EQ(cloud.take_names().size(), 6);
    cloud.reachable = false;
    const auto unreachable = co_await cloud.ask(request);
    EXPECT_EQ(seen(unreachable), "no answer");
    // A request to an unreachable cloud leaves no trace in the log, unlike one whose answer is
    // lost.
    EXPECT_THAT(cloud.take_names(), IsEmpty());
}

TEST(Scripts, TellWhatGoesWrong) {
    async::Loop(async::Loop::Time::Virtual).run(follow_scripts());
}

async::Task<> speak_through_sockets() {
    SmallCloud cloud;
    HttpServer server(cloud);
    const HttpServer neighbour(cloud);  // another test, at the same time
    // The request arrives and is logged, but its sender gets nothing, here through a real
    // connection.
    cloud.lose("POST token");
    const auto lost = co_await send(server.host(), refresh("a"));
    EXPECT_EQ(seen(lost), "no answer");
    const auto answered = co_await send(server.host(), refresh("b"));
    EXPECT_EQ(answered.value().status, 400);
    EXPECT_EQ(answered->content_type, "application/json");
    // Each send has a connection of its own, and the one without an answer counts too. The
    // neighbour's connections are counted apart.
    EXPECT_EQ(server.connections(), 2);
    const auto log = cloud.take_log();
    // Index 0 is the request whose answer was lost, so the answered one is at 1.
    EXPECT_EQ(log.at(1).body, "grant_type=refresh_token&refresh_token=b");
    EXPECT_EQ(log.at(1).target, "/securetoken.googleapis.com/v1/token?key=small-cloud-key");
}

TEST(HttpServer, SpeaksThroughSockets) {
    async::Loop(async::Loop::Time::Virtual).run(speak_through_sockets());
}

}  // namespace
}  // namespace pelisto::small_cloud
