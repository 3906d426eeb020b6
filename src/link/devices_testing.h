#pragma once

#include "link/quic_link_session.h"
#include "quic/testing.h"

#include <memory>
#include <vector>

namespace pelisto::link::testing {

// The devices of one account, numbered from 1, with real links over a network in memory: for whatever is said
// over links, in virtual time.
//
//     LinkedDevices devices(2);
//     const auto one = co_await devices.join(1);
//     const auto other = co_await devices.join(2);
//     const auto link = co_await one->ensure_connected(devices.id(2), false);
class LinkedDevices {
public:
    using Network = quic::testing::MemoryNetwork;
    explicit LinkedDevices(int count, const Network::Line& line = {.delay = std::chrono::milliseconds(5)})
        : network(line),
          count_(count) {}

    // A session of its own, which knows all devices. One that joins again has started anew.
    async::Task<std::shared_ptr<QuicLinkSession>> join(int device, model::CapabilitySet capabilities = {},
                                                       WakeSender wake = {}, async::Comeback comeback = {});

    // The same over this machine's sockets, in real time. Devices find each other there by themselves, those
    // of other tests that run at the same time too: such a test has keys of its own.
    async::Task<std::shared_ptr<QuicLinkSession>> join_by_sockets(int device);

    static model::DeviceId id(int device);
    std::vector<model::DeviceRecord> records() const;

    Network network;
    int first_key = 0;

private:
    Ed25519Seed key(int device) const { return quic::testing::seed(first_key + device); }
    async::Task<std::shared_ptr<QuicLinkSession>> open(int device, model::CapabilitySet capabilities,
                                                       SessionPorts ports) const;

    int count_;
};

}  // namespace pelisto::link::testing
