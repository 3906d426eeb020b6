/*
 * Takes one cache through storing, loading and failing in a temporary folder. First come the kept
 * list and its file name, then lists that are refused, then files with broken contents, and last a
 * folder that doesn't exist.
 */
#include "fleet/inventory_cache.h"

#include "async/async.h"
#include "base/file.h"
#include "base/testing.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::fleet {
namespace {

using model::DeviceRecord;
using pelisto::testing::TestFolder;
using Devices = std::vector<DeviceRecord>;

async::Task<> keep_inventories() {
    const TestFolder folder;
    const InventoryCache cache(folder.path());
    // The ids run downwards, so a cache that sorted its devices would fail the comparison.
    const Devices devices{{.id = model::device_id(2), .fields = {.name = "Telefon", .app_version = "1.0"}},
                          {.id = model::device_id(1), .fields = {.name = "Masa", .app_version = "1.0"}}};
    // Stored with a token and a place, the list has to come back equal to the one without them.
    Devices with_secrets = devices;
    with_secrets[0].fields.push_token = "token";
    with_secrets[0].fields.last_location.emplace();

    EXPECT_EQ(co_await cache.load("ada"), Devices());
    EXPECT_EQ(co_await cache.load_latest(), Devices());
    EXPECT_TRUE(co_await cache.store("ada", with_secrets));
    EXPECT_EQ(co_await cache.load("ada"), devices);
    EXPECT_EQ(co_await cache.load("Ada"), Devices());
    // The digest of "ada" in hex. If the naming changed, lists already kept under the old names
    // would no longer be found.
    const std::string file =
        "fdee430d40bd57deeac186cd9790033d0f06f909a8806e7ce6e717ab7c7d5029.inventory.json";
    EXPECT_EQ(folder.names(), std::vector{file});
    EXPECT_EQ(co_await cache.load_latest(), devices);

    Devices invalid = devices;
    invalid[1].fields.name.clear();
    EXPECT_EQ((co_await cache.store("ada", invalid)).error(), "invalid name");
    // 20,000 records pass the limit of 4,194,304 bytes once each takes 210 bytes.
    const Devices too_many(20'000, devices[0]);
    EXPECT_EQ((co_await cache.store("ada", too_many)).error(), "Fleet inventory exceeds limit");
    EXPECT_EQ(co_await cache.load("ada"), devices);
    EXPECT_EQ(folder.names(), std::vector{file}) << "nothing is left of the failures";

    // Whatever stands in its place, the next list replaces it.
    const std::string whole = read_file(folder / file, 10'000).value();
    // Exactly the limit: the file is still read and fails in the parser. With one more byte it is
    // refused before parsing.
    const std::string large(4 << 20, ' ');
    // Columns count from one, so an empty text ends at column 1.
    const auto ends_early = [](std::size_t size) {
        return "syntax error at line 1, column " + std::to_string(size + 1) + ": unexpected end of input";
    };
    for (const auto& [text, error] : std::initializer_list<std::pair<std::string, std::string>>{
             {"", ends_early(0)},
             {whole.substr(0, whole.size() / 2), ends_early(whole.size() / 2)},
             {"{}", "invalid type: map, expected a sequence"},
             {large, ends_early(large.size())},
             {large + ' ', "Fleet inventory exceeds limit"},
         }) {
        EXPECT_TRUE(replace_file(folder / file, text));
        EXPECT_EQ((co_await cache.load("ada")).error(), error);
        EXPECT_TRUE(co_await cache.store("ada", devices));
        EXPECT_EQ(co_await cache.load("ada"), devices);
    }
    // A missing folder reads as an account without a list, but storing doesn't create the folder
    // and fails.
    EXPECT_TRUE((co_await InventoryCache(folder / "none").load("ada")).value().empty());
    EXPECT_EQ((co_await InventoryCache(folder / "none").store("ada", {})).error(),
              "No such file or directory");
}

TEST(InventoryCache, KeepsTheDevicesOfEachAccount) {
    async::Loop(async::Loop::Time::Virtual).run(keep_inventories());
}

}  // namespace
}  // namespace pelisto::fleet
