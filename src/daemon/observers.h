#pragma once

#include "async/async.h"
#include "base/json.h"
#include "daemon/controller.h"
#include "daemon/sign_in.h"
#include "engine/supervisor.h"

#include <memory>
#include <optional>
#include <string>

namespace pelisto::daemon {

// Keeps the state document: the one JSON object that tells the desktop application, the tray and status bars
// all that they show.
struct Observers {
    async::WatchReader<engine::FeatureSupervisor::Health> features;  // of the daemon
    std::optional<async::WatchReader<SignIn::Status>> sign_in;       // none without a client for it
    std::optional<std::string> message;                              // why there is no fleet

    // Makes the document anew whenever one of its sources changes, and every 2 seconds; publishes it if it
    // differs. Never ends by itself.
    async::Task<> run(std::shared_ptr<const Controller> controller, async::Watch<json::Value>& document);
};

}  // namespace pelisto::daemon
