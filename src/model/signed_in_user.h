#pragma once

#include <optional>
#include <string>

namespace pelisto::model {

// Who is signed in to the account, as the identity service tells it.
struct SignedInUser {
    std::string user_id;
    std::optional<std::string> email;
    std::optional<std::string> display_name;

    bool operator==(const SignedInUser&) const = default;
};

}  // namespace pelisto::model
