/*
 * Checks how keyring entries are named, and the life of a token in one: absent, kept, replaced,
 * removed, and out of reach without a keyring. The names need no keyring at all, while the tokens
 * go through a test keyring whose lifetime decides whether there is one.
 */
#include "cloud/desktop_refresh_token_store.h"

#include "async/async.h"
#include "platform/keyring_testing.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

using async::Task;

std::string target_of(const DesktopRefreshTokenStore::Created& store) {
    return store ? (*store)->target() : store.error().text();
}

TEST(DesktopRefreshTokenStore, NamesItsEntryByWhatItIsFor) {
    const FirebaseConfig config = *FirebaseConfig::create("demo", "key");
    const auto firebase = [&](std::string_view profile) {
        // Creating a store just holds on to the keyring, so null is enough for its name.
        return target_of(DesktopRefreshTokenStore::for_firebase(config, profile, nullptr));
    };
    // Pinned in full, because under another name the tokens of earlier runs would not be found.
    EXPECT_EQ(firebase("default"), "firebase-CGsH9wc0krZ8HTadALktheH0iFtYj2j9fCGDMYyqIDA");
    EXPECT_NE(firebase("work"), firebase(" work"));
    EXPECT_EQ(firebase(" \t"), "Invalid input: credential profile");
    EXPECT_EQ(target_of(DesktopRefreshTokenStore::for_google({.client_id = "client"}, "default", nullptr)),
              "google-MXki57TD-bIAmkbnbxuxw4WLnlmp06lzjx8DKfp058M");
}

Task<> keep_tokens() {
    const FirebaseConfig config = *FirebaseConfig::create("demo", "key");
    const auto keyring = std::make_shared<platform::Keyring>();
    const auto store = *DesktopRefreshTokenStore::for_firebase(config, "default", keyring);
    EXPECT_EQ(co_await store->read(), std::nullopt);
    // Removing what isn't there is a success.
    EXPECT_TRUE(co_await store->replace(std::nullopt));

    // Whoever asked has gone before the keyring answers: what was begun is done before anything else.
    auto abandoned = async::start(store->replace("first"));
    // Gives the write its chance to begin before it is abandoned; the read below then has to see
    // its token.
    co_await async::yield();
    abandoned.stop();
    EXPECT_EQ(co_await store->read(), "first");
    EXPECT_TRUE(co_await store->replace("second"));
    // Another store for the same project and profile stands for the next run of the program.
    EXPECT_EQ(co_await (*DesktopRefreshTokenStore::for_firebase(config, "default", keyring))->read(),
              "second");
    EXPECT_EQ(co_await (*DesktopRefreshTokenStore::for_firebase(config, "work", keyring))->read(),
              std::nullopt);

    EXPECT_TRUE(co_await store->replace(std::nullopt));
    EXPECT_EQ(co_await store->read(), std::nullopt);
}

Task<> fail_without_a_keyring() {
    const auto store = *DesktopRefreshTokenStore::for_google({.client_id = "client"}, "default",
                                                             std::make_shared<platform::Keyring>());
    EXPECT_EQ(co_await store->read(), std::unexpected(CloudFailure::CredentialStorage));
    EXPECT_EQ(co_await store->replace("first"), std::unexpected(CloudFailure::CredentialStorage));
    EXPECT_EQ(co_await store->replace(std::nullopt), std::unexpected(CloudFailure::CredentialStorage));
}

TEST(DesktopRefreshTokenStore, KeepsATokenInTheKeyring) {
    std::optional<platform::testing::TestKeyring> keyring(std::in_place);
    async::Loop(async::Loop::Time::Virtual).run(keep_tokens());
    // The keyring goes away with this object, which is why it sits in an optional.
    keyring.reset();
    async::Loop(async::Loop::Time::Virtual).run(fail_without_a_keyring());
}

}  // namespace
}  // namespace pelisto::cloud
