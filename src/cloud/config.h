#pragma once

#include "cloud/failure.h"
#include "cloud/url.h"

#include <string>
#include <string_view>

namespace pelisto::cloud {

// What every call of the cloud has to know of the project: made once, at the start of the daemon, from the
// web configuration file that the project's console gives out.
struct FirebaseConfig {
    static CloudResult<FirebaseConfig> create(std::string project_id, std::string api_key);
    static CloudResult<FirebaseConfig> from_web_config(std::string_view json);

    // The same project on emulators of this machine, told as "127.0.0.1:9099". Functions are expected beside
    // the authentication emulator, at port 5001.
    CloudResult<FirebaseConfig> with_emulators(std::string_view auth_host,
                                               std::string_view firestore_host) const;
    bool is_emulated() const { return !identity_toolkit.secure; }

    std::string project_id;  // goes into addresses and document paths: a-z, 0-9 and hyphens
    std::string api_key;
    Url identity_toolkit;  // operations are appended to it, as to firestore
    Url secure_token;
    Url firestore;
    Url mint_watch_token;
    Url delete_account;
};

// The address of an emulator, which has to be on this machine (or on the host of a phone's emulator).
CloudResult<Url> emulator_origin(std::string_view host);

}  // namespace pelisto::cloud
