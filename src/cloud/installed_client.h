#pragma once

#include "cloud/config.h"

#include <string>
#include <string_view>

namespace pelisto::cloud {

// How Pelisto introduces itself to the sign-in provider: the file that the provider's console gives out for
// desktop applications.
struct InstalledGoogleClient {
    // The two addresses have to be the provider's own. Only where the configuration is on emulators, they may
    // be on this machine too.
    static CloudResult<InstalledGoogleClient> from_json(std::string_view text, const FirebaseConfig& config);

    std::string client_id;
    std::string client_secret;
    Url auth_uri;
    Url token_uri;
};

}  // namespace pelisto::cloud
