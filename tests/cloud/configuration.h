#pragma once

#include <string>
#include <string_view>

// What the programs are told about the cloud they are to use: here, the small one.
namespace pelisto::small_cloud {

inline constexpr std::string_view kProject = "small-cloud";
inline constexpr std::string_view kApiKey = "small-cloud-key";
inline constexpr std::string_view kClientId = "pelisto.apps.googleusercontent.com";
inline constexpr std::string_view kClientSecret = "small-cloud-secret";

// Programs ask for functions at this port, whatever the port of the other services. So everything is served
// at it, and each small cloud has a loopback address of its own.
inline constexpr int kPort = 5001;

// The one of `./dev run`. Other programs like the port too, but hardly ever at this address.
inline constexpr std::string_view kAddress = "127.0.0.2";

// The texts of the two files. The host, with its port, is where a browser finds the sign-in page; the other
// services are found by FIREBASE_AUTH_EMULATOR_HOST and FIRESTORE_EMULATOR_HOST, which both name it too.
std::string web_configuration();                          // firebase-web-config.json
std::string client_configuration(std::string_view host);  // google-oauth-client.json

}  // namespace pelisto::small_cloud
