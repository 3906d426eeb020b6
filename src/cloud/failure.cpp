/*
 * Turns the error answers of several services into one small set of failures, and those failures
 * into text. classify() takes the service's own code out of the JSON body with code_in(), weighs
 * it together with the HTTP status, and falls back on the status alone if the code is unknown. The
 * tables are constant and compared letter by letter, case included. No text from a body gets into
 * the result, just a kind.
 */
#include "cloud/failure.h"

#include "base/json.h"
#include "base/text.h"

#include <algorithm>
#include <array>
#include <span>

namespace pelisto::cloud {
namespace {

struct KindTexts {
    std::string_view name;
    std::string_view text;
};

// Indexed by CloudFailure::Kind, so the rows must keep the order of the enum, and Unexpected must
// stay its last member, as it gives the size. A forgotten row would still compile: the later ones
// would move up and the last would be empty.
constexpr std::array<KindTexts, CloudFailure::Unexpected + 1> kKinds{{
    {"Unauthorized", "Authentication is required or credentials were rejected"},
    {"RecentSignInRequired", "Sign in again to delete the account"},
    {"InvalidRefreshToken", "The refresh token was rejected"},
    {"NetworkUnavailable", "The service is temporarily unavailable"},
    {"RuleDenied", "The operation was denied"},
    {"NotFound", "The document does not exist"},
    {"Conflict", "A concurrent write changed the document"},
    {"InvalidData", "The service returned invalid data"},
    {"InvalidInput", "Invalid input: "},
    {"StaleReading", "A newer battery observation is already stored"},
    {"CredentialStorage", "Credential storage failed"},
    {"BrowserUnavailable", "The sign-in callback could not be opened"},
    {"SignInCancelled", "Sign-in was cancelled or denied"},
    {"Unexpected", "The cloud operation failed"},
}};

struct Code {
    std::string_view code;
    CloudFailure::Kind kind;
};

// These count for each form and are looked up before its own table, so a code that stands here too
// would have no effect there.
constexpr std::string_view kTransientCodes[] = {"UNAVAILABLE",
                                                "server_error",
                                                "DEADLINE_EXCEEDED",
                                                "RESOURCE_EXHAUSTED",
                                                "temporarily_unavailable",
                                                "TOO_MANY_ATTEMPTS_TRY_LATER"};

constexpr Code kIdentityCodes[] = {{"TOKEN_EXPIRED", CloudFailure::InvalidRefreshToken},
                                   {"INVALID_GRANT", CloudFailure::InvalidRefreshToken},
                                   {"USER_DISABLED", CloudFailure::InvalidRefreshToken},
                                   {"USER_NOT_FOUND", CloudFailure::InvalidRefreshToken},
                                   {"INVALID_REFRESH_TOKEN", CloudFailure::InvalidRefreshToken}};
constexpr Code kOAuthCodes[] = {{"invalid_grant", CloudFailure::InvalidRefreshToken},
                                {"access_denied", CloudFailure::SignInCancelled}};
// A code can say more than its status: FAILED_PRECONDITION with status 400 is a Conflict, where
// the 400 alone would give Unexpected.
constexpr Code kStoreCodes[] = {{"ABORTED", CloudFailure::Conflict},
                                {"ALREADY_EXISTS", CloudFailure::Conflict},
                                {"FAILED_PRECONDITION", CloudFailure::Conflict},
                                {"NOT_FOUND", CloudFailure::NotFound},
                                {"UNAUTHENTICATED", CloudFailure::Unauthorized},
                                {"PERMISSION_DENIED", CloudFailure::RuleDenied}};
constexpr Code kFunctionCodes[] = {{"ABORTED", CloudFailure::Conflict},
                                   {"UNAUTHENTICATED", CloudFailure::Unauthorized},
                                   {"PERMISSION_DENIED", CloudFailure::RuleDenied},
                                   {"RECENT_SIGN_IN_REQUIRED", CloudFailure::RecentSignInRequired}};

std::span<const Code> codes_of(ErrorForm form) {
    switch (form) {
        case ErrorForm::IdentityService: return kIdentityCodes;
        case ErrorForm::OAuthTokenEndpoint: return kOAuthCodes;
        case ErrorForm::DocumentStore: return kStoreCodes;
        case ErrorForm::CloudFunction: return kFunctionCodes;
    }
    // Reached just by a value outside the enum. Without a table, the status decides.
    return {};
}

// The identity service writes "CODE : explanation" or "CODE: explanation".
std::string_view first_word(std::string_view message) {
    // Goes by whole characters, not bytes, since white space such as the no-break space takes more
    // than one byte in UTF-8. "TOKEN_EXPIRED: more" stops at 13 and gives "TOKEN_EXPIRED"; a
    // message that begins with a space gives an empty word, and one without a separator comes back
    // whole.
    std::size_t end = 0;
    while (end < message.size()) {
        const Character character = first_character(message.substr(end));
        if (character.code == ':' || is_white_space(character.code)) break;
        end += character.size;
    }
    return message.substr(0, end);
}

// The result is a view into the body, which has to outlive it. The OAuth endpoint has its code
// right in "error", the others one level deeper. A missing place or a value that isn't a string
// gives an empty code, which matches no row, so that the status decides.
std::string_view code_in(const json::Value& body, ErrorForm form) {
    const json::Value* place = body.find("error");
    if (place && form != ErrorForm::OAuthTokenEndpoint) {
        place = place->find(form == ErrorForm::IdentityService ? "message" : "status");
    }
    const auto* text = place ? place->as<std::string>() : nullptr;
    if (!text) return {};
    return form == ErrorForm::IdentityService ? first_word(*text) : std::string_view(*text);
}

}  // namespace

std::string CloudFailure::text() const {
    return std::string(kKinds[kind].text).append(input);
}

std::string CloudFailure::debug_text() const {
    std::string text(kKinds[kind].name);
    if (kind == InvalidInput) text.append("(\"").append(input).append("\")");
    return text;
}

CloudFailure classify(int status, const json::Value& body, ErrorForm form) {
    const std::string_view code = code_in(body, form);
    // The status of a passing condition outweighs the code. A 503 with USER_DISABLED must not
    // become InvalidRefreshToken, which the session answers by dropping its credentials.
    if (status == 408 || status == 429 || (status >= 500 && status <= 599)) {
        return CloudFailure::NetworkUnavailable;
    }
    if (std::ranges::find(kTransientCodes, code) != std::end(kTransientCodes)) {
        return CloudFailure::NetworkUnavailable;
    }
    const std::span<const Code> codes = codes_of(form);
    // Looked up whatever the status is, since an answer with status 200 may carry an error in its
    // body.
    if (const auto known = std::ranges::find(codes, code, &Code::code); known != codes.end()) {
        return known->kind;
    }

    const bool signs_in = form == ErrorForm::IdentityService || form == ErrorForm::OAuthTokenEndpoint;
    switch (status) {
        case 400: return signs_in ? CloudFailure::Unauthorized : CloudFailure::Unexpected;
        case 401: return CloudFailure::Unauthorized;
        case 403: return CloudFailure::RuleDenied;
        case 404: return CloudFailure::NotFound;
        case 409: return form == ErrorForm::DocumentStore ? CloudFailure::Conflict : CloudFailure::Unexpected;
        default: return CloudFailure::Unexpected;
    }
}

}  // namespace pelisto::cloud
