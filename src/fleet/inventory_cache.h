#pragma once

#include "async/blocking.h"
#include "base/result.h"
#include "model/device.h"

#include <filesystem>
#include <string>
#include <vector>

namespace pelisto::fleet {

// Keeps the device list that was last seen of each account in a folder, for when the cloud can't be reached.
// It works in the order of the calls, also when a caller has gone meanwhile; copies share that order. Errors
// are for the log, and none is worth stopping for.
class InventoryCache {
public:
    explicit InventoryCache(std::filesystem::path folder) : folder_(std::move(folder)) {}

    // Empty for an account without one.
    async::Task<Result<std::vector<model::DeviceRecord>, std::string>> load(std::string_view account) const;

    // The list that was kept last, of whichever account. Empty where there is none.
    async::Task<Result<std::vector<model::DeviceRecord>, std::string>> load_latest() const;

    // Without the devices' push tokens and places. After a failure the old list is still there.
    async::Task<Result<void, std::string>> store(std::string_view account,
                                                 std::vector<model::DeviceRecord> devices) const;

private:
    std::filesystem::path file_of(std::string_view account) const;

    std::filesystem::path folder_;
    async::BlockingOrder order_;
};

}  // namespace pelisto::fleet
