#pragma once

#include "cloud/cloud_services.h"
#include "cloud/desktop_google_sign_in.h"
#include "communication/communication_engine.h"
#include "daemon/offline_account.h"
#include "daemon/terminals.h"
#include "engine/error.h"
#include "fleet/fleet_engine.h"
#include "folders/mounts.h"
#include "model/device.h"
#include "platform/keyring.h"
#include "ui-core/release_profile.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::daemon {

// What the daemon needs to run this machine as a member of a fleet. The program's entry builds it from the
// configuration, step by step; nothing in it runs by itself.
struct DesktopSession {
    // `profile` names a set of credentials in the person's keyring. The protocol version is that of the links
    // to other devices, from 1 on; the relay, KEY@HOST:PORT, carries them where there is no other way.
    static engine::EngineResult<DesktopSession> desktop(const model::DeviceRecord& device,
                                                        cloud::FirebaseConfig firebase,
                                                        std::string_view profile,
                                                        const std::filesystem::path& data_folder,
                                                        std::uint32_t protocol_version,
                                                        const std::string& relay = {});

    // Lets people sign in with their browser. Takes the provider's file for desktop applications; a failure
    // changes nothing.
    engine::EngineResult<void> enable_google_sign_in(std::string_view profile, std::string_view client_json);

    // Lets people reach the secure shells of other devices from here. Others reach the server of this machine
    // where there is one, and somebody who is asked. Once.
    engine::EngineResult<void> enable_terminal(std::shared_ptr<DesktopConsent> consent,
                                               std::optional<platform::SocketAddress> ssh_server);

    // Shows folders of other devices on this one, for as long as somebody is signed in. After a failure the
    // session is of no use.
    engine::EngineResult<void> show_folders(std::vector<folders::MountSelection> selections);

    // Takes out what a release does not have. After a failure the session is of no use.
    engine::EngineResult<void> restrict_to(ui_core::ReleaseProfile profile);

    model::DeviceRecord device;  // tells of itself only what this session really does
    fleet::FleetPorts ports;
    std::shared_ptr<platform::Keyring> keyring;
    std::shared_ptr<cloud::HttpTransport> http;
    cloud::CloudServices cloud;
    std::shared_ptr<OfflineAccount> offline;
    std::shared_ptr<cloud::DesktopGoogleSignIn> google_sign_in;      // null without a client for it
    std::optional<Terminals> terminals;                              // once they are enabled
    std::optional<communication::CommunicationPorts> communication;  // none: no calls, messages and codes
    std::optional<std::string> privacy_policy;                       // its address
    ui_core::ReleaseProfile release_profile = ui_core::ReleaseProfile::BatteryV1;
};

}  // namespace pelisto::daemon
