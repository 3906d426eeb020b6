#pragma once

#include "async/async.h"
#include "base/testing.h"
#include "cloud/repository.h"
#include "link/link_session.h"
#include "model/device.h"
#include "tests/cloud/small_cloud.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::testing {

// Another device of Ada's, played in the test: a member of her account with links over the real network. Of
// two devices the one with the lower identifier connects the other one.
struct PlayedDevice {
    PlayedDevice(char digit, std::string name, model::CapabilitySet capabilities);

    // Signs in, and follows the account from then on.
    async::Task<> join(small_cloud::SmallCloud& cloud);

    model::DeviceRecord record;
    std::optional<cloud::FirestoreFleetRepository> account;
    std::shared_ptr<link::LinkSession> links;
    async::Watch<std::vector<model::DeviceRecord>> devices;

private:
    async::Task<> follow();
    std::optional<async::Running<void>> following_;
};

}  // namespace pelisto::testing
