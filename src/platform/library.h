#pragma once

namespace pelisto::platform {

// Whether programs find this shared library here, told by the name they ask for, such as "libz.so.1".
bool has_library(const char* name);

}  // namespace pelisto::platform
