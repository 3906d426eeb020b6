#pragma once

#include "link/error.h"
#include "link/node_id.h"
#include "model/device.h"
#include "platform/socket_address.h"

#include <map>
#include <optional>
#include <set>
#include <vector>

namespace pelisto::link {

// What the links keep of a device, so that they work before the cloud has answered.
struct OfflinePeer {
    model::DeviceId device_id;
    NodeId node_id;
    model::CapabilitySet capabilities;
    bool revoked = false;
    std::set<platform::SocketAddress> lan_addresses;  // where it was met before

    // Fails for a device that has never had links.
    static LinkResult<OfflinePeer> from(const model::DeviceRecord& device);

    bool operator==(const OfflinePeer&) const = default;
    static const json::Record json_table;
};

// The devices that this one trusts, found by their keys. A key that two devices claim is trusted for neither.
class Fleet {
public:
    static constexpr std::size_t kMostAddresses = 16;  // of one device

    Fleet() = default;
    static LinkResult<Fleet> make(std::vector<OfflinePeer> peers);

    // Null for unknown, revoked and refused ones. Good until the fleet changes.
    const OfflinePeer* trusted(const Ed25519PublicKey& node) const;
    const OfflinePeer* peer(const model::DeviceId& device) const;

    // All of them, revoked ones too.
    const std::map<model::DeviceId, OfflinePeer>& peers() const { return peers_; }

    // Whether an address of a trusted device was new. Beyond the limit the smallest one goes.
    bool observe(const Ed25519PublicKey& node, const platform::SocketAddress& address);

    // Takes over where devices were met, if they still have the same key.
    void retain_addresses(const Fleet& previous);

    // Whom a person here puts out right now, whatever is known of them. Once for each attempt.
    std::multiset<model::DeviceId> refused;

private:
    std::map<model::DeviceId, OfflinePeer> peers_;
    std::map<Ed25519PublicKey, model::DeviceId> by_node_;
};

}  // namespace pelisto::link
