#include "platform/desktop_look.h"

#include "platform/session_bus.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <utility>

#include <systemd/sd-bus.h>

namespace pelisto::platform {

using async::Task;
using namespace std::chrono_literals;

namespace {

constexpr BusMethod kRead{"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                          "org.freedesktop.portal.Settings", "Read"};
constexpr const char* kChanged =
    "type='signal',sender='org.freedesktop.portal.Desktop',interface='org.freedesktop.portal.Settings',"
    "member='SettingChanged',arg0='org.freedesktop.appearance'";

Task<SystemResult<BusMessage>> read_setting(SessionBus& bus, const char* key) {
    BusMessage question = bus.call(kRead);
    sd_bus_message_append(question.get(), "ss", "org.freedesktop.appearance", key);
    auto answer = co_await bus.ask(std::move(question));
    if (!answer) co_return answer;
    // The value stands in a variant, and that in another one, or not: portals differ.
    char type = 0;
    const char* contents = nullptr;
    while (sd_bus_message_peek_type(answer->get(), &type, &contents) > 0 && type == SD_BUS_TYPE_VARIANT) {
        sd_bus_message_enter_container(answer->get(), type, contents);
    }
    co_return answer;
}

DesktopLook::Brightness brightness(sd_bus_message* answer) {
    std::uint32_t scheme = 0;
    if (sd_bus_message_read(answer, "u", &scheme) <= 0) return {};
    if (scheme == 1) return DesktopLook::Brightness::Dark;
    return scheme == 2 ? DesktopLook::Brightness::Light : DesktopLook::Brightness::Unknown;
}

// Parts outside of 0 to 1 say that there is none.
std::optional<std::uint32_t> accent(sd_bus_message* answer) {
    std::array<double, 3> parts{};
    if (sd_bus_message_read(answer, "(ddd)", &parts[0], &parts[1], &parts[2]) <= 0) return {};
    std::uint32_t argb = 0xFF;
    for (const double part : parts) {
        if (!(part >= 0 && part <= 1)) return {};
        argb = argb << 8 | static_cast<std::uint32_t>(std::lround(part * 255));
    }
    return argb;
}

// Nothing if the portal doesn't answer. One that answers may still know no accent colour.
Task<std::optional<DesktopLook>> read_look(SessionBus& bus) {
    const auto scheme = co_await read_setting(bus, "color-scheme");
    if (!scheme) co_return std::nullopt;
    const auto color = co_await read_setting(bus, "accent-color");
    co_return DesktopLook{.brightness = brightness(scheme->get()),
                          .accent = color ? accent(color->get()) : std::nullopt};
}

constexpr Duration kPause = 15s;  // before the next try

// Until the session ends.
Task<> follow(SessionBus bus, const std::function<void(const DesktopLook&)>& tell,
              std::optional<DesktopLook>& told) {
    async::Notify changed;
    const BusSlot listening = bus.listen(kChanged, changed);
    for (bool connected = true; connected;) {
        const auto look = co_await read_look(bus);
        if (look && look != told) tell(*(told = look));
        const auto event =
            co_await async::select(bus.lost(), changed.notified(), async::when(!look, async::sleep(kPause)));
        connected = event.index() != 0;
    }
}

}  // namespace

Task<std::optional<DesktopLook>> desktop_look(Duration limit) {
    auto bus = SessionBus::open();
    if (!bus) co_return std::nullopt;
    co_return (co_await async::with_timeout(limit, read_look(*bus))).value_or(std::nullopt);
}

Task<> follow_desktop_look(std::function<void(const DesktopLook&)> tell) {
    std::optional<DesktopLook> told;
    for (;;) {
        auto bus = SessionBus::open();
        if (bus) co_await follow(std::move(*bus), tell, told);
        co_await async::sleep(kPause);
    }
}

}  // namespace pelisto::platform
