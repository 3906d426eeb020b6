#include "model/ids.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

TEST(Ids, KeepTheirRules) {
    const std::string digits = "0123456789abcdef0123456789abcdef";
    EXPECT_EQ(DeviceId::parse(digits)->text(), digits);
    for (const std::string& text : {std::string(), digits.substr(1), digits + "0", " " + digits.substr(1),
                                    "A" + digits.substr(1), "\xC3\xA9" + digits.substr(2)}) {
        EXPECT_EQ(DeviceId::parse(text), std::unexpected(ValidationError("DeviceId"))) << text;
        EXPECT_EQ(SourceId::parse("acc_" + text), std::unexpected(ValidationError("SourceId"))) << text;
        EXPECT_EQ(SourceId::accessory(text), std::unexpected(ValidationError("SourceId"))) << text;
    }
    for (const std::string prefix : {"", "DEV_", "dev-", "dev", "abc_"}) {
        EXPECT_FALSE(SourceId::parse(prefix + digits)) << prefix;
    }
}

TEST(Ids, SourcesTellTheirKind) {
    const DeviceId device = *DeviceId::parse("a123456789abcdef0123456789abcdef");
    const SourceId own = SourceId::for_device(device);
    const SourceId accessory = *SourceId::accessory("f123456789abcdef0123456789abcdef");
    EXPECT_EQ(own.text(), "dev_a123456789abcdef0123456789abcdef");
    EXPECT_EQ(SourceId::parse(own.text()), own);
    EXPECT_TRUE(own.is_self());
    EXPECT_FALSE(accessory.is_self());
    EXPECT_LT(accessory, own);
    EXPECT_LT(DeviceId(), device);
}

TEST(Ids, AreTextsAndKeysInJson) {
    const std::string id = "0123456789abcdef0123456789abcdef";
    json::text<DeviceId>("\"\\u0030123456789abcdef0123456789abcdef\"", '"' + id + '"');
    json::text<DeviceId>("\"x\"", "invalid DeviceId");
    json::text<DeviceId>("5", "invalid type: integer `5`, expected a string");
    json::text<std::map<SourceId, int>>("{\"dev_" + id + "\":1,\"acc_" + id + "\":2}",
                                        "{\"acc_" + id + "\":2,\"dev_" + id + "\":1}");
    json::text<std::map<SourceId, int>>("{\"" + id + "\":1}", "invalid SourceId");
}

}  // namespace
}  // namespace pelisto::model
