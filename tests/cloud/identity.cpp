/*
 * Answers the sign-in and token operations of the identity service out of the shared token store.
 * Identity::answer chooses the operation by name, checks method, key and content type, and hands
 * the body to one handler, which parses it, looks up the Person behind a token for one particular
 * Use, and builds a JSON answer or a refusal. What one operation issues, a later one looks up: the
 * idToken of a session goes to accounts:lookup, its refreshToken to token.
 */
#include "tests/cloud/identity.h"

#include "tests/cloud/configuration.h"

#include <array>

namespace pelisto::small_cloud {
namespace {

using json::field;

struct ProviderSignIn {
    std::string post_body;
    std::string request_uri;
    bool return_secure_token = false;
    static const json::Record json_table;
};
constinit const json::Record ProviderSignIn::json_table{
    "ProviderSignIn",
    {field<&ProviderSignIn::post_body>("postBody"), field<&ProviderSignIn::request_uri>("requestUri"),
     field<&ProviderSignIn::return_secure_token>("returnSecureToken")},
    json::refuse_unknown | json::only_object};

struct CustomSignIn {
    std::string token;
    bool return_secure_token = false;
    static const json::Record json_table;
};
constinit const json::Record CustomSignIn::json_table{
    "CustomSignIn",
    {field<&CustomSignIn::token>("token"), field<&CustomSignIn::return_secure_token>("returnSecureToken")},
    json::refuse_unknown | json::only_object};

struct Lookup {
    std::string id_token;
    static const json::Record json_table;
};
constinit const json::Record Lookup::json_table{
    "Lookup", {field<&Lookup::id_token>("idToken")}, json::refuse_unknown | json::only_object};

// The fixed sentence becomes the word and the parser's message the text, so response_of writes
// them for this service as "Invalid JSON payload received. : " and then the message.
std::unexpected<Refusal> refusal_of(const json::Error& error) {
    return refusal(400, "Invalid JSON payload received.", error.text());
}

}  // namespace

Answer Identity::answer(std::string_view operation, const Request& request) {
    struct Operation {
        std::string_view name;
        std::string_view content_type;
        // Handlers share this signature, so a new operation takes a row in the table, a handler
        // and a larger array size.
        Answer (Identity::*answer)(std::string_view body);
    };
    static constexpr std::string_view kJson = "application/json";
    static constexpr std::array<Operation, 4> kOperations{{
        {"accounts:signInWithIdp", kJson, &Identity::sign_in_with_provider},
        {"accounts:signInWithCustomToken", kJson, &Identity::sign_in_with_custom_token},
        {"accounts:lookup", kJson, &Identity::look_up},
        {"token", "application/x-www-form-urlencoded", &Identity::refresh},
    }};
    for (const Operation& known : kOperations) {
        // A known name with another method than POST falls through to the 404 below, just like an
        // unknown name.
        if (operation != known.name || request.method != "POST") continue;
        // The whole query is compared, so a further parameter beside the key is refused as well as
        // a wrong or missing key.
        if (query_of(request) != Form{{"key", std::string(kApiKey)}}) {
            return refusal(400, "API key not valid. Please pass a valid API key.");
        }
        // Compared letter by letter: "application/json; charset=utf-8" would be refused. This
        // comes after the key, so a request with both wrong is told about the key.
        if (request.content_type != known.content_type) return refusal(400, "INVALID_CONTENT_TYPE");
        return (this->*known.answer)(request.body);
    }
    return refusal(404, "NOT_FOUND");
}

Answer Identity::sign_in_with_provider(std::string_view body) {
    const auto request = json::read_text<ProviderSignIn>(body);
    if (!request) return refusal_of(request.error());
    // The JSON string holds a form in itself: "id_token=T&providerId=google.com" gives two entries
    // here.
    const Form credential = read_form(request->post_body);
    if (!credential.contains("providerId") || credential.at("providerId") != "google.com") {
        return refusal(400, "INVALID_PROVIDER_ID");
    }
    // An id_token takes precedence: if it is present but unknown, the access_token is not tried.
    // The pointer stays null if neither was sent, which ends in the same refusal as an unknown
    // token.
    const Person* person = nullptr;
    if (credential.contains("id_token")) {
        person = tokens_.find(Use::ProviderId, credential.at("id_token"));
    } else if (credential.contains("access_token")) {
        person = tokens_.find(Use::ProviderAccess, credential.at("access_token"));
    }
    if (!person)
        return refusal(400, "INVALID_IDP_RESPONSE", "The supplied credential is malformed or has expired.");
    // Without returnSecureToken no tokens are issued, and the answer tells only about the account.
    // The members below are added to whichever value this yields.
    json::Value answer = request->return_secure_token ? session_of(*person) : json::Value();
    answer["kind"] = "identitytoolkit#VerifyAssertionResponse";
    answer["providerId"] = "google.com";
    answer["localId"] = person->user_id;
    answer["email"] = person->email;
    answer["emailVerified"] = true;
    answer["displayName"] = person->name;
    return answer;
}

Answer Identity::sign_in_with_custom_token(std::string_view body) {
    const auto request = json::read_text<CustomSignIn>(body);
    if (!request) return refusal_of(request.error());
    const Person* person = tokens_.find(Use::Custom, request->token);
    if (!person) return refusal(400, "INVALID_CUSTOM_TOKEN");
    json::Value answer = request->return_secure_token ? session_of(*person) : json::Value();
    answer["kind"] = "identitytoolkit#VerifyCustomTokenResponse";
    answer["isNewUser"] = false;
    return answer;
}

// Issues two new tokens at each call. The lifetime is written as a string of seconds, such as
// "3600", whereas Provider::exchange_code gives it as a number.
json::Value Identity::session_of(const Person& person) {
    json::Value session;
    session["idToken"] = tokens_.issue(Use::Id, person);
    session["refreshToken"] = tokens_.issue(Use::Refresh, person);
    session["expiresIn"] = std::to_string(tokens_.lifetime.count());
    return session;
}

Answer Identity::look_up(std::string_view body) {
    const auto request = json::read_text<Lookup>(body);
    if (!request) return refusal_of(request.error());
    // An ID token whose lifetime has passed finds nobody either, so expired and unknown tokens get
    // the same refusal.
    const Person* person = tokens_.find(Use::Id, request->id_token);
    if (!person) return refusal(400, "INVALID_ID_TOKEN");
    json::Value user;
    user["localId"] = person->user_id;
    user["email"] = person->email;
    user["displayName"] = person->name;
    user["emailVerified"] = true;
    json::Value answer;
    answer["kind"] = "identitytoolkit#GetAccountInfoResponse";
    answer["users"] = json::Value::Array{user};
    return answer;
}

// The old refresh token stays good: a program that never got the answer asks again with it.
Answer Identity::refresh(std::string_view body) {
    // Unlike the other three operations, this one takes a form, which is why its content type in
    // the table differs.
    const Form form = read_form(body);
    if (!form.contains("grant_type") || form.at("grant_type") != "refresh_token") {
        return refusal(400, "INVALID_GRANT_TYPE");
    }
    if (!form.contains("refresh_token")) return refusal(400, "MISSING_REFRESH_TOKEN");
    const Person* person = tokens_.find(Use::Refresh, form.at("refresh_token"));
    if (!person) return refusal(400, "INVALID_REFRESH_TOKEN");
    // One token goes out under two names, id_token and access_token, so a program may use either.
    const std::string id_token = tokens_.issue(Use::Id, *person);
    json::Value answer;
    answer["id_token"] = id_token;
    answer["access_token"] = id_token;
    // Only one side is evaluated: when the sent token is given back, no new refresh token is
    // issued.
    answer["refresh_token"] =
        keeps_refresh_tokens ? form.at("refresh_token") : tokens_.issue(Use::Refresh, *person);
    answer["expires_in"] = std::to_string(tokens_.lifetime.count());
    answer["token_type"] = "Bearer";
    answer["user_id"] = person->user_id;
    answer["project_id"] = "1";
    return answer;
}

}  // namespace pelisto::small_cloud
