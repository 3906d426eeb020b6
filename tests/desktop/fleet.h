#pragma once

#include "ipc/desktop_snapshot.h"

// Fleets that look like those of people, of any size.
namespace pelisto::made_up {

// Six devices and three accessories, and beyond those as many as wanted.
ipc::DesktopSnapshot fleet(Timestamp now, int devices = 6, int accessories = 3);

}  // namespace pelisto::made_up
