/*
 * Writes the two JSON texts that programs read to find the cloud and sign in to it; both sign-in
 * addresses are built from the one host, so it must come with its port.
 */
#include "tests/cloud/configuration.h"

#include "base/json.h"

namespace pelisto::small_cloud {

std::string web_configuration() {
    json::Value file;
    file["projectId"] = kProject;
    file["apiKey"] = kApiKey;
    return json::write_text(file).value();
}

std::string client_configuration(std::string_view host) {
    const std::string provider = "http://" + std::string(host) + "/provider/";
    json::Value file;
    json::Value& client = file["installed"];
    client["client_id"] = kClientId;
    client["client_secret"] = kClientSecret;
    client["auth_uri"] = provider + "sign-in";
    client["token_uri"] = provider + "code";
    return json::write_text(file).value();
}

}  // namespace pelisto::small_cloud
