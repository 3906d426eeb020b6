/*
 * Turns credentials, ID tokens and refresh tokens into requests to the identity service, and its
 * answers into sessions, users and fresh tokens. Each call goes through ask(), which sends the
 * request, notes the wished pause, maps failures, reads the JSON and passes the server's date to
 * the clock. On top of that, sign_in, look_up and exchange_refresh check that an answer names a
 * user. A custom token takes two calls, since sign_in then has look_up find the account.
 */
#include "cloud/identity_service.h"

#include "base/text.h"
#include "cloud/services.h"

#include <utility>
#include <vector>

namespace pelisto::cloud {
namespace {

using json::field;

struct SignInResponse {
    // May be missing after a custom token; sign_in decides whether that is acceptable.
    std::optional<std::string> local_id;
    std::string id_token;
    std::string refresh_token;
    // A text in the JSON, which Tokens::create turns into a lifetime.
    std::string expires_in;
    std::optional<std::string> email;
    std::optional<std::string> display_name;
    static const json::Record json_table;
};
constinit const json::Record SignInResponse::json_table{
    "SignInResponse",
    {field<&SignInResponse::local_id>("localId"), field<&SignInResponse::id_token>("idToken"),
     field<&SignInResponse::refresh_token>("refreshToken"), field<&SignInResponse::expires_in>("expiresIn"),
     field<&SignInResponse::email>("email"), field<&SignInResponse::display_name>("displayName")},
    json::only_object};

struct Account {
    std::string local_id;
    std::optional<std::string> email;
    std::optional<std::string> display_name;
    static const json::Record json_table;
};
constinit const json::Record Account::json_table{
    "Account",
    {field<&Account::local_id>("localId"), field<&Account::email>("email"),
     field<&Account::display_name>("displayName")},
    json::only_object};

struct Accounts {
    std::vector<Account> users;
    static const json::Record json_table;
};
constinit const json::Record Accounts::json_table{
    "Accounts", {field<&Accounts::users>("users")}, json::only_object};

// This endpoint writes its names with underscores, unlike the sign-in, and has to say whose tokens
// they are.
struct RefreshResponse {
    std::string user_id;
    std::string id_token;
    std::string refresh_token;
    std::string expires_in;
    static const json::Record json_table;
};
constinit const json::Record RefreshResponse::json_table{
    "RefreshResponse",
    {field<&RefreshResponse::user_id>("user_id"), field<&RefreshResponse::id_token>("id_token"),
     field<&RefreshResponse::refresh_token>("refresh_token"),
     field<&RefreshResponse::expires_in>("expires_in")},
    json::only_object};

json::Value google_credential(std::string_view kind, std::string credential) {
    // A form inside the JSON: for an ID token, postBody reads id_token=...&providerId=... with
    // both values escaped.
    json::Value body;
    body["postBody"] = write_form(
        {{std::string(kind), std::move(credential)}, {"providerId", std::string(services::kProviderId)}});
    body["requestUri"] = "http://localhost";
    // Asks for the ID token and refresh token that SignInResponse requires.
    body["returnSecureToken"] = true;
    return body;
}

}  // namespace

HttpRequest IdentityService::identity_call(std::string_view operation, const json::Value& body) const {
    // A copy, because the configuration is shared and the operation and key are added to the URL.
    Url url = config_.identity_toolkit;
    url.append_segment(operation);
    url.append_query("key", config_.api_key);
    return post_json(std::move(url), body);
}

// What a session does first may rest on the time, before the document store was asked for anything.
template <class T>
async::Task<CloudResult<T>> IdentityService::ask(HttpRequest request) {
    // Read before sending, so that the clock can set the server's date against the moment of the
    // question.
    const async::Instant asked = async::MonoClock::now();
    auto response = co_await http_.send(std::move(request));
    // Has to come before checked() takes the response and before the early return, because a
    // refusal such as a 429 can carry a wish as well. If no response came at all, an earlier wish
    // is reset to zero.
    wished_pause_ = response ? response->wished_pause : Duration();
    response = checked(std::move(response), ErrorForm::IdentityService);
    if (!response) co_return failure(response);
    auto answer = read_json<T>(*response);
    // Only an answer that was accepted and could be read may move the clock.
    if (answer && response->date) clock_.hear(*response->date, asked);
    co_return answer;
}

async::Task<CloudResult<Session>> IdentityService::sign_in(Credential kind, std::string credential) {
    const bool is_custom = kind == Credential::CustomToken;
    json::Value body;
    if (is_custom) {
        body["returnSecureToken"] = true;
        body["token"] = std::move(credential);
    } else {
        body = google_credential(kind == Credential::GoogleIdToken ? "id_token" : "access_token",
                                 std::move(credential));
    }

    // Taken before the request goes out. A reading after the answer would be later by the time the
    // call took, and the tokens would seem to last longer.
    const async::Instant start = async::MonoClock::now();
    auto response = co_await ask<SignInResponse>(
        identity_call(is_custom ? "accounts:signInWithCustomToken" : "accounts:signInWithIdp", body));
    if (!response) co_return failure(response);
    auto tokens = Tokens::create(std::move(response->id_token), std::move(response->refresh_token),
                                 response->expires_in, start);
    if (!tokens) co_return failure(tokens);

    // The answer to a custom token need not say whose it is.
    if (is_custom) {
        // The ID token is copied, as the session still needs it. If the sign-in gave no local id,
        // look_up has nothing to compare with and takes the one account it finds.
        auto user = co_await look_up(tokens->id_token, std::move(response->local_id));
        // Without a user there is no session, even though the tokens were granted.
        if (!user) co_return failure(user);
        co_return Session{std::move(*user), std::move(*tokens)};
    }
    // A Google sign-in has no second call to fill the gap, so a missing or blank id fails here.
    // This also makes it valid to dereference local_id below.
    if (trim(response->local_id.value_or("")).empty()) co_return std::unexpected(CloudFailure::InvalidData);
    co_return Session{
        {std::move(*response->local_id), std::move(response->email), std::move(response->display_name)},
        std::move(*tokens)};
}

async::Task<CloudResult<SignedInUser>> IdentityService::look_up(std::string id_token,
                                                                std::optional<std::string> expected_user) {
    json::Value body;
    body["idToken"] = std::move(id_token);
    auto accounts = co_await ask<Accounts>(identity_call("accounts:lookup", body));
    if (!accounts) co_return failure(accounts);
    // An empty list and a list of several are both refused, which also guarantees that front()
    // exists.
    if (accounts->users.size() != 1) co_return std::unexpected(CloudFailure::InvalidData);
    Account& account = accounts->users.front();
    // A blank id is refused even when no particular user is expected.
    if (trim(account.local_id).empty() || (expected_user && *expected_user != account.local_id)) {
        co_return std::unexpected(CloudFailure::InvalidData);
    }
    co_return SignedInUser{std::move(account.local_id), std::move(account.email),
                           std::move(account.display_name)};
}

async::Task<CloudResult<IdentityService::Refreshed>> IdentityService::exchange_refresh(
    std::string refresh_token) {
    // Goes to another base address than the other calls, and as a form instead of JSON.
    Url url = config_.secure_token;
    url.append_query("key", config_.api_key);
    const async::Instant start = async::MonoClock::now();
    auto response = co_await ask<RefreshResponse>(post_form(
        std::move(url), {{"grant_type", "refresh_token"}, {"refresh_token", std::move(refresh_token)}}));
    if (!response) co_return failure(response);
    if (trim(response->user_id).empty()) co_return std::unexpected(CloudFailure::InvalidData);
    // The refresh token kept from here on is the one in the answer, not the one that was sent.
    auto tokens = Tokens::create(std::move(response->id_token), std::move(response->refresh_token),
                                 response->expires_in, start);
    if (!tokens) co_return failure(tokens);
    co_return Refreshed{std::move(response->user_id), std::move(*tokens)};
}

}  // namespace pelisto::cloud
