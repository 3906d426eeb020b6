#pragma once

#include "platform/protection.h"

#include <atomic>
#include <optional>
#include <string>

namespace pelisto::platform {

// The person's keyring, by way of the desktop's Secret Service. Nothing of it is ever written elsewhere:
// where there is no such service, or the person keeps it locked, these calls fail. They wait for it, and for
// the person, so they are for async::run_patiently.
//
// The person is asked to open a locked keyring. Once they have closed that window it does not come back by
// itself, since nobody knows what it wants from them.
class Keyring final : public SecretKeeper {
public:
    // Nothing where no entry has that name.
    Result<std::optional<std::string>, ProtectionError> read(const std::string& name) override;

    // Replaces what was there.
    Result<void, ProtectionError> keep(const std::string& name, const std::string& secret) override;

    // Nothing there is a success, too.
    Result<void, ProtectionError> remove(const std::string& name) override;

    // The person has just asked for something that needs the keyring: it may ask them again. For any thread.
    void ask_again() { is_left_locked_ = false; }

private:
    std::atomic<bool> is_left_locked_ = false;
};

}  // namespace pelisto::platform
