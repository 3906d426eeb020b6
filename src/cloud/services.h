#pragma once

#include <string_view>

// Where the cloud's services are: constants that their makers publish.
namespace pelisto::cloud::services {

inline constexpr std::string_view kIdentityHost = "identitytoolkit.googleapis.com";
inline constexpr std::string_view kSecureTokenHost = "securetoken.googleapis.com";
inline constexpr std::string_view kDocumentStoreHost = "firestore.googleapis.com";

// Functions have a host of their own: REGION-PROJECT and this suffix.
inline constexpr std::string_view kFunctionsRegion = "europe-west3";
inline constexpr std::string_view kFunctionsHostSuffix = ".cloudfunctions.net";

// How the identity service names the provider of the browser sign-in, and that provider's own addresses.
inline constexpr std::string_view kProviderId = "google.com";
inline constexpr std::string_view kAuthorisationEndpoints[] = {"https://accounts.google.com/o/oauth2/v2/auth",
                                                               "https://accounts.google.com/o/oauth2/auth"};
inline constexpr std::string_view kTokenEndpoint = "https://oauth2.googleapis.com/token";
inline constexpr std::string_view kClientIdSuffix = ".apps.googleusercontent.com";

}  // namespace pelisto::cloud::services
