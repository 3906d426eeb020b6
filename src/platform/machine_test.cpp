/*
 * Builds small firmware tables, first in memory and then as files in a folder, and checks which
 * UUID comes out of them. Broken tables and placeholder values must give none. A second test sets
 * COMPUTERNAME to various values and checks which of them pass as a name.
 */
#include "platform/machine.h"

#include "base/file.h"
#include "base/testing.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

using pelisto::testing::TestFolder;

// A structure of the table: its type, so many bytes counted from 0, and its texts.
std::string structure(char type, char length, std::string_view texts = "") {
    // From 2 on, each byte holds its own place, so the UUID at 8 to 23 reads 08 to 17 in
    // hexadecimal and shows where it was taken from.
    std::string result{type, length};
    for (char byte = 2; byte < length; ++byte) result += byte;
    return result.append(texts).append(2, '\0');
}

TEST(Machine, FindsTheUuidInTheFirmwareTable) {
    const std::string bios = structure(0, 24, "maker");
    const std::string system = structure(1, 27, "model");
    constexpr std::string_view kInOrder = "08090a0b-0c0d-0e0f-1011-121314151617";
    constexpr std::string_view kTurned = "0b0a0908-0d0c-0f0e-1011-121314151617";
    struct Case {
        FirmwareVersion version;
        std::string table;
        std::string_view uuid;
    };
    // The rows that expect "" each stop the search: no table, no system structure, a length of 23
    // where 24 is needed, the end mark before the system structure, a length below the header's, a
    // structure cut off at 26 of 27 bytes, and texts without their two zeros.
    for (const auto& [version, table, uuid] : {
             Case{{2, 5}, bios + system, kInOrder},
             Case{{2, 6}, bios + system, kTurned},
             Case{{3, 0}, system, kTurned},
             Case{{3, 0}, "", ""},
             Case{{3, 0}, bios, ""},
             Case{{3, 0}, structure(1, 23) + system, ""},
             Case{{3, 0}, structure(127, 4) + system, ""},
             Case{{3, 0}, structure(0, 3) + system, ""},
             Case{{3, 0}, bios + system.substr(0, 26), ""},
             Case{{3, 0}, bios.substr(0, 26) + "no end", ""},
         }) {
        const auto found = find_hardware_uuid(version, bytes_of(table));
        // A UUID that was found but refused reads "none", so it can't pass for one that wasn't
        // found.
        EXPECT_EQ(found ? hardware_uuid_text(*found).value_or("none") : "", uuid);
    }

    HardwareUuid same{};
    EXPECT_EQ(hardware_uuid_text(same), std::nullopt);
    same.fill(0xFF);
    EXPECT_EQ(hardware_uuid_text(same), std::nullopt);
    EXPECT_EQ(hardware_uuid_text({3, 0, 2, 0, 4, 0, 5, 0, 0, 6, 0, 7, 0, 8, 0, 9}), std::nullopt);

    const TestFolder tables;
    EXPECT_EQ(hardware_uuid(tables.path()), std::nullopt);
    ASSERT_TRUE(create_file(tables / "DMI", bios + system));
    // The lengths 9 and 8 are the shortest that still hold the version, and they are given because
    // a zero byte wouldn't be counted otherwise. Version 3.2 turns the numbers, 2.5 doesn't.
    for (const auto& [entry_point, expected] :
         {std::pair{std::string("_SM3_\x18\x18\x03\x02", 9), kTurned},
          std::pair{std::string("_SM_\x1F\x1F\x02\x05", 8), kInOrder}}) {
        ASSERT_TRUE(replace_file(tables / "smbios_entry_point", entry_point));
        EXPECT_EQ(hardware_uuid(tables.path()), expected);
    }
}

TEST(Machine, HasANameUnlessItSaysNothing) {
    // These are 64 characters in 128 bytes, so the limit must count characters. One "x" more makes
    // 65.
    const std::string longest = [] {
        std::string name;
        for (int i = 0; i < 64; ++i) name += "ş";
        return name;
    }();
    for (const auto& [value, name] : {
             std::pair<std::string, std::optional<std::string>>{" DESK 1\t", "DESK 1"},
             {"LOCALHOST", "LOCALHOST"},
             {"localhost", std::nullopt},
             {"  ", std::nullopt},
             {"\xFF", std::nullopt},
             {longest, longest},
             {longest + "x", std::nullopt},
         }) {
        ::setenv("COMPUTERNAME", value.c_str(), 1);
        EXPECT_EQ(host_name(), name);
    }
}

}  // namespace
}  // namespace pelisto::platform
