#pragma once

#include "async/pause.h"
#include "async/watch.h"
#include "cloud/repository.h"
#include "link/link_session.h"
#include "model/device.h"

#include <memory>
#include <string>
#include <vector>

namespace pelisto::engine {

// The account that the fleet engine works for, while it does: what its features and the daemon act on. Copies
// share everything but the reader's place.
struct AccountContext {
    std::string account;        // the identifier of its user
    model::DeviceRecord local;  // this device, as the account knows it
    cloud::FirestoreFleetRepository repository;
    async::WatchReader<std::vector<model::DeviceRecord>> devices;  // all of the account, this one among them
    std::shared_ptr<link::LinkSession> link;                       // null without links
    bool offline = false;        // nobody is signed in: it is the account of who was the last time
    async::Comeback comeback{};  // to pause with before trying again
    async::Instant since{};      // when the engine began to work for it
};

}  // namespace pelisto::engine
