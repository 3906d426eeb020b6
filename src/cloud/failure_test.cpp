/*
 * Pins down the texts of failures and the way classify() arrives at a kind. The second test is a
 * table of answers, each with its form, status and body, that covers the order of the checks:
 * passing conditions, then known codes, then the bare status.
 */
#include "cloud/failure.h"

#include "base/json.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

TEST(CloudFailure, SaysWhatWentWrongWithoutDetails) {
    EXPECT_EQ(CloudFailure(CloudFailure::Unexpected).text(), "The cloud operation failed");
    EXPECT_EQ(CloudFailure(CloudFailure::StaleReading).debug_text(), "StaleReading");
    constexpr auto kProfile = CloudFailure::invalid_input("credential profile");
    EXPECT_EQ(kProfile.text(), "Invalid input: credential profile");
    EXPECT_EQ(kProfile.debug_text(), R"(InvalidInput("credential profile"))");
    // The input takes part in the comparison. So a failure made by invalid_input() with a name
    // doesn't equal the bare CloudFailure::InvalidInput either; to ask for the kind alone, compare
    // the field kind.
    EXPECT_NE(kProfile, CloudFailure::invalid_input("something else"));
}

TEST(CloudFailure, ComesFromTheStatusAndTheCodeOfAnAnswer) {
    constexpr auto kIdentity = ErrorForm::IdentityService;
    constexpr auto kOAuth = ErrorForm::OAuthTokenEndpoint;
    constexpr auto kStore = ErrorForm::DocumentStore;
    constexpr auto kFunction = ErrorForm::CloudFunction;
    struct Case {
        ErrorForm form;
        int status;
        std::string_view body;
        CloudFailure expected;
    };
    // The rows differ in where the code stands and what is left without one. " TOKEN_EXPIRED"
    // begins with a space, so its first word is empty and the 400 decides: Unauthorized. ABORTED
    // under "status" is not seen for the identity service, which is read from "message", so its
    // 409 ends as Unexpected, while a bare 409 of the store is a Conflict. The body with the
    // no-break space is no raw string, as the escape has to become the character itself.
    const Case cases[] = {
        // A passing condition shows in the status first, then in the code.
        {kIdentity, 503, R"({"error":{"message":"USER_DISABLED"}})", CloudFailure::NetworkUnavailable},
        {kStore, 429, "null", CloudFailure::NetworkUnavailable},
        {kFunction, 408, "null", CloudFailure::NetworkUnavailable},
        {kIdentity, 400, R"({"error":{"message":"TOO_MANY_ATTEMPTS_TRY_LATER : wait"}})",
         CloudFailure::NetworkUnavailable},
        {kStore, 400, R"({"error":{"status":"RESOURCE_EXHAUSTED"}})", CloudFailure::NetworkUnavailable},

        {kIdentity, 400, R"({"error":{"message":"INVALID_REFRESH_TOKEN"}})",
         CloudFailure::InvalidRefreshToken},
        {kIdentity, 400, R"({"error":{"message":"TOKEN_EXPIRED: more"}})", CloudFailure::InvalidRefreshToken},
        {kIdentity, 400, "{\"error\":{\"message\":\"TOKEN_EXPIRED\u00A0more\"}}",
         CloudFailure::InvalidRefreshToken},
        {kIdentity, 400, R"({"error":{"message":" TOKEN_EXPIRED"}})", CloudFailure::Unauthorized},
        {kIdentity, 400, R"({"error":{"message":7}})", CloudFailure::Unauthorized},
        {kIdentity, 409, R"({"error":{"status":"ABORTED"}})", CloudFailure::Unexpected},

        {kOAuth, 400, R"({"error":"invalid_grant"})", CloudFailure::InvalidRefreshToken},
        {kOAuth, 400, R"({"error":"access_denied"})", CloudFailure::SignInCancelled},
        {kOAuth, 400, R"({"error":"invalid_client"})", CloudFailure::Unauthorized},

        {kStore, 400, R"({"error":{"status":"FAILED_PRECONDITION"}})", CloudFailure::Conflict},
        {kStore, 400, R"({"error":{"status":"INVALID_ARGUMENT"}})", CloudFailure::Unexpected},
        {kStore, 403, R"({"error":{"status":"PERMISSION_DENIED"}})", CloudFailure::RuleDenied},
        {kStore, 409, "null", CloudFailure::Conflict},
        {kStore, 404, "null", CloudFailure::NotFound},
        {kStore, 401, "[]", CloudFailure::Unauthorized},

        {kFunction, 409, "null", CloudFailure::Unexpected},
        {kFunction, 200, R"({"error":{"status":"RECENT_SIGN_IN_REQUIRED"}})",
         CloudFailure::RecentSignInRequired},
        {kFunction, 200, R"({"error":{"status":"INTERNAL"}})", CloudFailure::Unexpected},
        {kFunction, 302, "null", CloudFailure::Unexpected},
    };
    for (const Case& each : cases) {
        // Compared by their debug texts, so that a mismatch prints the names of both kinds; status
        // and body tell which row it was. Each body has to be valid JSON, with "null" for a
        // missing one.
        EXPECT_EQ(classify(each.status, *json::read_text<json::Value>(each.body), each.form).debug_text(),
                  each.expected.debug_text())
            << each.status << " " << each.body;
    }
}

}  // namespace
}  // namespace pelisto::cloud
