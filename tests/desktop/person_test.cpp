/*
 * Runs the installed program against a small cloud and works the desktop window as a person would.
 * Installation keeps the cloud, its HTTP server and the daemon on a second thread with a loop of
 * its own, while the test drives the window on the first. The two meet at ready_, which lets the
 * constructor return once the daemon has a snapshot, and in leave, which ends the second thread
 * and hands over the bodies of the logged requests.
 */
#include "async/async.h"
#include "base/file.h"
#include "base/testing.h"
#include "base/text.h"
#include "desktop/toolkit.h"
#include "desktop/window_testing.h"
#include "platform/child.h"
#include "platform/keyring_testing.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"
#include "tests/household/household.h"

#include <cstdlib>
#include <future>
#include <thread>

namespace pelisto {
namespace {

using namespace std::chrono_literals;
using async::Task;

// An installation with its small cloud, in which Ada is signed in. Lives on a thread of its own.
class Installation {
public:
    Installation() {
        // The program is copied because its configuration files, which live writes for this run,
        // go beside it.
        const std::filesystem::path programs = folder_ / "installed";
        std::filesystem::create_directories(programs);
        std::filesystem::copy_file(PELISTO_PROGRAM, programs / "pelisto");
        // In the browser's place: tells which page it was to show.
        const std::filesystem::path browser = folder_ / "xdg-open";
        // Found before any real xdg-open, since this folder is put first in PATH. It writes its
        // first argument, the page's address, to page_.
        EXPECT_TRUE(create_file(browser, "#!/bin/sh\necho \"$1\" > '" + page_.string() + "'\n"));
        std::filesystem::permissions(browser, std::filesystem::perms::owner_all);
        ::setenv("PATH", (folder_.path().string() + ':' + std::getenv("PATH")).c_str(), 1);
        ::setenv("PELISTO_SOCKET", socket().c_str(), 1);

        thread_ = std::thread([this] { async::Loop().run(live()); });
        // Holds the test's thread while live sets further environment variables and signs in. It
        // also makes sure that loop_ is set before leave uses it.
        ready_.get_future().wait();
    }
    ~Installation() {
        // After an explicit leave the thread is joined already. Otherwise it has to be joined
        // here, because destroying a running std::thread ends the process.
        if (thread_.joinable()) leave();
    }

    std::filesystem::path socket() const { return folder_ / "pelisto.sock"; }

    // Gives all that the cloud was asked for.
    std::string leave() {
        // Posted, so that the token is cancelled on the loop's own thread.
        loop_->post([this] { end_.cancel(); });
        thread_.join();
        // Written by the other thread, so it can be read only after the join.
        return asked_;
    }

private:
    Task<> live() {
        loop_ = &async::Loop::current();
        // Declared before the server and the daemon, and so destroyed after both of them.
        small_cloud::SmallCloud cloud;
        const small_cloud::HttpServer server(cloud);
        EXPECT_TRUE(
            create_file(folder_ / "installed/firebase-web-config.json", small_cloud::web_configuration()));
        // Names the server's host, so the server has to exist by now, and the daemon must not have
        // started yet.
        EXPECT_TRUE(create_file(folder_ / "installed/google-oauth-client.json",
                                small_cloud::client_configuration(server.host())));
        ::setenv("FIREBASE_AUTH_EMULATOR_HOST", server.host().c_str(), 1);
        ::setenv("FIRESTORE_EMULATOR_HOST", server.host().c_str(), 1);
        const auto daemon =
            platform::Child::start(folder_ / "installed/pelisto", {"start", folder_ / "data"}).value();

        // The daemon needs a moment before it listens on its socket, so the request is repeated
        // until it succeeds.
        while (!co_await ipc::request_action(socket(), ipc::request::GoogleSignIn()))
            co_await async::sleep(20ms);
        while (!std::filesystem::exists(page_) || read_file(page_, 10'000) == "") co_await async::sleep(20ms);
        // The echo in the browser script ends the address with a newline, which trim removes.
        co_await small_cloud::click(cloud, std::string(trim(read_file(page_, 10'000).value())));
        const auto others = async::start(run_household(cloud, small_cloud::kAda));
        while (!co_await ipc::snapshot(socket())) co_await async::sleep(20ms);

        ready_.set_value();
        co_await end_.cancelled();
        for (const small_cloud::Request& request : cloud.take_log()) asked_ += request.body;
    }

    // Comes first because page_ is built from it; it is also the last to be destroyed, when the
    // thread has long ended.
    const testing::TestFolder folder_;
    const std::filesystem::path page_ = folder_ / "page";
    const platform::testing::TestKeyring keyring_;
    async::Loop* loop_ = nullptr;
    async::CancelToken end_;
    std::promise<void> ready_;
    std::string asked_;
    std::thread thread_;
};

TEST(Person, PutsTheHouseholdInOrder) {
    Installation installation;
    const desktop::Toolkit toolkit(desktop::Toolkit::Screen::None);
    const async::Loop clocks;
    desktop::Window window(desktop::Desktop::open(ui::Mode::Desktop, ui_core::ReleaseProfile::BatteryV1, {}),
                           installation.socket());
    window.show();
    desktop::Person person(window);
    person.click("Bu bilgisayar");
    person.rename("Mutfak");
    EXPECT_TRUE(person.sees("Mutfak"));

    person.click("Dizüstü, Çevrimiçi");
    EXPECT_TRUE(person.sees("Son iki ölçüm"));

    person.press("Fare, Dizüstü");
    person.press("Kaldır");
    person.press("Kaldırmayı onayla");
    EXPECT_TRUE(person.misses("Fare, Dizüstü"));

    person.click("Sync Manager");
    person.drag("Dizüstü, %", {90, 10});  // on the map, not in an alert
    EXPECT_TRUE(person.sees("Harita kaydedildi"));
    // The window showing the new name is not enough: it must also stand in the body of a request
    // to the cloud. Leaving first makes the log complete.
    EXPECT_NE(installation.leave().find("Mutfak"), std::string::npos);
}

}  // namespace
}  // namespace pelisto
