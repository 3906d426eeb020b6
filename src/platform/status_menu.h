#pragma once

#include "platform/session_bus.h"

#include <functional>
#include <string>
#include <vector>

namespace pelisto::platform {

struct MenuEntry {
    std::string label;
    std::function<void()> chosen;
};

// Offers a menu that stays as it is (com.canonical.dbusmenu) at a path on the bus, until its slot or the
// menu is dropped. The desktop draws it, and tells what was chosen.
SystemResult<BusSlot> offer_menu(SessionBus& bus, const char* path, std::vector<MenuEntry>& menu);

}  // namespace pelisto::platform
