/*
 * Reads the JSON of a Google desktop client and lets it through only if its id, secret and both
 * endpoints are acceptable. Text that cannot be read gives InvalidData; readable text with
 * unacceptable values gives the invalid input failure.
 */
#include "cloud/installed_client.h"

#include "base/json.h"
#include "base/text.h"
#include "cloud/services.h"

#include <algorithm>
#include <span>
#include <utility>

namespace pelisto::cloud {
namespace {

using json::field;

struct InstalledFields {
    std::string client_id;
    std::string client_secret;
    std::string auth_uri;
    std::string token_uri;
    static const json::Record json_table;
};
constinit const json::Record InstalledFields::json_table{
    "InstalledFields",
    {field<&InstalledFields::client_id>("client_id"), field<&InstalledFields::client_secret>("client_secret"),
     field<&InstalledFields::auth_uri>("auth_uri"), field<&InstalledFields::token_uri>("token_uri")},
    json::only_object};

struct Credentials {
    InstalledFields installed;
    static const json::Record json_table;
};
constinit const json::Record Credentials::json_table{
    "Credentials", {field<&Credentials::installed>("installed")}, json::only_object};

// Codes and secrets go there, so nothing that merely looks like it will do.
std::optional<Url> read_endpoint(const std::string& text, std::span<const std::string_view> known,
                                 bool emulated) {
    auto url = Url::parse(text);
    // Compares the text as written, not the parsed URL, so even an added slash at the end makes it
    // unknown.
    if (std::ranges::find(known, text) != known.end()) return url;
    // Any other address passes only with an emulated configuration, and then only as plain http,
    // without a query and with an authority that emulator_origin accepts.
    if (!emulated || !url || url->secure || !url->query.empty() || !emulator_origin(url->authority()))
        return std::nullopt;
    return url;
}

}  // namespace

CloudResult<InstalledGoogleClient> InstalledGoogleClient::from_json(std::string_view text,
                                                                    const FirebaseConfig& config) {
    auto credentials = json::read_text<Credentials>(text);
    if (!credentials) return std::unexpected(CloudFailure::InvalidData);
    InstalledFields& fields = credentials->installed;
    const auto auth = read_endpoint(fields.auth_uri, services::kAuthorisationEndpoints, config.is_emulated());
    // There is a single token endpoint, so the constant is passed as a span of one.
    const auto token = read_endpoint(fields.token_uri, {&services::kTokenEndpoint, 1}, config.is_emulated());
    // The id is judged by its ending alone, and a secret of nothing but blanks counts as missing.
    if (!fields.client_id.ends_with(services::kClientIdSuffix) || trim(fields.client_secret).empty() ||
        !auth || !token) {
        return std::unexpected(CloudFailure::invalid_input("Google desktop client configuration"));
    }
    return InstalledGoogleClient{std::move(fields.client_id), std::move(fields.client_secret), *auth, *token};
}

}  // namespace pelisto::cloud
