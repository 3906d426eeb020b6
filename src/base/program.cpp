#include "base/program.h"

#include <cstdio>
#include <string>

namespace pelisto::inline base {

void print_failure(std::string_view text) {
    const std::string line = "Pelisto · " + std::string(text) + '\n';
    std::fputs(line.c_str(), stderr);
}

}  // namespace pelisto::inline base
