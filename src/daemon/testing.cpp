/*
 * Lets tests run the daemon against a small cloud, a test folder and secrets held in a map. A
 * Device keeps what lasts between runs, and its start() puts a new offline account and cloud
 * session over that same data. session_of() starts the device and wires the parts into a session,
 * and a DaemonRun puts a daemon on top, whose state document after() reads. The device should
 * outlive its runs, as they share its folder, store and keyring.
 */
#include "daemon/testing.h"

#include "base/json.h"
#include "daemon/consent.h"

namespace pelisto::daemon::testing {

Result<std::optional<std::string>, platform::ProtectionError> MemoryKeyring::read(const std::string& name) {
    const auto found = secrets.find(name);
    // An unknown name is a success without a value, not an error, so callers can tell "nothing
    // kept yet" from a keyring that fails.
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

DesktopSession session_of(Device& device) {
    // The constructor has started the device already. This second start gives the session an
    // offline account object of its own over the same files and keys.
    device.start();
    const auto http = std::make_shared<cloud::testing::DirectTransport>(device.cloud.cloud);
    return {.device = {.id = model::device_id(1), .fields = {.name = "Masa", .app_version = "1.0.0"}},
            .ports = {.inventory = fleet::InventoryCache(device.folder.path())},
            .http = http,
            .cloud = {model::device_id(1), cloud::testing::small_cloud_config(), http, device.cloud.store,
                      device.offline},
            .offline = device.offline};
}

DaemonRun::DaemonRun(const Device& device, engine::EngineResult<DesktopSession> session)
    : daemon(std::move(session), device.folder / "preferences.json", std::make_shared<DesktopConsent>(),
             device.folder / "pelisto.sock") {}

async::Task<std::string> DaemonRun::after(Duration time, std::vector<std::string_view> keys) const {
    co_await async::sleep(time);
    json::Value value = json::write_tree(handle.document.get()).value();
    for (const std::string_view key : keys) {
        const json::Value* member = value.find(key);
        // `member` points into `value`, so it is copied into a temporary before `value` is
        // overwritten. A missing key leaves a default Value.
        value = member ? json::Value(*member) : json::Value();
    }
    co_return json::write_text(value).value();
}

}  // namespace pelisto::daemon::testing
