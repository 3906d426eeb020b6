#pragma once

#include "base/result.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace pelisto::inline base::json {
class Value;
}

namespace pelisto::cloud {

// Why an operation of the cloud failed: what its caller can act on. Whatever passes by itself (no network, a
// busy or broken server) is NetworkUnavailable. Texts of servers, tokens and names never get in here, so that
// it may be shown and logged.
//
//     return std::unexpected(CloudFailure::Conflict);
//     if (result.error() == CloudFailure::NetworkUnavailable) ...
struct CloudFailure {
    enum Kind : std::uint8_t {
        Unauthorized,
        RecentSignInRequired,
        InvalidRefreshToken,
        NetworkUnavailable,
        RuleDenied,
        NotFound,
        Conflict,
        InvalidData,
        InvalidInput,
        StaleReading,
        CredentialStorage,
        BrowserUnavailable,
        SignInCancelled,
        Unexpected
    };

    constexpr CloudFailure(Kind its_kind) : kind(its_kind) {}

    // InvalidInput, with the name of what was refused: a constant of the program.
    static consteval CloudFailure invalid_input(std::string_view input) {
        CloudFailure failure(InvalidInput);
        failure.input = input;
        return failure;
    }

    std::string text() const;        // for people
    std::string debug_text() const;  // for the field "error" of log lines: the kind's name

    bool operator==(const CloudFailure&) const = default;

    Kind kind;
    std::string_view input;
};

template <class T>
using CloudResult = Result<T, CloudFailure>;

// Where a service puts the code of an error into the JSON body.
enum class ErrorForm : std::uint8_t { IdentityService, OAuthTokenEndpoint, DocumentStore, CloudFunction };

// What an answer means that is no success, or that has an error in its body all the same. A missing or
// unreadable body is null.
CloudFailure classify(int status, const json::Value& body, ErrorForm form);

}  // namespace pelisto::cloud
