#pragma once

#include "async/task.h"
#include "cloud/http.h"

#include <string>
#include <vector>

namespace pelisto::cloud {

// What became of an account that was to be deleted.
struct AccountDeletion {
    std::vector<std::string> other_apps;  // they still use the sign-in
    bool sign_in_deleted = false;
    bool stored_sign_in_cleared = false;  // on this device

    bool operator==(const AccountDeletion&) const = default;
};

// What the cloud's function says of it.
struct Outcome {
    bool data_deleted = false;
    bool sign_in_deleted = false;
    std::vector<std::string> other_apps;
    static const json::Record json_table;
};

// Has the cloud delete all data of whom the ID token belongs to, and the sign-in too unless other
// applications use it. Answers that contradict themselves are InvalidData.
async::Task<CloudResult<Outcome>> request_deletion(HttpTransport& http, Url function, std::string id_token);

}  // namespace pelisto::cloud
