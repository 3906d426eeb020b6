/*
 * Queues up to 1024 messages, drops what comes beyond that, and sends them in order.
 */
#include "folders/farewells.h"

#include <utility>

namespace pelisto::folders {
namespace {

constexpr std::size_t kMostToSay = 1024;

}  // namespace

void Farewells::add(proto::Body message) {
    if (messages_.size() == kMostToSay) return;
    messages_.push_back(std::move(message));
    changed_.wake_all();
}

async::Task<> Farewells::say(std::shared_ptr<link::PeerLink> link) {
    for (;;) {
        co_await async::Until(changed_, [this] { return !messages_.empty(); }, [] {});
        co_await link->send(messages_.front());
        // Taken out only once its sending is over, so said() isn't ready while the last one is
        // still under way.
        messages_.pop_front();
        changed_.wake_all();
    }
}

}  // namespace pelisto::folders
