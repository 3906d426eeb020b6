#pragma once

#include "cloud/failure.h"

#include <optional>
#include <string_view>

namespace pelisto::cloud {

// Whether the provider's ID token was made for this client and this very sign-in. Its signature is for the
// identity service to check, which gets the token next. Unauthorized: it is for somebody else.
CloudResult<void> verify_claims(std::string_view id_token, std::string_view client_id,
                                std::optional<std::string_view> expected_nonce);

}  // namespace pelisto::cloud
