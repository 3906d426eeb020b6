/*
 * Builds the services that one daemon session shares, and then extends or narrows that session.
 * desktop() makes one keyring, one token store, one HTTP client and one offline account, and hands
 * the same objects to the cloud services. enable_google_sign_in builds on the keyring, HTTP client
 * and cloud configuration of a finished session, and restrict_to replaces its device record. A
 * step that fails returns its error at once.
 */
#include "daemon/session.h"

#include "base/file.h"
#include "cloud/desktop_refresh_token_store.h"
#include "cloud/http_client.h"
#include "platform/link_key.h"

#include <initializer_list>
#include <utility>

namespace pelisto::daemon {

using engine::EngineError;
using engine::EngineResult;
using model::KnownCapability;

namespace {

// Works on a copy of the fields, so the caller's record stays as it is. A capability that the
// device doesn't have is no error. The id is kept, and make has the last word on whether the new
// fields are valid.
Result<model::DeviceRecord, model::ValidationError> without(
    const model::DeviceRecord& device, std::initializer_list<KnownCapability> capabilities) {
    model::DeviceFields fields = device.fields;
    std::erase_if(fields.capabilities, [&](const model::Capability& each) {
        return std::ranges::any_of(capabilities, [&](KnownCapability gone) { return each == gone; });
    });
    return model::DeviceRecord::make(device.id, std::move(fields));
}

}  // namespace

EngineResult<Session> Session::desktop(const model::DeviceRecord& device, cloud::FirebaseConfig firebase,
                                       std::string_view profile, const std::filesystem::path& data_folder,
                                       std::uint32_t protocol_version) {
    if (protocol_version == 0) {
        return std::unexpected(EngineError::LocalSetup("invalid link protocol version"));
    }
    // Nothing reads the batteries of this machine and its accessories.
    auto record = without(device, {model::kBatteryReport, "battery.accessories"});
    if (!record) return std::unexpected(EngineError::LocalSetup("invalid battery capability"));

    const auto keyring = std::make_shared<platform::Keyring>();
    // Reads firebase, which is moved into the cloud services at the end, so this has to come
    // before that.
    auto tokens = cloud::DesktopRefreshTokenStore::for_firebase(firebase, profile, keyring);
    if (!tokens) return std::unexpected(tokens.error());
    auto http = cloud::http_client();
    if (!make_folder(data_folder / "peers")) {
        return std::unexpected(EngineError::LocalSetup("Cannot create desktop peer cache directory"));
    }
    const auto offline = std::make_shared<OfflineAccount>(
        *tokens, platform::platform_key_store(data_folder, keyring), data_folder / "offline-account.json",
        std::string(profile), record->id);
    // The cloud services and the session share the offline account, so what one changes in it the
    // other sees.
    return Session{.device = *record,
                   .keyring = keyring,
                   .http = http,
                   .cloud = cloud::CloudServices(record->id, std::move(firebase), http, *tokens, offline),
                   .offline = offline};
}

// Needs a session from desktop(), since it reads cloud.auth, keyring and http. google_sign_in is
// set only when both the client JSON and the token store have worked; after a failure it is what
// it was before.
EngineResult<void> Session::enable_google_sign_in(std::string_view profile, std::string_view client_json) {
    auto client = cloud::InstalledGoogleClient::from_json(client_json, cloud.auth->config());
    if (!client) return std::unexpected(client.error());
    auto tokens = cloud::DesktopRefreshTokenStore::for_google(*client, profile, keyring);
    if (!tokens) return std::unexpected(tokens.error());
    google_sign_in =
        std::make_shared<cloud::DesktopGoogleSignIn>(*std::move(client), *tokens, cloud.auth, http);
    return {};
}

EngineResult<void> Session::restrict_to(ui_core::ReleaseProfile profile) {
    release_profile = profile;
    // The filter and the removal below work on this copy, and device is replaced only by a record
    // that make has accepted. Its id stays the same, as it must: desktop() has already given that
    // id to the cloud services and the offline account.
    model::DeviceRecord allowed = device;
    allowed.fields.capabilities =
        ui_core::filter_capabilities(profile, std::move(allowed.fields.capabilities));
    // Without links to other devices and without somebody to show alerts.
    auto record = without(allowed, {model::kPeerLink, "battery.alerts"});
    if (!record) return std::unexpected(EngineError::LocalSetup("invalid edition capabilities"));
    device = *std::move(record);
    return {};
}

}  // namespace pelisto::daemon
