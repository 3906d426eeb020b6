#pragma once

#include "async/task.h"
#include "async/watch.h"
#include "base/time.h"
#include "cloud/failure.h"
#include "model/signed_in_user.h"

#include <chrono>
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

// Where one refresh token is kept between runs. What it was asked to do it does in that order, also where
// nobody waits for it any more: a late call would undo what came after it.
class RefreshTokenStore {
public:
    virtual ~RefreshTokenStore() = default;

    virtual async::Task<CloudResult<std::optional<std::string>>> read() = 0;

    // Without a token, removes what is there; nothing there is a success too.
    virtual async::Task<CloudResult<void>> replace(std::optional<std::string> token) = 0;

    // The person has just asked to sign in or out: if they left it locked before, it may ask them once more.
    virtual void ask_again() {}
};

// How long to wait for a store that may be waiting for the person.
inline constexpr Duration kStorePatience = std::chrono::seconds(3);

// Knows whose refresh token is kept, for a start without the cloud. It keeps the order as the store does, and
// a record that can't be written is worth a warning and no more.
class AccountMemory {
public:
    virtual ~AccountMemory() = default;

    // Prepares for a token that is about to be kept for whoever has just signed in, and confirms that it was.
    // Until then whatever holds for the token before stays: at any moment the process may end.
    virtual async::Task<> remember(std::string user_id, std::string refresh_token) = 0;
    virtual async::Task<> confirm() = 0;

    // Prepares for a new token of the same person. Where nobody is remembered it stays so: they may have
    // wished it.
    virtual async::Task<> renew(std::string user_id, std::string refresh_token) = 0;

    virtual async::Task<CloudResult<void>> forget() = 0;
};

}  // namespace pelisto::cloud
