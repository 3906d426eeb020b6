#pragma once

#include "async/task.h"
#include "base/random.h"
#include "cloud/failure.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::cloud {

// 43 characters that nobody can guess. Without random bytes Unexpected.
CloudResult<std::string> random_token(const RandomSource& random = system_random);

// What the browser brings back from the sign-in page, in the query of its address: the code, or
// SignInCancelled where the person declined. Nothing where it does not count, as when it lacks the state that
// only that page was told.
std::optional<CloudResult<std::string>> parse_callback(std::string_view query,
                                                       std::string_view expected_state);

// A web server for one sign-in, at an address of this machine that nobody else can reach.
class Loopback {
public:
    static CloudResult<Loopback> bind(const RandomSource& random = system_random);

    const std::string& state() const;
    const std::string& redirect_address() const;

    // A new address here that leads the browser on to a page, once. The page's own has the state in it, and
    // every user of the machine can read what a browser is started with. Without random bytes Unexpected.
    CloudResult<std::string> lead_to(std::string page);

    // Serves until the browser has been there, at most three minutes after the latest lead_to(): then
    // SignInCancelled. Requests that don't count are turned away and end nothing. To be awaited once.
    async::Task<CloudResult<std::string>> wait();

private:
    struct Server;
    explicit Loopback(std::shared_ptr<Server> server) : server_(std::move(server)) {}

    std::shared_ptr<Server> server_;
};

}  // namespace pelisto::cloud
