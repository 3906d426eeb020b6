#include "communication/waiting_requests.h"

namespace pelisto::communication {

async::Answer<proto::Body> WaitingRequests::expect(Link link, std::string request_id, ReplyKind kind,
                                                   std::uint64_t limit) {
    auto [reply, answer] = async::one_shot<proto::Body>();
    const model::DeviceId peer = link->peer();
    waiting_.insert_or_assign({peer, std::move(request_id)},
                              Waiting{std::move(link), kind, limit, std::move(reply)});
    return std::move(answer);
}

engine::EngineResult<std::optional<async::Reply<proto::Body>>> WaitingRequests::take_reply(
    const Link& link, const std::string& request_id, ReplyKind kind, std::uint64_t items) {
    const auto found = waiting_.find({link->peer(), request_id});
    if (found == waiting_.end()) return std::nullopt;
    Waiting& waiting = found->second;
    if (waiting.link != link || waiting.kind != kind || !waiting.reply.wanted()) return std::nullopt;
    if (items > waiting.limit) return refuse(kInvalid);
    return std::move(waiting_.extract(found).mapped().reply);
}

void WaitingRequests::forget(const Link& link) {
    std::erase_if(waiting_, [&](const auto& each) { return each.second.link == link; });
}

}  // namespace pelisto::communication
