#pragma once

#include "communication/peers.h"
#include "communication/sim_inventory.h"
#include "communication/view.h"
#include "communication/waiting_requests.h"

#include <map>
#include <string>

#include <pelisto/v1/everyday.pb.h>
#include <pelisto/v1/phone.pb.h>

namespace pelisto::communication {

// What this device knows of the telephones of its peers, and what they answer when it asks.
class RemotePhones {
public:
    RemotePhones(const Peers& peers, WaitingRequests& requests) : peers_(peers), requests_(requests) {}

    engine::EngineResult<void> receive(const Link& link, const v1::PhoneStatus& status);
    engine::EngineResult<void> receive(const Link& link, const v1::SmsThreads& threads);
    engine::EngineResult<void> receive(const Link& link, const v1::SmsSendResult& result);
    engine::EngineResult<void> receive(const Link& link, const v1::ContactsList& contacts);
    engine::EngineResult<void> receive(const Link& link, const v1::CallHistoryList& calls);

    void forget(const Link& link);
    bool prune();
    void refresh(CommunicationView& view) const;

private:
    struct Status {
        Link link;  // a new one may tell it before it greets us
        proto::Kept<v1::PhoneStatus> status;
    };

    const Peers& peers_;
    WaitingRequests& requests_;
    ByDevice<Status> statuses_;
    ByDevice<SmsSimInventory> sims_;
};

}  // namespace pelisto::communication
