#pragma once

#include "base/result.h"

#include <cerrno>
#include <system_error>

namespace pelisto::platform {

// What a call to the operating system gives, or why it refused.
template <class T>
using SystemResult = Result<T, std::error_code>;

inline std::unexpected<std::error_code> system_failure(int code = errno) {
    return std::unexpected(std::error_code(code, std::generic_category()));
}
inline std::unexpected<std::error_code> system_failure(std::errc code) {
    return std::unexpected(std::make_error_code(code));
}

}  // namespace pelisto::platform
