/*
 * Runs the whole program against a staged HID library, a virtual clock and a temporary folder that
 * serves as sysfs, then compares what it wrote and its exit status. Tests set up the stage first
 * and schedule later changes on the clock, which come due while the program waits. The endless
 * loop is ended by a scheduled failure of the library. Runs within one test share the clock, the
 * stage and the file of serials, so a later run builds on what an earlier one left.
 */
#include "accessory-helper/helper.h"

#include "accessory-helper/clock_testing.h"
#include "accessory-helper/hid_testing.h"
#include "accessory-helper/scan.h"
#include "base/file.h"
#include "base/testing.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace pelisto::accessory_helper {
namespace {

using std::chrono::seconds;
using testing::Answer;
using testing::headset;
using testing::hid_stage;
using testing::keyboard;
using testing::mouse;

class HelperTest : public ::testing::Test {
protected:
    struct Played {
        int status;
        std::string output;
        std::string errors;
    };

    HelperTest() {
        // The stage outlives a single test, so whatever the last one left there is cleared.
        hid_stage() = {};
        // Waiting inside the library moves the same clock that the helper reads, so slow answers
        // lengthen a scan.
        hid_stage().wait = [this](Duration length) { clock_.wait(length); };
    }

    Played run(std::vector<std::string_view> arguments = {"--once"}) {
        ::testing::internal::CaptureStdout();
        ::testing::internal::CaptureStderr();
        const int status =
            accessory_helper::run(arguments, clock_, Sysfs(folder_.path()), folder_ / "serials");
        std::string output = ::testing::internal::GetCapturedStdout();
        std::string errors = ::testing::internal::GetCapturedStderr();
        // Whatever way the program ended, it must have closed each device that it opened.
        EXPECT_EQ(hid_stage().open_devices, 0);
        return {status, std::move(output), std::move(errors)};
    }

    // Runs until the library fails at that moment.
    std::string run_until(Duration end) {
        // The failure reaches the loop through refresh, which asks the library only if the
        // kernel's list is missing or has changed. A test that sets up that list must therefore
        // change it at the end too.
        clock_.at(end, [] { hid_stage().failure = "the end"; });
        Played played = run({});
        EXPECT_EQ(played.status, 1);
        // Allows no other diagnostic, so tests that expect one schedule the end themselves and
        // call run.
        EXPECT_EQ(played.errors, "pelisto-accessory-helper: the end\n");
        return std::move(played.output);
    }

    pelisto::testing::TestFolder folder_;
    testing::VirtualClock clock_;
};

TEST_F(HelperTest, TakesOneArgumentAtMost) {
    const Played help = run({"--help"});
    EXPECT_EQ(help.status, 0);
    EXPECT_EQ(help.output,
              "Usage: pelisto-accessory-helper [--once]\n"
              "UTF-8 JSON Lines on stdout; diagnostics on stderr. GPL-3.0-only.\n");
    // The match is exact, an empty argument counts as one, and two are too many even if each is
    // known.
    for (const auto& arguments : std::vector<std::vector<std::string_view>>{
             {"--ONCE"}, {"-h"}, {""}, {"--once", "--once"}, {"--help", "--once"}}) {
        const Played wrong = run(arguments);
        EXPECT_EQ(wrong.status, 1);
        EXPECT_EQ(wrong.output, "");
        EXPECT_EQ(wrong.errors, "pelisto-accessory-helper: Expected no arguments or --once\n");
    }
    // Help and wrong arguments end the program before it looks for devices.
    EXPECT_EQ(hid_stage().times_listed, 0);
}

TEST_F(HelperTest, AMachineWithoutDevicesHasAnEmptyList) {
    const Played played = run();
    EXPECT_EQ(played.status, 0);
    EXPECT_EQ(played.output, "{\"v\":1,\"observedAtMs\":1000000,\"accessories\":[]}\n");
    EXPECT_EQ(played.errors, "");
}

TEST_F(HelperTest, EndsWhenItCanTellNothing) {
    hid_stage().failure = "no udev";
    EXPECT_EQ(run().errors, "pelisto-accessory-helper: no udev\n");

    hid_stage().failure = "";
    // Listing the devices works again here; it is the scan that refuses a time before 1970.
    clock_.set_utc(*Timestamp::from_unix(-1));
    EXPECT_EQ(run().errors, "pelisto-accessory-helper: the system clock stands before 1970\n");
    clock_.set_utc(*Timestamp::from_unix(1));

    // One fails by an impossible level of 101, the other at its opening, so none is left to
    // report.
    hid_stage().interfaces = {headset("a#b#1", 101), keyboard("a#b#2", 50)};
    hid_stage().interfaces[1].locked = "Permission denied";
    const Played played = run();
    EXPECT_EQ(played.status, 1);
    EXPECT_EQ(played.output, "");
    EXPECT_EQ(
        played.errors,
        "Accessory read failed: Protocol: Nova battery outside 0..100\n"
        "Accessory read failed: Accessory I/O: Permission denied\n"
        "pelisto-accessory-helper: Every supported accessory failed to read (I/O or permission denied)\n");

    // One that is there and tells nothing is no failure.
    hid_stage().interfaces[0] = headset("a#b#1", 0);
    hid_stage().interfaces[0].answer = [](const Bytes&) { return Answer{}; };
    // The keyboard is still locked, but the silent headset keeps this from being a failure of all.
    EXPECT_EQ(run().status, 0);
}

TEST_F(HelperTest, AsksEachAccessoryThroughItsBestInterface) {
    // Builds the part of sysfs that leads from hidraw4 to its USB device: the link ends in a
    // folder below the one that holds idVendor. That file can be empty here. There is no such
    // entry for hidraw9.
    const auto usb_device = folder_ / "devices/1-2";
    std::filesystem::create_directories(usb_device / "1-2:1.3/0003:1038:2232.0001");
    ASSERT_TRUE(replace_file(usb_device / "idVendor", ""));
    std::filesystem::create_directories(folder_ / "class/hidraw/hidraw4");
    std::filesystem::create_symlink(usb_device / "1-2:1.3/0003:1038:2232.0001",
                                    folder_ / "class/hidraw/hidraw4/device");
    auto& interfaces = hid_stage().interfaces;
    interfaces = {mouse("hid#razer&MI_00#1#", 0, ""), mouse("hid#razer&mi_01&col02#1#", 128, "PM12"),
                  mouse("hid#razer&mi_02#1#", 0, ""), mouse("/dev/hidraw9", 128, ""),
                  headset("/dev/hidraw4", 57),        headset("hid#other#1", 57),
                  keyboard("hid#royuan#1", 80),       keyboard("hid#royuan#1", 80)};
    // The first three mouse paths differ just in their interface part and so belong to one device.
    // This record has both the interface number and the usage page set, and it is the one that
    // must be opened.
    interfaces[1].interface_number = 1;
    interfaces[1].usage_page = 0xFF00;
    interfaces[2].usage_page = 0xFF00;
    interfaces[5].interface_number = 2;
    // The keyboard stands twice under one path. It is opened once, and the blank name makes its
    // reading fail.
    interfaces[6].name = " ";
    const Played played = run();
    EXPECT_EQ(played.status, 0);
    // The mouse's raw 128 is shown as 50, since 128 * 100 / 255 is 50.2.
    EXPECT_EQ(played.output, R"({"v":1,"observedAtMs":1000000,"accessories":[)"
                             R"({"usbVendorId":"1038","usbProductId":"2232","serial":"H1","name":"Kulaklık",)"
                             R"("accessoryType":"HEADSET","components":[)"
                             R"({"role":"MAIN","levelPercent":57,"chargeState":"DISCHARGING"}]},)"
                             R"({"usbVendorId":"1532","usbProductId":"0083","serial":"PM12","name":"Fare Ç",)"
                             R"("accessoryType":"MOUSE","components":[)"
                             R"({"role":"MAIN","levelPercent":50,"chargeState":"UNKNOWN"}]}]})"
                             "\n");
    EXPECT_EQ(played.errors, "Accessory read failed: Protocol: USB product name is absent\n");
    // Paths that were never opened are absent from the map, so this also proves that the other
    // interfaces were left alone.
    EXPECT_EQ(hid_stage().times_opened,
              (std::map<std::string, int>{
                  {"/dev/hidraw4", 1}, {"hid#razer&mi_01&col02#1#", 1}, {"hid#royuan#1", 1}}));
}

std::vector<std::string> times_in(std::string_view output) {
    std::vector<std::string> times;
    // Includes the version, so the observedAtMs of a single remembered accessory is not taken for
    // that of a snapshot.
    constexpr std::string_view kKey = R"({"v":1,"observedAtMs":)";
    for (std::size_t at = output.find(kKey); at != std::string_view::npos; at = output.find(kKey, at + 1)) {
        const std::string_view time = output.substr(at + kKey.size());
        times.emplace_back(time.substr(0, time.find(',')));
    }
    return times;
}

TEST_F(HelperTest, PrintsEveryMinuteAndWhenAccessoriesChange) {
    // Each scan takes a second, since the headset does not answer.
    hid_stage().interfaces = {headset("a#b#1", 0)};
    hid_stage().interfaces[0].answer = [](const Bytes&) { return Answer{}; };
    // Not a supported model, so no snapshot follows at 126 seconds.
    clock_.at(std::chrono::milliseconds(125'500),
              [] { hid_stage().interfaces.push_back({.path = "a#other#1", .vendor = 1, .product = 1}); });
    clock_.at(std::chrono::milliseconds(130'500),
              [] { hid_stage().interfaces.push_back(keyboard("a#c#1", 50)); });
    clock_.at(std::chrono::milliseconds(140'500), [] { hid_stage().interfaces.clear(); });
    // The keyboard is noticed at the look at 131 seconds. That scan takes 1.1 seconds, so later
    // looks fall on 132.1, 133.1 and so on, and the empty list is noticed at 141.1. The last
    // snapshot follows 60 seconds after that.
    EXPECT_EQ(times_in(run_until(seconds(202))),
              (std::vector<std::string>{"1000000", "1060000", "1120000", "1131000", "1141100", "1201100"}));
}

TEST_F(HelperTest, LooksOnWhereItMayReadNothingYet) {
    const std::string path = folder_ / "a#b#1";
    hid_stage().interfaces = {keyboard(path, 50)};
    hid_stage().interfaces[0].locked = "Permission denied";
    // The next retry would be due at 123 seconds. The file that appears at the accessory's path
    // changes the inventory, so the scan comes at the next look, at 101.
    clock_.at(std::chrono::milliseconds(100'500), [&] {
        ASSERT_TRUE(create_file(path, ""));
        hid_stage().interfaces[0].locked = "";
    });
    clock_.at(seconds(110), [] { hid_stage().failure = "the end"; });
    const Played played = run({});
    // The gaps of 1, 2, 4, 8, 16 and 32 seconds are the growing delays between scans in which all
    // failed.
    EXPECT_EQ(times_in(played.output),
              (std::vector<std::string>{"1000000", "1001000", "1003000", "1007000", "1015000", "1031000",
                                        "1063000", "1101000"}));
    EXPECT_TRUE(played.output.starts_with("{\"v\":1,\"observedAtMs\":1000000,\"accessories\":[]}\n"));
    EXPECT_TRUE(played.output.contains("\"levelPercent\":50")) << played.output;
    // Seven scans failed in the same way, and it is told once.
    EXPECT_EQ(played.errors,
              "Accessory read failed: Accessory I/O: Permission denied\n"
              "pelisto-accessory-helper: the end\n");
}

TEST_F(HelperTest, ListsDevicesAgainOnlyWhenTheKernelHasOthers) {
    const auto nodes = folder_ / "class/hidraw";
    // With this folder there is a kernel's list to compare, so refresh can do without the library.
    std::filesystem::create_directories(nodes / "hidraw0");
    clock_.at(seconds(70), [&] {
        hid_stage().interfaces.push_back(headset("a#b#1", 50));
        // Without a new node the headset would go unnoticed, as the library would not be asked.
        std::filesystem::create_directories(nodes / "hidraw1");
    });
    // Changes the kernel's list once more, so that the library is asked and its failure ends the
    // run.
    clock_.at(seconds(90), [&] { std::filesystem::remove_all(folder_ / "class"); });
    EXPECT_EQ(times_in(run_until(seconds(90))), (std::vector<std::string>{"1000000", "1060000", "1070000"}));
    // At the start, at 70 seconds and at the end. The scan at 60 seconds uses the records from the
    // first listing.
    EXPECT_EQ(hid_stage().times_listed, 3);
}

TEST_F(HelperTest, ShowsASleepingMouseAsItWas) {
    hid_stage().interfaces = {mouse("a#b#1", 0, "PM12")};
    EXPECT_TRUE(run().output.contains(R"("accessories":[])"));  // never seen awake

    hid_stage().interfaces = {mouse("a#b#1", 255, "PM12")};
    // From here on the mouse gives neither level nor serial, so the scan at 60 seconds must take
    // both from memory. The time shown with them is that of the reading while it was awake.
    clock_.at(seconds(30), [] { hid_stage().interfaces = {mouse("a#b#1", 0, "")}; });
    const std::string output = run_until(seconds(70));
    EXPECT_TRUE(output.contains(
        R"("serial":"PM12","name":"Fare Ç","accessoryType":"MOUSE","components":[)"
        R"({"role":"MAIN","levelPercent":100,"chargeState":"UNKNOWN"}],"unreachable":true,"observedAtMs":1000031}]})"))
        << output;

    // Another helper knows its serial from the file, but no level.
    hid_stage().failure = "";
    const std::string later = run().output;
    EXPECT_TRUE(later.contains(
        R"("serial":"PM12","name":"Fare Ç","accessoryType":"MOUSE","components":[)"
        R"({"role":"MAIN","levelPercent":null,"chargeState":"UNKNOWN"}],"unreachable":true}]})"))
        << later;
}

TEST_F(HelperTest, TellsApartAccessoriesWithoutSerials) {
    // The two share a path but not a model, and that is enough to tell them apart.
    hid_stage().interfaces = {keyboard("a#b#1", 50), mouse("a#b#1", 50, "")};
    EXPECT_FALSE(run().output.contains("pathSuffix"));
    hid_stage().interfaces.push_back(keyboard("a#b#2", 60));
    const std::string output = run().output;
    // FNV-1a of the two ports.
    EXPECT_TRUE(
        output.contains(R"("levelPercent":50,"chargeState":"UNKNOWN"}],"pathSuffix":"49c304218851e9e1"})"))
        << output;
    EXPECT_TRUE(
        output.contains(R"("levelPercent":60,"chargeState":"UNKNOWN"}],"pathSuffix":"49c301218851e4c8"})"))
        << output;
    // The letter x occurs once in each pathSuffix and nowhere else, so the mouse has none.
    EXPECT_EQ(std::ranges::count(output, 'x'), 2);

    // One serial among two keyboards is enough, as just one without a serial remains.
    hid_stage().interfaces[2].serial = "K2";
    EXPECT_FALSE(run().output.contains("pathSuffix"));
    hid_stage().interfaces[2].serial = "";  // remembered
    EXPECT_FALSE(run().output.contains("pathSuffix"));
}

TEST(WindowsUsbInstance, IsWhatInterfacesOfOneDeviceShare) {
    const auto port = [](std::string_view path) { return hid::windows_usb_instance(path).value_or("none"); };
    EXPECT_EQ(
        port(
            R"(\\?\HID#VID_1532&PID_0083&MI_00&COL02#7&1A2B3C4D&0&0001#{4d1e55b2-f16f-11cf-88cb-001111000030})"),
        R"(\\?\hid#vid_1532&pid_0083#7&1a2b3c4d&0&0001)");
    // The invalid byte becomes a replacement character, and Ç keeps its case because lowering
    // touches ASCII letters alone. The interface part vanishes while both its separators stay.
    EXPECT_EQ(port("A\xFFÇ#mi_00#1"), "a\uFFFDÇ##1");
    // Two parts are too few for an instance.
    EXPECT_EQ(port("a#b"), "none");
    EXPECT_EQ(port("/dev/hidraw3"), "none");
}

}  // namespace
}  // namespace pelisto::accessory_helper
