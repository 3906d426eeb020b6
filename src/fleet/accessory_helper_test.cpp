/*
 * Tests the helper reader with real shell scripts in the program's place and a loop on virtual
 * time. next_at_once() holds the clock still while a script works; pass() and next() let it run
 * where a pause or a silence is meant to go by. Tests that wait have their body in a coroutine,
 * which the TEST runs to its end. The one for merge() needs no process and uses readers whose
 * lists are written down beforehand.
 */
#include "fleet/accessory_helper.h"

#include "async/async.h"
#include "base/file.h"
#include "base/testing.h"
#include "model/ids_testing.h"
#include "platform/child_testing.h"

#include <chrono>
#include <fstream>

#include <gmock/gmock.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::MonoClock;
using async::Task;
using pelisto::testing::LogCapture;
using pelisto::testing::TestFolder;
using platform::testing::LifeLine;
using ::testing::ElementsAre;

using Stream = Readings<AccessoryReading>;
using List = std::vector<AccessoryReading>;
using Names = std::vector<std::string>;

// A program in the helper's place. Its script can `show NAME`, an accessory.
class Program {
public:
    void write(std::string_view script) const {
        constexpr std::string_view kStart = R"sh(#!/bin/sh
show() {
    printf '{"v":1,"observedAtMs":0,"accessories":[{"usbVendorId":"1","usbProductId":"2",'
    printf '"name":"%s","accessoryType":"MOUSE","components":[]}]}\n' "$1"
}
)sh";
        ASSERT_TRUE(replace_file(path_, std::string(kStart).append(script)));
        std::filesystem::permissions(path_, std::filesystem::perms::owner_all);
    }
    void remove() const { std::filesystem::remove(path_); }

    Stream open() const { return read_helper(path_, model::device_id(7))(); }
    std::string beside(std::string_view name) const { return folder_ / name; }

private:
    const TestFolder folder_;
    // Built from folder_, so it has to be declared after it.
    const std::filesystem::path path_ = folder_ / "helper";
};

// The names on the next list.
Task<Names> next(Stream& stream) {
    auto list = co_await stream.next();
    Names names;
    for (const AccessoryReading& reading : list->value()) names.push_back(reading.name);
    co_return names;
}

// The same while virtual time stands still, as it must while a program works.
Task<Names> next_at_once(Stream& stream) {
    // With nothing else to do, virtual time would jump to the 90-second limit before the real
    // process had written its line.
    const Loop::HoldClock still;
    co_return co_await next(stream);
}

// So much time, in which no list comes.
Task<> pass(Stream& stream, Duration time) {
    const auto first = co_await async::select(stream.next(), async::sleep(time));
    // Index 1 is the sleep; a list that came first would give 0.
    EXPECT_EQ(first.index(), 1);
}

TEST(AccessoryHelper, IsLookedForBesideTheProgramAndInFullFoldersOfThePath) {
    const TestFolder folder;
    const std::string name = "pelisto-accessory-helper";
    for (const char* place : {"own", "first", "second"}) ASSERT_TRUE(make_folder(folder / place));
    // A folder that bears the program's name, which must not be taken for it.
    ASSERT_TRUE(make_folder(folder / "no file" / name));
    // Two empty entries and a relative one, all to be passed over.
    std::string path = "::relative";
    for (const char* place : {"no file", "first", "second"}) path += ':' + (folder / place).string();
    EXPECT_EQ(find_accessory_helper(folder / "own", path), std::nullopt);
    // Goes from the last place to the first, so that each new file has to win over those already
    // there.
    for (const char* place : {"second", "first", "own"}) {
        ASSERT_TRUE(create_file(folder / place / name, ""));
        EXPECT_EQ(find_accessory_helper(folder / "own", path), folder / place / name);
    }
}

Task<> skip_lines() {
    const Program program;
    // The first list is Fare. For the second, rubbish, a version 2 and two objects on one line are
    // skipped, then comes Klavye, padded to 262143 bytes and so with its line feed just at the
    // limit of 262144. Kalem has no line feed, so the output ends in an incomplete line and the
    // third list is empty.
    program.write(R"sh(
show Fare
echo rubbish
echo '{"v":2,"observedAtMs":0,"accessories":[]}'
echo "$(show Fare)$(show Klavye)"
printf '%-262143s\n' "$(show Klavye)"
show Kalem | tr -d '\n'
)sh");
    const LogCapture log;
    Stream stream = program.open();
    EXPECT_EQ(co_await next_at_once(stream), Names{"Fare"});
    EXPECT_EQ(co_await next_at_once(stream), Names{"Klavye"});
    EXPECT_EQ(co_await next_at_once(stream), Names());
    Names messages = log.lines();
    // Cuts off the level and the target. The "::" within the target doesn't match, as no space
    // follows it.
    for (std::string& line : messages) line.erase(0, line.find(": ") + 2);
    EXPECT_THAT(messages,
                ElementsAre(::testing::StartsWith("Invalid HID battery helper frame error=\"syntax error"),
                            "Unsupported HID battery helper protocol",
                            ::testing::StartsWith("Invalid HID battery helper frame"),
                            "HID battery helper stream interrupted result=\"incomplete line\"",
                            "HID battery helper stopped; restarting retry=\"1s\""));
}

TEST(AccessoryHelper, SkipsLinesThatItCannotUse) {
    Loop(Loop::Time::Virtual).run(skip_lines());
}

Task<Duration> pause_before_next_start(Stream& stream) {
    const auto before = MonoClock::now();
    EXPECT_EQ(co_await next(stream), Names());
    co_return MonoClock::now() - before;
}

Task<> start_again() {
    const Program program;
    Stream stream = program.open();
    std::vector<Duration> pauses;
    // There is no program file yet, so each start fails. No pause comes before the first; later
    // ones double up to 32 s, and 64 is cut to 60.
    for (int i = 0; i < 9; ++i) pauses.push_back(co_await pause_before_next_start(stream));
    EXPECT_THAT(pauses, ElementsAre(0s, 1s, 2s, 4s, 8s, 16s, 32s, 60s, 60s));

    // One that has worked for a while may start again at once.
    const std::string orders = program.beside("orders");
    EXPECT_EQ(::mkfifo(orders.c_str(), 0600), 0);
    // Opened for reading and writing, the pipe has a writer in the script itself, so read doesn't
    // meet its end when the test closes it. An empty name ends the loop.
    program.write("exec 8<>'" + orders + "'; while read name <&8 && [ $name ]; do show $name; done");
    // Sits out the pause of 60 s that the ninth failure began.
    co_await pass(stream, 60s);
    for (const char* name : {"Fare", "Klavye", "Kalem"}) {
        co_await pass(stream, 45s);
        std::ofstream(orders) << name << '\n';
        EXPECT_EQ(co_await next_at_once(stream), Names{name});
    }
    program.remove();
    std::ofstream(orders) << '\n';
    EXPECT_EQ(co_await next_at_once(stream), Names());
    // The file is gone, so this start fails too, but after 1 s instead of 60.
    EXPECT_EQ(co_await pause_before_next_start(stream), 1s);
}

TEST(AccessoryHelper, StartsAgainAfterPausesThatGrow) {
    Loop(Loop::Time::Virtual).run(start_again());
}

Task<> end_program() {
    const Program program;
    LifeLine life(program.beside("life"));
    // exec puts sleep in the shell's place, so that the kill reaches the process that holds the
    // pipe open.
    program.write("exec 9>'" + life.path() + "'; echo alive >&9; exec sleep 1000");
    const LogCapture log;
    std::optional<Stream> stream = program.open();
    co_await pass(*stream, 89s);
    EXPECT_EQ(life.read(), "alive\n");
    EXPECT_EQ(co_await next(*stream), Names());
    // The silence counts on although pass() gave up its wait: the list comes at 90 s, not at 89 +
    // 90 = 179.
    EXPECT_EQ(MonoClock::now().time_since_epoch(), 90s);
    EXPECT_TRUE(log.contains("result=\"no line in time\""));
    // The process goes along with the empty list, before another one is asked for.
    EXPECT_EQ(life.read(), "");

    stream = program.open();
    co_await pass(*stream, 1s);
    EXPECT_EQ(life.read(), "alive\n");
    stream.reset();
    EXPECT_EQ(life.read(), "") << "it goes with its stream";

    // The first script writes 262144 bytes and a line feed, one byte above the limit. The second
    // is stopped at its 101st line, since the held clock keeps them all within one second.
    for (const auto& [script, result] : {
             std::pair{"printf '%-262144s\\n' \"$(show Fare)\"", "line too long"},
             {"yes", "too many lines"},
         }) {
        program.write(std::string(script) + "; exec sleep 1000");
        stream = program.open();
        EXPECT_EQ(co_await next_at_once(*stream), Names());
        EXPECT_TRUE(log.contains(std::string("result=\"") + result + '"'));
    }
}

TEST(AccessoryHelper, IsEndedWhenItHangsOrFloods) {
    Loop(Loop::Time::Virtual).run(end_program());
}

using Item = std::optional<engine::EngineResult<List>>;

Task<Item> give(Item item) {
    co_return item;
}

// Gives these, then ends.
AccessoryReader reader_of(std::vector<Item> items) {
    return [items = std::move(items)] {
        // Each stream gets a place of its own, so one reader can be opened more than once.
        return Stream([items, place = std::size_t{0}]() mutable {
            return give(place < items.size() ? items[place++] : std::nullopt);
        });
    };
}

Task<> read_several() {
    const AccessoryReading a{.key = "a", .name = "first"};
    const AccessoryReading b{.key = "b", .name = "first"};
    const AccessoryReading other_a{.key = "a", .name = "second"};
    const AccessoryReader both = merge({
        reader_of({List{b, a}, std::unexpected(engine::EngineError::Temporary("gone"))}),
        reader_of({List{other_a}, List{}}),
    });
    const LogCapture log;
    Stream stream = both();
    std::string seen;
    while (auto list = co_await stream.next()) {
        for (const AccessoryReading& reading : list->value()) seen += reading.key + ' ' + reading.name + ", ";
        seen += "/ ";
    }
    // At first "a" comes from the first reader, then the second one's wins. The error "gone"
    // empties the first reader's list and takes "b" away, and the second's empty list leaves
    // nothing. The stream ends once both have.
    EXPECT_EQ(seen, "a first, b first, / a second, b first, / a second, / / ");
    EXPECT_TRUE(log.contains("Accessory battery source unavailable error=\"Temporary failure: gone\""));
}

TEST(AccessoryHelper, IsOneOfSeveralReaders) {
    Loop(Loop::Time::Virtual).run(read_several());
}

}  // namespace
}  // namespace pelisto::fleet
