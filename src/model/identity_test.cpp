#include "model/identity.h"

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

TEST(Identity, IsTheSameForever) {
    EXPECT_EQ(identity::hash_id("abc"), "ba7816bf8f01cfea414140de5dae2223");
    EXPECT_EQ(identity::device(" X")->text(), "376d586731eb101fb9f4ad858ada26a8");
    EXPECT_EQ(identity::accessory("a", "b:c")->text(), "acc_b0ee04f880c4ff4261479e2e7822b741");
    EXPECT_EQ(identity::accessory("a:b", "c"), identity::accessory("a", "b:c"));
}

TEST(Identity, NeedsSomethingToGoBy) {
    const std::unexpected account_or_key(ValidationError("account or accessory identity"));
    EXPECT_EQ(identity::device(" \u00A0"), std::unexpected(ValidationError("stable hardware identity")));
    EXPECT_EQ(identity::accessory("", "key"), account_or_key);
    EXPECT_EQ(identity::accessory("account", "\t"), account_or_key);
}

}  // namespace
}  // namespace pelisto::model
