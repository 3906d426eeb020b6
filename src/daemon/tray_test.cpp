/*
 * Plays a desktop's notification area to the tray, on a bus of its own and in virtual time. One
 * long coroutine follows the icon through its texts, floods it with clicks while a command hangs,
 * takes the document away, and at last tries a bus that isn't there. The steps build on each
 * other: the clock is held until the queue has been filled, and the bus address is spoilt only
 * after the first tray has ended.
 */
#include "daemon/tray.h"

#include "async/async.h"
#include "base/testing.h"
#include "platform/status_icon_testing.h"

#include <chrono>
#include <cstdlib>
#include <optional>
#include <vector>

#include <gtest/gtest.h>

namespace pelisto::daemon {
namespace {

using async::Loop;
using async::Task;
using platform::IconClick;
using namespace std::chrono_literals;

// Answers nothing for as long as a test wants.
struct SlowCommands final : ipc::Commands {
    // Hangs for an hour while `silent`, far beyond the 15 seconds that the tray allows, and
    // otherwise fails at once. So both kinds of failure can be provoked, and `executed` shows what
    // was begun, not what succeeded.
    Task<ipc::CommandResult<void>> execute(ipc::Request request) override {
        executed.push_back(std::move(request));
        if (silent) co_await async::sleep(1h);
        co_return std::unexpected("Pencere açılamadı.");
    }
    // The tray sends all through execute(); this and open_ssh() are here because the interface
    // asks for them.
    Task<ipc::CommandResult<ipc::DesktopSnapshot>> desktop_command(json::Value) override {
        co_return ipc::DesktopSnapshot();
    }
    Task<ipc::CommandResult<std::unique_ptr<ipc::SshStream>>> open_ssh(model::DeviceId) override {
        co_return std::unexpected("");
    }

    bool silent = true;
    std::vector<ipc::Request> executed;
};

Task<> click_often(std::shared_ptr<SlowCommands> commands, pelisto::testing::LogCapture& log) {
    // While the clock is held, the first command can't run into its time limit, however long the
    // clicks below take.
    std::optional<Loop::HoldClock> hold(std::in_place);
    // Optional, so that the test can destroy the document and thereby end the tray.
    std::optional<async::Watch<ipc::StateDocument>> document(std::in_place);
    auto tray = async::start(show_in_tray(document->subscribe(), commands, {}));
    // The area comes after the tray has been started, so the tray has to cope with one that
    // appears late.
    platform::testing::TestNotificationArea area;
    co_await area.appear();
    co_await area.take_icon();

    std::string tooltip = co_await area.tooltip();
    EXPECT_EQ(tooltip, "Pelisto");
    EXPECT_EQ(co_await area.text("IconThemePath"), "") << "there is no picture of ours";
    document->set({.summary = {.lowest_level = 12}});
    // Waits for the signal first; reading at once could still give the old text.
    co_await area.tooltip_changed();
    tooltip = co_await area.tooltip();
    EXPECT_EQ(tooltip, "Pelisto · En düşük pil %12");

    // Another device wants something, and perhaps no window is open.
    ipc::DesktopSnapshot desktop;
    desktop.host.pending_consents = {{.peer_name = "Dizüstü"}};
    document->set({.summary = {.lowest_level = 12}, .desktop = desktop});
    co_await area.status_changed();
    EXPECT_EQ(co_await area.tooltip(), "Pelisto · Dizüstü · İzin isteği");
    EXPECT_EQ(co_await area.text("Status"), "NeedsAttention");
    // The whole document is replaced, and this one has no desktop part, so the request is gone and
    // the battery is back.
    document->set({.summary = {.lowest_level = 12}});
    co_await area.status_changed();
    EXPECT_EQ(co_await area.tooltip(), "Pelisto · En düşük pil %12");
    EXPECT_EQ(co_await area.text("Status"), "Active");

    // While the first is carried out 16 more wait, and nobody means those after them.
    co_await area.click(IconClick::Right);
    for (int i = 0; i < 20; ++i) co_await area.click(IconClick::Left);
    // Just the right click's Show has been begun; it is asleep in execute().
    EXPECT_EQ(commands->executed.size(), 1);
    EXPECT_TRUE(std::holds_alternative<ipc::request::Show>(commands->executed.front()));
    // Holds for the commands after the first, which is already past the check and sleeps on.
    commands->silent = false;
    hold.reset();
    // One second more than the limit of 15: the first command times out, and the ones that waited
    // then fail at once.
    co_await async::sleep(16s);
    // The one that hung and the 16 that had room in the queue; the last 4 of the 20 left clicks
    // were dropped.
    EXPECT_EQ(commands->executed.size(), 17);
    EXPECT_TRUE(std::holds_alternative<ipc::request::ToggleSyncManager>(commands->executed.back()));
    EXPECT_TRUE(log.contains(R"(Tray command failed error="tray command timed out")"));
    EXPECT_TRUE(log.contains(R"(Tray command failed error="Pencere açılamadı.")"));

    // Nobody can change the document any more, which the tray takes as a good end.
    document.reset();
    const auto ended = co_await tray;
    EXPECT_TRUE(ended);

    ::setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
    document.emplace();
    const auto alone = co_await show_in_tray(document->subscribe(), commands, {});
    EXPECT_EQ(alone,
              std::unexpected(engine::EngineError::Temporary("Windows notification area unavailable")));
}

TEST(Tray, CarriesOutClicksInTheirOrder) {
    // Declared before the loop, so it is destroyed after it and the bus is there for as long as
    // the tray may use it.
    const platform::testing::TestBus session;
    pelisto::testing::LogCapture log;
    Loop loop(Loop::Time::Virtual);
    loop.run(click_often(std::make_shared<SlowCommands>(), log));
}

}  // namespace
}  // namespace pelisto::daemon
