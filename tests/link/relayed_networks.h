#pragma once

#include "base/testing.h"
#include "platform/child.h"
#include "tests/link/own_networks.h"

#include <optional>
#include <string>

namespace pelisto::link::testing {

// Two networks that can't reach each other, and one between them, which this thread is in.
struct RelayedNetworks {
    // False where the system lets nobody make networks.
    bool lay_cables();

    OwnNetwork desk;
    OwnNetwork laptop;
    OwnNetwork between;

    // Where the thread is, as the two see it.
    static constexpr const char* kSeenFromDesk = "10.1.0.1";
    static constexpr const char* kSeenFromLaptop = "10.2.0.1";
};

// The relay as a program, on the network that this thread is in.
class RelayProgram {
public:
    RelayProgram();

    async::Task<> start();
    async::Task<> end(int signal);

    // What it has printed, for a device that sees it at this address.
    quic::RelayPlace at(std::string address) const;

private:
    pelisto::testing::TestFolder folder_;
    std::optional<platform::Child> process_;
    quic::RelayPlace place_;
};

}  // namespace pelisto::link::testing
