#include "platform/vault.h"

#include "platform/vault_testing.h"

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

std::string read(const std::string& name) {
    const auto secret = read_secret(name);
    return secret ? secret->value_or("none") : "refused";
}

TEST(Vault, KeepsSecretsByName) {
    const testing::TestKeyring keyring;
    EXPECT_EQ(read("one"), "none");
    EXPECT_TRUE(remove_secret("one"));
    EXPECT_TRUE(write_secret("one", "first"));
    EXPECT_TRUE(write_secret("one", " zw\xC3\xB6lf\n"));
    EXPECT_TRUE(write_secret("other", "second"));
    EXPECT_EQ(read("one"), " zw\xC3\xB6lf\n");
    EXPECT_TRUE(remove_secret("one"));
    EXPECT_EQ(read("one"), "none");
    EXPECT_EQ(read("other"), "second");
}

// Or a person would seem to be signed out, and a token that was to go would stay.
TEST(Vault, NeverTakesALockedOrMissingKeyringForAnEmptyOne) {
    std::optional<testing::TestKeyring> keyring(std::in_place);
    ASSERT_TRUE(write_secret("one", "first"));
    keyring->lock();
    EXPECT_EQ(read("one"), "refused");
    EXPECT_FALSE(write_secret("one", "second"));
    EXPECT_FALSE(remove_secret("one"));

    keyring.reset();
    EXPECT_EQ(read("one"), "refused");
    EXPECT_FALSE(write_secret("one", "second"));
    EXPECT_FALSE(remove_secret("one"));

    keyring.emplace();  // the desktop's session has been started again
    EXPECT_EQ(read("one"), "none");
}

}  // namespace
}  // namespace pelisto::platform
