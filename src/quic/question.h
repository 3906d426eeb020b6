#pragma once

#include "async/async.h"
#include "quic/ngtcp2.h"

#include <chrono>
#include <utility>

namespace pelisto::quic {

// A PING, to hear whether the peer is there. The packet that goes next may hold acknowledgements alone, which
// get no answer: the PING follows then. And the library repeats one that was lost, as the first one from a
// new address often is, later and later. So from the first one on, another follows each silence.
class Question {
public:
    // Who has moved goes on asking, whatever is answered: the peer may send little to an address that it has
    // not validated (RFC 9000, section 9.3.1), and that may get lost.
    Question(ngtcp2_conn* connection, bool has_moved) : connection_(connection), has_moved_(has_moved) {
        ping_at_once(connection);
    }

    // To be called after each packet. False once there is nothing more to ask: whoever asked decides when the
    // next PING goes.
    bool goes_on() {
        const bool waits = awaits_answer(connection_);
        if (async::MonoClock::now() >= last_ || (is_sent_ && !waits && !has_moved_)) return false;
        if (waits && !std::exchange(is_sent_, true)) ping_after_silence(connection_, kAgain);
        return true;
    }

private:
    static constexpr Duration kAgain = std::chrono::milliseconds(200);
    static constexpr Duration kLongest = std::chrono::seconds(3);  // the peer may sleep

    ngtcp2_conn* connection_;
    async::Instant last_ = async::MonoClock::now() + kLongest;
    bool has_moved_;
    bool is_sent_ = false;
};

}  // namespace pelisto::quic
