/*
 * Serves a fixed, flat list of entries as a menu on the session bus. offer_menu registers the
 * handlers together with the address of the caller's vector, and sd-bus hands that address to each
 * handler as its menu argument. The handlers turn ids into entries through find and keep no state
 * of their own. Nothing is copied, so the vector has to stay where it is for as long as the slot
 * lives.
 */
#include "platform/status_menu.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include <systemd/sd-bus.h>

namespace pelisto::platform {
namespace {

constexpr std::uint32_t kRevision = 1;  // of the menu, which never changes

// The menu itself is 0, so its entries count from 1.
const MenuEntry* find(const void* menu, std::int32_t id) {
    const auto& entries = *static_cast<const std::vector<MenuEntry>*>(menu);
    // With two entries, 1 and 2 are found, while 0, 3 and -1 give null. The test for id > 0 must
    // come first, or 0 would pass the comparison and index before the start.
    return id > 0 && static_cast<std::size_t>(id) <= entries.size() ? &entries[id - 1] : nullptr;
}

// Makes the reply, lets fill write its contents and sends it. A negative result goes back to
// sd-bus, which then answers the caller with an error.
template <class Fill>
int answer(sd_bus_message* call, const Fill& fill) {
    sd_bus_message* answer = nullptr;
    const int made = sd_bus_message_new_method_return(call, &answer);
    if (made < 0) return made;
    // Owns the reply from here on, so it is released after sending on every path.
    const BusMessage holder(answer);
    fill(answer);
    return sd_bus_message_send(answer);
}

// Always the whole menu: no entry has further ones below it.
int tell_layout(sd_bus_message* call, void* menu, sd_bus_error*) {
    // The parent, depth and property names in the question are not read; the answer is the same
    // for any of them.
    return answer(call, [menu](sd_bus_message* layout) {
        sd_bus_message_append(layout, "u", kRevision);
        sd_bus_message_open_container(layout, 'r', "ia{sv}av");
        sd_bus_message_append(layout, "ia{sv}", 0, 1, "children-display", "s", "submenu");
        sd_bus_message_open_container(layout, 'a', "v");
        // Ends at the first id without an entry, so an empty menu gives an empty array. Each child
        // has one property, the label, and the last 0 is the count of its own children.
        for (std::int32_t id = 1; const auto* entry = find(menu, id); ++id)
            sd_bus_message_append(layout, "v", "(ia{sv}av)", id, 1, "label", "s", entry->label.c_str(), 0);
        sd_bus_message_close_container(layout);
        sd_bus_message_close_container(layout);
    });
}

int tell_properties(sd_bus_message* call, void* menu, sd_bus_error*) {
    const void* asked = nullptr;
    std::size_t size = 0;
    // The ids stay inside the call's message, which outlives the reply built from them. The size
    // is in bytes: 12 mean three ids.
    const int read = sd_bus_message_read_array(call, 'i', &asked, &size);
    if (read < 0) return read;
    const std::span ids(static_cast<const std::int32_t*>(asked), size / sizeof(std::int32_t));
    return answer(call, [menu, ids](sd_bus_message* properties) {
        sd_bus_message_open_container(properties, 'a', "(ia{sv})");
        for (const std::int32_t id : ids) {
            // Ids without an entry are left out of the answer instead of failing the whole
            // question.
            if (const auto* entry = find(menu, id))
                sd_bus_message_append(properties, "(ia{sv})", id, 1, "label", "s", entry->label.c_str());
        }
        sd_bus_message_close_container(properties);
    });
}

int take_event(sd_bus_message* call, void* menu, sd_bus_error*) {
    std::int32_t id = 0;
    const char* event = "";
    // The event's data and time come after these two and are left unread.
    const int read = sd_bus_message_read(call, "is", &id, &event);
    if (read < 0) return read;
    const auto* entry = find(menu, id);
    // The action runs before the reply is sent, so a slow one keeps the desktop waiting. It must
    // hold a function, as calling an empty one throws. Unknown ids and other events are just
    // acknowledged.
    if (entry && std::string_view(event) == "clicked") entry->chosen();  // it is opened and closed, too
    return sd_bus_reply_method_return(call, "");
}

// False tells the desktop that it need not fetch the layout again before showing the menu.
int tell_no_news(sd_bus_message* call, void*, sd_bus_error*) {
    return sd_bus_reply_method_return(call, "b", 0);
}

// sd-bus compares a call's arguments with these signatures before it runs a handler, so the
// handlers can rely on the types. It keeps a pointer to the table, which therefore has to be
// static.
constexpr sd_bus_vtable kMembers[]{
    SD_BUS_VTABLE_START(0),
    SD_BUS_METHOD("GetLayout", "iias", "u(ia{sv}av)", tell_layout, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("GetGroupProperties", "aias", "a(ia{sv})", tell_properties, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("Event", "isvu", "", take_event, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("AboutToShow", "i", "b", tell_no_news, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_VTABLE_END,
};

}  // namespace

SystemResult<BusSlot> offer_menu(SessionBus& bus, const char* path, std::vector<MenuEntry>& menu) {
    sd_bus_slot* slot = nullptr;
    const int offered =
        sd_bus_add_object_vtable(bus.handle(), &slot, path, "com.canonical.dbusmenu", kMembers, &menu);
    // sd-bus returns negative errno values, while system_failure takes positive ones.
    if (offered < 0) return system_failure(-offered);
    return BusSlot(slot);
}

}  // namespace pelisto::platform
