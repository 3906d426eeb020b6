/*
 * Pins down how commands are read and written as JSON, which rule a bad one is said to break, the
 * order in which they run and when a stored one counts as sent again. kRing is a valid command
 * that lives for one minute; living() copies it and moves the expiry alone, so that a case can sit
 * exactly on a limit. json::text takes the input, then either the JSON it becomes or the error it
 * gives.
 */
#include "model/command.h"

#include "base/json_testing.h"

#include <chrono>

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

using namespace std::chrono_literals;

const CommandFields kRing{.type = CommandType::Ring,
                          .from = *DeviceId::parse("11111111111111111111111111111111"),
                          .to = *DeviceId::parse("22222222222222222222222222222222"),
                          .created_at = *Timestamp::parse("2025-03-01T09:30:00Z"),
                          .expire_at = *Timestamp::parse("2025-03-01T09:31:00Z")};

CommandFields living(Duration lifetime) {
    CommandFields fields = kRing;
    fields.expire_at = fields.created_at + lifetime;
    return fields;
}

TEST(Command, IsStoredAsItsFields) {
    // Lacks the opening brace and the type, so that a case can put its own start in front.
    const std::string rest =
        R"("from":"11111111111111111111111111111111","to":"22222222222222222222222222222222",)"
        R"("createdAt":"2025-03-01T09:30:00Z","expireAt":"2025-03-01T09:31:00Z"})";
    // An unknown key is skipped, and a variant may come as an object whose one key is its name.
    json::text<CommandFields>(R"({"note":1,"type":{"stop_ring":null},)" + rest,
                              R"({"type":"stop_ring",)" + rest);
    // A sequence is read in the order of json_table, with no keys.
    json::text<CommandFields>(
        R"(["wake","11111111111111111111111111111111","22222222222222222222222222222222",)"
        R"("2025-03-01T09:30:00Z","2025-03-01T09:31:00Z"])",
        R"({"type":"wake",)" + rest);
    // Going through a tree sorts the keys by name; text written directly keeps the order of the
    // table.
    EXPECT_EQ(*json::write_text(*json::write_tree(kRing)),
              R"({"createdAt":"2025-03-01T09:30:00Z","expireAt":"2025-03-01T09:31:00Z",)"
              R"("from":"11111111111111111111111111111111","to":"22222222222222222222222222222222",)"
              R"("type":"ring"})");

    json::text<CommandFields>("{" + rest, "missing field `type`");
    json::text<CommandFields>(R"({"type":"Ring",)" + rest,
                              "unknown variant `Ring`, expected one of `wake`, `ring`, `stop_ring`");
    json::text<CommandFields>(R"(["wake"])",
                              "invalid length 1, expected struct CommandFields with 5 elements");
    json::text<CommandFields>(R"({"type":"wake","to":"11111111111111111111111111111111",)" + rest,
                              "duplicate field `to`");
    json::text<CommandFields>("null", "invalid type: null, expected struct CommandFields");
    // Writing validates too: 601 seconds is one over the ten minutes, so an error comes back
    // instead of text.
    EXPECT_EQ(json::write_text(living(601s)).error().text(), "invalid command lifetime");
}

TEST(Command, KeepsItsRules) {
    // Breaks both the target and the lifetime rule. The cases below expect the rule that is
    // checked first, and a blank id comes before either.
    CommandFields to_itself = living(0s);
    to_itself.to = to_itself.from;
    struct Case {
        std::string id;
        CommandFields fields;
        std::string broken;
    };
    for (const Case& expected : std::initializer_list<Case>{{" a ", living(600s), ""},
                                                            {" \u2003 ", to_itself, "command id"},
                                                            {"a", to_itself, "command target"},
                                                            {"a", living(600s + 1ns), "command lifetime"},
                                                            {"a", living(0s), "command lifetime"},
                                                            {"a", living(-1s), "command lifetime"}}) {
        const auto made = FleetCommand::make(expected.id, expected.fields);
        EXPECT_EQ(made ? "" : made.error().what(), expected.broken);
        if (made) EXPECT_EQ(made->id, expected.id);
    }
}

TEST(Command, RunsOldestFirst) {
    CommandFields older = kRing;
    // One nanosecond outweighs the identifiers: "c" comes first although it is the largest.
    older.created_at = kRing.created_at - 1ns;
    std::vector<FleetCommand> commands{{"b", kRing}, {"ab", kRing}, {"a", kRing}, {"c", older}};
    sort_commands(commands);
    EXPECT_EQ(commands, (std::vector<FleetCommand>{{"c", older}, {"a", kRing}, {"ab", kRing}, {"b", kRing}}));
}

TEST(Command, IsKnownWhenSentAgain) {
    CommandFields stored = living(60s + 1us);
    stored.created_at = kRing.created_at + 3s;
    // 1999 ns is cut to 1 µs and matches the stored expiry, while 2 µs does not. The creation
    // times differ by three seconds, which does not count.
    EXPECT_TRUE(is_resent(stored, living(60s + 1999ns)));
    EXPECT_FALSE(is_resent(stored, living(60s + 2us)));
    // The plus turns the lambdas into plain function pointers, so that the list has one element
    // type.
    for (const auto change : {+[](CommandFields& fields) { fields.type = CommandType::Wake; },
                              +[](CommandFields& fields) { fields.from = DeviceId(); },
                              +[](CommandFields& fields) { fields.to = DeviceId(); }}) {
        CommandFields other = stored;
        change(other);
        EXPECT_FALSE(is_resent(stored, other));
    }
}

}  // namespace
}  // namespace pelisto::model
