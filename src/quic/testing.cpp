/*
 * Simulates a network in memory, where each device has a queue of datagrams and one of calls to
 * the neighbourhood. A port puts every datagram on the shared line, which loses it or says when it
 * is due, and perhaps marks it; the receiver gets it once the clock has come that far. Calls only
 * take the line's delay and are not lost on it. All ports work on one State, so unplugging,
 * crashing or moving a device changes what happens to datagrams sent afterwards, while those
 * already queued stay queued.
 */
#include "quic/testing.h"

#include "async/async.h"

#include <algorithm>
#include <deque>
#include <map>

namespace pelisto::quic::testing {
namespace {

using namespace std::chrono_literals;

constexpr std::uint16_t kPort = 4'000;
constexpr std::uint8_t kCongested = 3;  // what a router puts in place of another mark

struct Datagram {
    Address from;
    Bytes bytes;
    std::uint8_t congestion = 0;
    async::Instant due;
    bool closed = false;  // in place of bytes: nobody has the port any more
};

// What is under way to one device, in order of arrival.
class Arriving {
public:
    void push(Datagram datagram) {
        datagrams_.push_back(std::move(datagram));
        changed_.notify();
    }

    // Good until the next call.
    const Datagram* take() {
        // Only the front is looked at, so a datagram never overtakes one pushed before it, even if
        // it is due sooner.
        if (datagrams_.empty() || datagrams_.front().due > async::MonoClock::now()) return nullptr;
        // Kept here because receive gives out views of its bytes.
        latest_ = std::move(datagrams_.front());
        datagrams_.pop_front();
        return &latest_;
    }

    async::Task<> readable() {
        // Looks again after each wake, since a pushed datagram is usually not due yet. With an
        // empty queue only a push ends the wait.
        while (datagrams_.empty() || datagrams_.front().due > async::MonoClock::now()) {
            const async::Instant due = datagrams_.empty() ? async::Instant::max() : datagrams_.front().due;
            co_await async::select(changed_.notified(), async::sleep_until(due));
        }
    }

private:
    std::deque<Datagram> datagrams_;
    Datagram latest_;
    async::Notify changed_;
};

struct Device {
    // Whether its router lets through what comes from there.
    bool hears(const Address& from) const {
        // Behind a router, an address gets through for less than 30 seconds after the device last
        // sent to it, and each sending starts that time anew. Asked when the other side sends, not
        // when the datagram arrives.
        if (!behind_router) return true;
        const auto spoken = spoken_to.find(from);
        return spoken != spoken_to.end() && async::MonoClock::now() - spoken->second < 30s;
    }

    Address address;
    bool is_there = true;
    bool has_crashed = false;
    bool behind_router = false;
    std::map<Address, async::Instant> spoken_to;
    Arriving datagrams;
    Arriving calls;
    async::Notify moved;
};

}  // namespace

struct MemoryNetwork::State {
    explicit State(const Line& its_line) : line(its_line) {}

    // The moment at which the line has taken so many bytes. None if they are lost.
    std::optional<async::Instant> carry(std::size_t size, std::uint8_t& congestion) {
        if (size > largest) return std::nullopt;
        // With drop_every at 3 and no marking, count goes 1, 2, 3 and the third is lost. Datagrams
        // that are too large are not counted.
        if (line.drop_every > 0 && ++count % static_cast<std::size_t>(line.drop_every) == 0)
            return std::nullopt;
        const async::Instant now = async::MonoClock::now();
        if (line.bytes_a_second == 0) return now + line.delay;
        // How long the bytes already on the line still take; negative if it is idle. A datagram
        // that finds more than the buffer's worth is lost and takes no time on the line.
        const Duration wait = free_at - now;
        if (wait > line.buffer) return std::nullopt;
        // Only a datagram that carries a mark already can get another one, since 0 says that its
        // sender doesn't use them. Of those that wait longer than 5 ms, about one in 50 is marked.
        if (line.marks_early && congestion != 0 && wait > 5ms && ++count % 50 == 0) {
            congestion = kCongested;
            ++marked;
        }
        // At 1,000,000 bytes a second, 1,200 bytes take 1.2 ms. Two such datagrams sent at once on
        // an idle line leave it after 1.2 and 2.4 ms, and arrive a delay later.
        free_at = std::max(now, free_at) + Duration(size * 1'000'000'000 / line.bytes_a_second);
        return free_at + line.delay;
    }

    const Line line;
    std::size_t largest = SIZE_MAX;
    std::map<Address, std::shared_ptr<Device>> devices;
    std::size_t count = 0;
    std::size_t sent = 0;
    std::size_t lost = 0;
    std::size_t marked = 0;
    async::Instant free_at;
};

namespace {

class MemoryPort final : public Port {
public:
    MemoryPort(std::shared_ptr<MemoryNetwork::State> network, std::shared_ptr<Device> own)
        : network_(std::move(network)),
          own_(std::move(own)) {}

    bool send(const Burst& burst) override {
        const auto to = network_->devices.find(burst.peer);
        // True although nothing is sent: as on a real network, the sender isn't told of a loss.
        // False would mean that the port is full.
        if (!own_->is_there) return true;
        // Noted even if the other side can't be reached, so that two devices behind routers let
        // each other in once both have sent.
        own_->spoken_to[burst.peer] = async::MonoClock::now();
        // A crashed device is also unplugged, so the burst goes no further than the next test, and
        // the sender hears a delay later that the port is closed.
        if (to != network_->devices.end() && to->second->has_crashed)
            own_->datagrams.push({burst.peer, {}, 0, async::MonoClock::now() + network_->line.delay, true});
        if (to == network_->devices.end() || !to->second->is_there || !to->second->hears(own_->address))
            return true;
        for (std::size_t at = 0; at < burst.bytes.size(); at += burst.size) {
            const ByteView bytes = burst.bytes.subspan(at, std::min(burst.size, burst.bytes.size() - at));
            // A fresh copy for each datagram, or a mark on one would spread to the rest of the
            // burst.
            std::uint8_t congestion = burst.congestion;
            ++network_->sent;
            if (const auto due = network_->carry(bytes.size(), congestion)) {
                to->second->datagrams.push(
                    {own_->address, Bytes(bytes.begin(), bytes.end()), congestion, *due});
            } else {
                ++network_->lost;
            }
        }
        return true;
    }

    std::optional<Burst> receive() override {
        const Datagram* datagram = own_->datagrams.take();
        if (!datagram) return std::nullopt;
        return Burst{datagram->from,       datagram->bytes,  datagram->bytes.size(),
                     datagram->congestion, datagram->closed, datagram->closed};
    }

    async::Task<> readable() override { return own_->datagrams.readable(); }
    async::Task<> writable() override { co_return; }
    async::Task<> network_changed() override { co_await own_->moved.notified(); }
    std::vector<Address> addresses() const override { return {own_->address}; }

private:
    std::shared_ptr<MemoryNetwork::State> network_;
    std::shared_ptr<Device> own_;
};

class MemoryNeighbourhood final : public Neighbourhood {
public:
    MemoryNeighbourhood(std::shared_ptr<MemoryNetwork::State> network, std::shared_ptr<Device> own)
        : network_(std::move(network)),
          own_(std::move(own)) {}

    void send(ByteView datagram) override {
        if (!own_->is_there || own_->behind_router) return;
        // The sender is among the devices, so it hears its own call.
        for (const auto& [address, device] : network_->devices) {
            if (!device->is_there || device->behind_router) continue;
            device->calls.push({own_->address, Bytes(datagram.begin(), datagram.end()), 0,
                                async::MonoClock::now() + network_->line.delay});
        }
    }

    std::optional<Heard> receive() override {
        const Datagram* datagram = own_->calls.take();
        if (!datagram) return std::nullopt;
        return Heard{datagram->from, datagram->bytes};
    }

    async::Task<> readable() override { return own_->calls.readable(); }
    void look_again() override {}

private:
    std::shared_ptr<MemoryNetwork::State> network_;
    std::shared_ptr<Device> own_;
};

}  // namespace

Ed25519Seed seed(int device) {
    Ed25519Seed seed;
    // The first byte keeps devices apart that share their low byte: 2 gives 0 and then 2s, 258
    // gives 1 and then 2s.
    seed.fill(static_cast<std::uint8_t>(device));
    seed[0] = static_cast<std::uint8_t>(device >> 8);
    return seed;
}

MemoryNetwork::MemoryNetwork() : MemoryNetwork(Line{}) {}
MemoryNetwork::MemoryNetwork(const Line& line) : state_(std::make_shared<State>(line)) {}

Network MemoryNetwork::join(int device) {
    auto place = std::make_shared<Device>();
    place->address = address(device);
    state_->devices[place->address] = place;
    return {std::make_shared<MemoryPort>(state_, place),
            std::make_shared<MemoryNeighbourhood>(state_, place)};
}

Address MemoryNetwork::address(int device) {
    // The decimal digits are read as hexadecimal here, which still gives each device its own
    // address, up to four digits.
    if (device >= kFirstWithV6)
        return Address::parse("[2001:db8::" + std::to_string(device) + "]:" + std::to_string(kPort)).value();
    return Address::parse("192.168." + std::to_string(device >> 8) + '.' + std::to_string(device & 0xff) +
                          ':' + std::to_string(kPort))
        .value();
}

void MemoryNetwork::unplug(int device) {
    // Throws if the device has not joined, as do the others that use at.
    state_->devices.at(address(device))->is_there = false;
}

void MemoryNetwork::crash(int device) {
    unplug(device);
    state_->devices.at(address(device))->has_crashed = true;
}

void MemoryNetwork::plug_in(int device) {
    state_->devices.at(address(device))->is_there = true;
}

void MemoryNetwork::put_behind_router(int device) {
    state_->devices.at(address(device))->behind_router = true;
}

// The Device itself stays, so its ports go on working under the new address, and what is sent to
// the old one is lost. From here on the device goes by its new number. That number has to be free,
// because insert doesn't replace an entry.
void MemoryNetwork::move(int device, int to) {
    auto entry = state_->devices.extract(address(device));
    entry.key() = entry.mapped()->address = address(to);
    // The router at the new place knows nobody yet.
    entry.mapped()->spoken_to.clear();
    entry.mapped()->moved.notify();
    state_->devices.insert(std::move(entry));
}

void MemoryNetwork::narrow(std::size_t largest) {
    state_->largest = largest;
}

std::size_t MemoryNetwork::sent() const {
    return state_->sent;
}

std::size_t MemoryNetwork::lost() const {
    return state_->lost;
}

std::size_t MemoryNetwork::marked() const {
    return state_->marked;
}

}  // namespace pelisto::quic::testing
