/*
 * Takes in what peers tell of their telephones and passes their answers on to whoever has asked.
 * Each receive tests the whole message before it touches any state. A status is kept until it is
 * withdrawn or its link goes, while answers go through deliver, which takes the waiting reply out
 * of the shared requests and sends to it. SIM cards are learned from an answer about threads that
 * somebody was waiting for. refresh copies statuses and cards into the view, and prune drops those
 * whose sender has lost the capability.
 */
#include "communication/remote_phones.h"

#include "communication/protocol.h"
#include "communication/telephony_requests.h"

#include <utility>

namespace pelisto::communication {

using engine::EngineResult;

namespace {

constexpr std::uint32_t kBestSignal = 4;
constexpr int kMostMessages = 10'000;
constexpr int kLongestPage = 100;

bool valid_status(const v1::PhoneStatus& status) {
    // The level counts from 0 to 4. The two names may be absent, but not blank.
    return status.signal_level() <= kBestSignal &&
           (!status.has_network_type() || required(status.network_type(), kLongestId)) &&
           (!status.has_carrier_name() || required(status.carrier_name(), kLongestId));
}

template <class Answer, class Items>
bool valid_page(const Answer& answer, const Items& items) {
    // A page with an error has to be otherwise empty: no items and no token for a next page.
    return is_within(answer.next_page_token(), kLongestPageToken) && items.size() <= kLongestPage &&
           (!answer.has_error() || (items.empty() && answer.next_page_token().empty()));
}

// Hands an answer to whoever has asked for it. Whether somebody has.
template <class Answer>
EngineResult<bool> deliver(WaitingRequests& requests, const Link& link, const Answer& answer, ReplyKind kind,
                           int items) {
    // There are three outcomes: a failure, nobody waiting, or a reply to send to.
    auto reply = requests.take_reply(link, answer.request_id(), kind, static_cast<std::uint64_t>(items));
    if (!reply) return failure(reply);
    if (*reply) (*reply)->send(answer);
    // Asks the optional inside the result, not the result itself, which is known to be good here.
    return reply->has_value();
}

template <class Answer, class Items>
EngineResult<void> deliver_page(WaitingRequests& requests, const Link& link, const Answer& answer,
                                ReplyKind kind, const Items& items) {
    // Refused before deliver is called, so a bad page leaves the waiting request where it is.
    if (!required(answer.request_id(), kLongestId) || !valid_page(answer, items)) return refuse(kInvalid);
    const auto delivered = deliver(requests, link, answer, kind, items.size());
    // Whether somebody was waiting is ignored: an answer that comes too late is no failure.
    if (!delivered) return std::unexpected(delivered.error());
    return {};
}

}  // namespace

EngineResult<void> RemotePhones::receive(const Link& link, const v1::PhoneStatus& status) {
    if (!valid_status(status)) return refuse(kInvalid);
    // A status that takes no bytes says nothing, and is how a peer withdraws the earlier one.
    if (status.ByteSizeLong() == 0) {
        statuses_.erase(link->peer());
    } else {
        statuses_.insert_or_assign(link->peer(), Status{link, status});
    }
    return {};
}

EngineResult<void> RemotePhones::receive(const Link& link, const v1::SmsThreads& threads) {
    const auto cards = sim_inventory(threads);
    if (!required(threads.request_id(), kLongestId) || threads.latest_size() > kMostMessages || !cards)
        return refuse(kInvalid);
    const auto delivered = deliver(requests_, link, threads, ReplyKind::Threads, threads.latest_size());
    if (!delivered) return std::unexpected(delivered.error());
    // An answer that nobody has asked for changes nothing here. The old cards go first because
    // emplace would not replace them, and a phone without labels gets no entry.
    if (*delivered) {
        sims_.erase(link->peer());
        if (!cards->send_sim_labels.empty()) sims_.emplace(link->peer(), *cards);
    }
    return {};
}

EngineResult<void> RemotePhones::receive(const Link& link, const v1::SmsSendResult& result) {
    // Either it was sent and there is no error, or it wasn't and there is one. Sent with an error,
    // or not sent without one, is refused.
    if (!required(result.request_id(), kLongestId) || result.sent() != result.error().empty())
        return refuse(kInvalid);
    const auto delivered = deliver(requests_, link, result, ReplyKind::SendResult, 0);
    if (!delivered) return std::unexpected(delivered.error());
    // The peer doesn't know the card it was asked to use, so the cards kept for it are dropped
    // until an answer about threads brings others.
    if (*delivered && result.error() == "UNKNOWN_SIM") sims_.erase(link->peer());
    return {};
}

EngineResult<void> RemotePhones::receive(const Link& link, const v1::ContactsList& contacts) {
    return deliver_page(requests_, link, contacts, ReplyKind::Contacts, contacts.contacts());
}

EngineResult<void> RemotePhones::receive(const Link& link, const v1::CallHistoryList& calls) {
    return deliver_page(requests_, link, calls, ReplyKind::History, calls.entries());
}

void RemotePhones::forget(const Link& link) {
    requests_.forget(link);
    sims_.erase(link->peer());
    const auto status = statuses_.find(link->peer());
    // The peer may have told its status over a newer link already, and that one has to stay when
    // the old link goes.
    if (status != statuses_.end() && status->second.link == link) statuses_.erase(status);
}

bool RemotePhones::prune() {
    const auto lacks = [&](model::KnownCapability capability) {
        return [this, capability](const auto& device) { return !peers_.has(device.first, capability); };
    };
    // Added, not joined with ||, which would skip the second removal whenever the first had found
    // something.
    return std::erase_if(sims_, lacks("sms.source")) +
               std::erase_if(statuses_, lacks("telephony.status.v1")) >
           0;
}

void RemotePhones::refresh(CommunicationView& view) const {
    view.sims = sims_;
    for (const auto& [peer, known] : statuses_) view.phone_status.emplace(peer, known.status);
}

}  // namespace pelisto::communication
