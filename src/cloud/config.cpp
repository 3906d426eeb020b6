/*
 * Works out the address of each service that the cloud code calls, from a project ID and an API
 * key. A web config is read and then goes through the same checks in create(). For emulators,
 * with_emulators() takes a finished config and returns a copy with the same project and key, in
 * which every address points to a local host.
 */
#include "cloud/config.h"

#include "base/json.h"
#include "base/text.h"
#include "cloud/services.h"

#include <utility>

namespace pelisto::cloud {
namespace {

struct WebConfig {
    std::string project_id;
    std::string api_key;
    static const json::Record json_table;
};
constinit const json::Record WebConfig::json_table{
    "WebConfig",
    {json::field<&WebConfig::project_id>("projectId"), json::field<&WebConfig::api_key>("apiKey")},
    json::only_object};

constexpr std::uint16_t kFunctionsEmulatorPort = 5001;

Url service(std::string_view host, std::string_view path) {
    return {.host = std::string(host), .path = std::string(path)};
}

// Keeps scheme, host and port, and replaces the path.
Url on_emulator(const Url& origin, std::string_view path) {
    Url url = origin;
    url.path = path;
    return url;
}

bool is_local(std::string_view host) {
    const bool is_ipv4 = host.find_first_not_of("0123456789.") == std::string_view::npos;
    return host == "localhost" || host == "::1" || host == "10.0.2.2" ||
           (is_ipv4 && host.starts_with("127."));
}

}  // namespace

CloudResult<FirebaseConfig> FirebaseConfig::create(std::string project_id, std::string api_key) {
    // The ID becomes part of a host name below, where a dot or a slash would lead to another host.
    constexpr std::string_view kProjectCharacters = "abcdefghijklmnopqrstuvwxyz0123456789-";
    if (project_id.empty() || project_id.find_first_not_of(kProjectCharacters) != std::string::npos ||
        trim(api_key).empty()) {
        return std::unexpected(CloudFailure::invalid_input("Firebase project ID or API key"));
    }
    // Has to come before the ID is moved from. Only the host is used later; parsing shows that the
    // ID gives a valid one.
    const auto functions = Url::parse("https://" + std::string(services::kFunctionsRegion) + "-" +
                                      project_id + std::string(services::kFunctionsHostSuffix));
    if (!functions) return std::unexpected(CloudFailure::invalid_input("Firebase project ID"));
    return FirebaseConfig{
        .project_id = std::move(project_id),
        .api_key = std::move(api_key),
        .identity_toolkit = service(services::kIdentityHost, "/v1/"),
        .secure_token = service(services::kSecureTokenHost, "/v1/token"),
        .firestore = service(services::kDocumentStoreHost, "/v1/"),
        .mint_watch_token = service(functions->host, "/mintWatchToken"),
        .delete_account = service(functions->host, "/deleteAccount"),
    };
}

CloudResult<FirebaseConfig> FirebaseConfig::from_web_config(std::string_view json) {
    auto config = json::read_text<WebConfig>(json);
    if (!config) return std::unexpected(CloudFailure::InvalidData);
    return create(std::move(config->project_id), std::move(config->api_key));
}

CloudResult<FirebaseConfig> FirebaseConfig::with_emulators(std::string_view auth_host,
                                                           std::string_view firestore_host) const {
    auto auth = emulator_origin(auth_host);
    if (!auth) return failure(auth);
    auto store = emulator_origin(firestore_host);
    if (!store) return failure(store);
    // There is no argument for the functions emulator: it is expected on the auth emulator's host.
    // With "localhost:9099" for auth, functions are at localhost:5001.
    Url functions = *auth;
    functions.port = kFunctionsEmulatorPort;
    // Project and region are in the path here, while the real service has them in its host name.
    const std::string function_path = "/" + project_id + "/" + std::string(services::kFunctionsRegion);

    FirebaseConfig config = *this;
    // The auth emulator serves both services from one origin and tells them apart by the host name
    // at the start of the path.
    config.identity_toolkit = on_emulator(*auth, "/" + std::string(services::kIdentityHost) + "/v1/");
    config.secure_token = on_emulator(*auth, "/" + std::string(services::kSecureTokenHost) + "/v1/token");
    config.firestore = on_emulator(*store, "/v1/");
    config.mint_watch_token = on_emulator(functions, function_path + "/mintWatchToken");
    config.delete_account = on_emulator(functions, function_path + "/deleteAccount");
    return config;
}

CloudResult<Url> emulator_origin(std::string_view host) {
    // Takes a bare host and port. "localhost:8080/x" is refused, since its target isn't "/", and
    // so is a host elsewhere, as the connection is plain HTTP.
    auto url = Url::parse("http://" + std::string(host));
    if (!url || url->target() != "/" || !is_local(url->host)) {
        return std::unexpected(CloudFailure::invalid_input("Firebase emulator host"));
    }
    return *std::move(url);
}

}  // namespace pelisto::cloud
