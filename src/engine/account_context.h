#pragma once

#include "model/device.h"

#include <string>

namespace pelisto::engine {

// The account that the fleet engine works for, while it does: what its features and the daemon act on.
struct AccountContext {
    std::string account;        // the identifier of its user
    model::DeviceRecord local;  // this device, as the account knows it

    bool operator==(const AccountContext&) const = default;
};

}  // namespace pelisto::engine
