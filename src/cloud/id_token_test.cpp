/*
 * Builds tokens around given claims and checks the verdict of verify_claims as a short text: good,
 * Unauthorized for claims that belong to others, InvalidData for what cannot be read.
 */
#include "cloud/id_token.h"

#include "base/bytes.h"

#include <string>

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

std::string check(const std::string& token, std::optional<std::string_view> nonce = "n1") {
    const auto result = verify_claims(token, "us", nonce);
    return result ? "good" : result.error().debug_text();
}

std::string token(std::string_view claims) {
    // The first and last parts are mere fillers, since verify_claims does not read them.
    return "h." + to_base64url(bytes_of(claims)) + ".s";
}

TEST(IdToken, IsForThisClientAndThisSignIn) {
    EXPECT_EQ(check(token(R"({"aud":"us","nonce":"n1","iss":"x","exp":7})")), "good");
    EXPECT_EQ(check(token(R"({"aud":"us"})"), std::nullopt), "good");
    for (const std::string_view other : {R"({"aud":"US","nonce":"n1"})", R"({"aud":"us","nonce":"n2"})",
                                         R"({"aud":"us","nonce":null})", R"({"aud":"us"})"}) {
        EXPECT_EQ(check(token(other)), "Unauthorized") << other;
    }
    // Types have to fit exactly, aud has to be there, and a name given twice is refused.
    for (const std::string_view bad :
         {R"({"aud":["us"],"nonce":"n1"})", R"({"nonce":"n1"})", R"({"aud":"us","nonce":1})",
          R"({"aud":"us","aud":"us","nonce":"n1"})", R"(["us","n1"])", ""}) {
        EXPECT_EQ(check(token(bad)), "InvalidData") << bad;
    }

    const std::string good = token(R"({"aud":"us","nonce":"n1"})");
    // Cuts off "h." in front and ".s" behind, four characters together.
    const std::string payload = good.substr(2, good.size() - 4);
    for (const std::string& bad : {payload, payload + ".s", "." + payload + ".s", "h." + payload + ".",
                                   good + ".x", "h." + payload + "=.s", std::string("h..s"), std::string()}) {
        EXPECT_EQ(check(bad), "InvalidData") << bad;
    }
    // Lengthens the last part until the token has exactly 16384 characters, the most that is
    // allowed; one more fails.
    EXPECT_EQ(check(good + std::string(16384 - good.size(), 's')), "good");
    EXPECT_EQ(check(good + std::string(16385 - good.size(), 's')), "InvalidData");
}

}  // namespace
}  // namespace pelisto::cloud
