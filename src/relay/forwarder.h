#pragma once

#include "async/async.h"
#include "quic/connection.h"
#include "quic/relayed_port.h"

#include <cstdint>
#include <deque>
#include <map>
#include <memory>

namespace pelisto::relay {

// How much somebody may send: so many bytes a second, and a quarter of a second's worth at once.
class Allowance {
public:
    explicit Allowance(std::uint64_t bytes_a_second) : bytes_a_second_(bytes_a_second) {}

    // As many whole datagrams of the burst as may go now. What is beyond that is lost, as on a line of that
    // speed; those who heed marks are told before.
    quic::Burst take(quic::Burst burst);

private:
    std::uint64_t bytes_a_second_;
    async::Instant paid_until_;
};

// A device that is here, under the name that others send to.
struct Guest {
    std::shared_ptr<quic::Connection> connection;
    quic::Address counted_at;  // where it takes one of a customer's places
    Allowance allowance;
    std::shared_ptr<quic::Connection> newer{};  // of the same device, which has asked nothing there yet
};
using Guests = std::map<quic::RelayName, Guest>;

// Stands between the socket and the relay's own endpoint, and passes on what guests send each other. Whoever
// names a sender that stands elsewhere is not heard. The endpoint sees only what is for the relay, so that it
// has no work with all the rest.
class Forwarder final : public quic::Port {
public:
    Forwarder(std::shared_ptr<quic::Port> port, std::shared_ptr<Guests> guests)
        : port_(std::move(port)),
          bursts_(port_),
          guests_(std::move(guests)),
          run_(async::start(run())) {}

    bool send(const quic::Burst& burst) override { return port_->send(burst); }
    std::optional<quic::Burst> receive() override;
    async::Task<> readable() override;
    async::Task<> writable() override { return port_->writable(); }
    std::vector<quic::Address> addresses() const override { return port_->addresses(); }

    // Devices look for the relay. It doesn't ask thousands of them whenever its machine gets an interface.
    async::Task<> network_changed() override { co_await async::sleep_until(async::Instant::max()); }

private:
    async::Task<> run();
    void pass_on(const quic::RelayHeader& header, quic::Burst burst);
    void keep(const quic::Burst& burst);

    const std::shared_ptr<quic::Port> port_;
    quic::EvenBursts bursts_;
    const std::shared_ptr<Guests> guests_;

    struct Kept {
        quic::Burst burst;
        Bytes bytes;
    };
    std::deque<Kept> kept_;  // for the endpoint
    Kept latest_;
    async::WaitList waiting_;
    async::Running<void> run_;
};

}  // namespace pelisto::relay
