/*
 * Tries the limits of a lifetime's text and, on a virtual clock, the exact moment from which
 * tokens count as due.
 */
#include "cloud/tokens.h"

#include "async/async.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;

TEST(Tokens, HaveALifetimeAndAreNeverBlank) {
    // Not zero, so that 9223372036 s, which would just fit from zero, is too long by a second.
    const async::Instant start(1s);
    const auto end = [&](std::string_view lifetime) {
        const auto tokens = Tokens::create("id", " refresh ", lifetime, start);
        // No accepted lifetime is negative, so -1 s can stand for a refusal.
        return tokens ? tokens->expires_at - start : Duration(-1s);
    };
    EXPECT_EQ(end("3600"), 3600s);
    EXPECT_EQ(end("+3600"), 3600s);
    for (const std::string_view bad : {"0", "", "+", "++1", "-1", " 3600", "3600 ", "3600.0", "0x10",
                                       "18446744073709551616", "9223372036"}) {
        EXPECT_EQ(end(bad), -1s) << bad;
    }
    EXPECT_EQ(Tokens::create("id", " refresh ", "1", start)->refresh_token, " refresh ");
    EXPECT_FALSE(Tokens::create(" \u2003", "refresh", "1", start));
    EXPECT_FALSE(Tokens::create("id", "", "1", start));
}

async::Task<> wait_for_the_last_minute() {
    const auto tokens = Tokens::create("id", "refresh", "61", async::MonoClock::now());
    EXPECT_FALSE(tokens->needs_refresh());
    // Of 61 s this leaves 60 s and 1 ns, which isn't due yet; one nanosecond more leaves exactly
    // 60 s, which is.
    co_await async::sleep(1s - 1ns);
    EXPECT_FALSE(tokens->needs_refresh());
    co_await async::sleep(1ns);
    EXPECT_TRUE(tokens->needs_refresh());
    // Long after the end the difference is negative, and still counts as due.
    co_await async::sleep(1h);
    EXPECT_TRUE(tokens->needs_refresh());
}

TEST(Tokens, AreRenewedInTheirLastMinute) {
    async::Loop(async::Loop::Time::Virtual).run(wait_for_the_last_minute());
}

}  // namespace
}  // namespace pelisto::cloud
