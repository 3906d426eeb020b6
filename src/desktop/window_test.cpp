#include "desktop/window.h"

#include "async/async.h"
#include "base/testing.h"
#include "desktop/toolkit.h"
#include "ipc/server.h"
#include "platform/signals.h"
#include "tests/desktop/daemon.h"
#include "tests/desktop/fleet.h"

#include <QTest>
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
        thread_ = std::thread([this, socket = std::move(socket), ready = std::move(ready)]() mutable {
            async::Loop loop;
            async::CancelToken end;
            loop_ = &loop;
            end_ = &end;
            const auto daemon = std::make_shared<made_up::Daemon>(made_up::fleet(async::utc_now()));
            auto serving = ipc::serve(std::move(socket), daemon, daemon->state(), end);
            loop.run_turns(serving, 1);
            ready.set_value();
            loop.run(std::move(serving));
        });
        is_ready.wait();
    }
    ~Daemon() {
        loop_->post([end = end_] { end->cancel(); });
        thread_.join();
    }

private:
    async::Loop* loop_ = nullptr;
    async::CancelToken* end_ = nullptr;
    std::thread thread_;
};

class OpenWindow : public ::testing::Test {
protected:
    void SetUp() override {
        window.show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window.widgets()));
    }

    QWidget* find(const QString& name) {
        for (QWidget* widget : window.widgets().findChildren<QWidget*>()) {
            if (widget->accessibleName() == name && widget->isEnabled()) return widget;
        }
        return nullptr;
    }
    ::testing::AssertionResult shows(const QString& name) {
        if (QTest::qWaitFor([&] { return find(name) != nullptr; })) return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure() << "nothing is called " << name.toStdString();
    }
    void click(const QString& name) {
        ASSERT_TRUE(shows(name));
        QTest::mouseClick(find(name), Qt::LeftButton);
    }

    const testing::TestFolder folder;
    const std::filesystem::path socket = folder / "pelisto.sock";
    std::optional<Daemon> daemon{socket};
    const Toolkit toolkit{Toolkit::Screen::None};
    async::Loop clocks;
    Window window{Desktop::open(ui::Mode::Desktop, ui_core::ReleaseProfile::BatteryV1, {}), socket};
};

TEST_F(OpenWindow, SpeaksWithADaemonThatComesAndGoes) {
    click("%41, Tablet, Çevrimdışı, Son bilinen · 9 sa önce");
    click("Adı düzenle");
    ASSERT_TRUE(
        QTest::qWaitFor([] { return QApplication::focusWidget()->objectName() == kDeviceNameField; }));
    QTest::keySequence(QApplication::focusWidget(), QKeySequence::SelectAll);
    QTest::keyClicks(QApplication::focusWidget(), "Mutfak");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(shows("Mutfak"));

    daemon.reset();
    EXPECT_TRUE(shows("Yerel servis bağlantısı: Servis çalışmıyor."));
    daemon.emplace(socket);
    click("Yenile");
    EXPECT_TRUE(shows("%41, Tablet, Çevrimdışı, Son bilinen · 9 sa önce"));
}

// It may be minimised when a person asks for it from elsewhere.
TEST_F(OpenWindow, ComesForwardWhenItIsCalled) {
    EXPECT_TRUE(shows("Ayarlar"));
    window.widgets().showMinimized();
    ::raise(platform::kForwardSignal);
    EXPECT_TRUE(QTest::qWaitFor([this] { return !window.widgets().isMinimized(); }));
}

}  // namespace
}  // namespace pelisto::desktop
