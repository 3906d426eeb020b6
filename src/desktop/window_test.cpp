/*
 * Tests the window through what a Person can find and click, against a daemon with a made-up fleet
 * on a real socket, or with no daemon there. Pages change only when queued events are applied, so
 * most checks wait for a result instead of looking once. The fixture opens the window in desktop
 * mode; the tests without it build a small one in the state they need. Each makes its Loop before
 * its Window, whose constructor already asks for the time.
 */
#include "desktop/window.h"

#include "async/async.h"
#include "base/testing.h"
#include "desktop/toolkit.h"
#include "desktop/window_testing.h"
#include "ipc/server.h"
#include "platform/signals.h"
#include "tests/desktop/daemon.h"
#include "tests/desktop/fleet.h"

#include <QScreen>
#include <csignal>
#include <thread>

#include <gtest/gtest.h>

namespace pelisto::desktop {
namespace {

// A daemon on a thread of its own, which goes with this.
class Daemon {
public:
    explicit Daemon(std::filesystem::path socket) {
        std::promise<void> ready;
        const auto is_ready = ready.get_future();
        // The loop and the token live on this thread's stack. Their addresses are stored before
        // ready is set, so the constructor returns with both pointers usable.
        thread_ = std::thread([this, socket = std::move(socket), ready = std::move(ready)]() mutable {
            async::Loop loop;
            async::CancelToken end;
            loop_ = &loop;
            end_ = &end;
            const auto daemon = std::make_shared<made_up::Daemon>(made_up::fleet(async::utc_now()));
            auto serving = ipc::serve(std::move(socket), daemon, daemon->state(), end);
            // One turn lets serve begin before anybody is told that it is ready; false means that
            // it hasn't ended.
            EXPECT_FALSE(loop.run_turns(serving, 1));
            ready.set_value();
            EXPECT_TRUE(loop.run(std::move(serving)));
        });
        is_ready.wait();
    }
    ~Daemon() {
        // Cancelled from within the loop, so the token is touched on its own thread only. Both
        // pointers hold until run returns, which join waits for.
        loop_->post([end = end_] { end->cancel(); });
        thread_.join();
    }

private:
    async::Loop* loop_ = nullptr;
    async::CancelToken* end_ = nullptr;
    std::thread thread_;
};

// The order of the members matters: the window goes before the daemon and the socket's folder,
// which its host may still use, and the loop outlives it too.
class OpenWindow : public ::testing::Test {
protected:
    void SetUp() override {
        window.show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window.widgets()));
    }

    const testing::TestFolder folder;
    const std::filesystem::path socket = folder / "pelisto.sock";
    std::optional<Daemon> daemon{socket};
    const Toolkit toolkit{Toolkit::Screen::None};
    async::Loop clocks;
    Window window{Desktop::open(ui::Mode::Desktop, ui_core::ReleaseProfile::BatteryV1, {}),
                  socket,
                  {},
                  [this]() -> Result<void, std::string> {
                      // Replaces whatever daemon is there with a new one on the same socket.
                      daemon.emplace(socket);
                      return {};
                  }};
    Person person{window};
};

TEST_F(OpenWindow, SpeaksWithADaemonThatComesAndGoes) {
    person.click("Tablet");
    person.rename("Mutfak");
    EXPECT_TRUE(person.sees("Mutfak"));

    daemon.reset();
    EXPECT_TRUE(person.sees("Yerel servis bağlantısı: Servis çalışmıyor."));
    // The new daemon begins with a fresh fleet, so the earlier name is there to be found again.
    person.click("Yenile");  // which starts it
    EXPECT_TRUE(person.sees("Tablet"));
}

TEST_F(OpenWindow, FitsOnASmallScreen) {
    const QScreen& screen = *window.widgets().screen();
    // On a high screen the window might fit without being cut down, and the test would prove
    // nothing.
    ASSERT_LT(screen.availableSize().height(), 900);
    // Judges the size alone, by laying it at the screen's origin.
    EXPECT_TRUE(screen.availableGeometry().contains(QRect({}, window.widgets().size())));
}

// It may be minimised when a person asks for it from elsewhere.
TEST_F(OpenWindow, ComesForwardWhenItIsCalled) {
    EXPECT_TRUE(person.sees("Ayarlar"));
    EXPECT_FALSE(window.widgets().windowHandle()->flags() & Qt::WindowStaysOnTopHint);
    window.widgets().showMinimized();
    ::raise(platform::kForwardSignal);
    // The signal is answered by way of the host and the event queue, hence the wait.
    EXPECT_TRUE(QTest::qWaitFor([this] { return !window.widgets().isMinimized(); }));
}

// The small one is called by a click on the icon that has opened it.
TEST(Window, ClosesWhereItIsSmallAndSeen) {
    const Toolkit toolkit(Toolkit::Screen::None);
    async::Loop clocks;
    Window window(Desktop::open(ui::Mode::Popup, ui_core::ReleaseProfile::BatteryV1, {}), "nowhere");
    window.show();
    const QWidget& shown = window.widgets();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window.widgets()));
    // is_small_ is fixed when the window is made, so the calls below must still treat it as the
    // small one.
    Person(window).click("Cihazlar");  // the page of the main one, which has a way to that of this one
    window.widgets().showMinimized();
    // qWaitFor asks again and again, so the signal is raised anew each round until the state is
    // reached.
    const auto call = [&](auto is_answered) {
        return QTest::qWaitFor([&] {
            ::raise(platform::kForwardSignal);  // which nobody may mind yet
            return is_answered();
        });
    };
    EXPECT_TRUE(call([&] { return !shown.isMinimized(); }));
    // Takes the focus away, so the window is no longer active and the next call must bring it
    // forward, not close it.
    QWidget browser;
    browser.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&browser));
    EXPECT_TRUE(call([&] { return shown.isActiveWindow(); }))
        << "that may cover it where nobody is signed in";
    // Now it is active and thus seen, so the same signal closes it.
    EXPECT_TRUE(call([&] { return !shown.isVisible(); }));
}

TEST(Window, StaysOnTopWhereItIsSmallAndSomebodyIsSignedIn) {
    const testing::TestFolder folder;
    std::optional<Daemon> daemon(folder / "pelisto.sock");
    const Toolkit toolkit(Toolkit::Screen::None);
    async::Loop clocks;
    // Gets no function to start a daemon, so the one that is reset below stays away.
    Window window(Desktop::open(ui::Mode::Popup, ui_core::ReleaseProfile::BatteryV1, {}),
                  folder / "pelisto.sock");
    window.show();
    Person person(window);
    const QWindow& shown = *window.widgets().windowHandle();
    EXPECT_TRUE(person.sees("Tablet"));
    // Needs no wait: the flag is set in the same pass that presents the page just seen.
    EXPECT_TRUE(shown.flags() & Qt::WindowStaysOnTopHint);
    daemon.reset();
    EXPECT_TRUE(person.sees("Yerel servis bağlantısı"));
    EXPECT_FALSE(shown.flags() & Qt::WindowStaysOnTopHint);
}

// Nobody refreshes a window that isn't shown.
TEST(Window, TakesAControlAwayWhenItEnds) {
    using namespace std::chrono_literals;
    // The window is never shown, so refresh_ doesn't run and only end_ can bring the pass that
    // removes the control.
    const Toolkit toolkit(Toolkit::Screen::None);
    async::Loop clock(async::Loop::Time::Virtual);
    Model model = Model::make(made_up::fleet(async::utc_now()), ui_core::ReleaseProfile::BatteryV1);
    // The change is 4990 ms old here; moving the clock on by 10 ms below makes it 5000.
    model.ui.last_change = {{}, async::utc_now() - 4990ms};
    Desktop state = Desktop::open(ui::Mode::Popup, ui_core::ReleaseProfile::BatteryV1, {});
    state.fleet = std::move(model);
    Window window(std::move(state), "nowhere");
    Person person(window);
    EXPECT_TRUE(person.sees("Geri al"));
    clock.set_utc(async::utc_now() + 10ms);
    // misses counts disabled widgets too, so the control has to be gone, not just greyed out. If
    // end_ fires too soon, wait_for_end starts it again.
    EXPECT_TRUE(person.misses("Geri al"));
}

}  // namespace
}  // namespace pelisto::desktop
