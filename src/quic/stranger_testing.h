#pragma once

#include "async/async.h"
#include "quic/ngtcp2.h"
#include "quic/port.h"
#include "quic/switchboard.h"
#include "quic/tls.h"

#include <array>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>

namespace pelisto::quic::testing {

// One end of a connection: the transport's library with nothing of ours around it. Whoever it speaks with
// hears whatever a stranger may say, since each packet can be given other words before it is sealed.
//
//     Stranger stranger(1, key_that_is_dialled);
//     stranger.dial();
//     co_await stranger.talk(*port, address, 1s);
class Stranger {
public:
    // Without a key it waits to be dialled, and accepts anybody.
    Stranger(int device, std::optional<Key> peer, const std::string& protocol = "test/1");
    Stranger(const Stranger&) = delete;
    Stranger& operator=(const Stranger&) = delete;
    ~Stranger();

    // To be changed before one of these is called.
    ngtcp2_transport_params parameters{};
    bool tells_parameters = true;  // to who dials it
    ngtcp2_cid first_id = Switchboard::random_id();
    ngtcp2_cid id_of_peer = Switchboard::random_id();  // until it says its own
    void dial();
    bool accept(ByteView first_packet);  // false if it is none

    // Good until the next call, and empty when there is nothing to say.
    ByteView next_packet();

    // With so many bytes of a stream. Empty if the peer allows no more of them.
    ByteView next_packet(std::int64_t stream, std::size_t size);

    // With these frames alone (RFC 9000, section 19), in place of as many bytes of a stream.
    ByteView packet_of(ByteView frames, std::int64_t stream);

    // The library's error, or 0.
    int take(ByteView packet);

    // Has the next packets name another connection id, as somebody does who has come to another network.
    void move();

    // Hears and answers for so long whoever is at that address.
    async::Task<> talk(Port& port, Address to, Duration length);

    // Sees the frames of each packet, and puts others in their place. `type` is the first byte of the header.
    std::function<void(std::uint8_t type, std::span<std::uint8_t> frames)> change;

    // Sees each message of TLS before it is sent, and puts others in its place, or none.
    std::function<void(Bytes& message, ngtcp2_encryption_level& level)> rephrase;

    static std::string text(const ngtcp2_cid& id) { return std::string(text_of({id.data, id.datalen})); }

    const Identity identity;
    ngtcp2_conn* connection = nullptr;
    ngtcp2_tstamp time = 1'000'000'000;
    std::set<std::string> ids;

private:
    const ngtcp2_callbacks& callbacks();
    void attach_tls();
    void hold_parameters_back();

    std::string protocol_;
    Tls tls_;
    gnutls_session_t other_tls_ = nullptr;
    ngtcp2_callbacks callbacks_{};
    ngtcp2_path_storage path_{};
    std::array<std::uint8_t, 1'200> packet_{};
};

}  // namespace pelisto::quic::testing
