/*
 * Checks at the edges of the table which feature owns a message number or a stream name.
 */
#include "link/link_feature.h"

#include <gtest/gtest.h>

namespace pelisto::link {
namespace {

TEST(LinkFeature, OwnsItsMessages) {
    // Takes numbers on both sides of a boundary, such as 49 and 50, and those just outside the
    // whole range, 19 and 180.
    for (const auto& [number, feature] :
         std::initializer_list<std::pair<std::uint32_t, std::optional<LinkFeature>>>{
             {13, std::nullopt},
             {19, std::nullopt},
             {20, LinkFeature::Phone},
             {49, LinkFeature::Phone},
             {50, LinkFeature::Everyday},
             {79, LinkFeature::Everyday},
             {80, LinkFeature::Unlock},
             {129, LinkFeature::Terminal},
             {179, LinkFeature::FileSet},
             {180, std::nullopt}}) {
        EXPECT_EQ(feature_of_message(number), feature) << number;
    }
}

TEST(LinkFeature, OwnsItsStreams) {
    // One digit short of a file of a set, since "deadbee" has seven. Adding 'f' completes it,
    // adding 'F' fails because capitals aren't accepted, and leaving it as it is fails on length;
    // the last two fall back to Everyday.
    const std::string set = "file_00000000000000000000000000000000_deadbee";
    for (const auto& [name, feature] :
         std::initializer_list<std::pair<std::string, std::optional<LinkFeature>>>{
             {"screen_1", LinkFeature::Screen},
             {"screen_", std::nullopt},
             {"screen", std::nullopt},
             {"_1", std::nullopt},
             {"", std::nullopt},
             {"term_7", LinkFeature::Terminal},
             {"terminal_7", std::nullopt},
             {"Audio_x", std::nullopt},
             {"file_x_y", LinkFeature::Everyday},
             {set + 'f', LinkFeature::FileSet},
             {set + 'F', LinkFeature::Everyday},
             {set, LinkFeature::Everyday}}) {
        // The name is printed on failure, as all cases share this line.
        EXPECT_EQ(feature_of_stream(name), feature) << name;
    }
}

}  // namespace
}  // namespace pelisto::link
