/*
 * Runs register_token() beside a token that the scenario changes under it, and counts the commits
 * in each period. A new token is written once; an unchanged or absent one isn't, and a failing
 * source ends the task with its error.
 */
#include "fleet/push_token.h"

#include "async/async.h"
#include "engine/testing.h"

#include <algorithm>

#include <gmock/gmock.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::EngineError;
using engine::EngineResult;
using ::testing::HasSubstr;

using Token = EngineResult<std::optional<std::string>>;

Task<Token> current(const Token& token) {
    co_return token;
}

// How often something was written within one period of this token.
Task<long> writes(cloud::testing::TestFleet& fleet, Token& token, Token next) {
    token = std::move(next);
    co_await async::sleep(300s);
    co_return std::ranges::count(fleet.cloud().take_names(), "POST documents:commit");
}

Task<> follow_a_token(cloud::testing::TestFleet& fleet) {
    engine::testing::TestAccount account(fleet);
    auto devices = account.devices.get();
    devices[0].fields.push_token = "a";
    account.devices.set(devices);
    Token token = "a";
    auto registering = async::start(register_token(account.context, [&] { return current(token); }));

    // This second keeps the checks off the ticks: they come at 1, 301 and 601 seconds, the ticks
    // at multiples of 300.
    co_await async::sleep(1s);
    EXPECT_THAT(fleet.cloud().take_names(), ::testing::IsEmpty()) << "the account has it already";
    EXPECT_EQ(co_await writes(fleet, token, "b"), 1);
    EXPECT_EQ(co_await writes(fleet, token, "b"), 0);
    EXPECT_EQ(co_await writes(fleet, token, std::nullopt), 0);
    EXPECT_THAT(fleet.stored("devices/" + model::digits(1)), HasSubstr(R"("pushToken":{"stringValue":"b"})"));
    EXPECT_EQ(co_await writes(fleet, token, "a"), 1);
    token = std::unexpected(EngineError::Temporary("no push service"));
    EXPECT_EQ((co_await registering).error(), token.error());
}

TEST(PushToken, IsStoredWhenItChanges) {
    cloud::testing::play(follow_a_token);
}

}  // namespace
}  // namespace pelisto::fleet
