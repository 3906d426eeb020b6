/*
 * Gives the connections of an endpoint a common way out, a table that finds them by connection id,
 * and a secret derived from the seed. Bursts given to send leave in order: once one has to wait,
 * later ones queue behind it until send_rest gets them out.
 */
#include "quic/switchboard.h"

#include "base/random.h"

#include <cstring>
#include <stdexcept>

#include <ngtcp2/ngtcp2_crypto.h>

namespace pelisto::quic {

ngtcp2_tstamp now() {
    return static_cast<ngtcp2_tstamp>(async::MonoClock::now().time_since_epoch().count());
}

Address address_of(const ngtcp2_addr& address) {
    sockaddr_in6 system{};
    // Needs an address that is a whole sockaddr_in6.
    std::memcpy(&system, address.addr, sizeof system);
    return Address::from_system(system);
}

void fill_random(std::span<std::uint8_t> bytes) {
    if (!system_random(bytes)) throw std::runtime_error("the system gave no random bytes");
}

Switchboard::Switchboard(const Ed25519Seed& seed, std::string its_protocol, Duration its_silence_limit,
                         std::shared_ptr<Port> port)
    : identity(seed),
      protocol(std::move(its_protocol)),
      silence_limit(its_silence_limit),
      secret_(hmac_sha256(seed, bytes_of("tokens of an endpoint"))),
      port_(std::move(port)) {}

void Switchboard::send(const Burst& burst) {
    if (unsent_.empty() && port_->send(burst)) return;
    Unsent unsent{burst, Bytes(burst.bytes.begin(), burst.bytes.end())};
    // The burst has to point at the copy, as the caller's bytes may be gone by the time send_rest
    // runs.
    unsent.burst.bytes = unsent.bytes;
    unsent_.push_back(std::move(unsent));
    work.notify();
}

void Switchboard::send_rest() {
    while (!unsent_.empty() && port_->send(unsent_.front().burst)) unsent_.pop_front();
}

ngtcp2_cid Switchboard::random_id(std::size_t size) {
    ngtcp2_cid id{};
    // At most NGTCP2_MAX_CIDLEN, 20 bytes, fit into the id.
    id.datalen = size;
    fill_random({id.data, size});
    return id;
}

Connection* Switchboard::find(ByteView id) const {
    const auto found = connections_.find(std::string(text_of(id)));
    return found == connections_.end() ? nullptr : found->second;
}

void Switchboard::write_reset_token(std::uint8_t* token, const ngtcp2_cid& id) const {
    ngtcp2_crypto_generate_stateless_reset_token(token, secret_.data(), secret_.size(), &id);
}

}  // namespace pelisto::quic
