#pragma once

#include "base/testing.h"
#include "cloud/testing.h"
#include "daemon/desktop_daemon.h"
#include "daemon/offline_account.h"
#include "model/ids_testing.h"

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::daemon::testing {

struct MemoryKeyring final : platform::SecretKeeper {
    Result<std::optional<std::string>, platform::ProtectionError> read(const std::string& name) override;
    Result<void, platform::ProtectionError> keep(const std::string& name, const std::string& secret) override;
    Result<void, platform::ProtectionError> remove(const std::string& name) override;

    std::map<std::string, std::string> secrets;
};

// A device with its data folder, its keyring and a small cloud, over several runs of the daemon.
struct Device {
    explicit Device(cloud::testing::Outside* outside = nullptr) : cloud(outside) { start(); }

    // What a new run has.
    void start(std::shared_ptr<OfflineAccount> its_offline = nullptr);
    std::shared_ptr<OfflineAccount> offline_account(const std::string& profile = "default",
                                                    int device = 1) const;

    pelisto::testing::TestFolder folder;
    std::shared_ptr<MemoryKeyring> keyring = std::make_shared<MemoryKeyring>();
    cloud::testing::TestSession cloud;
    std::shared_ptr<OfflineAccount> offline;
};

// The parts of a session, as the configuration would give them.
DesktopSession session_of(Device& device);

// One run of the daemon.
struct DaemonRun {
    DaemonRun(const Device& device, engine::EngineResult<DesktopSession> session);

    // What the state document says, after some time.
    async::Task<std::string> after(Duration time, std::vector<std::string_view> keys) const;

    DesktopDaemon daemon;
    DesktopHandle handle = daemon.handle();
    async::Running<void> running = async::start(daemon.run());
};

}  // namespace pelisto::daemon::testing
