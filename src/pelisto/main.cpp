#include "async/loop.h"
#include "base/environment.h"
#include "base/program.h"
#include "pelisto/commands.h"

#include <csignal>
#include <exception>

int main(int count, char** arguments) {
    using namespace pelisto;
    std::signal(SIGPIPE, SIG_IGN);  // a peer that goes away is an error with a text
    complete_environment();
    try {
        async::Loop loop;
        const auto done = loop.run(
            program::carry_out({arguments + 1, arguments + count}, ui_core::ReleaseProfile::BatteryV1));
        if (done) return 0;
        print_failure(done.error());
    } catch (const std::exception& error) {
        print_failure(error.what());
    }
    return 1;
}
