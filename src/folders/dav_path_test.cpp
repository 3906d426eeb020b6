#include "folders/dav_path.h"

#include <gmock/gmock.h>

namespace pelisto::folders {
namespace {

using ::testing::Optional;

TEST(DavPath, LeadsToNamesAndBack) {
    const DavPath path{"Yaz tatili", "ç&% 100.txt"};
    EXPECT_EQ(dav_address("t0", path), "/t0/Yaz%20tatili/%C3%A7%26%25%20100.txt");
    EXPECT_THAT(parse_dav_path(dav_address("t0", path), "t0"), Optional(path));
    EXPECT_THAT(parse_dav_path("/t0/Yaz%20tatili/%c3%A7&%25 100.txt/", "t0"), Optional(path));
    EXPECT_THAT(parse_dav_path("/t0/a+b", "t0"), Optional(DavPath{"a+b"}));
    for (const auto* top : {"/t0", "/t0/"})
        EXPECT_THAT(parse_dav_path(top, "t0"), Optional(DavPath())) << top;
}

TEST(DavPath, LeadsToNamesThatWeWouldNotGive) {
    const std::string longest(255, 'a');
    EXPECT_TRUE(is_portable_name(longest));
    for (const std::string& name : {std::string("12:30.png"), std::string("a\\b"), std::string("a\nb"),
                                    std::string("a\xC2\x85"), longest + 'a'}) {
        EXPECT_FALSE(is_portable_name(name)) << name;
        EXPECT_THAT(parse_dav_path(dav_address("t0", {name, name}), "t0"), Optional(DavPath{name, name}));
    }
}

TEST(DavPath, LeadsNowhereElse) {
    for (const std::string& address : {
             std::string(),
             std::string("t0/a"),
             std::string("/"),
             std::string("/t1/a"),
             std::string("/t0a"),
             std::string("/%74%30/a"),
             std::string("/t0///"),
             std::string("/t0/a//b"),
             std::string("/t0/../a"),
             std::string("/t0/%2e%2E"),
             std::string("/t0/."),
             std::string("/t0/a%2Fb"),
             std::string("/t0/a%00b"),
             std::string("/t0/a%"),
             std::string("/t0/a%4"),
             std::string("/t0/a%4g"),
             std::string("/t0/a?b"),
             std::string("/t0/a#b"),
             std::string("/t0/%FF"),
         }) {
        EXPECT_FALSE(parse_dav_path(address, "t0")) << address;
    }
}

}  // namespace
}  // namespace pelisto::folders
