#pragma once

#include "async/async.h"
#include "engine/consent.h"
#include "link/data_stream.h"
#include "link/link_session.h"
#include "model/ids.h"
#include "platform/socket_address.h"
#include "terminal/terminal_admin.h"

#include <functional>
#include <memory>
#include <string>

namespace pelisto::terminal {

// Asks the person at this device whether this one may have a terminal. Dropping the task takes the question
// back.
using AskConsent =
    std::function<async::Task<engine::ConsentAnswer>(model::DeviceId peer, std::string peer_name)>;

// One way from a peer to the secure shell's server of this machine: the person allows it, the server is
// connected with, the peer opens its stream, and bytes flow until one side has enough. The peer and the
// person see each step.
struct SessionTask {
    // Whatever it holds is free when this ends.
    static async::Task<> serve(SessionTask session);

    std::string id;
    async::Semaphore::Permit permit;
    std::shared_ptr<link::PeerLink> link;
    std::string peer_name;
    async::CancelToken stop_token;
    async::Answer<link::DataStream> data;
    LocalSession local;
    AskConsent consent;
    async::Semaphore& questions;  // of this peer: one at a time
    platform::SocketAddress ssh_server;
};

}  // namespace pelisto::terminal
