/*
 * Asks the desktop portal over the session bus for the colour scheme and the accent colour, once
 * within a limit or for as long as the task lives. When following, it listens before it reads, so
 * that a change in between isn't missed, and tells a look only if it differs from the last one
 * told. That last look outlives the connection: a new session with the same look stays silent.
 */
#include "platform/desktop_look.h"

#include "platform/session_bus.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <string_view>
#include <utility>
#include <vector>

#include <systemd/sd-bus.h>

namespace pelisto::platform {

using async::Task;
using namespace std::chrono_literals;

namespace {

constexpr const char* kAppearance = "org.freedesktop.appearance";
constexpr const char* kColorScheme = "color-scheme";
constexpr const char* kAccentColor = "accent-color";
constexpr BusMethod kRead{"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                          "org.freedesktop.portal.Settings", "Read"};
// The condition on arg0 keeps out changes to other groups of settings, so apply_to() can skip that
// argument unread.
constexpr const char* kChanged =
    "type='signal',sender='org.freedesktop.portal.Desktop',interface='org.freedesktop.portal.Settings',"
    "member='SettingChanged',arg0='org.freedesktop.appearance'";

// The value stands in a variant, and that in another one, or not: portals differ.
void enter_value(sd_bus_message* message) {
    char type = 0;
    const char* contents = nullptr;
    // Each turn opens one variant and stops before the value itself: a number inside two variants
    // takes two turns.
    while (sd_bus_message_peek_type(message, &type, &contents) > 0 && type == SD_BUS_TYPE_VARIANT) {
        sd_bus_message_enter_container(message, type, contents);
    }
}

Task<SystemResult<BusMessage>> read_setting(SessionBus& bus, const char* key) {
    BusMessage question = bus.call(kRead);
    sd_bus_message_append(question.get(), "ss", kAppearance, key);
    auto answer = co_await bus.ask(std::move(question));
    // Leaves the message's reading position at the value, where brightness() and accent() expect
    // it.
    if (answer) enter_value(answer->get());
    co_return answer;
}

DesktopLook::Brightness brightness(sd_bus_message* value) {
    std::uint32_t scheme = 0;
    if (sd_bus_message_read(value, "u", &scheme) <= 0) return {};
    if (scheme == 1) return DesktopLook::Brightness::Dark;
    return scheme == 2 ? DesktopLook::Brightness::Light : DesktopLook::Brightness::Unknown;
}

// Parts outside of 0 to 1 say that there is none.
std::optional<std::uint32_t> accent(sd_bus_message* value) {
    std::array<double, 3> parts{};
    if (sd_bus_message_read(value, "(ddd)", &parts[0], &parts[1], &parts[2]) <= 0) return {};
    // Opaque alpha, which the three shifts move to the top: parts 1, 0.5 and 0 give FF, FFFF,
    // FFFF80 and at last FFFF8000.
    std::uint32_t argb = 0xFF;
    for (const double part : parts) {
        // Put as a negation so that NaN, for which each comparison is false, is refused too.
        if (!(part >= 0 && part <= 1)) return {};
        argb = argb << 8 | static_cast<std::uint32_t>(std::lround(part * 255));
    }
    return argb;
}

// Nothing if the portal doesn't answer. One that answers may still know no accent colour.
Task<std::optional<DesktopLook>> read_look(SessionBus& bus) {
    const auto scheme = co_await read_setting(bus, kColorScheme);
    if (!scheme) co_return std::nullopt;
    const auto color = co_await read_setting(bus, kAccentColor);
    co_return DesktopLook{.brightness = brightness(scheme->get()),
                          .accent = color ? accent(color->get()) : std::nullopt};
}

constexpr Duration kPause = 15s;  // before the next try

Task<DesktopLook> read_until_answered(SessionBus& bus) {
    for (;;) {
        if (const auto look = co_await read_look(bus)) co_return *look;
        co_await async::sleep(kPause);
    }
}

// The changes that the portal tells, each with its value.
class Changes {
public:
    // The bus keeps a pointer to this object for take(), so it must stay where it is while it
    // listens.
    explicit Changes(SessionBus& bus) {
        sd_bus_slot* slot = nullptr;
        sd_bus_add_match_async(bus.handle(), &slot, kChanged, take, nullptr,
                               this);  // fails only if it is lost
        listening_.reset(slot);
    }

    async::Notify::Notified heard() { return heard_.notified(); }

    void apply_to(DesktopLook& look) {
        // Takes the list away, so that each change is applied once, in the order of arrival.
        for (const BusMessage& change : std::exchange(changes_, {})) {
            const char* key = "";
            if (sd_bus_message_read(change.get(), "ss", nullptr, &key) <= 0) continue;
            enter_value(change.get());
            if (key == std::string_view(kColorScheme)) look.brightness = brightness(change.get());
            if (key == std::string_view(kAccentColor)) look.accent = accent(change.get());
        }
    }

private:
    static int take(sd_bus_message* change, void* self, sd_bus_error*) {
        auto& changes = *static_cast<Changes*>(self);
        // The bus only lends the message during the call; the added reference keeps it until
        // apply_to() reads it.
        changes.changes_.emplace_back(sd_bus_message_ref(change));
        changes.heard_.notify();
        return 0;
    }

    std::vector<BusMessage> changes_;
    async::Notify heard_;
    // Declared last and so destroyed first: listening stops before the list and the notifier are
    // gone.
    BusSlot listening_;
};

// Until the session ends. After a change, KDE's portal may not answer at once, and others may not have told
// all that has changed: so it is taken as told, and asked for besides.
Task<> follow(SessionBus bus, const std::function<void(const DesktopLook&)>& tell,
              std::optional<DesktopLook>& told) {
    Changes changes(bus);
    for (bool is_read = false;;) {
        // The read takes part only while its answer is due. A change that comes first leaves
        // is_read false, so the next turn asks again.
        auto event = co_await async::select(bus.lost(), changes.heard(),
                                            async::when(!is_read, read_until_answered(bus)));
        if (event.index() == 0) co_return;
        is_read = event.index() == 2;
        // A change carries a single value, so it is laid over the last look told: a new colour
        // scheme keeps the accent colour.
        DesktopLook look = is_read ? std::get<2>(event) : told.value_or(DesktopLook());
        if (!is_read) changes.apply_to(look);
        if (look != told) tell(*(told = look));
    }
}

}  // namespace

Task<std::optional<DesktopLook>> desktop_look(Duration limit) {
    auto bus = SessionBus::open();
    if (!bus) co_return std::nullopt;
    // Running out of time and a portal without an answer both end as nothing.
    co_return (co_await async::with_timeout(limit, read_look(*bus))).value_or(std::nullopt);
}

Task<> follow_desktop_look(std::function<void(const DesktopLook&)> tell) {
    std::optional<DesktopLook> told;
    for (;;) {
        auto bus = SessionBus::open();
        if (bus) co_await follow(std::move(*bus), tell, told);
        // Also reached when a session is lost, so that a bus that keeps failing is tried every 15
        // seconds and not without rest.
        co_await async::sleep(kPause);
    }
}

}  // namespace pelisto::platform
