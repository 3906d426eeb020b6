#include "cloud/repository_commands.h"

#include "cloud/repository_testing.h"
#include "model/ids_testing.h"

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using model::CommandType;
using model::device_id;
using model::FleetCommand;
using ::testing::Each;
using testing::failure_of;
using ::testing::HasSubstr;
using testing::play;
using testing::TestFleet;

// From the first device.
FleetCommand ring(std::string id, Duration lifetime = 1min, int to = 2) {
    const Timestamp now = async::utc_now();
    return {std::move(id),
            {.type = CommandType::Ring,
             .from = device_id(1),
             .to = device_id(to),
             .created_at = now,
             .expire_at = now + lifetime}};
}

Task<> send_again(TestFleet& fleet) {
    small_cloud::SmallCloud& cloud = fleet.cloud();
    const FirestoreFleetRepository sender = fleet.device(1);
    FleetCommand command = ring("a");
    command.fields.created_at = command.fields.created_at - 5min;  // by a clock that is slow
    command.fields.expire_at = command.fields.expire_at + 1ns;

    cloud.lose("POST documents:commit");
    EXPECT_EQ(failure_of(co_await send_command(sender, command)), "NetworkUnavailable");
    const std::string stored = fleet.stored("commands/a");
    EXPECT_THAT(stored, HasSubstr(R"("createdAt":{"timestampValue":"2026-01-01T00:00:00Z"})"));
    cloud.take_log();
    EXPECT_TRUE(co_await send_command(sender, command));
    co_await async::sleep(2min);
    EXPECT_TRUE(co_await send_command(sender, command)) << "it had been sent in time";
    EXPECT_EQ(fleet.stored("commands/a"), stored);

    command.fields.type = CommandType::Wake;
    EXPECT_EQ(failure_of(co_await send_command(sender, command)),
              R"(InvalidInput("command ID already used"))");
    command.id = "b";
    EXPECT_EQ(failure_of(co_await send_command(sender, command)), R"(InvalidInput("command is expired"))");
    EXPECT_THAT(cloud.take_names(), Each(HasSubstr("GET documents/")));

    EXPECT_EQ(failure_of(co_await send_command(fleet.device(2), ring("c"))), "RuleDenied");
    EXPECT_EQ(failure_of(co_await send_command(sender, ring("../devices/x"))),
              R"(InvalidInput("Firestore document ID"))");
    EXPECT_EQ(failure_of(co_await send_command(sender, ring("d", 1min, 1))), "InvalidData");
    EXPECT_TRUE(cloud.take_names().empty());
}

TEST(FleetCommands, AreStoredOnceHoweverOftenTheyAreSent) {
    play(send_again);
}

// The identifiers of the next list, and the second at which it came.
Task<std::string> next(ListStream<FleetCommand>& commands) {
    const auto item = co_await commands.next();
    std::string seen = std::to_string(async::MonoClock::now().time_since_epoch() / 1s) + " s:";
    if (!item) co_return seen + " end";
    if (!*item) co_return seen + ' ' + item->error().debug_text();
    for (const FleetCommand& command : **item) seen += ' ' + command.id;
    co_return seen;
}

Task<> follow_commands(TestFleet& fleet) {
    const FirestoreFleetRepository sender = fleet.device(1);
    auto commands = commands_for(fleet.device(2), device_id(2));
    EXPECT_EQ(co_await next(commands), "0 s:");

    co_await send_command(sender, ring("b", 12s));
    co_await send_command(sender, ring("a", 40s));  // in the same millisecond
    co_await send_command(sender, ring("c", 40s, 3));
    EXPECT_EQ(co_await next(commands), "5 s: a b");
    co_await send_command(sender, ring("0", 40s));
    EXPECT_EQ(co_await next(commands), "10 s: a b 0");

    // Expired between two reads, which go on as before.
    EXPECT_EQ(co_await next(commands), "12 s: a 0");
    fleet.cloud().refuse("POST documents/apps/pelisto/users/ada:runQuery", 404, "NOT_FOUND");
    EXPECT_EQ(co_await next(commands), "15 s: NetworkUnavailable");

    EXPECT_TRUE(co_await delete_command(fleet.device(2), "a"));
    EXPECT_EQ(co_await next(commands), "20 s: 0");
    EXPECT_EQ(co_await next(commands), "45 s:");
    co_await fleet.session().sign_out();
    EXPECT_EQ(co_await next(commands), "45 s: end");
    EXPECT_EQ(co_await next(commands), "45 s: end");
}

TEST(FleetCommands, AreFollowedUntilTheyExpire) {
    play(follow_commands);
}

Task<> delete_commands(TestFleet& fleet) {
    const FirestoreFleetRepository receiver = fleet.device(2);
    co_await send_command(fleet.device(1), ring("a"));
    EXPECT_EQ(failure_of(co_await delete_command(fleet.device(1), "a")), "RuleDenied");

    // Somebody writes it anew between the read and the deletion.
    fleet.cloud().take_log();
    auto held = std::make_optional(fleet.cloud().hold("GET documents/apps/pelisto/users/ada/commands/a"));
    auto deletion = async::start(delete_command(receiver, "a"));
    co_await held->arrived;
    fleet.cloud().documents.put("apps/pelisto/users/ada/commands/a", fleet.stored("commands/a"));
    held.reset();
    EXPECT_TRUE(co_await deletion);
    EXPECT_EQ(fleet.stored("commands/a"), "");
    EXPECT_EQ(fleet.cloud().take_names().size(), 4) << "read and deleted twice";
    EXPECT_TRUE(co_await delete_command(receiver, "a"));
}

TEST(FleetCommands, AreDeletedByTheirReceiver) {
    play(delete_commands);
}

}  // namespace
}  // namespace pelisto::cloud
