#pragma once

#include "platform/session_bus_testing.h"
#include "platform/status_icon.h"

#include <string>
#include <utility>
#include <vector>

#include <systemd/sd-bus.h>

namespace pelisto::platform::testing {

// The part of a desktop that shows icons in the notification area.
class TestNotificationArea {
public:
    TestNotificationArea();

    async::Task<> appear();
    async::Task<> vanish();

    // The next icon that wants to be shown: from now on the calls below mean it.
    async::Task<> take_icon();

    async::Task<std::string> tooltip();
    async::Notify::Notified tooltip_changed() { return tooltip_changed_.notified(); }
    async::Notify::Notified status_changed() { return status_changed_.notified(); }

    // A property that is a text.
    async::Task<std::string> text(const char* property);
    async::Task<> click(IconClick button);

    // The two entries of the icon's menu, read as GNOME does. Nothing where it has none.
    async::Task<std::vector<std::string>> menu();
    async::Task<> choose(int entry);  // of the menu that was read, from 1

private:
    struct Address {
        std::string program;
        std::string path;
    };
    static int take_registration(sd_bus_message* call, void* self, sd_bus_error* error);
    static constexpr sd_bus_vtable kMembers[]{
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("RegisterStatusNotifierItem", "s", "", take_registration, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};

    BusMessage call(const char* interface, const char* method);
    BusMessage call_menu(const char* method);
    async::Task<SystemResult<BusMessage>> property(const char* name);

    TestService service_;
    std::pair<async::Sender<Address>, async::Receiver<Address>> waiting_ = async::queue<Address>(10);
    Address icon_;
    std::string menu_;  // its path
    async::Notify tooltip_changed_;
    async::Notify status_changed_;
    BusSlot tooltips_;
    BusSlot statuses_;
};

}  // namespace pelisto::platform::testing
