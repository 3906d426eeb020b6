/*
 * Checks the command line: a bad one prints its failure and returns 1, a good one prints the
 * usage.
 */
#include "base/program.h"
#include "desktop/command_line.h"

#include <cstdio>

int main(int count, char** arguments) {
    using namespace pelisto;
    const auto order = desktop::read_command_line({arguments + 1, arguments + count}, std::nullopt);
    if (!order) {
        print_failure(order.error());
        return 1;
    }
    std::fputs(desktop::kUsage.data(), stdout);
    return 0;
}
