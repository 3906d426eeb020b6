#include "platform/status_icon.h"

#include "platform/status_icon_testing.h"

#include <chrono>
#include <cstdlib>
#include <optional>
#include <vector>

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

using async::Loop;
using async::Task;
using namespace std::chrono_literals;

Task<> live_in_a_session(std::optional<testing::TestBus>& session) {
    async::Watch<std::string> tooltip("Pelisto");
    std::vector<IconClick> clicks;
    const auto show = [&] {
        return async::start(
            show_status_icon(tooltip.subscribe(), [&clicks](IconClick click) { clicks.push_back(click); }));
    };
    auto icon = show();

    // Whoever shows icons comes later than ours, and starts anew now and then.
    testing::TestNotificationArea area;
    co_await area.appear();
    co_await area.take_icon();
    co_await area.vanish();
    co_await area.appear();
    co_await area.take_icon();

    std::string text = co_await area.tooltip();
    EXPECT_EQ(text, "Pelisto");
    tooltip.set("Pelisto · %12");
    co_await area.tooltip_changed();
    text = co_await area.tooltip();
    EXPECT_EQ(text, "Pelisto · %12");

    co_await area.click(IconClick::Left);
    co_await area.click(IconClick::Right);
    EXPECT_EQ(clicks, (std::vector{IconClick::Left, IconClick::Right}));

    icon.stop();
    text = co_await area.tooltip();
    EXPECT_NE(text, "Pelisto · %12") << "the icon is still there";

    icon = show();
    co_await area.take_icon();
    session.reset();
    std::error_code reason = co_await icon;
    EXPECT_TRUE(reason);
    reason = co_await show();
    EXPECT_TRUE(reason);
}

TEST(StatusIcon, IsShownWhileThereIsADesktopForIt) {
    std::optional<testing::TestBus> session(std::in_place);
    Loop loop;
    loop.run(live_in_a_session(session));
}

}  // namespace
}  // namespace pelisto::platform
