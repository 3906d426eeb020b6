#pragma once

#include "link/devices_testing.h"
#include "platform/descriptor.h"

#include <cstddef>
#include <memory>
#include <optional>
#include <string>

// Real links over networks of their own on this machine: what the system itself does to them.
namespace pelisto::link::testing {

// A network that nothing leads to but the cables that are laid there.
class OwnNetwork {
public:
    // Puts this thread in it, for good. False where the system lets nobody make one.
    bool enter_new();

    // This thread is there as long as it lives, and so are the sockets and programs that begin then.
    class Visit {
    public:
        explicit Visit(const OwnNetwork& network);
        Visit(const Visit&) = delete;
        Visit& operator=(const Visit&) = delete;
        ~Visit();

    private:
        platform::Descriptor home_;
    };

    template <class F>
    auto in(F function) const {
        const Visit visit(*this);
        return function();
    }

    // A cable to it from the network that this thread is in, with an address, such as "10.77.0.1/24", for
    // each end. It has the same name on both.
    bool lay_cable(const std::string& name, const std::string& address_here,
                   const std::string& address_there) const;

private:
    platform::Descriptor network_{-1};
};

bool run(const std::string& command);

using Session = std::shared_ptr<QuicLinkSession>;

// A device of LinkedDevices(2) there, which lets others open terminals.
async::Task<Session> join(const OwnNetwork& network, int device, std::optional<quic::RelayPlace> relay = {});

// Bytes that tell where they belong, in blocks of 64 KB. Counting ends at the first that is not as sent.
async::Task<> send_blocks(quic::Stream stream, std::size_t blocks);
async::Task<std::size_t> count_blocks(quic::Stream stream, std::size_t blocks);

// A stream between two devices, at both ends.
struct StreamEnds {
    DataStream here;
    DataStream there;
};
async::Task<StreamEnds> open_stream(std::shared_ptr<PeerLink> link, FeatureSubscription& other);

}  // namespace pelisto::link::testing
