/*
 * Checks how keys are read from text, which peers a Fleet trusts and what addresses it keeps for
 * them, and which cache files are believed. Keys and devices are made from small numbers: the same
 * number gives the same one wherever it is used. The cache test works on real files in a folder of
 * its own.
 */
#include "link/offline_peer_cache.h"

#include "base/file.h"
#include "base/testing.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::link {
namespace {

using platform::SocketAddress;

Ed25519Seed seed(int number) {
    Ed25519Seed seed{};
    seed[0] = static_cast<std::uint8_t>(number);
    return seed;
}

NodeId node(int number) {
    return NodeId(ed25519_public_key(seed(number)));
}

// Device and key have numbers of their own, so that two devices can share a key, or one device can
// change its key.
OfflinePeer peer(int number, int key, std::initializer_list<const char*> addresses = {}) {
    OfflinePeer peer{.device_id = model::device_id(number), .node_id = node(key)};
    for (const char* address : addresses) peer.lan_addresses.insert(*SocketAddress::parse(address));
    return peer;
}

TEST(NodeId, ReadsBothForms) {
    // The public key of an all-zero secret, as others write it.
    const std::string hex = "3b6a27bcceb6a42d62a3a8d02a6f0d73653215771de243a63ac048a18b59da29";
    const std::string base32 = "HNVCPPGOW2SC2YVDVDICU3YNONSTEFLXDXREHJR2YBEKDC2Z3IUQ";
    EXPECT_EQ(NodeId::parse(hex)->text(), hex);
    EXPECT_EQ(NodeId::parse(base32)->text(), hex);
    // What isn't 64 characters long is read as base 32. There the 63 digits fail at the first 8,
    // and the empty text gives no bytes.
    for (const std::string& wrong : {hex.substr(1), base32 + "=", "02" + std::string(62, '0'), std::string()})
        EXPECT_FALSE(NodeId::parse(wrong)) << wrong;  // the third is no point of the curve
}

TEST(Fleet, TrustsEachKeyForOneDevice) {
    auto revoked = peer(4, 4);
    revoked.revoked = true;
    // Devices 2 and 3 share key 2, so that it is trusted for nobody. Of the addresses of device 1
    // only the one in a private network stays.
    auto fleet = Fleet::make({peer(1, 1, {"8.8.8.8:443", "10.0.0.1:5"}), peer(2, 2), peer(3, 2), revoked});
    ASSERT_TRUE(fleet);
    EXPECT_EQ(*fleet->trusted(node(1).key()), peer(1, 1, {"10.0.0.1:5"}));
    EXPECT_FALSE(fleet->trusted(node(2).key()));
    EXPECT_FALSE(fleet->peer(model::device_id(2)));
    EXPECT_FALSE(fleet->peer(model::device_id(4)));
    EXPECT_EQ(Fleet::make({peer(1, 1), peer(1, 2)}).error().detail, "Duplicate fleet device id");

    // With the address from above, these 17 make 18, but 16 are kept. Each new one is taken all
    // the same, and others make way.
    for (int i = 10; i < 27; ++i)
        EXPECT_TRUE(
            fleet->observe(node(1).key(), *SocketAddress::parse("10.0.0." + std::to_string(i) + ":1")));
    EXPECT_EQ(fleet->peer(model::device_id(1))->lan_addresses.size(), 16);
    // This was the last one taken, so it is known already and changes nothing.
    EXPECT_FALSE(fleet->observe(node(1).key(), *SocketAddress::parse("10.0.0.26:1")));
    EXPECT_FALSE(fleet->observe(node(4).key(), *SocketAddress::parse("10.0.0.1:1")));

    // Refusing hides the device but keeps its addresses: the next fleet still takes over all 16.
    fleet->refused.insert(model::device_id(1));
    EXPECT_FALSE(fleet->peer(model::device_id(1)));
    auto next = *Fleet::make({peer(1, 1), peer(2, 2)});
    next.retain_addresses(*fleet);
    EXPECT_EQ(next.peer(model::device_id(1))->lan_addresses.size(), 16);
    // Addresses belong to device and key together. With key 9, device 1 begins without any.
    auto changed = *Fleet::make({peer(1, 9)});
    changed.retain_addresses(*fleet);
    EXPECT_TRUE(changed.peer(model::device_id(1))->lan_addresses.empty());
}

TEST(OfflinePeerCache, BelievesOnlyItsOwnFile) {
    const testing::TestFolder folder;
    const auto cache = *OfflinePeerCache::make(folder / "fleet.json", "one");
    const Ed25519PublicKey key = node(1).key();
    EXPECT_TRUE(cache.load(key)->empty());
    const std::vector<OfflinePeer> peers{peer(1, 1), peer(2, 2, {"10.0.0.1:5", "[fe80::1%2]:6"})};
    // Given in reverse, they are still read back with device 1 first, in the order of the Fleet.
    ASSERT_TRUE(cache.write(seed(1), *Fleet::make({peers[1], peers[0]})));
    EXPECT_EQ(cache.load(key), peers);

    EXPECT_EQ(cache.load(node(2).key()).error().kind, LinkError::InvalidCache);
    EXPECT_EQ(OfflinePeerCache::make(folder / "fleet.json", "two")->load(key).error().kind,
              LinkError::InvalidCache);
    std::string text = *read_file(folder / "fleet.json", 1 << 20);
    // 63 bytes are one less than a signature, a lost last byte makes the signature wrong, and 5
    // MiB are more than the 4 MiB that are read.
    for (const std::string& damaged :
         {text.substr(0, 63), text.substr(0, text.size() - 1), std::string(5 << 20, 'x')}) {
        ASSERT_TRUE(replace_file(folder / "fleet.json", damaged));
        EXPECT_EQ(cache.load(key).error().kind, LinkError::InvalidCache);
    }
    EXPECT_TRUE(cache.invalidate());
    // The second call finds no file, and has to succeed as well.
    EXPECT_TRUE(cache.invalidate());
    EXPECT_TRUE(folder.names().empty());
}

}  // namespace
}  // namespace pelisto::link
