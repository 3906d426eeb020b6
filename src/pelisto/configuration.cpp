/*
 * Reads desktop.json into a `Configuration` and refuses what can't be used. `load_configuration`
 * takes the text through fixed stages: the JSON table decodes it, this program's version replaces
 * the stored one, installed files replace paths, and `fault_of` checks the result. The check has
 * to come last, because an installed file can replace a path that would fail it. Details of a
 * fault go to the log, while the returned error stays general.
 */
#include "pelisto/configuration.h"

#include "base/file.h"
#include "base/json.h"
#include "base/log.h"
#include "pelisto/installation.h"
#include "pelisto/version.h"

#include <algorithm>

// Has to stand before `json_table`, whose path fields need this specialization. A path is taken as
// written: a relative or empty one passes here and is left to `fault_of`.
template <>
struct pelisto::json::CodecOf<std::filesystem::path> {
    static bool read(Reader& in, const Value& value, void* to) {
        std::string text;
        if (!in.read(value, text)) return false;
        *static_cast<std::filesystem::path*>(to) = text;
        return true;
    }
    static bool write(Error&, const void* from, Value& to) {
        to = static_cast<const std::filesystem::path*>(from)->string();
        return true;
    }
    static constexpr Codec codec{read, write};
};

namespace pelisto::program {

using json::defaulted;
using json::field;

// Fields marked `defaulted` may be left out and keep the member's initial value, such as false for
// `receive_terminal`. Unknown names are refused, so a misspelled field fails the load instead of
// being ignored.
constinit const json::Record Configuration::json_table{
    "Configuration",
    {field<&Configuration::device>("device"), field<&Configuration::firebase_config>("firebase_config"),
     field<&Configuration::google_oauth_config>("google_oauth_config"),
     field<&Configuration::profile>("profile"), field<&Configuration::protocol_version>("protocol_version"),
     field<&Configuration::receive_terminal>("receive_terminal", defaulted),
     field<&Configuration::ssh_server>("ssh_server"),
     field<&Configuration::folder_mounts>("folder_mounts", defaulted),
     field<&Configuration::ui_executable>("ui_executable"), field<&Configuration::edition>("edition")},
    json::refuse_unknown | json::only_object};

namespace {

using engine::EngineError;

// 1,048,576 bytes, the bound given to `read_file`.
constexpr std::size_t kLargestFile = 1 << 20;

// The file name decides: `/old/firebase-web-config.json` gives way to the installed file,
// `/own.json` stays. If nothing is installed under the name, the path of the cloud file stays as
// it was.
void use_installed_files(Configuration& configuration, const std::filesystem::path& installation) {
    if (configuration.firebase_config.filename() == kCloudFile) {
        if (auto installed = file_in(installation, kCloudFile)) configuration.firebase_config = *installed;
    }
    auto& sign_in = configuration.google_oauth_config;
    // A file under another name is kept. A missing entry goes on and can be filled from the
    // installation.
    if (sign_in && sign_in->filename() != kSignInFile) return;
    if (auto installed = file_in(installation, kSignInFile)) {
        sign_in = std::move(installed);
    } else if (sign_in && !is_file(*sign_in)) {
        // Neither the installed nor the told file is there, so the configuration loads as one
        // without sign-in.
        sign_in.reset();
    }
}

// What can't be used, for whoever has written it; empty where all can.
std::string_view fault_of(const Configuration& configuration) {
    // Taking an optional lets one check serve both kinds of member. An absent path isn't relative
    // and passes.
    const auto is_relative = [](const std::optional<std::filesystem::path>& path) {
        return path && !path->is_absolute();
    };
    if (configuration.device.fields.platform != model::kOwnPlatform) return "`platform` has to be `WINDOWS`";
    if (configuration.device.fields.revoked) return "`revoked` has to be false";
    if (is_relative(configuration.firebase_config)) return "`firebase_config` has to be an absolute path";
    if (is_relative(configuration.ui_executable)) return "`ui_executable` has to be an absolute path";
    if (is_relative(configuration.google_oauth_config))
        return "`google_oauth_config` has to be an absolute path";
    // The reverse is fine: `receive_terminal` may be true without an `ssh_server`.
    if (configuration.ssh_server && !configuration.receive_terminal) {
        return "`ssh_server` needs `receive_terminal`: true";
    }
    return {};
}

}  // namespace

engine::EngineResult<Configuration> load_configuration(
    const std::filesystem::path& data_folder, const std::optional<std::filesystem::path>& installation) {
    const auto text = read_file(data_folder / kConfigurationFile, kLargestFile);
    if (!text) return std::unexpected(EngineError::LocalSetup("desktop.json cannot be opened"));
    auto configuration = json::read_text<Configuration>(*text);
    if (!configuration) {
        // `path` is empty where the error has no place in the tree, as for a syntax error, and the
        // message then stands alone.
        const auto& [message, path] = configuration.error();
        log::error("pelisto", "desktop.json is invalid",
                   {{"error", path.empty() ? message : path + ": " + message}});
        return std::unexpected(EngineError::LocalSetup("desktop.json is invalid"));
    }
    configuration->device.fields.app_version = kVersion;  // the file has that of the first set-up
    if (installation) use_installed_files(*configuration, *installation);
    if (const std::string_view fault = fault_of(*configuration); !fault.empty()) {
        log::error("pelisto", "desktop.json can't be used", {{"error", fault}});
        return std::unexpected(EngineError::LocalSetup("invalid device or executable configuration"));
    }
    return std::move(*configuration);
}

}  // namespace pelisto::program
