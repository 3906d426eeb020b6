#pragma once

#include "async/task.h"
#include "async/watch.h"
#include "cloud/failure.h"
#include "model/signed_in_user.h"

#include <optional>
#include <string>

namespace pelisto::cloud {

using model::SignedInUser;

// The account that this device is signed in to, for those who sign in and out and who follow it.
class AuthSession {
public:
    virtual ~AuthSession() = default;

    virtual async::WatchReader<std::optional<SignedInUser>> user() const = 0;

    // Fail with Conflict while the account is changed otherwise.
    virtual async::Task<CloudResult<SignedInUser>> sign_in_with_google_id_token(std::string token) = 0;
    virtual async::Task<CloudResult<SignedInUser>> sign_in_with_google_access_token(std::string token) = 0;
    virtual async::Task<CloudResult<SignedInUser>> sign_in_with_custom_token(std::string token) = 0;

    // After a failure the person is still signed in.
    virtual async::Task<CloudResult<void>> sign_out() = 0;
};

// Where one refresh token is kept between runs.
class RefreshTokenStore {
public:
    virtual ~RefreshTokenStore() = default;

    virtual async::Task<CloudResult<std::optional<std::string>>> read() = 0;

    // Without a token, removes what is there; nothing there is a success too.
    virtual async::Task<CloudResult<void>> replace(std::optional<std::string> token) = 0;
};

}  // namespace pelisto::cloud
