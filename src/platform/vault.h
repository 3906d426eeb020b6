#pragma once

#include "base/result.h"

#include <optional>
#include <string>

// The person's keyring, by way of the desktop's Secret Service. Nothing of it is ever written elsewhere:
// where there is no such service, or the person keeps it locked, these calls fail. They wait for it, and for
// the person, so they are not for the thread of the loop.
namespace pelisto::platform {

struct VaultError {
    bool operator==(const VaultError&) const = default;
};

// Nothing where no entry has that name.
Result<std::optional<std::string>, VaultError> read_secret(const std::string& name);

// Replaces what was there.
Result<void, VaultError> write_secret(const std::string& name, const std::string& secret);

// Nothing there is a success, too.
Result<void, VaultError> remove_secret(const std::string& name);

}  // namespace pelisto::platform
