/*
 * Tries the memory of serials on real files, each test in a temporary folder of its own apart from
 * the last, which sets environment variables. Several DeviceMemory objects on one path play the
 * part of several helpers, so whatever passes between them goes through the file. Readings carry a
 * serial or nothing, and the file is then read back as text or through load_serials.
 */
#include "accessory-helper/device_memory.h"

#include "accessory-helper/clock_testing.h"
#include "base/file.h"
#include "base/testing.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <thread>

#include <gtest/gtest.h>

namespace pelisto::accessory_helper::hid {
namespace {

const PhysicalUsbKey kMouse{5426, 131, R"(\\?\hid#1)"};
const PhysicalUsbKey kKeyboard{12625, 16401, "/sys/devices/usb1/1-2"};

AccessoryReading with_serial(std::optional<std::string> serial) {
    return {.serial = std::move(serial)};
}

// Every serial is followed by a space, so one serial A gives "A " and an empty list gives "".
std::string serials_of(const KnownSerials& serials) {
    std::string text;
    for (const KnownSerial& known : serials) text += known.serial + " ";
    return text;
}

TEST(DeviceMemory, KeepsSerialsInAFileThatHelpersShare) {
    const pelisto::testing::TestFolder folder;
    const auto file = folder / "made" / "hid-serials.json";
    const testing::VirtualClock clock;
    DeviceMemory one(file, clock);
    DeviceMemory other(file, clock);
    one.remember(kMouse, with_serial("A"), 0);
    other.remember(kKeyboard, with_serial("K"), 0);
    // Both objects were made before the file existed. That the second knows A shows that it took
    // in the file's entries when it saved its own.
    EXPECT_EQ(*other.serial(kMouse), "A");
    one.remember(kMouse, with_serial("B"), 0);
    // B replaces A under the same key and moves to the end, so K now comes first.
    const std::string text =
        R"([{"key":{"vendor":12625,"product":16401,"port":"/sys/devices/usb1/1-2"},"serial":"K"},)"
        R"({"key":{"vendor":5426,"product":131,"port":"\\\\?\\hid#1"},"serial":"B"}])";
    EXPECT_EQ(read_file(file, 1000), text);
    EXPECT_EQ(*DeviceMemory(file, clock).serial(kMouse), "B");

    // What is known already is not written again.
    std::filesystem::remove(file);
    // Neither a known serial nor a reading without one may bring the removed file back. The lock
    // file remains from the earlier saves.
    one.remember(kMouse, with_serial("B"), 0);
    one.remember(kMouse, with_serial(std::nullopt), 0);
    EXPECT_EQ(std::filesystem::directory_iterator(folder / "made")->path().filename(), "hid-serials.lock");
}

TEST(DeviceMemory, LosesNothingWhenHelpersSaveAtOnce) {
    const pelisto::testing::TestFolder folder;
    const auto file = folder / "serials.json";
    {
        // The threads are joined at the end of this block, so every save is over before the file
        // is loaded.
        std::array<std::jthread, 4> helpers;
        for (std::uint16_t helper = 0; helper < 4; ++helper) {
            helpers[helper] = std::jthread([&file, helper] {
                const testing::VirtualClock clock;
                DeviceMemory memory(file, clock);
                for (std::uint16_t i = 0; i < 10; ++i) memory.remember({helper, i, "p"}, with_serial("S"), 0);
            });
        }
    }
    // Four helpers with ten products each make 40 different keys, well below the limit of 128 at
    // which old entries are dropped.
    EXPECT_EQ(load_serials(file).size(), 40);
}

TEST(DeviceMemory, TriesAFailedSaveAgainAtTheNextReading) {
    const pelisto::testing::TestFolder folder;
    const testing::VirtualClock clock;
    DeviceMemory memory(folder / "serials.json", clock);
    ::testing::internal::CaptureStderr();
    {
        const pelisto::testing::UnwritableFolder unwritable(folder.path());
        memory.remember(kMouse, with_serial("A"), 0);
        // This reading has no serial of its own, yet it sets off a second try for the mouse's,
        // hence two lines of errors.
        memory.remember(kKeyboard, with_serial(std::nullopt), 0);
    }
    const std::string errors = ::testing::internal::GetCapturedStderr();
    EXPECT_TRUE(errors.starts_with("Could not save HID serials: ")) << errors;
    EXPECT_EQ(std::ranges::count(errors, '\n'), 2);
    EXPECT_EQ(*memory.serial(kMouse), "A");

    memory.remember(kKeyboard, with_serial(std::nullopt), 0);
    EXPECT_EQ(serials_of(load_serials(folder / "serials.json")), "A ");
}

TEST(DeviceMemory, ReadsOnlyWhatIsASerialsFile) {
    const pelisto::testing::TestFolder folder;
    const auto load = [&](std::string_view text) {
        EXPECT_TRUE(replace_file(folder / "file", text));
        return load_serials(folder / "file");
    };
    // A blank serial is dropped by itself, and the unknown member x is passed over. A key may also
    // be an array of its fields in order.
    EXPECT_EQ(serials_of(load(R"([{"serial":" ","key":[1,2,"p"]},{"serial":"A","x":{},"key":[1,2,"p"]}])")),
              "A ");
    // 65536 does not fit into 16 bits, and one such entry empties the whole list, the good one
    // included.
    EXPECT_EQ(load(R"([{"serial":"A","key":[1,2,"p"]},{"serial":"B","key":[65536,2,"p"]}])"), KnownSerials());
    EXPECT_EQ(load(R"([{"serial":"A","serial":"A","key":[1,2,"p"]}])"), KnownSerials());
    EXPECT_EQ(load(R"([{"serial":"A","key":[1,2,"p"])"), KnownSerials());
    EXPECT_EQ(load_serials(folder / "none"), KnownSerials());

    std::string many = "[";
    for (int i = 0; i < 200; ++i) {
        many += R"({"key":[1,2,"p)" + std::to_string(i) + R"("],"serial":"S)" + std::to_string(i) + "\"},";
    }
    // Replaces the comma after the last entry.
    many.back() = ']';
    KnownSerials serials = load(many);
    ASSERT_EQ(serials.size(), 128);
    // Of 200 entries the newest 128 stay, so S0 to S71 are gone. One more then pushes out S72.
    EXPECT_EQ(serials.front().serial, "S72");
    set_serial(serials, kMouse, "new");
    EXPECT_EQ(serials.size(), 128);
    EXPECT_EQ(serials.front().serial, "S73");
    EXPECT_EQ(serials.back().serial, "new");
}

TEST(DeviceMemory, FindsItsFileInTheEnvironment) {
    ::setenv("PELISTO_HELPER_CACHE", "", 1);
    ::setenv("LOCALAPPDATA", "/home/a/.local/share", 1);
    // An empty variable counts as unset, so the path is built from the other one.
    EXPECT_EQ(serials_file(), "/home/a/.local/share/Pelisto/hid-serials.json");
    ::setenv("PELISTO_HELPER_CACHE", "serials", 1);
    EXPECT_EQ(serials_file(), "serials");
    ::unsetenv("PELISTO_HELPER_CACHE");
    ::unsetenv("LOCALAPPDATA");
    EXPECT_EQ(serials_file(), std::nullopt);
}

}  // namespace
}  // namespace pelisto::accessory_helper::hid
