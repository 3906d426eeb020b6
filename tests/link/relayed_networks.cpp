/*
 * Builds the networks around the relay and runs it as a child process in the middle one.
 * lay_cables() comes first, as the child begins in the network of the thread that starts it. at()
 * has a place to give only after start().
 */
#include "tests/link/relayed_networks.h"

#include "async/async.h"
#include "async/line_stream.h"

#include <csignal>
#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::link::testing {

using async::Task;

bool RelayedNetworks::lay_cables() {
    // The last one entered is where the thread stays. No routes are added, so desk and laptop each
    // reach only their own cable.
    return desk.enter_new() && laptop.enter_new() && between.enter_new() &&
           desk.lay_cable("desk", std::string(kSeenFromDesk) + "/24", "10.1.0.2/24") &&
           laptop.lay_cable("laptop", std::string(kSeenFromLaptop) + "/24", "10.2.0.2/24");
}

RelayProgram::RelayProgram() {
    ::setenv("STATE_DIRECTORY", folder_.path().c_str(), 1);
    ::setenv("PELISTO_RELAY_BYTES_A_SECOND", "1000000000", 1);
}

Task<> RelayProgram::start() {
    auto started = platform::Child::start_with_output(PELISTO_RELAY_PROGRAM, {"4433"}).value();
    process_.emplace(std::move(started.process));
    async::LineStream output(std::move(started.output));
    const auto line = co_await output.read_line();
    place_ = quic::RelayPlace::parse(line.value_or("")).value();
}

Task<> RelayProgram::end(int signal) {
    ::kill(process_->id(), signal);
    const int status = co_await process_->ended();
    // A crash counts as in a shell: 128 + 9 = 137 for SIGKILL.
    EXPECT_EQ(status, signal == SIGTERM ? 0 : 128 + signal);
}

quic::RelayPlace RelayProgram::at(std::string address) const {
    quic::RelayPlace place = place_;
    place.host = std::move(address);
    return place;
}

}  // namespace pelisto::link::testing
