/*
 * Runs the icon against a played notification area on a private bus. live_in_a_session takes it
 * through late and repeated registration, changes of status, clicks, being dropped and the loss of
 * the bus. read_menus starts one icon for each desktop and uses its menu. In both tests the bus is
 * made first, as the icon and the area connect to it.
 */
#include "platform/status_icon.h"

#include "base/file.h"
#include "base/testing.h"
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

// Gets the optional itself, so that it can end the bus halfway through.
Task<> live_in_a_session(std::optional<testing::TestBus>& session) {
    const pelisto::testing::TestFolder folder;
    const std::filesystem::path picture = folder / "sign.svg";
    EXPECT_TRUE(create_file(picture, "<svg/>"));
    async::Watch<IconStatus> status({"Pelisto"});
    std::vector<IconClick> clicks;
    const auto show = [&] {
        return async::start(show_status_icon(status.subscribe(), picture, {"Small", "Large"},
                                             [&clicks](IconClick click) { clicks.push_back(click); }));
    };
    auto icon = show();

    // Whoever shows icons comes later than ours, and starts anew now and then.
    testing::TestNotificationArea area;
    // The icon was started before anybody could show it, so it has to notice the new owner of the
    // name by itself.
    co_await area.appear();
    co_await area.take_icon();
    co_await area.vanish();
    co_await area.appear();
    co_await area.take_icon();

    std::string text = co_await area.tooltip();
    EXPECT_EQ(text, "Pelisto");
    status.set({"Pelisto · %12"});
    co_await area.tooltip_changed();
    // Asking right after the signal checks that the new text was in place before the signal was
    // sent.
    text = co_await area.tooltip();
    EXPECT_EQ(text, "Pelisto · %12");

    EXPECT_EQ(co_await area.text("Status"), "Active");
    EXPECT_EQ(co_await area.text("AttentionIconName"), "") << "some desktops would show it all the time";
    status.set({"Pelisto · %12", true});
    co_await area.status_changed();
    EXPECT_EQ(co_await area.text("Status"), "NeedsAttention");
    EXPECT_EQ(co_await area.text("AttentionIconName"), "dialog-question");
    EXPECT_EQ(co_await area.text("IconName"), "sign");
    EXPECT_EQ(co_await area.text("IconThemePath"), folder.path().string());

    co_await area.click(IconClick::Left);
    co_await area.click(IconClick::Right);
    EXPECT_EQ(clicks, (std::vector{IconClick::Left, IconClick::Right}));

    icon.stop();
    text = co_await area.tooltip();
    // The old text could only come from the icon's object, so any other answer means that the
    // object is gone.
    EXPECT_NE(text, "Pelisto · %12") << "the icon is still there";

    icon = show();
    co_await area.take_icon();
    // Ends the bus under a running icon, which then has to finish with a reason.
    session.reset();
    std::error_code reason = co_await icon;
    EXPECT_TRUE(reason);
    // The environment still names the bus that has ended, so a new icon has to give a reason as
    // well instead of waiting.
    reason = co_await show();
    EXPECT_TRUE(reason);
}

TEST(StatusIcon, IsShownWhileThereIsADesktopForIt) {
    std::optional<testing::TestBus> session(std::in_place);
    Loop loop;
    loop.run(live_in_a_session(session));
}

Task<> read_menus() {
    const std::vector<std::string> menu{"1 label Small", "2 label Large"};
    // The variable can hold several names with colons between them, and GNOME has to be found at
    // any place. An empty list stands for no menu.
    const std::pair<const char*, std::vector<std::string>> desktops[]{
        {"GNOME", menu}, {"ubuntu:GNOME", menu}, {"GNOME-Classic:GNOME", menu}, {"XFCE", menu}, {"KDE", {}}};
    testing::TestNotificationArea area;
    co_await area.appear();
    async::Watch<IconStatus> status({"Pelisto"});
    for (const auto& [desktop, entries] : desktops) {
        ::setenv("XDG_CURRENT_DESKTOP", desktop, 1);
        // Declared before the icon, whose callback refers to it, so it goes after the icon at the
        // end of each round.
        std::vector<IconClick> clicks;
        const auto icon =
            async::start(show_status_icon(status.subscribe(), "", {"Small", "Large"},
                                          [&clicks](IconClick click) { clicks.push_back(click); }));
        co_await area.take_icon();
        EXPECT_EQ(co_await area.menu(), entries) << desktop;
        if (entries.empty()) continue;
        // Chosen in reverse, so that a mix-up would show: entry 2 is "Large" and the right click,
        // entry 1 "Small" and the left. Entry 3 doesn't exist and must add no click.
        co_await area.choose(2);
        co_await area.choose(1);
        co_await area.choose(3);  // as of a menu that has changed
        EXPECT_EQ(clicks, (std::vector{IconClick::Right, IconClick::Left})) << desktop;
    }
    ::unsetenv("XDG_CURRENT_DESKTOP");
}

// On Plasma one would take the right click.
TEST(StatusIcon, HasAMenuWhereTheDesktopNeedsOne) {
    const testing::TestBus session;
    Loop().run(read_menus());
}

}  // namespace
}  // namespace pelisto::platform
