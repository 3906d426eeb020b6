#include "communication/phone_service.h"

#include "communication/protocol.h"
#include "communication/telephony_requests.h"

#include <algorithm>
#include <chrono>

namespace pelisto::communication {

using engine::EngineResult;

namespace {

constexpr std::size_t kMostRemembered = 1024;
constexpr Duration kRemembered = std::chrono::minutes(10);

bool is_old(async::Instant began) {
    return async::MonoClock::now() - began >= kRemembered;
}

}  // namespace

template <class Message>
Jobs::Job PhoneService::reply(Link link, async::Task<Message> answer) const {
    Message message = co_await std::move(answer);
    co_return co_await peers_.answer(std::move(link), std::move(message));
}

// ---- The network ----

void PhoneService::status_change(std::optional<v1::PhoneStatus> status) {
    status_ = std::move(status);
    if (peers_.self().has("telephony.status.v1"))
        peers_.broadcast(status_.value_or(v1::PhoneStatus()), {"telephony.control"});
}

void PhoneService::greet(const Link& link) const {
    if (status_ && peers_.self().has("telephony.status.v1") && peers_.has(link->peer(), "telephony.control"))
        peers_.send(link, *status_);
}

// ---- Calls and contacts ----

EngineResult<void> PhoneService::receive(const Link& /*link*/, const v1::CallCommand& command) {
    if (!valid_command(command) || !calls_.is_local(command.call_id())) return refuse(kInvalid);
    if (!ports_.telephony) return refuse(kDenied);
    return jobs_.start(bounded(ports_.telephony->command(command)));
}

EngineResult<void> PhoneService::receive(const Link& link, const v1::CallDialRequest& request) {
    if (!valid_dial(request)) return refuse(kInvalid);
    const Request name(link->peer(), request.request_id());
    if (dials_.contains(name)) return {};
    if (dials_.size() >= kMostRemembered) return refuse(kFull);
    if (!ports_.telephony) return refuse(kDenied);
    std::optional<std::string> sim_label;
    if (request.has_sim_label()) sim_label = request.sim_label();
    auto begun = jobs_.start(bounded(ports_.telephony->dial(request.number(), std::move(sim_label))));
    if (begun) dials_.emplace(name, async::MonoClock::now());
    return begun;
}

EngineResult<void> PhoneService::receive(const Link& link, const v1::CallHistoryRequest& request) {
    if (!valid_history(request)) return refuse(kInvalid);
    if (!ports_.call_log) return refuse(kDenied);
    return jobs_.start(reply(link, read_history(ports_.call_log, request)));
}

EngineResult<void> PhoneService::receive(const Link& link, const v1::ContactsSearchRequest& request) {
    if (!valid_contacts(request)) return refuse(kInvalid);
    if (!ports_.contacts) return refuse(kDenied);
    return jobs_.start(reply(link, read_contacts(ports_.contacts, request)));
}

// ---- Text messages ----

EngineResult<void> PhoneService::receive(const Link& link, const v1::SmsThreadsRequest& request) {
    if (!valid_threads(request)) return refuse(kInvalid);
    if (!ports_.sms) return refuse(kDenied);
    return jobs_.start(reply(link, read_threads(ports_.sms, request)));
}

EngineResult<void> PhoneService::receive(const Link& link, const v1::SmsSend& request) {
    if (!valid_send(request)) return refuse(kInvalid);
    const Request name(link->peer(), request.request_id());
    const Sha256 fingerprint = sha256(bytes_of(request.SerializeAsString()));
    const auto known = receipts_.find(name);
    if (known != receipts_.end()) {
        if (known->second.fingerprint != fingerprint) return refuse(kInvalid);
        return repeat(link, known->second);
    }
    if (receipts_.size() >= kMostRemembered) return refuse(kFull);
    if (!ports_.sms) return refuse(kDenied);
    auto begun = jobs_.start(send_once(name, request));
    if (begun) receipts_.emplace(name, SmsReceipt{fingerprint, async::MonoClock::now(), {link}});
    return begun;
}

EngineResult<void> PhoneService::repeat(const Link& link, SmsReceipt& receipt) {
    if (receipt.result) return jobs_.start(peers_.answer(link, *receipt.result));
    std::erase_if(receipt.links, [](const Link& each) { return !each->is_open(); });
    if (std::ranges::find(receipt.links, link) == receipt.links.end()) receipt.links.push_back(link);
    return {};
}

Jobs::Job PhoneService::send_once(Request name, v1::SmsSend request) {
    const proto::Body result = co_await send_sms(ports_.sms, std::move(request));
    SmsReceipt& receipt = receipts_.at(name);
    receipt.result = result;
    for (const Link& link : std::exchange(receipt.links, {})) jobs_.add(peers_.answer(link, result));
    co_return EngineResult<void>();
}

void PhoneService::prune() {
    std::erase_if(receipts_,
                  [](const auto& each) { return each.second.result && is_old(each.second.started_at); });
    std::erase_if(dials_, [](const auto& each) { return is_old(each.second); });
}

}  // namespace pelisto::communication
