#include "async/loop.h"
#include "base/environment.h"
#include "base/program.h"
#include "pelisto/commands.h"

#include <chrono>
#include <csignal>
#include <exception>
#include <string>
#include <utility>
#include <vector>

#include <unistd.h>

using namespace pelisto;

namespace {

// For what is still under way at the end: a write to the keyring needs a moment, but a person who is asked
// for a password, or a name server, may take for ever.
constexpr Duration kLastWork = std::chrono::seconds(2);

int carry_out(async::Loop& loop, std::vector<std::string> arguments) {
    try {
        const auto done =
            loop.run(program::carry_out(std::move(arguments), ui_core::ReleaseProfile::BatteryV1));
        if (done) return 0;
        print_failure(done.error());
    } catch (const std::exception& error) {
        print_failure(error.what());
    }
    return 1;
}

}  // namespace

int main(int count, char** arguments) {
    std::signal(SIGPIPE, SIG_IGN);  // a peer that goes away is an error with a text
    complete_environment();
    async::Loop loop;
    const int status = carry_out(loop, {arguments + 1, arguments + count});
    if (!loop.finish(kLastWork)) ::_exit(status);
    return status;
}
