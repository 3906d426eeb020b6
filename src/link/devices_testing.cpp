/*
 * Sets up sessions for numbered test devices that know one another from the start. Keys, ids and
 * fleet records all derive from the device number, so records() can list a device before it has
 * joined. Both ways to join go through open(), which binds a session and gives it the full list
 * before returning it. The callbacks of a session point back to the LinkedDevices object, which
 * has to outlive their use.
 */
#include "link/devices_testing.h"

#include "model/ids_testing.h"

namespace pelisto::link::testing {
namespace {

async::Task<LinkResult<Ed25519Seed>> give(Ed25519Seed key) {
    co_return key;
}

}  // namespace

model::DeviceId LinkedDevices::id(int device) {
    return model::device_id(device);
}

std::vector<model::DeviceRecord> LinkedDevices::records() const {
    std::vector<model::DeviceRecord> records;
    for (int device = 1; device <= count_; ++device) {
        // Has to come from the same seed as the key that the session gets: with first_key at 100,
        // device 2 uses seed 102 in both places. So first_key must be set before the first join.
        const NodeId node(ed25519_public_key(key(device)));
        records.push_back({id(device),
                           {.name = "Device " + std::to_string(device),
                            .node_id = node.text(),
                            .capabilities = {model::kPeerLink}}});
    }
    return records;
}

async::Task<std::shared_ptr<QuicLinkSession>> LinkedDevices::join(int device,
                                                                  model::CapabilitySet capabilities,
                                                                  WakeSender wake, async::Comeback comeback) {
    return open(device, std::move(capabilities),
                {.key = [this, device] { return give(key(device)); },
                 .wake = std::move(wake),
                 .comeback = std::move(comeback),
                 .network = [this, device](const quic::Address&) { return network.join(device); }});
}

async::Task<std::shared_ptr<QuicLinkSession>> LinkedDevices::join_by_sockets(int device) {
    return open(device, {}, {.key = [this, device] { return give(key(device)); }});
}

async::Task<std::shared_ptr<QuicLinkSession>> LinkedDevices::open(int device,
                                                                  model::CapabilitySet capabilities,
                                                                  SessionPorts ports) const {
    auto session = co_await QuicLinkSession::bind({.local = {.device_id = id(device),
                                                             .app_version = "1.0",
                                                             .capabilities = std::move(capabilities),
                                                             .protocol_version = 1}},
                                                  std::move(ports));
    const auto told = co_await session.value()->replace_fleet(records());
    // Throws if the fleet was refused, so that a test stops here and not later at a link that
    // never comes.
    told.value();
    co_return *session;
}

}  // namespace pelisto::link::testing
