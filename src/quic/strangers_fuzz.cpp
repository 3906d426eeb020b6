#include "quic/endpoint.h"
#include "quic/testing.h"

#include <cstdio>
#include <cstdlib>

// All that a stranger can send before anybody knows who he is: what he calls to everybody, what he shows as
// his key, and any datagram at all.
namespace pelisto::quic {
namespace {

void require(bool holds, const char* what) {
    if (holds) return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

async::Task<> hear(Network from, ByteView datagram) {
    from.port->send({testing::MemoryNetwork::address(2), datagram, datagram.size()});
    from.neighbourhood->send(datagram);
    for (int i = 0; i < 3; ++i) co_await async::yield();
    while (from.port->receive() || from.neighbourhood->receive()) {
    }  // the answers
}

void try_endpoint(ByteView datagram) {
    static async::Loop loop(async::Loop::Time::Virtual);
    static testing::MemoryNetwork network;
    static const Network stranger = network.join(1);
    static Endpoint endpoint(testing::seed(2), network.join(2), "test/1");
    loop.run(hear(stranger, datagram));
    // The same behind the first bytes of somebody's first packet, which has to be this long.
    Bytes first{0xc3, 0, 0, 0, 1};
    first.insert(first.end(), datagram.begin(), datagram.end());
    first.resize(std::max<std::size_t>(first.size(), 1'200));
    loop.run(hear(stranger, first));
    require(endpoint.connections() <= 32, "one stranger holds too many places");
}

}  // namespace
}  // namespace pelisto::quic

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace pelisto;
    const ByteView bytes(data, size);
    if (const auto heard = quic::Announcement::read(bytes))
        quic::require(std::ranges::equal(heard->bytes(), bytes), "an announcement is not what was sent");
    if (const auto key = quic::read_raw_key(bytes))
        quic::require(std::ranges::equal(*key, bytes.last(key->size())), "a key is not what was shown");
    if (size > 0) quic::try_endpoint(bytes);
    return 0;
}
