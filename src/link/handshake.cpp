/*
 * Sets up the control stream of a link and exchanges Hello on it. open_control comes first, and
 * the stream pair it returns is what greet talks through. Both take the role, because the two
 * sides act in opposite order: the dialler writes and then reads, while the acceptor reads, checks
 * and then answers. The first failure ends the exchange and goes back to the caller as a
 * LinkError.
 */
#include "link/handshake.h"

#include "link/data_stream.h"

#include <algorithm>

#include <pelisto/v1/session.pb.h>

namespace pelisto::link {
namespace {

v1::Hello hello_of(const LocalIdentity& local) {
    v1::Hello hello;
    hello.set_device_id(std::string(local.device_id.text()));
    hello.set_protocol_version(local.protocol_version);
    for (const model::Capability& capability : local.capabilities) hello.add_capabilities(capability.text());
    hello.set_app_version(local.app_version);
    return hello;
}

std::unexpected<LinkError> protocol(const char* text) {
    return std::unexpected(LinkError(LinkError::Protocol, text));
}

LinkResult<Greeting> check(proto::Envelope envelope, const LocalIdentity& local,
                           const model::DeviceId& peer) {
    // Looked for before Hello, so that a peer which declines the link is reported with its own
    // reason and not as a breach of protocol.
    if (const auto* goodbye = envelope.body.as<v1::Goodbye>())
        return std::unexpected(goodbye_error(goodbye_reason(goodbye->reason())));
    const auto* hello = envelope.body.as<v1::Hello>();
    if (!hello) return protocol("Expected Hello");
    // A peer that names another device than the expected one counts as Revoked, which callers can
    // tell from a Protocol error.
    if (hello->device_id() != peer.text()) return std::unexpected(LinkError(LinkError::Revoked));
    if (hello->protocol_version() == 0) return protocol("Invalid protocol version");
    // The lower of the two: 3 here and 2 there gives 2. Zero from the peer was refused above, so
    // the result is at least 1 as long as the local version is.
    const std::uint32_t version = std::min(local.protocol_version, hello->protocol_version());
    return Greeting{std::move(envelope), version};
}

}  // namespace

async::Task<LinkResult<ControlStream>> open_control(std::shared_ptr<quic::Connection> connection,
                                                    LinkRole role) {
    std::optional<quic::Stream> stream;
    if (role == LinkRole::Dialler) {
        auto opened = co_await connection->open(quic::Direction::Both);
        if (opened) stream = *std::move(opened);
    } else {
        stream = co_await connection->accept(quic::Direction::Both);
    }
    if (!stream) co_return std::unexpected(LinkError(LinkError::Transport, connection->end()->text()));
    stream->set_priority(kControlPriority);
    co_return ControlStream{ControlReader(*stream), ControlWriter(std::move(connection), *stream)};
}

async::Task<LinkResult<Greeting>> greet(ControlStream& control, const LocalIdentity& local,
                                        model::DeviceId peer, LinkRole role) {
    // The acceptor doesn't see the stream before something is written to it. If the dialler
    // listened first, both would wait for each other.
    if (role == LinkRole::Dialler) {
        auto said = co_await control.writer.write(hello_of(local));
        if (!said) co_return failure(said);
    }
    auto first = co_await control.reader.next();
    if (!first) co_return failure(first);
    auto greeting = check(*std::move(first), local, peer);
    // Sent after the check has passed, so a peer that was refused gets no Hello from the acceptor.
    if (greeting && role == LinkRole::Acceptor) {
        auto said = co_await control.writer.write(hello_of(local));
        if (!said) co_return failure(said);
    }
    co_return greeting;
}

}  // namespace pelisto::link
