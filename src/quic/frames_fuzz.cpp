#include "quic/endpoint.h"
#include "quic/stranger_testing.h"
#include "quic/testing.h"

#include <algorithm>
#include <array>
#include <utility>

// What somebody can say who speaks the transport's protocol: any frames at any time, changed TLS messages,
// absurd transport parameters or none, and all of it from two addresses in turns. Only the peer's library is
// there to hold out against that. Where it meets what it has never thought of, an assertion may end the
// connection, which the log tells, but nothing may end the program.
namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;
using testing::MemoryNetwork;
using testing::Stranger;

// The input, read as decisions. Once it is over they are all 0.
class Script {
public:
    explicit Script(ByteView bytes) : rest_(bytes) {}

    bool is_over() const { return rest_.empty(); }
    std::uint8_t next() { return rest_.empty() ? std::uint8_t{0} : take(1).front(); }
    ByteView take(std::size_t size) {
        const ByteView taken = rest_.first(std::min(size, rest_.size()));
        rest_ = rest_.subspan(taken.size());
        return taken;
    }

    // Small numbers, and those at which something changes.
    std::uint64_t number() {
        constexpr std::array<std::uint64_t, 8> kLarge{
            99, 100, 1'000, 10'000, 1 << 16, 1 << 20, std::uint64_t{1} << 32, (std::uint64_t{1} << 62) - 1};
        const std::uint8_t choice = next();
        return choice < 0x80 ? choice % 16 : kLarge[choice % kLarge.size()];
    }

private:
    ByteView rest_;
};

void append_number(Bytes& to, std::uint64_t number) {  // RFC 9000, section 16
    for (int shift = 56; shift >= 0; shift -= 8)
        to.push_back(static_cast<std::uint8_t>((number >> shift) | (shift == 56 ? 0xc0 : 0)));
}

// What TLS can say besides a handshake (RFC 8446, section 4): it asks for another ClientHello, gives a
// ticket, has sent its early data, wants a certificate and changes its keys.
Bytes message(Script& script) {
    using namespace std::string_view_literals;
    constexpr std::array kMessages{
        "\2\0\0\x37\3\3\xcf\x21\xad\x74\xe5\x9a\x61\x11\xbe\x1d\x8c\2\x1e\x65\xb8\x91\xc2\xa2\x11\x16\x7a\xbb"
        "\x8c\x5e\7\x9e\x9\xe2\xc8\xa8\x33\x9c\0\x13\1\0\0\xf\0\x2b\0\2\3\4\0\x2c\0\5\0\3\1\2\3"sv,
        "\4\0\0\x10\0\0\1\0\0\0\0\0\1\7\0\2\x9\x9\0\0"sv,
        "\5\0\0\0"sv,
        "\xd\0\0\xb\0\0\x8\0\xd\0\4\0\2\x8\7"sv,
        "\x18\0\0\1\0"sv,
        "\x18\0\0\1\1"sv,
    };
    const ByteView chosen = bytes_of(kMessages[script.next() % kMessages.size()]);
    return {chosen.begin(), chosen.end()};
}

// By its type, what follows it (RFC 9000, section 19; RFC 9221, section 4): n is a number, d are bytes with
// their number before them, m is such a message, c is a connection id, 8 are eight bytes and t are 16, a
// token. 0 and 1 stand as they are.
constexpr std::array<std::pair<std::uint8_t, const char*>, 34> kFrames{{
    {0x00, ""},     {0x01, ""},   {0x02, "nn0n"}, {0x02, "nn1nnn"}, {0x03, "nn0nnnn"}, {0x04, "nnn"},
    {0x05, "nn"},   {0x06, "nd"}, {0x07, "d"},    {0x08, "n"},      {0x09, "n"},       {0x0a, "nd"},
    {0x0b, "nd"},   {0x0c, "nn"}, {0x0e, "nnd"},  {0x0f, "nnd"},    {0x10, "n"},       {0x11, "nn"},
    {0x12, "n"},    {0x13, "n"},  {0x14, "n"},    {0x15, "nn"},     {0x16, "n"},       {0x17, "n"},
    {0x18, "nnct"}, {0x19, "n"},  {0x1a, "8"},    {0x1b, "8"},      {0x1c, "nnd"},     {0x1d, "nd"},
    {0x1e, ""},     {0x31, "d"},  {0x40, "d"},    {0x06, "nm"},
}};

void append_frame(Bytes& to, Script& script) {
    const auto& [type, fields] = kFrames[script.next() % kFrames.size()];
    to.push_back(type);
    for (const char field : std::string_view(fields)) {
        switch (field) {
            case 'n': append_number(to, script.number()); break;
            case '0':
            case '1': to.push_back(static_cast<std::uint8_t>(field - '0')); break;
            case 'm':
            case 'd': {
                const Bytes said = field == 'm' ? message(script) : Bytes();
                const ByteView data = field == 'm' ? said : script.take(script.next() % 64);
                append_number(to, data.size());
                to.insert(to.end(), data.begin(), data.end());
                break;
            }
            case 'c': {
                const std::uint8_t id = script.next();  // few different ones, so that some come again
                to.push_back(id < 0xf0 ? 16 : id % 32);
                to.insert(to.end(), to.back(), id % 8);
                break;
            }
            default: to.insert(to.end(), field == 't' ? 16 : 8, script.next() % 8);
        }
    }
}

// What a packet says in place of what the library has in mind.
void rewrite(Script& script, std::span<std::uint8_t> frames) {
    switch (script.next() % 4) {
        case 0: return;
        case 1: {  // a byte here and there, where TLS messages are
            for (int count = script.next() % 8; count > 0 && !frames.empty(); --count) {
                const std::size_t at = script.next() + std::size_t{64} * (script.next() % 2);
                frames[at % frames.size()] = script.next();
            }
            return;
        }
        default: {
            Bytes others;
            for (int count = 1 + script.next() % 8; count > 0; --count) append_frame(others, script);
            others.resize(frames.size());  // with PADDING
            std::ranges::copy(others, frames.begin());
        }
    }
}

// The same with what TLS says: again, with more before or behind it, too early, or in other words.
void rephrase(Script& script, Bytes& said, ngtcp2_encryption_level& level) {
    const auto append = [](Bytes first, const Bytes& second) {
        first.insert(first.end(), second.begin(), second.end());
        return first;
    };
    switch (script.next() % 16) {
        case 0: said = append(said, said); return;
        case 1: said = append(said, message(script)); return;
        case 2: said = append(message(script), said); return;
        case 3: said = message(script); return;
        case 4: level = NGTCP2_ENCRYPTION_LEVEL_INITIAL; return;
        case 5:
            said[(script.next() + std::size_t{256} * script.next()) % said.size()] = script.next();
            return;
        default: return;
    }
}

void make_absurd(ngtcp2_transport_params& parameters, bool is_dialled, Script& script) {
    constexpr std::uint64_t kMostStreams = std::uint64_t{1} << 60;
    parameters.initial_max_data = script.number();
    parameters.initial_max_stream_data_bidi_remote = script.number();
    parameters.initial_max_stream_data_uni = script.number();
    parameters.initial_max_streams_bidi = std::min<std::uint64_t>(script.number(), kMostStreams);
    parameters.initial_max_streams_uni = std::min<std::uint64_t>(script.number(), kMostStreams);
    parameters.max_idle_timeout = script.number() * 1'000'000;
    parameters.max_udp_payload_size = std::max<std::uint64_t>(1'200, script.number());
    parameters.active_connection_id_limit = 2 + script.next() % 7;
    parameters.ack_delay_exponent = script.next() % 21;
    parameters.max_ack_delay = std::min<std::uint64_t>(script.number(), 16'383) * 1'000'000;
    parameters.disable_active_migration = script.next() % 2;
    parameters.grease_quic_bit = script.next() % 2;
    if (!is_dialled) return;
    parameters.stateless_reset_token_present = script.next() % 2;
    parameters.preferred_addr_present = script.next() % 2;
    parameters.preferred_addr.ipv4_present = 1;
    parameters.preferred_addr.cid = Switchboard::random_id();
}

// Takes whatever comes, and speaks, too.
async::Task<> use(std::shared_ptr<Connection> connection) {
    auto own = co_await async::with_timeout(0s, connection->open(Direction::One));
    if (own && *own) {
        co_await async::with_timeout(1ms, write_all(**own, Bytes(5'000)));
        (*own)->finish();
    }
    for (;;) {
        for (const Direction direction : {Direction::Both, Direction::One}) {
            auto stream = co_await async::with_timeout(1ms, connection->accept(direction));
            if (!stream) continue;
            if (!*stream) co_return;
            Bytes some(100);
            co_await async::with_timeout(1ms, read_all(**stream, some));
            (*stream)->stop(1);
            (*stream)->reset(1);
        }
    }
}

async::Task<> meet(Endpoint& endpoint, const std::array<std::shared_ptr<Port>, 2>& ports, Script script) {
    const Address address = MemoryNetwork::address(2);
    const std::uint8_t choices = script.next();
    const bool dials = (choices & 1) != 0;
    Stranger stranger(1, dials ? std::optional(endpoint.key()) : std::nullopt);
    if ((choices & 2) != 0) make_absurd(stranger.parameters, !dials, script);
    stranger.tells_parameters = (choices & 16) == 0;
    if ((choices & 32) != 0) stranger.first_id.datalen = script.next() % (NGTCP2_MAX_CIDLEN + 1);
    const bool is_early = (choices & 4) != 0;
    const bool spares_handshake = (choices & 128) != 0;  // else few get past it
    const auto change = [&](std::uint8_t type, std::span<std::uint8_t> frames) {
        if (type < 0x80 || !spares_handshake) rewrite(script, frames);
    };
    if (is_early) stranger.change = change;
    if ((choices & 64) != 0)
        stranger.rephrase = [&](Bytes& said, ngtcp2_encryption_level& level) {
            rephrase(script, said, level);
        };

    std::optional<async::Running<Result<std::shared_ptr<Connection>, End>>> dialling;
    if (dials) {
        stranger.dial();
    } else {
        dialling.emplace(endpoint.dial(stranger.identity.key(), {MemoryNetwork::address(1)}));
        co_await async::sleep(1ms);
        const auto first = ports[0]->receive();
        if (!first || !stranger.accept(first->bytes)) co_return;
    }
    co_await stranger.talk(*ports[0], address, 5ms);

    std::shared_ptr<Connection> connection;
    if (dials) {
        const auto accepted = co_await async::with_timeout(0s, endpoint.accept());
        connection = accepted.value_or(nullptr);
        if (connection && (choices & 8) != 0) connection->admit();
    } else if (const auto dialled = co_await async::with_timeout(0s, *dialling)) {
        connection = dialled->value_or(nullptr);
    }
    async::TaskSet<> users;
    if (connection) users.spawn(use(connection));

    stranger.change = change;
    std::int64_t stream = -1;
    ngtcp2_conn_open_bidi_stream(stranger.connection, &stream, nullptr);
    while (!script.is_over()) {
        const std::uint8_t next = script.next();
        Port& port = *ports[next % 2];
        const ByteView packet = stranger.next_packet(stream, 400);
        if (packet.empty()) break;
        port.send({address, packet, packet.size()});
        co_await stranger.talk(port, address, std::chrono::milliseconds(1 + next / 8));
    }
    stranger.change = nullptr;
    co_await async::sleep(1s);  // for what comes later
    if (connection) connection->close(0, "");
    co_await async::sleep(5s);
}

}  // namespace
}  // namespace pelisto::quic

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace pelisto;
    async::Loop loop(async::Loop::Time::Virtual);
    quic::testing::MemoryNetwork network;
    const std::array ports{network.join(1).port, network.join(3).port};
    quic::Endpoint endpoint(quic::testing::seed(2), network.join(2), "test/1");
    loop.run(quic::meet(endpoint, ports, quic::Script({data, size})));
    return 0;
}
