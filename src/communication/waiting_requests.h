#pragma once

#include "async/channel.h"
#include "communication/peers.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>

namespace pelisto::communication {

// Which message answers a request of this device.
enum class ReplyKind : std::uint8_t { Threads, SendResult, Contacts, History };

// What this device has asked its peers for:
//
//     auto answer = requests.expect(link, id, ReplyKind::Contacts, 20);
//     co_await link->send(search);
//     const auto contacts = co_await answer;
//
// The answer is empty if the link ends before it comes.
class WaitingRequests {
public:
    // `limit` is the most items that the answer may have.
    async::Answer<proto::Body> expect(Link link, std::string request_id, ReplyKind kind, std::uint64_t limit);

    // Where an answer is to go; null if nobody waits for it. Fails if it says more than it was asked for.
    engine::EngineResult<std::optional<async::Reply<proto::Body>>> take_reply(const Link& link,
                                                                              const std::string& request_id,
                                                                              ReplyKind kind,
                                                                              std::uint64_t items);
    void forget(const Link& link);
    void clear() { waiting_.clear(); }

private:
    struct Waiting {
        Link link;
        ReplyKind kind{};
        std::uint64_t limit = 0;
        async::Reply<proto::Body> reply;
    };
    std::map<std::pair<model::DeviceId, std::string>, Waiting> waiting_;
};

}  // namespace pelisto::communication
