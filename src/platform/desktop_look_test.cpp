/*
 * Plays the desktop's settings portal on a bus of its own and checks what follow_desktop_look and
 * desktop_look make of it. One coroutine changes the portal's fields, sends a signal or lets time
 * pass, and then takes the next look from a queue that the follower's callback fills. The clock is
 * held while messages have to arrive, and let go where a wait or a limit has to run out.
 */
#include "platform/desktop_look.h"

#include "async/async.h"
#include "platform/session_bus.h"
#include "platform/session_bus_testing.h"

#include <chrono>
#include <cstdlib>
#include <optional>
#include <string_view>

#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

namespace pelisto::platform {
namespace {

using async::Loop;
using async::Task;
using namespace std::chrono_literals;
using Brightness = DesktopLook::Brightness;

constexpr const char* kPath = "/org/freedesktop/portal/desktop";
constexpr const char* kInterface = "org.freedesktop.portal.Settings";

// A portal whose settings a test changes.
class Portal {
public:
    Task<> appear() { return service_.appear("org.freedesktop.portal.Desktop"); }

    void tell_change() {
        sd_bus_message* signal = nullptr;
        sd_bus_message_new_signal(service_.bus().handle(), &signal, kPath, kInterface, "SettingChanged");
        // The signal carries the scheme alone, also when blue has changed, so a follower has to
        // ask for the accent itself.
        sd_bus_message_append(signal, "ssv", "org.freedesktop.appearance", "color-scheme", "u", scheme);
        service_.bus().send(BusMessage(signal));
    }

    bool silent = false;
    std::uint32_t scheme = 1;
    std::optional<double> blue;  // of the accent colour, the other parts being 1 and 0.2
    async::Notify asked;

private:
    static int read(sd_bus_message* call, void* self, sd_bus_error* error) {
        Portal& portal = *static_cast<Portal*>(self);
        portal.asked.notify();
        // Handled, but without a reply: the caller waits until its own limit ends that.
        if (portal.silent) return 1;
        const char* space = nullptr;
        const char* key = nullptr;
        sd_bus_message_read(call, "ss", &space, &key);
        if (key == std::string_view("color-scheme")) {
            return sd_bus_reply_method_return(call, "v", "v", "u", portal.scheme);
        }
        if (!portal.blue) return sd_bus_error_set(error, "org.freedesktop.portal.Error.NotFound", "");
        return sd_bus_reply_method_return(call, "v", "v", "(ddd)", 1.0, 0.2, *portal.blue);
    }

    static constexpr sd_bus_vtable kMembers[]{
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("Read", "ss", "v", read, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};

    // The last member, so that it goes before the fields that read reaches through this pointer.
    testing::TestService service_{kPath, kInterface, kMembers, this};
};

Task<> live_on_a_desktop() {
    ::setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
    auto [tell, told] = async::queue<DesktopLook>(10);
    const auto following =
        async::start(follow_desktop_look([&tell](DesktopLook look) { EXPECT_TRUE(tell.try_send(look)); }));

    // The session begins after us, and its portal needs a while.
    co_await async::sleep(10s);
    const testing::TestBus session;
    std::optional<Loop::HoldClock> hold(std::in_place);
    Portal portal;
    co_await portal.appear();
    portal.silent = true;
    hold.reset();
    co_await async::sleep(5s);
    hold.emplace();
    co_await portal.asked.notified();
    hold.reset();
    // The portal doesn't come back to a question it left open, so the look below has to be the
    // answer to a new one.
    co_await async::sleep(20s);
    hold.emplace();
    portal.silent = false;
    auto look = co_await told.recv();
    EXPECT_EQ(look, (DesktopLook{Brightness::Dark, std::nullopt}));
    EXPECT_EQ(co_await desktop_look(1s), look);
    portal.silent = true;
    // A held clock would never reach the limit of one second.
    hold.reset();
    EXPECT_EQ(co_await desktop_look(1s), std::nullopt) << "and nobody waits for ever";
    hold.emplace();
    portal.silent = false;

    // It tells a change, and not all of it, before it answers again.
    portal.silent = true;
    portal.scheme = 2;
    portal.blue = 0;
    portal.tell_change();
    look = co_await told.recv();
    EXPECT_EQ(look, (DesktopLook{Brightness::Light, std::nullopt}));
    hold.reset();
    co_await async::sleep(20s);
    hold.emplace();
    portal.silent = false;
    look = co_await told.recv();
    // Red 1.0 gives FF, green 0.2 * 255 = 51 gives 33 and blue 0 gives 00, under a full alpha of
    // FF.
    EXPECT_EQ(look, (DesktopLook{Brightness::Light, 0xFFFF3300}));

    portal.scheme = 0;
    portal.blue = -1;  // as the portal says that there is none
    portal.tell_change();
    // Two looks for one signal: first the new brightness beside the old accent, then, once Read
    // has told a blue that is out of range, no accent.
    look = co_await told.recv();
    EXPECT_EQ(look, (DesktopLook{Brightness::Unknown, 0xFFFF3300}));
    look = co_await told.recv();
    EXPECT_EQ(look, DesktopLook());
}

TEST(DesktopLook, IsFollowedAsSoonAsThereIsADesktop) {
    Loop loop(Loop::Time::Virtual);
    loop.run(live_on_a_desktop());
}

}  // namespace
}  // namespace pelisto::platform
