#pragma once

#include "tests/cloud/message.h"
#include "tests/cloud/tokens.h"

#include <string_view>

namespace pelisto::small_cloud {

// The identity service: makes a session of the cloud from what the provider, or a server of ours, has given
// to a program, tells whose it is and renews it.
class Identity {
public:
    explicit Identity(Tokens& tokens) : tokens_(tokens) {}

    // The operations "accounts:signInWithIdp", "accounts:signInWithCustomToken", "accounts:lookup" and
    // "token".
    Answer answer(std::string_view operation, const Request& request);

    // Whether new ID tokens come with the refresh token that was sent, as they mostly do.
    bool keeps_refresh_tokens = false;

private:
    Answer sign_in_with_provider(std::string_view body);
    Answer sign_in_with_custom_token(std::string_view body);
    Answer look_up(std::string_view body);
    Answer refresh(std::string_view body);

    json::Value session_of(const Person& person);

    Tokens& tokens_;
};

}  // namespace pelisto::small_cloud
