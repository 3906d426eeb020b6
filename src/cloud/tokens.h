#pragma once

#include "async/loop.h"
#include "cloud/failure.h"

#include <string>
#include <string_view>

namespace pelisto::cloud {

// What proves to the cloud who is signed in. Both texts are secrets, and never blank.
struct Tokens {
    // The lifetime is that of the ID token, in seconds, as services write it; it begins with the start, which
    // is before the request for the tokens was sent.
    static CloudResult<Tokens> create(std::string id_token, std::string refresh_token,
                                      std::string_view lifetime, async::Instant start);

    // In the last minute already, so that a token never runs out on its way.
    bool needs_refresh() const;

    std::string id_token;       // goes along with every call
    std::string refresh_token;  // gets new tokens, and is kept between runs
    async::Instant expires_at;
};

}  // namespace pelisto::cloud
