/*
 * Runs a bare ngtcp2 connection for tests, with hooks that can rewrite the frames of a packet
 * before it is encrypted and a TLS message before ngtcp2 gets it. dial or accept makes the
 * connection and attaches TLS, so one of them has to come before packets are written or read.
 * next_packet writes and take reads, and both set the thread's speaker so that the C callbacks
 * find the hooks. Time is a counter of nanoseconds that stands still unless the test or talk moves
 * it.
 */
#include "quic/stranger_testing.h"

#include "quic/testing.h"

#include <algorithm>

#include <ngtcp2/ngtcp2_crypto_gnutls.h>

namespace pelisto::quic::testing {
namespace {

// Whose packet is being sealed or read: the libraries don't tell.
thread_local const Stranger* speaker = nullptr;

// Takes the place of the function through which GnuTLS hands its handshake messages to ngtcp2. The
// copy lets rephrase change the length, even to nothing, or the level. It uses speaker unchecked,
// so the handshake may only advance inside next_packet or take. ngtcp2 copies what is submitted,
// so the message may end with this call.
int speak(gnutls_session_t session, gnutls_record_encryption_level_t level, gnutls_handshake_description_t,
          const void* data, std::size_t size) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    Bytes message(bytes, bytes + size);
    ngtcp2_encryption_level sent_at = ngtcp2_crypto_gnutls_from_gnutls_record_encryption_level(level);
    if (speaker->rephrase) speaker->rephrase(message, sent_at);
    auto* reference = static_cast<ngtcp2_crypto_conn_ref*>(gnutls_session_get_ptr(session));
    return ngtcp2_conn_submit_crypto_data(reference->get_conn(reference), sent_at, message.data(),
                                          message.size());
}

// The frames are const, so a copy is changed and encrypted. Its length has to stay as it was,
// because ngtcp2 has already laid out the packet around it; that is why change gets a span and not
// the Bytes. Header protection comes later, so the first byte of the header can still be read
// here.
int seal(std::uint8_t* to, const ngtcp2_crypto_aead* aead, const ngtcp2_crypto_aead_ctx* key,
         const std::uint8_t* frames, std::size_t size, const std::uint8_t* nonce, std::size_t nonce_size,
         const std::uint8_t* header, std::size_t header_size) {
    Bytes changed(frames, frames + size);
    if (speaker && speaker->change) speaker->change(*header, changed);
    return ngtcp2_crypto_encrypt_cb(to, aead, key, changed.data(), size, nonce, nonce_size, header,
                                    header_size);
}

ngtcp2_settings settings(ngtcp2_tstamp time) {
    ngtcp2_settings settings;
    ngtcp2_settings_default(&settings);
    settings.cc_algo = NGTCP2_CC_ALGO_BBR;
    settings.initial_ts = time;
    return settings;
}

}  // namespace

Stranger::Stranger(int device, std::optional<Key> peer, const std::string& protocol)
    : identity(seed(device)),
      protocol_(protocol),
      tls_(identity, protocol, peer) {
    ngtcp2_transport_params_default(&parameters);
    // These limit what the peer may send. ngtcp2's defaults are 0, with which the peer could open
    // no stream.
    parameters.initial_max_data = parameters.initial_max_stream_data_uni =
        parameters.initial_max_stream_data_bidi_local = parameters.initial_max_stream_data_bidi_remote =
            10'000;
    parameters.initial_max_streams_bidi = parameters.initial_max_streams_uni = 10;
    const sockaddr_in6 address = MemoryNetwork::address(1).for_system();
    const auto* system = reinterpret_cast<const ngtcp2_sockaddr*>(&address);
    // Both ends of the path have the same address, as the test carries the packets itself. ngtcp2
    // copies the addresses, so the local one may go.
    ngtcp2_path_storage_init(&path_, system, sizeof address, system, sizeof address, nullptr);
    ids.insert(text(first_id));
}

Stranger::~Stranger() {
    // Deleting null does nothing, so a stranger that never dialled or accepted can end too.
    ngtcp2_conn_del(connection);
    if (other_tls_) gnutls_deinit(other_tls_);
}

const ngtcp2_callbacks& Stranger::callbacks() {
    callbacks_ = Tls::callbacks();
    callbacks_.encrypt = seal;
    callbacks_.rand = [](std::uint8_t* to, std::size_t size, const ngtcp2_rand_ctx*) {
        fill_random({to, size});
    };
    // self is the pointer given when the connection was made. The id is noted in ids, as the first
    // one was in the constructor, for ngtcp2 asks here only for further ones.
    callbacks_.get_new_connection_id = [](ngtcp2_conn*, ngtcp2_cid* id, std::uint8_t* token, std::size_t size,
                                          void* self) {
        fill_random({token, NGTCP2_STATELESS_RESET_TOKENLEN});
        *id = Switchboard::random_id(size);
        static_cast<Stranger*>(self)->ids.insert(text(*id));
        return 0;
    };
    return callbacks_;
}

void Stranger::dial() {
    // Qualified because the variable already hides the function of the same name in its own
    // initializer.
    const ngtcp2_settings settings = testing::settings(time);
    ngtcp2_conn_client_new(&connection, &id_of_peer, &first_id, &path_.path, NGTCP2_PROTO_VER_V1,
                           &callbacks(), &settings, &parameters, nullptr, this);
    attach_tls();
}

// The first packet is used twice: ngtcp2_accept only reads its header, for the version and the
// ids, and take then gives the whole of it to the new connection. TLS has to be attached in
// between, since the packet carries the start of the handshake. An error of take gives false as
// well, with the connection already made.
bool Stranger::accept(ByteView first_packet) {
    ngtcp2_pkt_hd header;
    if (ngtcp2_accept(&header, first_packet.data(), first_packet.size()) != 0) return false;
    ngtcp2_settings settings = testing::settings(time);
    confirm_ids(header, std::nullopt, settings, parameters);
    ngtcp2_conn_server_new(&connection, &header.scid, &first_id, &path_.path, header.version, &callbacks(),
                           &settings, &parameters, nullptr, this);
    attach_tls();
    return take(first_packet) == 0;
}

void Stranger::attach_tls() {
    tls_.attach(connection);
    if (!tells_parameters && ngtcp2_conn_is_server(connection) != 0) hold_parameters_back();
    // Comes last and asks ngtcp2 for the session, because hold_parameters_back may have put
    // another one in place of that of tls_.
    gnutls_handshake_set_read_function(
        static_cast<gnutls_session_t>(ngtcp2_conn_get_tls_native_handle(connection)), speak);
}

// Only one may claim an extension of TLS. So the library doesn't get to tell its own.
void Stranger::hold_parameters_back() {
    check_tls(gnutls_init(&other_tls_, GNUTLS_SERVER | GNUTLS_ENABLE_RAWPK | GNUTLS_NO_AUTO_SEND_TICKET));
    check_tls(gnutls_priority_set_direct(
        other_tls_,
        "NORMAL:-VERS-ALL:+VERS-TLS1.3:+CTYPE-CLI-RAWPK:+CTYPE-SRV-RAWPK:%DISABLE_TLS13_COMPAT_MODE",
        nullptr));
    const auto hear = [](gnutls_session_t session, const unsigned char* data, std::size_t size) {
        auto* reference = static_cast<ngtcp2_crypto_conn_ref*>(gnutls_session_get_ptr(session));
        return ngtcp2_conn_decode_and_set_remote_transport_params(reference->get_conn(reference), data, size);
    };
    // Has to come before ngtcp2 configures the session. What the peer tells still reaches ngtcp2
    // through hear; the function that would send ours is null.
    check_tls(gnutls_session_ext_register(other_tls_, "", NGTCP2_TLSEXT_QUIC_TRANSPORT_PARAMETERS_V1,
                                          GNUTLS_EXT_TLS, hear, nullptr, nullptr, nullptr, nullptr,
                                          GNUTLS_EXT_FLAG_TLS | GNUTLS_EXT_FLAG_CLIENT_HELLO));
    ngtcp2_crypto_gnutls_configure_server_session(other_tls_);  // fails where it would claim that, at its end
    auto* tls = static_cast<gnutls_session_t>(ngtcp2_conn_get_tls_native_handle(connection));
    // The handle is still the first session here. Its pointer leads to the connection, which hear
    // and speak need.
    gnutls_session_set_ptr(other_tls_, gnutls_session_get_ptr(tls));
    check_tls(gnutls_credentials_set(other_tls_, GNUTLS_CRD_CERTIFICATE, identity.credentials()));
    const gnutls_datum_t name{reinterpret_cast<unsigned char*>(protocol_.data()),
                              static_cast<unsigned>(protocol_.size())};
    check_tls(gnutls_alpn_set_protocols(other_tls_, &name, 1, 0));
    ngtcp2_conn_set_tls_native_handle(connection, other_tls_);
}

ByteView Stranger::next_packet() {
    return next_packet(-1, 0);
}

ByteView Stranger::next_packet(std::int64_t stream, std::size_t size) {
    // Static because ngtcp2 points into stream data until it is acknowledged, which may be long
    // after this call. All of it is zero, so every stream can share it.
    static std::array<std::uint8_t, 1'200> nothing{};
    ngtcp2_vec data{nothing.data(), std::min(size, nothing.size())};
    ngtcp2_pkt_info info;
    speaker = this;
    const ngtcp2_ssize written =
        ngtcp2_conn_writev_stream(connection, &path_.path, &info, packet_.data(), packet_.size(), nullptr,
                                  NGTCP2_WRITE_STREAM_FLAG_NONE, stream, &data, 1, time);
    speaker = nullptr;
    // Errors are negative, as when flow control blocks the stream, and become 0 here: an empty
    // view.
    return ByteView(packet_).first(static_cast<std::size_t>(std::max<ngtcp2_ssize>(written, 0)));
}

// Has ngtcp2 write as many stream bytes as there are frames, to get a packet with enough room, and
// overwrites the plaintext while it is sealed. With 5 bytes of frames and 24 of plaintext, 19
// become zeros. ngtcp2 still counts the stream bytes as sent. The test's own change is set aside
// for this one call.
ByteView Stranger::packet_of(ByteView frames, std::int64_t stream) {
    const auto before = std::exchange(change, [frames](std::uint8_t, std::span<std::uint8_t> given) {
        const auto rest = std::copy_n(frames.begin(), std::min(frames.size(), given.size()), given.begin());
        std::fill(rest, given.end(), std::uint8_t{0});  // PADDING
    });
    const ByteView packet = next_packet(stream, frames.size());
    change = before;
    return packet;
}

int Stranger::take(ByteView packet) {
    const ngtcp2_pkt_info info{};
    speaker = this;
    const int error =
        ngtcp2_conn_read_pkt(connection, &path_.path, &info, packet.data(), packet.size(), time);
    speaker = nullptr;
    return error;
}

void Stranger::move() {
    const sockaddr_in6 address = MemoryNetwork::address(2).for_system();
    const auto* system = reinterpret_cast<const ngtcp2_sockaddr*>(&address);
    ngtcp2_path_storage to;
    ngtcp2_path_storage_init(&to, system, sizeof address, path_.path.remote.addr, path_.path.remote.addrlen,
                             nullptr);
    // ngtcp2 does this only after the handshake is confirmed and with an unused id from the peer.
    // path_ follows by itself, as ngtcp2_conn_writev_stream stores there the path of the packet it
    // writes.
    ngtcp2_conn_initiate_immediate_migration(connection, &to.path, time);
}

async::Task<> Stranger::talk(Port& port, Address to, Duration length) {
    using namespace std::chrono_literals;
    for (const async::Instant end = async::MonoClock::now() + length; async::MonoClock::now() < end;
         co_await async::sleep(1ms)) {
        time += 1'000'000;
        while (const auto burst = port.receive()) {
            // A burst holds datagrams of equal size, of which the last may be shorter: 2,500 bytes
            // of size 1,200 are taken as 1,200, 1,200 and 100.
            for (std::size_t at = 0; at < burst->bytes.size(); at += burst->size)
                take(burst->bytes.subspan(at, std::min(burst->size, burst->bytes.size() - at)));
        }
        if (ngtcp2_conn_get_expiry(connection) <= time) ngtcp2_conn_handle_expiry(connection, time);
        // Writing comes after reading and the timers, so that what they cause leaves in the same
        // round. Each packet is sent before the next call overwrites its buffer.
        for (ByteView packet = next_packet(); !packet.empty(); packet = next_packet())
            port.send({to, packet, packet.size()});
    }
}

}  // namespace pelisto::quic::testing
