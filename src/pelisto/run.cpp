#include "pelisto/run.h"

#include "async/async.h"
#include "async/blocking.h"
#include "base/file.h"
#include "base/log.h"
#include "base/program.h"
#include "base/text.h"
#include "cloud/config.h"
#include "cloud/url.h"
#include "daemon/consent.h"
#include "daemon/desktop_daemon.h"
#include "folders/network_location.h"
#include "pelisto/desktop_entries.h"
#include "pelisto/installation.h"
#include "pelisto/version.h"
#include "pelisto/windows.h"
#include "platform/folder_lock.h"
#include "platform/local_socket.h"
#include "platform/signals.h"

#include <chrono>
#include <cstdlib>
#include <memory>
#include <utility>

namespace pelisto::program {
namespace {

using engine::EngineError;
using engine::EngineResult;

constexpr std::size_t kLargestFile = 1 << 20;
constexpr Duration kFarewell = std::chrono::seconds(1);  // to the other devices

// An empty one was meant to say something, so it counts.
std::optional<std::string> emulator_host(const char* variable) {
    const char* host = std::getenv(variable);
    if (host == nullptr || !is_utf8(host)) return std::nullopt;
    return host;
}

EngineResult<cloud::FirebaseConfig> cloud_configuration(const std::filesystem::path& path) {
    const auto text = read_file(path, kLargestFile);
    if (!text) return std::unexpected(EngineError::LocalSetup("Firebase configuration cannot be opened"));
    auto configuration = cloud::FirebaseConfig::from_web_config(*text);
    if (!configuration) return std::unexpected(EngineError(configuration.error()));

    const auto auth = emulator_host("FIREBASE_AUTH_EMULATOR_HOST");
    const auto firestore = emulator_host("FIRESTORE_EMULATOR_HOST");
    if (!auth && !firestore) return std::move(*configuration);
    if (!auth || !firestore) {
        return std::unexpected(EngineError::LocalSetup("Both Firebase emulator endpoints are required"));
    }
    auto emulated = configuration->with_emulators(*auth, *firestore);
    if (!emulated) return std::unexpected(EngineError(emulated.error()));
    return std::move(*emulated);
}

// What the maker has built in, unless whoever starts the program knows better.
std::string built_in(const char* variable, const char* value) {
    const char* better = std::getenv(variable);
    return better != nullptr ? better : value;
}

std::optional<std::string> privacy_policy() {
    std::string address = built_in("PELISTO_PRIVACY_URL", PELISTO_PRIVACY_URL);
    if (!cloud::Url::parse(address)) return std::nullopt;
    return address;
}

model::DeviceRecord without_blank_texts(model::DeviceRecord device) {
    model::DeviceFields& fields = device.fields;
    for (std::optional<std::string>* text : {&fields.manufacturer, &fields.model, &fields.os_version}) {
        if (*text && trim(**text).empty()) text->reset();
    }
    return device;
}

// Two daemons on one data folder would both sign in, as the same device. Whether this one has it now.
async::Task<bool> wait_for_folder(std::filesystem::path data_folder) {
    auto owning = platform::own_folder(data_folder);
    const auto first = co_await async::select(owning, platform::stop_signal());
    if (first.index() == 1) co_return false;
    const auto& owned = std::get<0>(first);
    if (!owned && owned.error() == std::errc::device_or_resource_busy) {
        log::info("pelisto", "Pelisto runs already");
        co_return false;
    }
    if (!owned) log::warn("pelisto", "Cannot lock the data folder", {{"error", owned.error().message()}});
    co_await async::run_blocking([data_folder, now = async::utc_now()] {
        folders::Bookmarks(folders::Bookmarks::usual_file()).remove_stale();
        remove_leftovers(data_folder, now);
    });
    co_return true;
}

}  // namespace

EngineResult<daemon::DesktopSession> open_session(const Configuration& configuration,
                                                  const std::filesystem::path& data_folder,
                                                  ui_core::ReleaseProfile profile,
                                                  std::shared_ptr<daemon::DesktopConsent> consent) {
    auto cloud = cloud_configuration(configuration.firebase_config);
    if (!cloud) return failure(cloud);
    auto session = daemon::DesktopSession::desktop(
        without_blank_texts(configuration.device), std::move(*cloud), configuration.profile, data_folder,
        configuration.protocol_version, built_in("PELISTO_RELAY", PELISTO_RELAY));
    if (!session) return session;
    session->release_profile = profile;
    session->privacy_policy = privacy_policy();
    if (configuration.google_oauth_config) {
        const auto client = read_file(*configuration.google_oauth_config, kLargestFile);
        if (!client) {
            return std::unexpected(
                EngineError::LocalSetup("Google OAuth client configuration cannot be read"));
        }
        auto enabled = session->enable_google_sign_in(configuration.profile, *client);
        if (!enabled) return failure(enabled);
    }
    if (!ui_core::runs_sync_engines(profile)) return session;
    // This machine has no telephone and no notifications of its own to share, but may show those of others.
    session->communication = {.telephony_control = true};
    if (!configuration.receive_terminal) consent = nullptr;
    const auto enabled = session->enable_terminal(std::move(consent), configuration.ssh_server);
    if (!enabled) print_failure("Terminal başlatılamadı. " + enabled.error().text());
    if (!configuration.folder_mounts.empty()) {
        auto shown = session->show_folders(configuration.folder_mounts);
        if (!shown) return failure(shown);
    }
    return session;
}

async::Task<> run(std::filesystem::path data_folder, std::optional<std::filesystem::path> installation,
                  ui_core::ReleaseProfile profile) {
    log::info("pelisto", "Pelisto starts", {{"version", kVersion}, {"commit", kCommit}});
    const bool is_ours = co_await wait_for_folder(data_folder);
    if (!is_ours) co_return;
    const auto configuration = load_configuration(data_folder, installation);
    std::optional<std::filesystem::path> desktop_application;
    if (configuration) {
        desktop_application = configuration->ui_executable;
        if (!desktop_application) desktop_application = default_ui_executable();
    } else {
        print_failure("Masaüstü oturumu başlatılamadı. " + configuration.error().text());
    }
    const auto consent = std::make_shared<daemon::DesktopConsent>();
    EngineResult<daemon::DesktopSession> session =
        configuration ? open_session(*configuration, data_folder, profile, consent)
                      : std::unexpected(configuration.error());

    daemon::DesktopDaemon daemon(std::move(session), data_folder / "preferences.json", consent,
                                 platform::local_socket_path(),
                                 install_dir().value_or(std::filesystem::path()) / kIconFile);
    async::Task<> serving = daemon.run();
    async::Task<> showing = windows(daemon.handle().ui_requests, std::move(desktop_application));
    const auto first = co_await async::select_fair(serving, showing, platform::stop_signal());
    if (const auto* stop = std::get_if<2>(&first); stop != nullptr && !*stop) {
        log::warn("pelisto", "Cannot listen for desktop shutdown", {{"error", stop->error().message()}});
    }

    daemon.shutdown_token().cancel();
    showing.reset();  // the windows close before the daemon that they speak with
    if (first.index() != 0) co_await async::with_timeout(kFarewell, serving);
}

}  // namespace pelisto::program
