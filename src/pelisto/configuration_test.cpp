/*
 * Runs `load_configuration` on desktop.json texts put together from raw strings. `device` and
 * `file` build a text, and the fixture writes it to a folder of its own and loads it, with or
 * without an installation folder. The tests go from what is read, through texts that can't be
 * decoded and values that break a rule, to the details in the log and the files of a moved
 * installation.
 */
#include "pelisto/configuration.h"

#include "base/file.h"
#include "base/testing.h"
#include "pelisto/installation.h"
#include "pelisto/version.h"

#include <gtest/gtest.h>

namespace pelisto::program {
namespace {

using testing::TestFolder;

const std::string kId = "00000000000000000000000000000001";

// `later` is a member that the device record doesn't know. It is accepted here, whereas an unknown
// name beside `device` or inside a folder mount is refused. `revoked` is inserted without quotes,
// so it has to be JSON text such as `true`.
std::string device(std::string_view platform = "WINDOWS", std::string_view revoked = "false") {
    return R"("device":{"id":")" + kId + R"(","name":"Masa","platform":")" + std::string(platform) +
           R"(","formFactor":"DESKTOP","appVersion":"0.0.1","capabilities":[],"later":1,)"
           R"("createdAt":"2026-01-01T00:00:00Z","lastSeenAt":"2026-01-01T00:00:00Z","revoked":)" +
           std::string(revoked) + "}";
}

// A file with these members behind the device.
std::string file(std::string_view members, const std::string& its_device = device()) {
    // `members` brings its own leading comma, since `protocol_version` stands before it. Empty
    // members leave out `firebase_config`, which makes the file invalid.
    return '{' + its_device + R"(,"profile":"default","protocol_version":1)" + std::string(members) + '}';
}

// Each test gets a new fixture and so empty folders. Within a test, `load` replaces the
// desktop.json of the call before.
class Configurations : public ::testing::Test {
protected:
    engine::EngineResult<Configuration> load(const std::string& text, bool installed = false) {
        EXPECT_TRUE(replace_file(data_ / "desktop.json", text));
        return load_configuration(data_.path(),
                                  installed ? std::optional(installation_.path()) : std::nullopt);
    }
    // Gives "none" where the text loads, so that a wrongly accepted text shows up as a failed
    // comparison and `error()` isn't called on a value.
    std::string failure(const std::string& text) {
        const auto configuration = load(text);
        return configuration ? "none" : configuration.error().text();
    }

    TestFolder data_;
    TestFolder installation_;
};

TEST_F(Configurations, AreReadWithAllTheyTell) {
    // The least that loads: the device, the profile, the protocol version and `firebase_config`.
    const auto least = load(file(R"(,"firebase_config":"/c")"));
    ASSERT_TRUE(least);
    EXPECT_EQ(least->device.id.text(), kId);
    EXPECT_EQ(least->device.fields.app_version, kVersion) << "the file is older than this program";
    EXPECT_EQ(least->google_oauth_config, std::nullopt);
    EXPECT_FALSE(least->receive_terminal);
    EXPECT_TRUE(least->folder_mounts.empty());

    // The first mount leaves out `writable` and is expected to be read-only. The second has its
    // members in another order, which must not matter.
    const auto all =
        load(file(R"(,"firebase_config":"/c","google_oauth_config":"/g","receive_terminal":true,)"
                  R"("ssh_server":"10.0.0.1:22","folder_mounts":[{"device":")" +
                  kId + R"(","share":"s"},{"share":"t","writable":true,"device":")" + kId +
                  R"("}],"ui_executable":"/u","edition":"battery")"));
    ASSERT_TRUE(all);
    EXPECT_EQ(all->google_oauth_config, "/g");
    EXPECT_TRUE(all->receive_terminal);
    EXPECT_EQ(all->ssh_server->text(), "10.0.0.1:22");
    const auto id = model::DeviceId::parse(kId).value();
    EXPECT_EQ(all->folder_mounts, (std::vector<folders::MountSelection>{{id, "s", false}, {id, "t", true}}));
    EXPECT_EQ(all->ui_executable, "/u");
    EXPECT_EQ(all->edition, "battery");
}

TEST_F(Configurations, ThatAreOffAreRefused) {
    // Has to come before the first `load`, while the folder still has no desktop.json.
    EXPECT_EQ(load_configuration(data_.path(), std::nullopt).error().text(),
              "Local setup: desktop.json cannot be opened");
    const std::string mount = R"(,"firebase_config":"/c","folder_mounts":[{"device":")" + kId;
    // These fail while they are decoded. Among them are a text cut off inside the device, one with
    // more text behind its end, a field given twice and a host name in place of an address.
    // 4294967296 is one more than `protocol_version` can hold in its 32 bits.
    for (const std::string& text : {
             std::string(),
             file(R"(,"firebase_config":"/c")").substr(0, 200),
             file(R"(,"firebase_config":"/c")") + "{}",
             file(""),
             file(R"(,"firebase_config":"/c","later":1)"),
             file(R"(,"firebase_config":"/c","firebase_config":"/c")"),
             file(R"(,"firebase_config":"/c","ssh_server":"localhost:22","receive_terminal":true)"),
             file(R"(,"firebase_config":"/c")", R"("device":{"id":"X"})"),
             file(mount + R"(","share":"s","later":1}])"),
             '{' + device() + R"(,"profile":"default","protocol_version":-1,"firebase_config":"/c"})",
             '{' + device() + R"(,"profile":"default","protocol_version":4294967296,"firebase_config":"/c"})",
         }) {
        EXPECT_EQ(failure(text), "Local setup: desktop.json is invalid") << text;
    }
    // These decode, but each breaks one rule of `fault_of`. No installation is given, so the
    // relative cloud file isn't replaced by an installed one and is refused.
    for (const std::string& text : {
             file(R"(,"firebase_config":"/c")", device("LINUX")),
             file(R"(,"firebase_config":"/c")", device("WINDOWS", "true")),
             file(R"(,"firebase_config":"firebase-web-config.json")"),
             file(R"(,"firebase_config":"/c","google_oauth_config":"g")"),
             file(R"(,"firebase_config":"/c","ui_executable":"pelisto-desktop")"),
             file(R"(,"firebase_config":"/c","ssh_server":"127.0.0.1:22")"),
         }) {
        EXPECT_EQ(failure(text), "Local setup: invalid device or executable configuration") << text;
    }
}

// The error that people see names the file alone.
TEST_F(Configurations, LeadToASlipThroughTheLog) {
    const std::string mount = R"(,"firebase_config":"/c","folder_mounts":[{"device":")";
    for (const auto& [text, place] : std::vector<std::pair<std::string, std::string>>{
             {"{\n  \"profile\": \"default\",\n}", "syntax error at line 3, column 1: unexpected '}'"},
             {file(mount + kId + R"(","share":"s","writeable":true}])"),
              ".folder_mounts.0: unknown field `writeable`, expected one of `device`, `share`, `writable`"},
             {file(mount + R"(DEVICE","share":"s"}])"), ".folder_mounts.0.device: invalid DeviceId"},
             {file(R"(,"firebase_config":"/c","ssh_server":"127.0.0.1:22")"),
              "`ssh_server` needs `receive_terminal`: true"},
         }) {
        // New for each text, so that a message from an earlier turn can't satisfy the check.
        const testing::LogCapture log;
        EXPECT_FALSE(load(text));
        EXPECT_TRUE(log.contains("error=\"" + place + '"')) << text;
    }
}

TEST_F(Configurations, FollowAnInstallationThatHasMoved) {
    const std::string cloud = installation_ / kCloudFile;
    const std::string sign_in = installation_ / kSignInFile;
    const std::string moved = file(
        R"(,"firebase_config":"firebase-web-config.json","google_oauth_config":"/gone/google-oauth-client.json")");
    // Nothing is installed yet, so the cloud file keeps its relative path and the load is refused.
    EXPECT_FALSE(load(moved, true));

    ASSERT_TRUE(create_file(cloud, "{}"));
    std::filesystem::create_symlink(cloud, sign_in);  // which is no file of the installation
    auto configuration = load(moved, true);
    ASSERT_TRUE(configuration);
    EXPECT_EQ(configuration->firebase_config, cloud);
    // The link doesn't count as installed and the told file under /gone doesn't exist, so the
    // entry is dropped and the load still succeeds.
    EXPECT_EQ(configuration->google_oauth_config, std::nullopt);

    // Removes the link itself and not the cloud file it points to, which the loads below still
    // need.
    std::filesystem::remove(sign_in);
    ASSERT_TRUE(create_file(sign_in, "{}"));
    EXPECT_EQ(load(moved, true)->google_oauth_config, sign_in);
    // `/c` has another file name and would be kept. The sign-in file that this text leaves out
    // comes from the installation.
    EXPECT_EQ(load(file(R"(,"firebase_config":"/c")"), true)->google_oauth_config, sign_in);
    // Both installed files exist now, yet paths with names of their own win over them.
    configuration = load(file(R"(,"firebase_config":"/own.json","google_oauth_config":"/own.json")"), true);
    EXPECT_EQ(configuration->firebase_config, "/own.json");
    EXPECT_EQ(configuration->google_oauth_config, "/own.json");
}

}  // namespace
}  // namespace pelisto::program
