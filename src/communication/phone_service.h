#pragma once

#include "base/digest.h"
#include "communication/calls.h"
#include "communication/peers.h"
#include "communication/ports.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace pelisto::communication {

// The telephone of this device, as far as there is one, in the hands of peers. A peer that asks again, since
// it has heard nothing, makes no second call and sends no second message.
class PhoneService {
public:
    struct Ports {
        std::shared_ptr<TelephonySource> telephony;
        std::shared_ptr<SmsSource> sms;
        std::shared_ptr<ContactsSource> contacts;
        std::shared_ptr<CallLogSource> call_log;
    };
    PhoneService(Peers& peers, const Calls& calls, Jobs& jobs, Ports ports)
        : peers_(peers),
          calls_(calls),
          jobs_(jobs),
          ports_(std::move(ports)) {}

    engine::EngineResult<void> receive(const Link& link, const v1::CallCommand& command);
    engine::EngineResult<void> receive(const Link& link, const v1::CallDialRequest& request);
    engine::EngineResult<void> receive(const Link& link, const v1::CallHistoryRequest& request);
    engine::EngineResult<void> receive(const Link& link, const v1::ContactsSearchRequest& request);
    engine::EngineResult<void> receive(const Link& link, const v1::SmsThreadsRequest& request);
    engine::EngineResult<void> receive(const Link& link, const v1::SmsSend& request);

    // The mobile network of this device; none while that is unknown.
    void status_change(std::optional<v1::PhoneStatus> status);
    void greet(const Link& link) const;

    // Forgets requests that nobody will repeat.
    void prune();

private:
    using Request = std::pair<model::DeviceId, std::string>;  // who has asked, and the name of the request

    struct SmsReceipt {
        Sha256 fingerprint;  // of the request
        async::Instant started_at;
        std::vector<Link> links;  // that wait for the result
        std::optional<proto::Body> result{};
    };

    template <class Message>
    Jobs::Job reply(Link link, async::Task<Message> answer) const;
    engine::EngineResult<void> repeat(const Link& link, SmsReceipt& receipt);
    Jobs::Job send_once(Request name, v1::SmsSend request);

    Peers& peers_;
    const Calls& calls_;
    Jobs& jobs_;
    const Ports ports_;
    std::optional<v1::PhoneStatus> status_;
    std::map<Request, SmsReceipt> receipts_;
    std::map<Request, async::Instant> dials_;
};

}  // namespace pelisto::communication
