#include "platform/library.h"

#include <dlfcn.h>

namespace pelisto::platform {

bool has_library(const char* name) {
    void* library = ::dlopen(name, RTLD_LAZY | RTLD_LOCAL);
    if (library == nullptr) return false;
    ::dlclose(library);
    return true;
}

}  // namespace pelisto::platform
