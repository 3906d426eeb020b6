#include "platform/library.h"

#include <dlfcn.h>

namespace pelisto::platform {

// The library stays loaded, since not all can be unloaded without a trace.
bool has_library(const char* name) {
    return ::dlopen(name, RTLD_LAZY | RTLD_LOCAL) != nullptr;
}

}  // namespace pelisto::platform
