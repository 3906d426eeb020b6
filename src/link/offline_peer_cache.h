#pragma once

#include "link/trusted_fleet.h"

#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

namespace pelisto::link {

// The fleet of one account in a file, signed with this device's own key: whoever can write the file still
// can't make this device trust anybody. All of it waits for the disk.
class OfflinePeerCache {
public:
    // The scope tells the account apart from others.
    static LinkResult<OfflinePeerCache> make(std::filesystem::path path, std::string scope);

    // No fleet at all where there is no file yet.
    LinkResult<std::vector<OfflinePeer>> load(const Ed25519PublicKey& own_key) const;

    LinkResult<void> write(const Ed25519Seed& own_key, const Fleet& fleet) const;

    // Removes the file, if there is one.
    Result<void, std::error_code> invalidate() const;

private:
    OfflinePeerCache(std::filesystem::path path, std::string scope)
        : path_(std::move(path)),
          scope_(std::move(scope)) {}

    std::filesystem::path path_;
    std::string scope_;
};

}  // namespace pelisto::link
