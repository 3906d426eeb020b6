/*
 * Pins the addresses that a configuration yields, for the real cloud and for emulators, and the
 * input that is turned away. Both tests go through the public factories and compare whole
 * addresses, so that a changed path, region or port shows up here. Nothing is sent anywhere.
 */
#include "cloud/config.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

TEST(FirebaseConfig, ComesFromTheFileOfTheProject) {
    // Members that the configuration has no use for, such as appId, don't disturb it. The blanks
    // around the key survive, though a key of nothing but blanks is refused below.
    const auto config = FirebaseConfig::from_web_config(R"({"apiKey":" k ","projectId":"demo-1","appId":7})");
    ASSERT_TRUE(config);
    EXPECT_EQ(config->api_key, " k ");
    EXPECT_EQ(config->identity_toolkit.text(), "https://identitytoolkit.googleapis.com/v1/");
    EXPECT_EQ(config->secure_token.text(), "https://securetoken.googleapis.com/v1/token");
    EXPECT_EQ(config->firestore.text(), "https://firestore.googleapis.com/v1/");
    EXPECT_EQ(config->delete_account.text(), "https://europe-west3-demo-1.cloudfunctions.net/deleteAccount");
    EXPECT_FALSE(config->is_emulated());

    const auto refused = [](std::string_view json) { return FirebaseConfig::from_web_config(json).error(); };
    constexpr auto kBadValue = CloudFailure::invalid_input("Firebase project ID or API key");
    // A missing or repeated member makes the file InvalidData; one that is there but can't be used
    // is invalid input.
    EXPECT_EQ(refused(R"({"projectId":"demo"})"), CloudFailure::InvalidData);
    EXPECT_EQ(refused(R"({"projectId":"demo","apiKey":"k","apiKey":"k"})"), CloudFailure::InvalidData);
    EXPECT_EQ(refused(R"({"projectId":"Demo","apiKey":"k"})"), kBadValue);
    EXPECT_EQ(refused(R"({"projectId":"","apiKey":"k"})"), kBadValue);
    EXPECT_EQ(refused(R"({"projectId":"demo","apiKey":"   "})"), kBadValue);
    // Every letter here is allowed, so it is the length of 64 that is refused.
    EXPECT_EQ(FirebaseConfig::create(std::string(64, 'a'), "k").error(),
              CloudFailure::invalid_input("Firebase project ID"));
}

TEST(FirebaseConfig, EmulatorsAreOnThisMachine) {
    const auto config = FirebaseConfig::create("demo", "k")->with_emulators("127.0.0.1:9099", "[::1]:8080");
    ASSERT_TRUE(config);
    EXPECT_EQ(config->identity_toolkit.text(), "http://127.0.0.1:9099/identitytoolkit.googleapis.com/v1/");
    EXPECT_EQ(config->secure_token.text(), "http://127.0.0.1:9099/securetoken.googleapis.com/v1/token");
    EXPECT_EQ(config->firestore.text(), "http://[::1]:8080/v1/");
    // The host comes from the authentication emulator, and its port 9099 gives way to 5001.
    // Firestore's [::1]:8080 has no part in it.
    EXPECT_EQ(config->mint_watch_token.text(), "http://127.0.0.1:5001/demo/europe-west3/mintWatchToken");
    EXPECT_EQ(config->delete_account.text(), "http://127.0.0.1:5001/demo/europe-west3/deleteAccount");
    EXPECT_EQ(config->project_id, "demo");
    EXPECT_TRUE(config->is_emulated());

    for (const std::string_view good :
         {"127.9.8.7", "LocalHost:1", "10.0.2.2:9099", "[0::1]:9099", "localhost/"})
        EXPECT_TRUE(emulator_origin(good)) << good;
    // A local address in the wrong place doesn't count: before an @ it is a user name, and before
    // .example.org a part of another name.
    for (const std::string_view bad :
         {"", "192.168.1.5:9099", "10.0.2.3", "127.0.0.1.example.org", "127.0.0.1:9099/x", "127.0.0.1?x",
          "me@127.0.0.1", "example.org@127.0.0.1", "127.0.0.1@example.org", "localhost.example.org", "[::2]",
          "127.0.0.1\\@example.org"}) {
        EXPECT_EQ(emulator_origin(bad),
                  std::unexpected(CloudFailure::invalid_input("Firebase emulator host")))
            << bad;
    }
}

}  // namespace
}  // namespace pelisto::cloud
