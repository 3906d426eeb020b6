/*
 * Checks which texts from_json() takes as a desktop client, under a configuration for production
 * and one for emulators. file() builds the JSON from four values, and result() flattens a parse
 * into one string: the secret with both addresses, or the error's text. So a case is a single
 * comparison, and the table of bad values runs under both configurations.
 */
#include "cloud/installed_client.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

constexpr std::string_view kId = ".apps.googleusercontent.com";
constexpr std::string_view kAuth = "https://accounts.google.com/o/oauth2/v2/auth";
constexpr std::string_view kToken = "https://oauth2.googleapis.com/token";

// The values go in unescaped, so a quote or a backslash in one would break the JSON.
std::string file(std::string_view id, std::string_view secret, std::string_view auth,
                 std::string_view token) {
    const auto member = [](std::string_view key, std::string_view value) {
        return "\"" + std::string(key) + "\":\"" + std::string(value) + "\",";
    };
    // Each member() ends in a comma, so a fixed member has to come last and close the object.
    return R"({"other":1,"installed":{)" + member("client_id", id) + member("client_secret", secret) +
           member("auth_uri", auth) + member("token_uri", token) + R"("project_id":"demo"}})";
}

TEST(InstalledGoogleClient, TrustsNobodyButTheProvider) {
    const FirebaseConfig production = *FirebaseConfig::create("demo", "key");
    const FirebaseConfig emulated = *production.with_emulators("localhost:1", "localhost:2");
    const auto result = [](const FirebaseConfig& config, const std::string& text) {
        const auto client = InstalledGoogleClient::from_json(text, config);
        return client ? client->client_secret + " " + client->auth_uri.text() + " " + client->token_uri.text()
                      : client.error().text();
    };
    // The secret keeps its spaces: " s " and the joining space give two before the address.
    const std::string good =
        " s  https://accounts.google.com/o/oauth2/v2/auth https://oauth2.googleapis.com/token";
    const std::string refused = "Invalid input: Google desktop client configuration";
    const std::string invalid = "The service returned invalid data";
    EXPECT_EQ(result(production, file(kId, " s ", kAuth, kToken)), good);
    EXPECT_EQ(result(emulated, file(kId, " s ", kAuth, kToken)), good);
    EXPECT_NE(result(production, file(kId, "s", "https://accounts.google.com/o/oauth2/auth", kToken)),
              refused);
    // Absent members are invalid data, which is another error than the one for a value that is
    // refused.
    EXPECT_EQ(result(production, R"({"web":{}})"), invalid);
    EXPECT_EQ(result(production, R"({"installed":{"client_id":"x"}})"), invalid);

    // Each row spoils one value and leaves the other three good, so a refusal can be laid to that
    // value.
    for (const auto& [id, secret, auth, token] : std::initializer_list<std::array<std::string_view, 4>>{
             {"x.apps.googleusercontent.COM", "s", kAuth, kToken},
             {kId, " ", kAuth, kToken},
             {kId, "s", "https://accounts.google.com/o/oauth2/v2/auth/", kToken},
             {kId, "s", kAuth, "https://oauth2.googleapis.com/token?x"},
             {kId, "s", kAuth, "http://oauth2.googleapis.com/token"},
             {kId, "s", kAuth, "https://example.org/token"}}) {
        EXPECT_EQ(result(production, file(id, secret, auth, token)), refused) << auth << " " << token;
        EXPECT_EQ(result(emulated, file(id, secret, auth, token)), refused) << auth << " " << token;
    }

    const std::string local = file(kId, "s", "http://127.0.0.2:5001/sign-in", "http://[::1]/a/b");
    EXPECT_EQ(result(emulated, local), "s http://127.0.0.2:5001/sign-in http://[::1]/a/b");
    EXPECT_EQ(result(production, local), refused);
    EXPECT_EQ(result(emulated, file(kId, "s", kAuth, "http://127.0.0.1/?x")), refused);
    EXPECT_EQ(result(emulated, file(kId, "s", kAuth, "https://127.0.0.1/")), refused);
}

}  // namespace
}  // namespace pelisto::cloud
