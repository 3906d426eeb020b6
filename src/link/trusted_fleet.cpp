/*
 * Turns stored device records into a set of peers that can be looked up by key, and keeps the
 * local addresses where they were met. make() builds two maps: one holds each peer by device id,
 * the other leads from a key to the one device that claims it. Lookups go through the second map,
 * so a peer may be listed and still not be trusted.
 */
#include "link/trusted_fleet.h"

#include "base/json.h"

namespace pelisto::link {

using json::field;

constinit const json::Record OfflinePeer::json_table{"OfflinePeer",
                                                     {
                                                         field<&OfflinePeer::device_id>("device_id"),
                                                         field<&OfflinePeer::node_id>("node_id"),
                                                         field<&OfflinePeer::capabilities>("capabilities"),
                                                         field<&OfflinePeer::revoked>("revoked"),
                                                         field<&OfflinePeer::lan_addresses>("lan_addresses"),
                                                     }};

// The addresses stay empty here, since a record brings none. retain_addresses() can fill them in
// from an earlier fleet.
LinkResult<OfflinePeer> OfflinePeer::from(const model::DeviceRecord& device) {
    if (!device.fields.node_id) return std::unexpected(LinkError(LinkError::InvalidInput, "Missing node id"));
    const auto node = NodeId::parse(*device.fields.node_id);
    if (!node) return std::unexpected(LinkError(LinkError::InvalidInput, std::string(node.error().text())));
    return OfflinePeer{.device_id = device.id,
                       .node_id = *node,
                       .capabilities = device.fields.capabilities,
                       .revoked = device.fields.revoked};
}

LinkResult<Fleet> Fleet::make(std::vector<OfflinePeer> peers) {
    Fleet fleet;
    std::set<Ed25519PublicKey> ambiguous;
    for (OfflinePeer& peer : peers) {
        // Other addresses go before the count, so they don't use up the limit: 16 local ones and 5
        // others are accepted.
        std::erase_if(peer.lan_addresses, [](const auto& address) { return !address.is_local_network(); });
        if (peer.lan_addresses.size() > kMostAddresses)
            return std::unexpected(LinkError(LinkError::InvalidInput, "Too many LAN addresses"));
        // Both are copied first, because the peer is moved from below.
        const model::DeviceId id = peer.device_id;
        const Ed25519PublicKey key = peer.node_id.key();
        if (!fleet.peers_.emplace(id, std::move(peer)).second)
            return std::unexpected(LinkError(LinkError::InvalidInput, "Duplicate fleet device id"));
        if (!fleet.by_node_.emplace(key, id).second) ambiguous.insert(key);
    }
    // Shared keys go only after all peers are in. If the second claimant removed the key at once,
    // a third one would enter it again and be trusted.
    for (const Ed25519PublicKey& key : ambiguous) fleet.by_node_.erase(key);
    return fleet;
}

const OfflinePeer* Fleet::trusted(const Ed25519PublicKey& node) const {
    const auto device = by_node_.find(node);
    if (device == by_node_.end()) return nullptr;
    const OfflinePeer& peer = peers_.at(device->second);
    // A revoked device keeps its key in the map, so another device that claims the same key isn't
    // trusted either.
    return peer.revoked || refused.contains(peer.device_id) ? nullptr : &peer;
}

const OfflinePeer* Fleet::peer(const model::DeviceId& device) const {
    const auto found = peers_.find(device);
    // The way through the key makes this null also for a listed device whose key is shared.
    return found == peers_.end() ? nullptr : trusted(found->second.node_id.key());
}

bool Fleet::observe(const Ed25519PublicKey& node, const platform::SocketAddress& address) {
    const OfflinePeer* known = trusted(node);
    if (!known || !address.is_local_network() || known->lan_addresses.contains(address)) return false;
    auto& addresses = peers_.at(known->device_id).lan_addresses;
    if (addresses.size() >= kMostAddresses) addresses.erase(addresses.begin());
    addresses.insert(address);
    return true;
}

void Fleet::retain_addresses(const Fleet& previous) {
    for (auto& [id, peer] : peers_) {
        // Addresses that this fleet brought itself are kept, not merged with the former ones.
        if (peer.revoked || !peer.lan_addresses.empty()) continue;
        const auto before = previous.peers_.find(id);  // also of one that was refused for a while
        if (before != previous.peers_.end() && before->second.node_id == peer.node_id)
            peer.lan_addresses = before->second.lan_addresses;
    }
}

}  // namespace pelisto::link
