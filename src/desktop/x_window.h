#pragma once

#include <QWidget>

// What Qt leaves out of a window's dealings with the window managers of X. On Wayland no program can know or
// do any of it.
namespace pelisto::desktop {

// Whether the person has it on the workspace that they look at. True where there are none.
bool is_on_present_workspace(const QWidget& window);

// Shows it to the person, in front of others and as their own wish. Gives whether there is an X server.
bool bring_forward_on_x(const QWidget& window);

}  // namespace pelisto::desktop
