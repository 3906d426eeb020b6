/*
 * Runs the battery conversations against a scripted HID device and compares each outcome as a
 * short text. The fixture puts an interface on the shared HID stage, whose answer function records
 * the request and returns the scripted bytes or error. Waiting goes to a virtual clock, so the
 * tests can check exact delays without spending them. Most of the cases sit in tables, and each
 * table entry opens a new device before asking it.
 */
#include "accessory-helper/battery.h"

#include "accessory-helper/clock_testing.h"
#include "accessory-helper/hid_testing.h"
#include "base/file.h"
#include "base/testing.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include <gtest/gtest.h>

namespace pelisto::accessory_helper::hid {
namespace {

using std::chrono::milliseconds;
using testing::Answer;
using testing::hid_stage;
using testing::VirtualClock;

// Fills up with zeros, so a case need only spell out the bytes that matter.
Bytes padded(Bytes report, std::size_t size) {
    report.resize(size);
    return report;
}

// Turns errors, empty states and readings into one text, so that a single table can hold all kinds
// of outcome. A reading becomes its level and charge state, such as "57 CHARGING".
std::string told(const Result<Battery, HelperError>& battery) {
    if (!battery) return battery.error().text();
    if (std::holds_alternative<NoReading>(*battery)) return "no reading";
    if (std::holds_alternative<Sleeping>(*battery)) return "sleeping";
    const auto& reading = std::get<ComponentReading>(*battery);
    EXPECT_EQ(reading.role, ComponentRole::Main);
    return std::to_string(int{reading.level_percent.value()}) + " " +
           std::string(json_names(reading.charge_state)[static_cast<std::size_t>(reading.charge_state)]);
}

// Talks to a device that gives one answer, and keeps what it was asked last.
class Conversation : public ::testing::Test {
protected:
    Conversation() {
        // The stage is shared between tests, so it is reset before anything is set on it. Setting
        // wait first would lose it again.
        hid_stage() = {};
        hid_stage().wait = [this](Duration length) { clock_.wait(length); };
    }

    // Replaces the interfaces on the stage, so the latest call decides what the path answers. The
    // stored function holds a pointer to the fixture and must not be called after the test ends.
    Device device(const std::function<Answer(const Bytes&)>& answer) {
        hid_stage().interfaces = {{.path = "/dev/hidraw0", .answer = [this, answer](const Bytes& request) {
                                       request_ = request;
                                       return answer(request);
                                   }}};
        return std::move(Device::open("/dev/hidraw0", Sysfs(folder_.path())).value());
    }
    Device device(const Answer& answer) {
        return device([answer](const Bytes&) { return answer; });
    }

    pelisto::testing::TestFolder folder_;
    VirtualClock clock_;
    Bytes request_;
};

struct Case {
    Answer answer;
    std::string outcome;
};

TEST_F(Conversation, WithANovaHeadset) {
    const auto status = [](Bytes report) { return Answer{padded(std::move(report), 64)}; };
    // An empty Answer stands for a silent device, and a second member for a failed transfer with
    // that message. The cases at 16 bytes and at levels 0 and 100 sit on the limits that are still
    // accepted, those with 10 bytes and 101 beyond them.
    for (const auto& [answer, outcome] : {
             Case{{}, "no reading"},
             Case{{{}, "cable"}, "Accessory I/O: cable"},
             Case{status({}), "no reading"},
             Case{{padded({0xB0}, 10)}, "Protocol: Invalid Nova 5 status response"},
             Case{status({0xB1, 1, 0, 57}), "Protocol: Invalid Nova 5 status response"},
             Case{status({0xB0, 2, 0, 57}), "no reading"},
             Case{status({0xB0, 0, 0, 0, 1}), "no reading"},
             Case{{padded({0xB0, 0, 0, 57, 1}, 16)}, "57 CHARGING"},
             Case{status({0xB0, 1, 0, 0, 0}), "0 DISCHARGING"},
             Case{status({0xB0, 1, 0, 100, 2}), "100 UNKNOWN"},
             Case{status({0xB0, 1, 0, 101}), "Protocol: Nova battery outside 0..100"},
         }) {
        Device headset = device(answer);
        EXPECT_EQ(told(nova_battery(headset, clock_)), outcome);
        EXPECT_EQ(request_, (Bytes{0, 0xB0}));
    }
    // The clock is never reset within the loop, so this also shows that the other cases cost no
    // waiting.
    EXPECT_EQ(clock_.elapsed(), milliseconds(1000));  // for the one that did not answer

    // A headset with whole reports takes nothing shorter.
    const auto node = folder_ / "class/hidraw/hidraw0/device";
    std::filesystem::create_directories(node);
    // The descriptor must be in place before the device is opened, since the Sysfs handed to open
    // looks in this folder.
    ASSERT_TRUE(replace_file(node / "report_descriptor", "\x75\x08\x95\x40\x91\x02"));
    Device headset = device(Answer{});
    EXPECT_EQ(told(nova_battery(headset, clock_)), "no reading");
    // The two bytes of the request now arrive with 63 zeros after them.
    EXPECT_EQ(request_, padded({0, 0xB0}, 65));
}

TEST_F(Conversation, WithARoyuanReceiver) {
    const auto status = [](Bytes report) { return Answer{padded(std::move(report), 65)}; };
    // Byte 0 is the report number, byte 2 the level. From a good answer of 80, the later cases
    // change one condition at a time, so each failure points at one check. The case with 101 and a
    // zero in byte 7 shows that a level that does not count is not checked for its range either.
    for (const auto& [answer, outcome] : {
             Case{{}, "no reading"},
             Case{{{}, "cable"}, "Accessory I/O: cable"},
             Case{{Bytes(64)}, "Protocol: ROYUAN feature report length"},
             Case{status({}), "no reading"},
             Case{status({0, 1, 80, 0, 0, 0, 0, 1}), "80 UNKNOWN"},
             Case{status({0, 0, 100, 0, 0, 0, 1, 3, 1, 0}), "100 UNKNOWN"},
             Case{status({0, 2, 80, 0, 0, 0, 0, 1}), "Protocol: Invalid ROYUAN receiver status"},
             Case{status({0, 1, 80, 0, 2, 0, 0, 1}), "Protocol: Invalid ROYUAN receiver status"},
             Case{status({0, 1, 80, 0, 0, 0, 2, 1}), "Protocol: Invalid ROYUAN receiver status"},
             Case{status({0, 1, 80, 0, 0, 0, 0, 4}), "Protocol: Invalid ROYUAN receiver status"},
             Case{status({0, 1, 80, 0, 1, 0, 0, 1}), "no reading"},
             Case{status({0, 1, 80, 0, 0, 0, 0, 2}), "no reading"},
             Case{status({0, 1, 101, 0, 0, 0, 0, 0}), "no reading"},
             Case{status({0, 1, 80, 0, 0, 0, 0, 1, 1, 1}), "no reading"},
             Case{status({0, 1, 0, 0, 0, 0, 0, 1}), "no reading"},
             Case{status({0, 1, 101, 0, 0, 0, 0, 1}), "Protocol: ROYUAN battery outside 0..100"},
         }) {
        Device receiver = device(answer);
        const Duration start = clock_.elapsed();
        EXPECT_EQ(told(royuan_battery(receiver, clock_)), outcome);
        EXPECT_EQ(request_, padded({0, 0xF7, 0, 0, 0, 0, 0, 0, 0x08}, 65));
        // Holds for the failing cases too: the scripted error shows up when the answer is fetched,
        // after the wait.
        EXPECT_EQ(clock_.elapsed() - start, milliseconds(100));
    }
}

// What a mouse answers to any command: the request again, with a status, arguments and a right checksum.
std::function<Answer(const Bytes&)> mouse(
    std::uint8_t status, const Bytes& arguments, const std::function<void(Bytes&)>& change = [](Bytes&) {}) {
    // Captures by copy, because the function is called long after the arguments of mouse are gone.
    // Places are one higher than in the report itself, as byte 0 is the report number.
    return [=](const Bytes& request) {
        Bytes report = request;
        report[1] = status;
        std::ranges::copy(arguments, report.begin() + 9);
        report[89] =
            std::accumulate(report.begin() + 3, report.begin() + 89, std::uint8_t{0}, std::bit_xor<>());
        // Runs after the checksum is set, so a change to a covered byte leaves the checksum wrong.
        change(report);
        return Answer{report};
    };
}

TEST_F(Conversation, WithARazerMouse) {
    const std::string invalid = "Protocol: Invalid or mismatched Razer response";
    // Inverts the lowest bit of one byte, which is enough to make it differ from what was sent.
    const auto flip = [](std::size_t byte) { return [byte](Bytes& report) { report[byte] ^= 1; }; };
    // Byte 2 lies outside the checksum, so that case proves the check of the transaction itself.
    // Byte 50 is caught by the checksum alone. Byte 90 is neither covered nor compared, so the
    // reading stands.
    const std::pair<std::function<Answer(const Bytes&)>, std::string> cases[]{
        {mouse(2, {0, 1}), "1 UNKNOWN"},
        {mouse(2, {0, 128}), "50 UNKNOWN"},
        {mouse(2, {0, 255}), "100 UNKNOWN"},
        {mouse(2, {0, 0}), "sleeping"},
        {mouse(0, {0, 128}), "sleeping"},
        {mouse(5, {0, 128}, flip(89)), "sleeping"},  // its status counts before all else
        {mouse(6, {0, 128}), invalid},
        {mouse(2, {0, 128}, flip(2)), invalid},   // transaction
        {mouse(2, {0, 128}, flip(8)), invalid},   // command
        {mouse(2, {0, 128}, flip(50)), invalid},  // anything under the checksum
        {mouse(2, {0, 128}, flip(90)), "50 UNKNOWN"},
        {[](const Bytes&) { return Answer{}; }, "sleeping"},
        {[](const Bytes&) { return Answer{Bytes(90)}; }, "Protocol: Razer feature report length"},
        {[](const Bytes&) { return Answer{{}, "cable"}; }, "Accessory I/O: cable"},
    };
    for (const auto& [answer, outcome] : cases) {
        Device asked = device(answer);
        const Duration start = clock_.elapsed();
        EXPECT_EQ(told(razer_battery(asked, clock_)), outcome);
        // Each case costs one wait, so a sleeping mouse is not asked again.
        EXPECT_EQ(clock_.elapsed() - start, milliseconds(31));
    }
    Bytes request = padded({0, 0, 0xFF, 0, 0, 0, 2, 0x07, 0x80}, 91);
    // The checksum covers only three bytes that are not zero here: size, class and id.
    request[89] = 2 ^ 0x07 ^ 0x80;
    EXPECT_EQ(request_, request);
}

TEST_F(Conversation, GivesTheSerialOfARazerMouse) {
    // Asks a new mouse each time, with a status of success unless the case gives another.
    const auto serial = [this](std::string_view arguments, std::uint8_t status = 2) {
        Device asked = device(mouse(status, Bytes(arguments.begin(), arguments.end())));
        return razer_serial(asked, clock_);
    };
    EXPECT_EQ(serial("PM 12 "), "PM 12 ");
    // Of 25 characters only the 22 that the command asks for are taken.
    EXPECT_EQ(serial("1234567890123456789012345"), "1234567890123456789012");
    EXPECT_EQ(serial("   "), std::nullopt);
    EXPECT_EQ(serial("PM\xFF"), std::nullopt);
    EXPECT_EQ(serial("PM12", 4), std::nullopt);
}

}  // namespace
}  // namespace pelisto::accessory_helper::hid
