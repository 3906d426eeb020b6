#include "communication/calls.h"

#include "communication/protocol.h"

#include <chrono>
#include <utility>

namespace pelisto::communication {

using model::DeviceId;

namespace {

constexpr Duration kRinging = std::chrono::minutes(1);

bool is_ringing(const v1::CallState& call) {
    return call.phase() == v1::CallState::Ringing;
}

bool is_active(const v1::CallState& call) {
    return is_ringing(call) || call.phase() == v1::CallState::InProgress;
}

}  // namespace

// ---- This device's calls ----

void Calls::calls_change(const std::vector<v1::CallState>& calls) {
    if (!peers_.self().has("telephony.source")) return;
    ById now;
    for (const v1::CallState& call : calls) {
        if (valid_call(call)) now.emplace(call.call_id(), call);
    }
    if (calls.size() > kMost || now.size() != calls.size()) return peers_.record_failure(kInvalid);

    const ById before = std::exchange(local_, {});
    for (const auto& [id, call] : before) {
        if (now.contains(id)) continue;
        v1::CallState ended = *call;
        ended.set_phase(v1::CallState::Ended);
        peers_.broadcast(std::move(ended), {"telephony.control"});
    }
    for (const auto& [id, call] : now) {
        if (call->phase() != v1::CallState::Ended) local_.emplace(id, call);
        const auto known = before.find(id);
        if (known != before.end() && known->second == call) continue;
        const bool begins_to_ring =
            is_ringing(*call) && (known == before.end() || !is_ringing(*known->second));
        peers_.broadcast(*call, {"telephony.control"},
                         begins_to_ring ? std::optional(kRinging) : std::nullopt);
    }
}

void Calls::greet(const Link& link) const {
    if (!peers_.has(link->peer(), "telephony.control")) return;
    for (const auto& [id, call] : local_) peers_.send(link, *call);
}

// ---- Those of peers ----

engine::EngineResult<void> Calls::receive(const Link& link, const v1::CallState& call) {
    if (!valid_call(call)) return refuse(kInvalid);
    ById& calls = remote_[link->peer()];
    if (call.phase() == v1::CallState::Ended) {
        calls.erase(call.call_id());
    } else if (calls.size() >= kMost && !calls.contains(call.call_id())) {
        return refuse(kFull);
    } else {
        calls.insert_or_assign(call.call_id(), call);
    }
    if (calls.empty()) remote_.erase(link->peer());
    return {};
}

void Calls::forget(const DeviceId& peer) {
    remote_.erase(peer);
    leases_.erase(peer);
}

bool Calls::prune() {
    return std::erase_if(remote_, [&](const auto& device) {
               return !peers_.has(device.first, "telephony.source");
           }) > 0;
}

// ---- Showing them ----

std::map<std::string, PresentedCall> Calls::present(const DeviceId& device, const ById& calls) const {
    const bool is_elected = presence_.is_winner("telephony.control", device);
    std::map<std::string, PresentedCall> presented;
    for (const auto& [id, call] : calls) {
        presented.emplace(id, PresentedCall{call, is_elected && is_ringing(*call) && !call->silenced()});
    }
    return presented;
}

void Calls::refresh_calls(CommunicationView& view) {
    for (const auto& [device, calls] : remote_) view.calls.emplace(device, present(device, calls));
    if (!local_.empty()) view.calls.insert_or_assign(peers_.self().id, present(peers_.self().id, local_));
    for (const auto& [device, calls] : view.calls) {
        for (const auto& [id, presented] : calls) view.call_active |= is_active(*presented.call);
    }
    keep_links(view);
}

void Calls::keep_links(const CommunicationView& view) {
    for (const auto& [peer, link] : peers_.greeted()) {
        const bool follows_ours = !local_.empty() && peers_.has(peer, "telephony.control");
        if (!follows_ours && !view.calls.contains(peer)) {
            leases_.erase(peer);
        } else if (!leases_.contains(peer)) {
            leases_.emplace(peer, link->lease());
        }
    }
}

}  // namespace pelisto::communication
