#include "communication/code_exchange.h"

#include "base/text.h"
#include "communication/protocol.h"

#include <algorithm>
#include <chrono>
#include <string>

namespace pelisto::communication {

using engine::EngineResult;
using model::DeviceId;

namespace {

constexpr std::size_t kMostPending = 8;
constexpr std::size_t kLongestOrigin = 512;  // sent: bytes; received: UTF-16 units

std::uint64_t wall_ms() {
    return static_cast<std::uint64_t>(std::max(std::int64_t{0}, async::utc_now().unix_milliseconds()));
}

// Zero once it is over.
Duration life_left(const ReceivedCode& code) {
    const std::uint64_t now = wall_ms();
    return std::chrono::milliseconds(code->expires_at_ms() > now ? code->expires_at_ms() - now : 0);
}
bool is_over(const ReceivedCode& code) {
    return life_left(code) == Duration::zero();
}

}  // namespace

// ---- Codes that come to this device ----

void CodeExchange::publish_code(std::string_view text, std::string_view origin,
                                std::string_view notification_key, std::uint64_t received_at_ms) {
    const std::uint64_t now = wall_ms();
    if (!peers_.self().has("otp.source") || now < received_at_ms || now - received_at_ms >= kCodeLifeMs)
        return;
    const std::string_view found = OneTimeCodeExtractor::extract(text);
    if (found.empty()) return;
    v1::OneTimeCode code;
    code.set_code(std::string(found));
    code.set_origin(std::string(truncate_utf8(origin, kLongestOrigin)));
    code.set_notification_key(std::string(notification_key));
    code.set_received_at_ms(received_at_ms);
    code.set_expires_at_ms(received_at_ms + kCodeLifeMs);
    const ReceivedCode kept(std::move(code));
    for (const DeviceId& peer : peers_.others_with({"sms.sink", "notifications.sink"})) offer(peer, kept);
}

void CodeExchange::offer(const DeviceId& peer, const ReceivedCode& code) {
    std::deque<ReceivedCode>& pending = pending_[peer];
    if (std::ranges::find(pending, code) == pending.end()) {
        if (pending.size() == kMostPending) pending.pop_front();
        pending.push_back(code);
    }
    if (const Link link = peers_.open_link(peer)) {
        jobs_.add(deliver(link, code));
    } else {
        peers_.reach(peer, life_left(code));
    }
}

// A code that was lost with its link waits for the next one. So does one that was sent just before the link
// ended: the peer may have been gone already.
Jobs::Job CodeExchange::deliver(Link link, ReceivedCode code) {
    const auto sent = co_await link->send(*code);
    const bool has_lasted = sent && !co_await async::with_timeout(Peers::kUnnoticed, link->closed());
    if (has_lasted) {
        const auto pending = pending_.find(link->peer());
        if (pending != pending_.end()) std::erase(pending->second, code);
    } else if (!is_over(code)) {
        peers_.reach(link->peer(), life_left(code));
    }
    if (!sent) co_return std::unexpected(sent.error());
    co_return EngineResult<void>();
}

void CodeExchange::greet(const Link& link) {
    const DeviceId& peer = link->peer();
    const auto pending = pending_.find(peer);
    if (pending == pending_.end() ||
        (!peers_.has(peer, "sms.sink") && !peers_.has(peer, "notifications.sink")))
        return;
    for (const ReceivedCode& code : pending->second) {
        if (!is_over(code)) jobs_.add(deliver(link, code));
    }
}

// ---- Those of peers ----

EngineResult<void> CodeExchange::receive(const Link& link, const v1::OneTimeCode& code) {
    const std::string& key = code.notification_key();
    if (!valid_code(code.code()) || !is_within(code.origin(), kLongestOrigin) ||
        (!key.empty() && !is_opaque_id(key)))
        return refuse(kInvalid);
    const auto added = offered_.admit(link->peer(), code, wall_ms());
    if (!added && added.error() != CodeRejection::TooLate) return refuse(kInvalid);
    if (added.value_or(false) && presence_.is_active(link->peer())) received_.send(code);
    return {};
}

void CodeExchange::forget(const DeviceId& peer) {
    offered_.retain([&](const DeviceId& device) { return device != peer; });
}

bool CodeExchange::prune() {
    for (auto& [peer, codes] : pending_) std::erase_if(codes, is_over);
    std::erase_if(pending_,
                  [&](const auto& peer) { return peer.second.empty() || !peers_.trusted(peer.first); });
    return offered_.retain([&](const DeviceId& device) { return peers_.has(device, "otp.source"); });
}

}  // namespace pelisto::communication
