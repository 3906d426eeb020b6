/*
 * Runs one LinkReach through its cases in order, on a virtual clock. PlayedLinks stands in for the
 * session: its refusal sets how attempts fail, and wakes counts them. The steps build on each
 * other, as both the clock and the count carry on.
 */
#include "link/link_reach.h"

#include "link/goodbye.h"
#include "link/testing.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;

Duration now() {
    return async::MonoClock::now().time_since_epoch();
}

Task<> share() {
    const auto links = std::make_shared<testing::PlayedLinks>();
    links->refusal = LinkError(LinkError::Transport, "away");
    const model::DeviceId device = model::device_id(1);
    const async::Comeback comeback;
    auto reach = std::make_unique<LinkReach>(links, comeback);
    const auto invalid = co_await reach->request(device, 0s);
    EXPECT_EQ(invalid.error().detail, "Invalid reach deadline");

    // Attempts at 0, 5, 15 and 35 s, when the more patient one gives up.
    auto one = async::start(reach->request(device, 10s));
    co_await async::sleep(5s);
    // Asked at 5 s for 30 s, so the shared effort now ends at 35 s and the first request waits
    // that long too.
    auto other = async::start(reach->request(device, 30s));
    const auto first = co_await one;
    const auto second = co_await other;
    EXPECT_EQ(first.error(), *links->refusal);
    EXPECT_EQ(second.error(), *links->refusal);
    EXPECT_EQ(now(), 35s);
    EXPECT_EQ(links->wakes, 4);

    auto early = async::start(reach->request(device, 30s));
    co_await async::sleep(1s);
    comeback.tell();
    co_await async::sleep(1s);
    // Four attempts came before, the fifth started with this request, and the comeback cut its
    // pause short for the sixth.
    EXPECT_EQ(links->wakes, 6) << "at once, not after 5 s";
    links->come(device);
    const auto came = co_await early;
    EXPECT_TRUE(came);
    // The link that came ended the pause, and no further attempt was counted for it.
    EXPECT_EQ(links->wakes, 6) << "by itself";
    // Otherwise the next request would be answered from the link that is already up and never meet
    // the refusal.
    links->links.clear();
    const Duration later = now();

    // What can't get better ends at once, and so does success.
    links->refusal = goodbye_error(GoodbyeReason::Revoked);
    const auto revoked = co_await reach->request(device, 1h);
    EXPECT_EQ(revoked.error(), *links->refusal);
    // The virtual clock hasn't moved, so no pause was made although an hour was allowed.
    EXPECT_EQ(now(), later);
    links->refusal.reset();
    const auto link = co_await reach->request(device, 1h);
    EXPECT_EQ((*link)->peer(), device);

    // Makes the attempt last, so that the LinkReach is destroyed in the middle of it.
    links->takes = 1h;
    auto waiting = async::start(reach->request(model::device_id(2), 2h));
    co_await async::sleep(1s);
    reach.reset();
    const auto closed = co_await waiting;
    EXPECT_EQ(closed.error().kind, LinkError::Closed);
}

TEST(LinkReach, SharesOneEffortForADevice) {
    // Minutes and hours of waiting pass without real delay, and times such as 35 s can be compared
    // exactly.
    Loop loop(Loop::Time::Virtual);
    loop.run(share());
}

}  // namespace
}  // namespace pelisto::link
