#pragma once

#include "async/channel.h"
#include "async/task.h"
#include "base/time.h"
#include "engine/account_context.h"
#include "engine/error.h"
#include "link/link_session.h"
#include "model/ids.h"

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>

namespace pelisto::fleet {

// Makes this device ring, so that a person finds it, or stops that. Empty where it can't.
using RingAction = std::function<async::Task<engine::EngineResult<void>>(bool ringing)>;

// What has been carried out of the commands that other devices left for this one. Outlives the worker, which
// may fail and start again, so that nothing happens twice.
struct CommandReceipts {
    struct Receipt {
        std::optional<model::DeviceId> peer;  // to which it made a link
        Timestamp expire_at;                  // of the command, and so of its receipt
        bool acked = false;                   // the command has been deleted
    };
    std::map<std::string, Receipt> receipts;  // by the commands' identifiers

    // When the latest command to ring or to be quiet was given, and its identifier. Earlier ones are void.
    std::optional<std::pair<Timestamp, std::string>> last_ring;
};

// Has one command carried out at once, or asks how it ended: with a lease on the link that it made, or null.
struct CommandRequest {
    std::string command_id;
    async::Reply<engine::EngineResult<link::LinkLease>> reply;
};

// Carries out the commands that other devices leave for this one in the cloud, each once, and deletes them.
// One that fails is tried again until it expires. Ends only with a failure. One worker at a time.
async::Task<engine::EngineResult<void>> run_commands(engine::AccountContext account, RingAction ring,
                                                     CommandReceipts& receipts,
                                                     async::Receiver<CommandRequest>& requests);

}  // namespace pelisto::fleet
