#pragma once

#include "async/async.h"
#include "communication/one_time_codes.h"
#include "communication/peers.h"
#include "communication/presence.h"
#include "communication/view.h"

#include <deque>
#include <map>
#include <string_view>

namespace pelisto::communication {

using ReceivedCode = proto::Kept<v1::OneTimeCode>;

// Brings one-time codes from the device that receives them to those where they may be typed. One that is away
// is woken, and gets them as soon as it comes.
class CodeExchange {
public:
    // `received` hears of the codes that this device is to show.
    CodeExchange(Peers& peers, const Presence& presence, Jobs& jobs, async::Broadcast<ReceivedCode>& received)
        : peers_(peers),
          presence_(presence),
          jobs_(jobs),
          received_(received) {}

    // What a text message or a notification says, where it is from, and the notification's key if it is one.
    void publish_code(std::string_view text, std::string_view origin, std::string_view notification_key,
                      std::uint64_t received_at_ms);

    engine::EngineResult<void> receive(const Link& link, const v1::OneTimeCode& code);
    void greet(const Link& link);
    void forget(const model::DeviceId& peer);
    bool prune();  // whether the offers of peers have changed

    OfferedCodes::ByDevice offered() const { return offered_.snapshot(); }

private:
    void offer(const model::DeviceId& peer, const ReceivedCode& code);
    Jobs::Job deliver(Link link, ReceivedCode code);

    Peers& peers_;
    const Presence& presence_;
    Jobs& jobs_;
    async::Broadcast<ReceivedCode>& received_;
    OfferedCodes offered_;
    ByDevice<std::deque<ReceivedCode>> pending_;  // until a device has them; oldest first
};

}  // namespace pelisto::communication
