/*
 * Gives devices a place at the relay and tells them under which name another device can be
 * reached. run accepts connections and starts a host task for each; host settles whether the
 * device may stay, holds its Place and has answer deal with its questions one after another. The
 * map of guests is shared with the Forwarder, so a device can be sent to as soon as its Place
 * exists and no longer once it is gone.
 */
#include "relay/relay.h"

#include "base/log.h"

#include <algorithm>

namespace pelisto::relay {
namespace {

using quic::Connection;

constexpr const char* kTarget = "pelisto::relay";
constexpr const char* kComeAgain = "the device has come again";

// A guest's place, until it leaves or comes again.
class Place {
public:
    Place(Guests& guests, const quic::RelayName& name, const Guest& guest)
        : guests_(guests),
          name_(name),
          connection_(guest.connection) {
        guests_.insert_or_assign(name, guest);
    }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;
    ~Place() {
        const auto found = guests_.find(name_);
        // By now a newer connection of the same device may have the entry, and that one has to
        // stay.
        if (found != guests_.end() && found->second.connection == connection_) guests_.erase(found);
        connection_->close(0, "");
    }

private:
    Guests& guests_;
    const quic::RelayName name_;
    const std::shared_ptr<Connection> connection_;
};

}  // namespace

Relay::Relay(const Ed25519Seed& seed, std::shared_ptr<quic::Port> port, const Limits& limits)
    : limits_(limits),
      secret_(hmac_sha256(seed, bytes_of("names of devices"))),
      endpoint_(seed, {.port = std::make_shared<Forwarder>(std::move(port), guests_)}, quic::kRelayProtocol) {
}

// The same after a restart, so that links go on.
quic::RelayName Relay::name_of(const quic::Key& key) const {
    quic::RelayName name;
    // The digest is a temporary that lives only to the end of this statement, so the copy is made
    // within it.
    std::copy_n(hmac_sha256(secret_, key).begin(), name.size(), name.begin());
    return name;
}

bool Relay::has_room_at(const quic::Address& address) const {
    const auto there = std::ranges::count_if(
        *guests_, [&](const auto& entry) { return quic::is_same_place(entry.second.counted_at, address); });
    return static_cast<std::size_t>(there) < limits_.devices_an_address;
}

// A guest counts where it came in, even after it has moved. If the address is full, one guest that
// has since moved is counted at its new address, provided there is room there. With a limit of 16,
// that leaves 15 here and room for one.
bool Relay::make_room_at(const quic::Address& address) {
    if (has_room_at(address)) return true;
    for (auto& [name, guest] : *guests_) {
        const quic::Address& now = guest.connection->proved_address();
        if (!quic::is_same_place(guest.counted_at, address) || quic::is_same_place(now, address)) continue;
        if (!has_room_at(now)) continue;
        guest.counted_at = now;
        return true;
    }
    return false;
}

async::Task<> Relay::run() {
    async::TaskSet<> guests;
    for (;;) {
        auto event = co_await async::select_fair(endpoint_.accept(), guests.next());
        if (event.index() == 1) {
            const auto& ended = std::get<1>(event);
            if (ended.error) log::error(kTarget, "A guest's task failed", {{"error", ended.error_text()}});
            continue;
        }
        auto& guest = std::get<0>(event);
        // No connection means that the endpoint has come to its end, and run ends with it.
        if (!guest) co_return;
        guests.spawn(host(std::move(guest)));
    }
}

// It is never admitted: one question at a time is all that it needs, and thousands of strangers take little.
async::Task<> Relay::host(std::shared_ptr<Connection> guest) {
    const quic::RelayName name = name_of(guest->peer());
    std::optional<quic::Stream> question;
    // A device dials all addresses of the relay, and leaves every connection but one before it asks anything.
    if (const auto old = guests_->find(name); old != guests_->end()) {
        // Only the latest newcomer waits beside the old connection; one that waited before it is
        // closed.
        if (const auto other = std::exchange(old->second.newer, guest)) other->close(0, kComeAgain);
        auto event =
            co_await async::select(guest->accept(quic::Direction::Both), old->second.connection->ended());
        if (event.index() == 0) {
            question = std::get<0>(std::move(event));
            // The newcomer left without a question, so the old connection keeps its place.
            if (!question) co_return;
        }
    }
    // One that comes again has lost its old connection.
    if (const auto old = guests_->find(name); old != guests_->end()) {
        const auto connection = old->second.connection;
        guests_->erase(old);
        connection->close(0, kComeAgain);
    }
    const quic::Address from = guest->proved_address();
    // No co_await stands between this check and the Place, so no other host task of this loop can
    // take the room in the meantime.
    if (guests_->size() >= limits_.devices || !make_room_at(from))
        co_return guest->close(0, "too many devices");
    const Place place(*guests_, name, {guest, from, Allowance(limits_.bytes_a_second)});
    // A device without an earlier connection gets its place before it asks, so others can already
    // reach it.
    if (!question) question = co_await guest->accept(quic::Direction::Both);
    while (question) {
        co_await answer(*std::move(question));
        guest->renew_room();
        question = co_await guest->accept(quic::Direction::Both);
    }
}

async::Task<> Relay::answer(quic::Stream question) {
    quic::Key key{};
    const auto size = co_await quic::read_all(question, key);
    if (size && *size == key.size()) {
        const quic::RelayName name = name_of(key);
        // An empty answer stands for a device that isn't here, and also for a question that isn't
        // exactly one key.
        if (guests_->contains(name)) co_await quic::write_all(question, Bytes(name.begin(), name.end()));
    }
    question.finish();
    question.stop(0);
}

}  // namespace pelisto::relay
