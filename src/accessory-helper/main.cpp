/*
 * Prepares the process, then hands the arguments, the system's clock, sysfs and the serials file
 * to run, whose result becomes the exit status.
 */
#include "accessory-helper/clock.h"
#include "accessory-helper/device_memory.h"
#include "accessory-helper/helper.h"
#include "accessory-helper/sysfs.h"
#include "base/environment.h"

#include <csignal>
#include <string_view>
#include <vector>

int main(int count, char** arguments) {
    using namespace pelisto;
    std::signal(SIGPIPE, SIG_IGN);  // a reader that goes away is an error with a text
    complete_environment();
    accessory_helper::SystemClock clock;
    // The program's own name, the first argument, is left out.
    return accessory_helper::run(std::vector<std::string_view>(arguments + 1, arguments + count), clock,
                                 accessory_helper::Sysfs(), accessory_helper::hid::serials_file());
}
