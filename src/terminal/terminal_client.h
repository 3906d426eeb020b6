#pragma once

#include "async/task_set.h"
#include "engine/files_error.h"
#include "link/data_stream.h"
#include "link/link_router.h"
#include "link/link_session.h"

#include <memory>

namespace pelisto::terminal {

// Asks a peer for a way to its secure shell's server, and waits until the person there has allowed it: 45
// seconds at most. `answers` is a route on this link, claimed before. The peer's end closes with the stream.
// Who gives up before that asks in vain: one of the `withdrawals` then tells the peer, whose person need not
// answer any more.
async::Task<engine::files::EngineResult<link::DataStream>> open(std::shared_ptr<link::PeerLink> link,
                                                                link::RouteReader& answers,
                                                                async::TaskSet<>& withdrawals);

}  // namespace pelisto::terminal
