#pragma once

#include "base/names.h"
#include "engine/account_feature.h"
#include "engine/error.h"
#include "folders/network_location.h"
#include "model/ids.h"

#include <memory>
#include <string>
#include <vector>

namespace pelisto::folders {

// A folder of another device that is shown on this one.
struct MountSelection {
    model::DeviceId device;
    std::string share;
    bool writable = false;

    bool operator==(const MountSelection&) const = default;
    static const json::Record json_table;
};

// Shows the folders for as long as the account is there. Each comes and goes with its device and troubles no
// other one. Fails where one of them is of this device, or two are of the same.
engine::EngineResult<engine::AccountFeature> show_folders(const model::DeviceId& local,
                                                          std::vector<MountSelection> selections,
                                                          std::shared_ptr<Bookmarks> bookmarks);

}  // namespace pelisto::folders
