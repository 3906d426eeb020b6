#include "pelisto/program.h"

#include "async/loop.h"
#include "base/environment.h"
#include "base/program.h"
#include "pelisto/commands.h"

#include <chrono>
#include <csignal>
#include <exception>
#include <utility>

#include <unistd.h>

namespace pelisto::program {
namespace {

// For what is still under way at the end: a write to the keyring needs a moment, but a person who is asked
// for a password, or a name server, may take for ever.
constexpr Duration kLastWork = std::chrono::seconds(2);

int status_of(async::Loop& loop, std::vector<std::string> arguments, ui_core::ReleaseProfile profile) {
    try {
        const auto done = loop.run(carry_out(std::move(arguments), profile));
        if (done) return 0;
        print_failure(done.error());
    } catch (const std::exception& error) {
        print_failure(error.what());
    }
    return 1;
}

}  // namespace

int run_program(std::vector<std::string> arguments, ui_core::ReleaseProfile profile) {
    std::signal(SIGPIPE, SIG_IGN);  // a peer that goes away is an error with a text
    complete_environment();
    async::Loop loop;
    const int status = status_of(loop, std::move(arguments), profile);
    if (!loop.finish(kLastWork)) ::_exit(status);
    return status;
}

}  // namespace pelisto::program
