#include "daemon/testing.h"

namespace pelisto::daemon::testing {

Result<std::optional<std::string>, platform::ProtectionError> MemoryKeyring::read(const std::string& name) {
    const auto found = secrets.find(name);
    return found == secrets.end() ? std::nullopt : std::optional(found->second);
}

Result<void, platform::ProtectionError> MemoryKeyring::keep(const std::string& name,
                                                            const std::string& secret) {
    secrets[name] = secret;
    return {};
}

Result<void, platform::ProtectionError> MemoryKeyring::remove(const std::string& name) {
    secrets.erase(name);
    return {};
}

void Device::start(std::shared_ptr<OfflineAccount> its_offline) {
    offline = its_offline ? std::move(its_offline) : offline_account();
    cloud.memory = offline;
    cloud.session = cloud.start();
}

std::shared_ptr<OfflineAccount> Device::offline_account(const std::string& profile, int device) const {
    return std::make_shared<OfflineAccount>(
        cloud.store, std::make_shared<platform::LinkKeyStore>(folder.path(), keyring),
        folder / "offline-account.json", profile, model::device_id(device));
}

}  // namespace pelisto::daemon::testing
