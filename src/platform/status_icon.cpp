/*
 * Puts an icon on the session bus as a StatusNotifierItem. show_status_icon exports one Icon, then
 * runs two tasks until the bus is lost: register_icon announces it to whoever shows icons, and
 * follow stores each new status and signals what has changed. The desktop reads the values through
 * the property callbacks, and its clicks reach Icon::clicked through take_click or the menu. The
 * Icon lives in the coroutine's frame, and dropping the task takes it off the bus.
 */
#include "platform/status_icon.h"

#include "base/environment.h"
#include "platform/session_bus.h"
#include "platform/status_menu.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <string_view>
#include <utility>

#include <systemd/sd-bus.h>

namespace pelisto::platform {

using async::Task;
using namespace std::chrono_literals;

namespace {

constexpr const char* kPath = "/StatusNotifierItem";
constexpr const char* kMenuPath = "/StatusNotifierItem/Menu";
constexpr const char* kInterface = "org.kde.StatusNotifierItem";
constexpr BusMethod kRegister{"org.kde.StatusNotifierWatcher", "/StatusNotifierWatcher",
                              "org.kde.StatusNotifierWatcher", "RegisterStatusNotifierItem"};
// With arg0 the bus tells only of this one name, both when it gets an owner and when it loses it.
constexpr const char* kWatcherChanged =
    "type='signal',sender='org.freedesktop.DBus',interface='org.freedesktop.DBus',member='NameOwnerChanged',"
    "arg0='org.kde.StatusNotifierWatcher'";

// What the callbacks get as their bare pointer, so it must not move or go while the object is on
// the bus.
struct Icon {
    Icon(const std::filesystem::path& picture, std::function<void(IconClick)> its_clicked)
        : clicked(std::move(its_clicked)) {
        std::error_code error;
        // With an error code, a path that can't be looked at counts as no file instead of
        // throwing. The names below then stay as they are.
        if (!std::filesystem::is_regular_file(picture, error)) return;
        // "/a/sign.svg" becomes the icon "sign" in the theme folder "/a".
        texts["IconName"] = picture.stem();
        texts["IconThemePath"] = picture.parent_path();
    }

    const char* state() const { return status.needs_attention ? "NeedsAttention" : "Active"; }

    IconStatus status;
    std::function<void(IconClick)> clicked;
    // The keys are the names of the properties that tell_text answers. Each of those needs an
    // entry, as at() throws for a missing one, and that in the middle of sd-bus's C code.
    std::map<std::string_view, std::string> texts{
        {"Category", "ApplicationStatus"},
        {"Id", "pelisto"},
        {"Title", "Pelisto"},
        {"IconName", "application-x-executable"},  // every icon theme has it
        {"IconThemePath", ""}};
};

// ---- What the desktop asks the icon for ----

int tell_text(sd_bus*, const char*, const char*, const char* property, sd_bus_message* answer, void* icon,
              sd_bus_error*) {
    return sd_bus_message_append(answer, "s", static_cast<Icon*>(icon)->texts.at(property).c_str());
}

int tell_status(sd_bus*, const char*, const char*, const char*, sd_bus_message* answer, void* icon,
                sd_bus_error*) {
    return sd_bus_message_append(answer, "s", static_cast<Icon*>(icon)->state());
}

// Only while it is to be shown: some desktops don't go back to the usual one for the status alone.
int tell_attention_icon(sd_bus*, const char*, const char*, const char*, sd_bus_message* answer, void* icon,
                        sd_bus_error*) {
    const bool is_shown = static_cast<Icon*>(icon)->status.needs_attention;
    return sd_bus_message_append(answer, "s", is_shown ? "dialog-question" : "");
}

// The 0 is the length of the array of pictures, which then takes no values of its own. The tooltip
// goes into the title.
int tell_tooltip(sd_bus*, const char*, const char*, const char*, sd_bus_message* answer, void* icon,
                 sd_bus_error*) {
    // An icon's name, its pictures, a title and a text below it.
    return sd_bus_message_append(answer, "(sa(iiay)ss)", "", 0,
                                 static_cast<Icon*>(icon)->status.tooltip.c_str(), "");
}

// False asks the desktop to tell a left click instead of opening a menu for it.
int tell_no_menu(sd_bus*, const char*, const char*, const char*, sd_bus_message* answer, void*,
                 sd_bus_error*) {
    return sd_bus_message_append(answer, "b", 0);
}

int tell_menu(sd_bus*, const char*, const char*, const char*, sd_bus_message* answer, void*, sd_bus_error*) {
    return sd_bus_message_append(answer, "o", kMenuPath);
}

// The position that comes with the click isn't read. The callback runs before the reply is made,
// so a slow one keeps the desktop waiting.
template <IconClick kClick>
int take_click(sd_bus_message* call, void* icon, sd_bus_error*) {
    static_cast<Icon*>(icon)->clicked(kClick);
    return sd_bus_reply_method_return(call, "");
}

// A reply without any effect, so that the desktop doesn't get an error for a click or a turn of
// the wheel.
int ignore(sd_bus_message* call, void*, sd_bus_error*) {
    return sd_bus_reply_method_return(call, "");
}

// Properties marked CONST may be kept by the desktop, so their values must not change while the
// object exists. The three without a flag change, and the signals below tell of it. UNPRIVILEGED
// lets callers in without a check of their privileges.
constexpr sd_bus_vtable kMembers[]{
    SD_BUS_VTABLE_START(0),
    SD_BUS_PROPERTY("Category", "s", tell_text, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_PROPERTY("Id", "s", tell_text, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_PROPERTY("Title", "s", tell_text, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_PROPERTY("Status", "s", tell_status, 0, 0),
    SD_BUS_PROPERTY("IconName", "s", tell_text, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_PROPERTY("AttentionIconName", "s", tell_attention_icon, 0, 0),
    SD_BUS_PROPERTY("IconThemePath", "s", tell_text, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_PROPERTY("ItemIsMenu", "b", tell_no_menu, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_PROPERTY("ToolTip", "(sa(iiay)ss)", tell_tooltip, 0, 0),
    SD_BUS_METHOD("Activate", "ii", "", take_click<IconClick::Left>, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("ContextMenu", "ii", "", take_click<IconClick::Right>, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("SecondaryActivate", "ii", "", ignore, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("Scroll", "is", "", ignore, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_SIGNAL("NewToolTip", "", 0),
    SD_BUS_SIGNAL("NewAttentionIcon", "", 0),
    SD_BUS_SIGNAL("NewStatus", "s", 0),
    SD_BUS_VTABLE_END,
};

constexpr sd_bus_vtable kMenuMember =
    SD_BUS_PROPERTY("Menu", "o", tell_menu, 0, SD_BUS_VTABLE_PROPERTY_CONST);

// Without a menu GNOME shows no icon, and Xfce its own menu at a right click. Plasma would no longer tell
// that click if there were one.
bool is_menu_needed() {
    return is_desktop("GNOME") || is_desktop("XFCE");
}

// Best effort: if the signal can't be made, the news is dropped, and the desktop finds the new
// value when it next asks.
void tell(SessionBus& bus, const char* news, const char* state = nullptr) {
    sd_bus_message* signal = nullptr;
    if (sd_bus_message_new_signal(bus.handle(), &signal, kPath, kInterface, news) < 0) return;
    BusMessage message(signal);
    if (state) sd_bus_message_append(signal, "s", state);
    bus.send(std::move(message));
}

// Whoever shows icons learns of ours, now and each time that it starts again.
Task<> register_icon(SessionBus& bus) {
    // Listening starts before the first call, so that a change of owner during the call is heard
    // too.
    async::Notify watcher_changed;
    [[maybe_unused]] const BusSlot listening = bus.listen(kWatcherChanged, watcher_changed);
    for (;;) {
        BusMessage question = bus.call(kRegister);
        sd_bus_message_append(question.get(), "s", kPath);
        const auto registered = co_await bus.ask(std::move(question));
        // After a timeout somebody may own the name and just be slow, and then no change of owner
        // would follow. So only this case is tried again after 15 seconds. Success and other
        // errors wait for a change.
        const bool is_busy = !registered && registered.error() == std::errc::timed_out;
        co_await async::select(watcher_changed.notified(), async::when(is_busy, async::sleep(15s)));
    }
}

// Until its watch is gone.
Task<> follow(SessionBus& bus, async::WatchReader<IconStatus>& status, Icon& icon) {
    for (;;) {
        const bool changed = co_await status.changed();
        // This ends the signals, not the icon: register_icon never returns, so the icon stays with
        // its last status.
        if (!changed) co_return;
        // The new status is stored before any signal goes out, because a desktop that hears one
        // asks back and must find the new value.
        const IconStatus before = std::exchange(icon.status, status.get());
        if (before.tooltip != icon.status.tooltip) tell(bus, "NewToolTip");
        // A new tooltip alone sends one signal. When needs_attention turns true, NewAttentionIcon
        // and NewStatus with "NeedsAttention" follow.
        if (before.needs_attention == icon.status.needs_attention) continue;
        tell(bus, "NewAttentionIcon");
        tell(bus, "NewStatus", icon.state());
    }
}

}  // namespace

Task<std::error_code> show_status_icon(async::WatchReader<IconStatus> status, std::filesystem::path picture,
                                       IconClickNames names, std::function<void(IconClick)> clicked) {
    auto bus = SessionBus::open();
    if (!bus) co_return bus.error();
    Icon icon(picture, std::move(clicked));
    // Taken before the object is offered, so the first question already gets the present status.
    icon.status = status.get_and_mark();
    // A copy, because a menu may be added. sd-bus keeps a pointer into it, so it is declared
    // before the slot and goes after it, and it must not grow once it is offered.
    std::vector<sd_bus_vtable> members(std::begin(kMembers), std::end(kMembers));
    std::vector<MenuEntry> menu{{names[0], [&icon] { icon.clicked(IconClick::Left); }},
                                {names[1], [&icon] { icon.clicked(IconClick::Right); }}};
    SystemResult<BusSlot> menu_object;
    if (is_menu_needed()) {
        // Before the last element, which is the end mark where sd-bus stops reading.
        members.insert(members.end() - 1, kMenuMember);
        menu_object = offer_menu(*bus, kMenuPath, menu);
        if (!menu_object) co_return menu_object.error();
    }

    sd_bus_slot* slot = nullptr;
    const int offered =
        sd_bus_add_object_vtable(bus->handle(), &slot, kPath, kInterface, members.data(), &icon);
    // sd-bus gives errors as negative errno values.
    if (offered < 0) co_return std::error_code(-offered, std::generic_category());
    const BusSlot object(slot);

    // The join can't end, so getting past this line means that the bus is lost.
    co_await async::select(bus->lost(), async::join(register_icon(*bus), follow(*bus, status, icon)));
    co_return std::make_error_code(std::errc::connection_reset);
}

}  // namespace pelisto::platform
