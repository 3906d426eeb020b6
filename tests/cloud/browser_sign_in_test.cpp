/*
 * Takes one account through several runs of the daemon, on one loop in virtual time. Each
 * run.emplace() destroys the old Run before it builds the next, so what a new run still knows
 * comes from the keyring or the cloud, which outlive it. The steps build on each other: sign in,
 * restore, an outage, an ended session, sign-out, and last a deletion with the keyring locked. The
 * expected log lines follow from these steps, in that order.
 */
#include "async/async.h"
#include "base/testing.h"
#include "cloud/cloud_services.h"
#include "cloud/desktop_google_sign_in.h"
#include "cloud/desktop_refresh_token_store.h"
#include "cloud/http_client.h"
#include "cloud/testing.h"
#include "platform/keyring_testing.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"

#include <cstdlib>
#include <filesystem>

#include <gmock/gmock.h>

// Signing in as it is on a desktop: with a browser, a keyring, and a cloud at the other end of a socket.
namespace pelisto::small_cloud {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;
using cloud::CloudFailure;
using cloud::CloudResult;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// In which somebody clicks "Ada".
class Browser {
public:
    Browser() {
        // Desktop programs on Linux open links through xdg-open. This folder comes first in PATH,
        // so its link is found before a real one.
        std::filesystem::create_symlink(SMALL_CLOUD_BROWSER, folder_ / "xdg-open");
        ::setenv("PATH", (folder_.path().string() + ":" + path_).c_str(), 1);
    }
    ~Browser() { ::setenv("PATH", path_.c_str(), 1); }

private:
    pelisto::testing::TestFolder folder_;
    // Copied before the constructor's body changes PATH, so that the destructor can put the old
    // value back.
    const std::string path_ = std::getenv("PATH");
};

// All that one run of the daemon has for it.
struct Run {
    explicit Run(const HttpServer& server)
        : config(cloud::testing::small_cloud_config(server.host())),
          client(*cloud::InstalledGoogleClient::from_json(client_configuration(server.host()), config)) {}

    // The order of the members matters, as they are built from top to bottom and later ones use
    // earlier ones: the stores need the keyring, and google needs services.auth.
    cloud::FirebaseConfig config;
    cloud::InstalledGoogleClient client;
    std::shared_ptr<platform::Keyring> keyring = std::make_shared<platform::Keyring>();
    std::shared_ptr<cloud::HttpTransport> http = cloud::http_client();
    cloud::CloudServices services{model::DeviceId(), config, http,
                                  *cloud::DesktopRefreshTokenStore::for_firebase(config, "default", keyring)};
    cloud::DesktopGoogleSignIn google{
        client, *cloud::DesktopRefreshTokenStore::for_google(client, "default", keyring), services.auth,
        http};
};

std::string name_of(const std::optional<cloud::SignedInUser>& user) {
    return user ? user->display_name.value_or("") : "nobody";
}
template <class T>
std::string name_of(const CloudResult<T>& result) {
    // An error turns into its text, so a failed comparison shows what went wrong.
    return result ? name_of(std::optional<cloud::SignedInUser>(*result)) : result.error().debug_text();
}

Task<> live_with_an_account(platform::testing::TestKeyring& keyring) {
    std::optional<Loop::HoldClock> hold(std::in_place);
    SmallCloud cloud;
    const HttpServer server(cloud);
    std::optional<Run> run(std::in_place, server);
    EXPECT_EQ(name_of(co_await run->services.auth->restore()), "nobody");
    EXPECT_EQ(name_of(co_await run->google.sign_in()), "Ada");

    run.emplace(server);
    EXPECT_EQ(name_of(co_await run->services.auth->restore()), "Ada");

    // A cloud that is down for a while costs nobody the sign-in; one that has ended it does.
    hold.reset();
    // The clock is let go for just this hour, after which token() has to ask the cloud again and
    // meets the 503.
    co_await async::sleep(1h);
    hold.emplace();
    cloud.refuse("POST token", 503, "UNAVAILABLE");
    EXPECT_EQ((co_await run->services.auth->token(1)).error(), CloudFailure::NetworkUnavailable);
    run->services.auth->comeback().tell();
    EXPECT_TRUE(co_await run->services.auth->token(1));
    cloud.tokens.end_sessions(kAda);
    run.emplace(server);
    EXPECT_EQ(name_of(co_await run->services.auth->restore()), "nobody");
    // Empties the log of requests, so that what take_names() returns comes from the second
    // restore() alone.
    cloud.take_log();
    EXPECT_EQ(name_of(co_await run->services.auth->restore()), "nobody");
    EXPECT_THAT(cloud.take_names(), IsEmpty()) << "the keyring has forgotten it";

    EXPECT_EQ(name_of(co_await run->google.sign_in()), "Ada");
    EXPECT_TRUE(co_await run->google.sign_out());
    run.emplace(server);
    // Nobody is found by a new run, so signing out has cleared what was stored and not just the
    // old run's memory.
    EXPECT_EQ(name_of(co_await run->services.auth->restore()), "nobody");
    EXPECT_EQ(name_of(co_await run->google.sign_in()), "Ada");
    // The keyring stays locked from here on, so this has to be the last step. The deletion still
    // leaves nobody signed in, and accounts for the last two lines of the log.
    keyring.lock();
    EXPECT_EQ(co_await run->services.auth->delete_account("ada"), (cloud::AccountDeletion{{}, true, false}));
    EXPECT_EQ(name_of(run->services.auth->user().get()), "nobody");
}

TEST(BrowserSignIn, LastsOverRunsAndTellsNoSecrets) {
    platform::testing::TestKeyring keyring;
    const Browser browser;
    const pelisto::testing::LogCapture log;
    Loop(Loop::Time::Virtual).run(live_with_an_account(keyring));
    // These lines and no others: so no token has got into the log.
    EXPECT_THAT(log.lines(),
                ElementsAre("WARN pelisto_cloud::session: Signed out, as the sign-in holds no more. Was the "
                            "account disabled, or its password changed?",
                            "WARN pelisto_cloud::auth: The keyring refused error=\"the keyring is locked\"",
                            "WARN pelisto_cloud::deletion: Could not remove the stored refresh token "
                            "after deletion error=\"CredentialStorage\""));
}

}  // namespace
}  // namespace pelisto::small_cloud
