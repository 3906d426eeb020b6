/*
 * Writes failures to standard error unchecked, and output to standard output with any error
 * returned as text.
 */
#include "base/program.h"

#include <cerrno>
#include <cstdio>
#include <system_error>

namespace pelisto::inline base {

void print_failure(std::string_view text) {
    const std::string line = "Pelisto · " + std::string(text) + '\n';
    std::fputs(line.c_str(), stderr);
}

Result<void, std::string> print(const std::string& text) {
    // Flushes because fputs may only fill the buffer, hiding a full disk.
    if (std::fputs(text.c_str(), stdout) >= 0 && std::fflush(stdout) == 0) return {};
    return std::unexpected(std::generic_category().message(errno));
}

}  // namespace pelisto::inline base
