#pragma once

#include <string>

namespace pelisto::program {

// Our sign for the desktop's menu, as an SVG picture.
std::string menu_icon();

}  // namespace pelisto::program
