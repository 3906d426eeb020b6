/*
 * Builds what a daemon needs on this machine and keeps the device record in step with it.
 * desktop() comes first and gives a session with links, battery, cloud and offline account; the
 * other methods then add features or take them out. Those that change the capabilities work on a
 * copy of the record, pass it through DeviceRecord::make and put it back only if it is valid.
 * restrict_to() belongs at the end, because a feature added after it would not be filtered.
 */
#include "daemon/desktop_session.h"

#include "base/file.h"
#include "base/log.h"
#include "cloud/desktop_refresh_token_store.h"
#include "cloud/http_client.h"
#include "fleet/accessory_helper.h"
#include "fleet/host_battery.h"
#include "link/open_links.h"
#include "platform/link_key.h"

#include <utility>

namespace pelisto::daemon {

using engine::EngineError;
using engine::EngineResult;
using model::KnownCapability;

namespace {

// What this device tells of itself is what it does.
void offer(model::DeviceRecord& device, KnownCapability capability, bool offered) {
    // Both branches give the same result however often they run. Callers can therefore pass a
    // condition and override whatever the record claimed before.
    if (offered) {
        device.fields.capabilities.insert(capability);
    } else {
        device.fields.capabilities.erase(capability);
    }
}

}  // namespace

EngineResult<DesktopSession> DesktopSession::desktop(const model::DeviceRecord& device,
                                                     cloud::FirebaseConfig firebase, std::string_view profile,
                                                     const std::filesystem::path& data_folder,
                                                     std::uint32_t protocol_version,
                                                     const std::string& relay) {
    // Checked before the keyring and the links are set up, so a wrong version has no effects at
    // all.
    if (protocol_version == 0) {
        return std::unexpected(EngineError::LocalSetup("invalid link protocol version"));
    }
    // One keyring serves the link keys, the refresh tokens and, through the session, the Google
    // sign-in later on.
    const auto keyring = std::make_shared<platform::Keyring>();
    const auto keys = platform::platform_key_store(data_folder, keyring);
    fleet::FleetPorts ports{.links = link::open_links({.keys = keys,
                                                       .peers = data_folder / "peers",
                                                       .protocol_version = protocol_version,
                                                       .relay = relay}),
                            .battery = fleet::detect_host_battery(),
                            .accessories = fleet::detect_accessories(device.id),
                            .inventory = fleet::InventoryCache(data_folder / "peers")};
    // The ports decide, not the configuration: without a battery found, battery reports are taken
    // out even if `device` lists them. This has to happen before the ports are moved into the
    // session.
    model::DeviceRecord offering = device;
    offer(offering, model::kBatteryReport, ports.battery != nullptr);
    offer(offering, "battery.accessories", ports.accessories != nullptr);
    // make() checks the whole record, so an empty device name is also reported with the message
    // about the battery.
    const auto record = model::DeviceRecord::make(offering.id, std::move(offering.fields));
    if (!record) return std::unexpected(EngineError::LocalSetup("invalid battery capability"));

    auto tokens = cloud::DesktopRefreshTokenStore::for_firebase(firebase, profile, keyring);
    if (!tokens) return std::unexpected(tokens.error());
    auto http = cloud::http_client();
    // Comes after the checks of the record and the profile, so that a refused setup leaves no
    // folder behind.
    if (!make_folder(data_folder / "peers")) {
        return std::unexpected(EngineError::LocalSetup("Cannot create desktop peer cache directory"));
    }
    // It works on the same token store as the cloud services, which get this very object as well.
    const auto offline = std::make_shared<OfflineAccount>(*tokens, keys, data_folder / "offline-account.json",
                                                          std::string(profile), record->id);
    return DesktopSession{
        .device = *record,
        .ports = std::move(ports),
        .keyring = keyring,
        .http = http,
        .cloud = cloud::CloudServices(record->id, std::move(firebase), http, *tokens, offline),
        .offline = offline};
}

EngineResult<void> DesktopSession::enable_google_sign_in(std::string_view profile,
                                                         std::string_view client_json) {
    // The steps that can fail work on local values, and google_sign_in is set last. A failure thus
    // leaves an earlier sign-in in place.
    auto client = cloud::InstalledGoogleClient::from_json(client_json, cloud.auth->config());
    if (!client) return std::unexpected(client.error());
    auto tokens = cloud::DesktopRefreshTokenStore::for_google(*client, profile, keyring);
    if (!tokens) return std::unexpected(tokens.error());
    google_sign_in =
        std::make_shared<cloud::DesktopGoogleSignIn>(*std::move(client), *tokens, cloud.auth, http);
    return {};
}

EngineResult<void> DesktopSession::enable_terminal(std::shared_ptr<DesktopConsent> consent,
                                                   std::optional<platform::SocketAddress> ssh_server) {
    // No server at all is allowed: this device then reaches others but is not a host itself.
    const bool is_elsewhere = ssh_server && !ssh_server->is_loopback();
    if (is_elsewhere) {
        log::error("pelisto_desktop_platform::daemon", "ssh_server has to be a loopback address",
                   {{"address", ssh_server->text()}});
    }
    // `terminals` also marks that this has been done. A second call is refused whatever its
    // arguments are, or the feature would be added twice.
    if (terminals || is_elsewhere) {
        return std::unexpected(EngineError::LocalSetup("invalid or duplicate desktop terminal setup"));
    }
    model::DeviceRecord offering = device;
    offer(offering, kTerminalClient, true);
    // Being a host takes both a server and somebody to ask. With a loopback server but a null
    // `consent`, only the client is offered.
    offer(offering, kTerminalHost, ssh_server && consent);
    auto record = model::DeviceRecord::make(offering.id, std::move(offering.fields));
    if (!record) return std::unexpected(EngineError::LocalSetup("invalid terminal capability"));
    device = *std::move(record);
    // Has to be filled before the next line, which hands its content to the feature.
    terminals.emplace();
    ports.features.push_back(serve_terminals(*terminals, std::move(consent), ssh_server));
    return {};
}

EngineResult<void> DesktopSession::show_folders(std::vector<folders::MountSelection> selections) {
    const auto bookmarks = std::make_shared<folders::Bookmarks>(folders::Bookmarks::usual_file());
    auto feature = folders::show_folders(device.id, std::move(selections), bookmarks);
    if (!feature) return failure(feature);
    model::DeviceRecord linked = device;
    // The folders are on other devices, so the record has to offer links even if it did not
    // before.
    offer(linked, model::kPeerLink, true);
    auto record = model::DeviceRecord::make(linked.id, std::move(linked.fields));
    if (!record) return std::unexpected(EngineError::LocalSetup("invalid Windows folder device"));
    device = *std::move(record);
    ports.features.push_back(*std::move(feature));
    return {};
}

EngineResult<void> DesktopSession::restrict_to(ui_core::ReleaseProfile profile) {
    // Set before anything is checked, so a failure further down leaves a session that is partly
    // changed.
    release_profile = profile;
    model::DeviceRecord allowed = device;
    allowed.fields.capabilities =
        ui_core::filter_capabilities(profile, std::move(allowed.fields.capabilities));
    // Taking capabilities out of the record would not stop the engines, so their ports go too. The
    // features are cleared before the terminals that one of them was made from.
    if (!ui_core::runs_sync_engines(profile)) {
        ports.links = nullptr;
        ports.features.clear();
        terminals.reset();
        communication.reset();
    }
    // After the block above, since that may have just removed the links. These lines only take
    // away: a wider profile in a later call does not bring back what an earlier one removed.
    if (!ports.links) offer(allowed, model::kPeerLink, false);
    if (!ports.alerts) offer(allowed, "battery.alerts", false);
    auto record = model::DeviceRecord::make(allowed.id, std::move(allowed.fields));
    if (!record) return std::unexpected(EngineError::LocalSetup("invalid edition capabilities"));
    device = *std::move(record);
    return {};
}

}  // namespace pelisto::daemon
