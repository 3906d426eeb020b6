#pragma once

#include "async/task.h"
#include "base/digest.h"
#include "base/file.h"
#include "platform/protection.h"

#include <filesystem>
#include <memory>

namespace pelisto::platform {

// The long-lived key by which this installation is known to its peers, in a file of the data folder that only
// the same person on the same machine can read. It is made at the first call and never again: a file that
// can't be read is an error, since another key would silently be another device.
class LinkKeyStore {
public:
    LinkKeyStore(const std::filesystem::path& data_folder, std::shared_ptr<SecretKeeper> keeper,
                 RandomSource random = system_random);

    // The same for all who ask, also for two processes that begin at once.
    async::Task<Result<Ed25519Seed, ProtectionError>> load_or_create() const;

    // For those who may wait as long as the person takes, as within async::run_patiently.
    Result<Ed25519Seed, ProtectionError> load_or_create_now() const;

private:
    std::filesystem::path path_;
    std::shared_ptr<SecretKeeper> keeper_;
    RandomSource random_;
};

// Puts the key of the device that the folder belonged to aside, as "link.key.old", for a new one: others
// trust no key that two devices have.
FileResult retire_link_key(const std::filesystem::path& data_folder);

std::shared_ptr<const LinkKeyStore> platform_key_store(const std::filesystem::path& data_folder,
                                                       std::shared_ptr<SecretKeeper> keyring);

}  // namespace pelisto::platform
