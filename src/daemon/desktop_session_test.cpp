/*
 * Checks how a session is put together from a device record, without running a daemon on it. The
 * fixture's record claims more than the session can do, and the tests read from the capabilities
 * and ports what is left after each step. Several tests make a call fail first and then go on with
 * the same session, which shows that the failure has left it usable.
 */
#include "daemon/desktop_session.h"

#include "async/async.h"
#include "base/file.h"
#include "daemon/consent.h"
#include "daemon/testing.h"
#include "tests/cloud/configuration.h"

#include <gmock/gmock.h>

namespace pelisto::daemon {
namespace {

using engine::EngineResult;
using model::KnownCapability;
using ui_core::ReleaseProfile;

class SessionTest : public ::testing::Test {
protected:
    // The data folder does not exist yet, so a test can tell whether a call got far enough to make
    // it.
    EngineResult<DesktopSession> open(std::string_view profile = "default",
                                      std::uint32_t protocol_version = 1) {
        return DesktopSession::desktop(device_, cloud::testing::small_cloud_config(), profile,
                                       folder_ / "data", protocol_version);
    }

    async::Loop loop_{async::Loop::Time::Virtual};
    pelisto::testing::TestFolder folder_;
    model::DeviceRecord device_{
        model::device_id(1),
        {.name = "Masa",
         .app_version = "1.0.0",
         .capabilities = {model::kBatteryReport, model::kPeerLink, KnownCapability("battery.accessories"),
                          KnownCapability("battery.alerts"), KnownCapability("presence.live"),
                          KnownCapability("terminal.host.v1")}}};
};

TEST_F(SessionTest, NeedsAFewThings) {
    EXPECT_EQ(open("default", 0).error().text(), "Local setup: invalid link protocol version");
    EXPECT_EQ(open(" ").error().text(), "Invalid input: credential profile");
    // Both refusals come before anything is written to the disk.
    EXPECT_TRUE(folder_.names().empty());

    // A file where the folder should be makes creating it fail.
    EXPECT_TRUE(replace_file(folder_ / "data", "in the way"));
    EXPECT_EQ(open().error().text(), "Local setup: Cannot create desktop peer cache directory");
    // The file is still in the way, yet the error is another one, because the record is checked
    // before the folder is made.
    device_.fields.name = "";
    EXPECT_EQ(open().error().text(), "Local setup: invalid battery capability");
}

TEST_F(SessionTest, TellsOfItselfOnlyWhatItDoes) {
    EngineResult<DesktopSession> session = open();
    EXPECT_TRUE(std::filesystem::is_directory(folder_ / "data/peers"));
    EXPECT_TRUE(session->restrict_to(ReleaseProfile::Full));
    // Battery reports and accessories are gone because no ports were found for them, and alerts
    // because desktop() sets no port for those.
    EXPECT_EQ(session->device.fields.capabilities,
              (model::CapabilitySet{model::kPeerLink, KnownCapability("presence.live"),
                                    KnownCapability("terminal.host.v1")}));
    // Applied on top of the first restriction. This profile runs no sync engines, so the links are
    // removed and their capability goes with them.
    EXPECT_TRUE(session->restrict_to(ReleaseProfile::BatteryV1));
    EXPECT_EQ(session->device.fields.capabilities, model::CapabilitySet{KnownCapability("presence.live")});
    EXPECT_EQ(session->release_profile, ReleaseProfile::BatteryV1);
}

TEST_F(SessionTest, OffersTerminalsWhereSomebodyIsAsked) {
    const auto address = [](const char* text) { return platform::SocketAddress::parse(text).value(); };
    const auto consent = std::make_shared<DesktopConsent>();
    const std::string invalid = "Local setup: invalid or duplicate desktop terminal setup";
    EngineResult<DesktopSession> session = open();
    // Refused for its address, which is not a loopback one. `terminals` stays empty, so the next
    // call is the first that counts.
    EXPECT_EQ(session->enable_terminal(consent, address("192.168.1.5:22")).error().text(), invalid);
    // A loopback address need not be the usual one. Without a consent to ask, the device becomes a
    // client only.
    EXPECT_TRUE(session->enable_terminal(nullptr, address("127.0.0.2:22")));
    EXPECT_TRUE(session->device.has(kTerminalClient));
    EXPECT_FALSE(session->device.has(kTerminalHost));
    // Terminals are enabled already, so even a call without a server is refused as a duplicate.
    EXPECT_EQ(session->enable_terminal(consent, std::nullopt).error().text(), invalid);

    // A new session, as terminals can be enabled only once in each.
    session = open();
    EXPECT_TRUE(session->enable_terminal(consent, address("[::1]:22")));
    EXPECT_TRUE(session->device.has(kTerminalHost));
    EXPECT_TRUE(session->restrict_to(ReleaseProfile::BatteryV1));
    // The restriction has to undo all three: the capability, the feature and the terminals
    // themselves.
    EXPECT_FALSE(session->device.has(kTerminalHost));
    EXPECT_TRUE(session->ports.features.empty());
    EXPECT_FALSE(session->terminals);
}

TEST_F(SessionTest, TakesAClientForTheBrowserSignIn) {
    EngineResult<DesktopSession> session = open();
    // Valid JSON without a client in it. The failure must leave google_sign_in null, since a null
    // pointer says that there is no such sign-in.
    EXPECT_EQ(session->enable_google_sign_in("default", "{}").error().text(),
              "The service returned invalid data");
    EXPECT_EQ(session->google_sign_in, nullptr);
    const std::string client = small_cloud::client_configuration("127.0.0.2:5001");
    EXPECT_TRUE(session->enable_google_sign_in("default", client));
    EXPECT_NE(session->google_sign_in, nullptr);
}

}  // namespace
}  // namespace pelisto::daemon
