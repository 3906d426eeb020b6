#include "model/capability.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

std::optional<CapabilityCategory> category(std::string_view text) {
    return Capability::parse(text)->category();
}

TEST(Capability, AcceptsWordsJoinedByDots) {
    for (const std::string_view good : {"a.b", "x1.y2z", "camera.sink.v4l2.v1"})
        EXPECT_TRUE(Capability::parse(good));
    for (const std::string_view bad :
         {"", "screen", ".screen", "screen.", "screen..sink", "Screen.sink", "screen.4k", "screen-sink.v1",
          " screen.sink", "screen.sink ", "scr\xC3\xA9.en"}) {
        EXPECT_EQ(Capability::parse(bad), std::unexpected(ValidationError("capability id"))) << bad;
    }
}

TEST(Capability, OnlyExactNamesHaveACategory) {
    EXPECT_EQ(category("link.quic"), CapabilityCategory::Connection);
    EXPECT_EQ(category("media.recent.v1"), CapabilityCategory::SharingAndFiles);
    EXPECT_EQ(category("wake.push"), CapabilityCategory::Connection);
    EXPECT_EQ(category("terminal.host.v1"), CapabilityCategory::SecurityAndSystem);
    EXPECT_EQ(category("screen.sink.v2"), std::nullopt);
    EXPECT_EQ(category("screen.sink"), std::nullopt);
    EXPECT_EQ(category("zz.top"), std::nullopt);
}

TEST(Capability, SetsAreSortedInJson) {
    json::text<CapabilitySet>(R"(["sms.source","sms.sink.v1","battery.report","sms.sink","sms.sink"])",
                              R"(["battery.report","sms.sink","sms.sink.v1","sms.source"])");
    json::text<CapabilitySet>(R"(["sms.sink","bad"])", "invalid capability id");
    json::text<CapabilitySet>("[null]", "invalid type: null, expected a string");
    EXPECT_TRUE(CapabilitySet{kPeerLink}.contains(kPeerLink));
}

}  // namespace
}  // namespace pelisto::model
