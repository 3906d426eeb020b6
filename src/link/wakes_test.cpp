/*
 * Plays wakes in virtual time, to show which of them use up the share of those who have time.
 * Features wake only when is_due() agrees, while a person calls reserve() directly. Each part
 * starts with fresh wakes, and the last one builds on what it has spent so far.
 */
#include "link/wakes.h"

#include "async/loop.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

const model::DeviceId kPhone = model::device_id(1);

// How many wakes follow one another within five minutes for a phone that is there in vain.
async::Task<int> in_a_row(Wakes& wakes) {
    int count = 0;
    for (int i = 0; i < 10; ++i) {
        wakes.expect(kPhone, true);
        count += wakes.is_due(kPhone) && wakes.reserve(kPhone);
        co_await async::sleep(30s);
    }
    co_return count;
}

async::Task<> count_those_for_features() {
    Wakes idle;
    // Each wake takes 356 seconds of the share, and six shares may be taken in advance. The
    // seventh wake, at 180 seconds, needs 6 * 356 - 2136 = 0 and passes; the eighth would need
    // 356, but the last try is at 270.
    EXPECT_EQ(co_await in_a_row(idle), 7);
    idle.expect(kPhone);
    co_await async::sleep(6min);
    EXPECT_TRUE(idle.is_due(kPhone));

    Wakes refused;
    for (int i = 0; i < 100; ++i) {
        EXPECT_TRUE(refused.is_due(kPhone) && refused.reserve(kPhone));
        refused.failed(kPhone);
    }
    EXPECT_EQ(co_await in_a_row(refused), 7) << "the cloud took none";

    Wakes busy;
    for (int i = 0; i < 100; ++i) {
        EXPECT_TRUE(busy.reserve(kPhone));
        EXPECT_FALSE(busy.is_due(kPhone));
        co_await async::sleep(30s);
    }
    EXPECT_EQ(co_await in_a_row(busy), 7) << "a person needed it";
    EXPECT_TRUE(busy.reserve(kPhone));
    busy.failed(kPhone);
    busy.expect(kPhone, true);
    EXPECT_FALSE(busy.is_due(kPhone)) << "a person's wake that failed leaves none to features";

    busy.want(kPhone);
    EXPECT_TRUE(busy.is_due(kPhone));
    busy.found(kPhone);
    EXPECT_FALSE(busy.is_due(kPhone)) << "it has come by itself";
}

TEST(Wakes, CountThoseForFeatures) {
    async::Loop loop(async::Loop::Time::Virtual);
    loop.run(count_those_for_features());
}

}  // namespace
}  // namespace pelisto::link
