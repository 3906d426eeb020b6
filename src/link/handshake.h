#pragma once

#include "link/control_stream.h"
#include "model/capability.h"
#include "model/ids.h"

#include <cstdint>
#include <memory>
#include <string>

namespace pelisto::link {

// What a device says of itself when a link begins.
struct LocalIdentity {
    model::DeviceId device_id;
    std::string app_version;
    model::CapabilitySet capabilities;
    std::uint32_t protocol_version = 0;  // the highest that it speaks, at least 1
};

// Both halves of a link's control stream.
struct ControlStream {
    ControlReader reader;
    ControlWriter writer;
};

// The device that dials opens the stream, and the peer learns of it with the first message.
enum class LinkRole : std::uint8_t { Dialler, Acceptor };
async::Task<LinkResult<ControlStream>> open_control(std::shared_ptr<quic::Connection> connection,
                                                    LinkRole role);

struct Greeting {
    proto::Envelope hello;               // the peer's
    std::uint32_t protocol_version = 0;  // that both speak
};

// Says hello and hears the peer's, who must call itself `peer`. The dialler speaks first.
async::Task<LinkResult<Greeting>> greet(ControlStream& control, const LocalIdentity& local,
                                        model::DeviceId peer, LinkRole role);

}  // namespace pelisto::link
