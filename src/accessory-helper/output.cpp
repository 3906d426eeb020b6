/*
 * Writes whole lines to the standard streams and flushes each; a failure on standard output is
 * returned as an error code.
 */
#include "accessory-helper/output.h"

#include <cerrno>
#include <cstdio>

namespace pelisto::accessory_helper {
namespace {

bool print(std::FILE* stream, std::string line) {
    line += '\n';
    // A short write skips the flush, so errno still tells of the write.
    return std::fwrite(line.data(), 1, line.size(), stream) == line.size() && std::fflush(stream) == 0;
}

}  // namespace

Result<void, std::error_code> print_line(std::string line) {
    if (!print(stdout, std::move(line))) {
        return std::unexpected(std::error_code(errno, std::generic_category()));
    }
    return {};
}

void print_diagnostic(std::string line) {
    print(stderr, std::move(line));
}

}  // namespace pelisto::accessory_helper
