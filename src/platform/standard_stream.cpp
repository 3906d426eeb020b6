#include "platform/standard_stream.h"

#include <string>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

// A stream never makes a read or a write wait, which holds for all who have the same open file. So pipes and
// terminals are opened anew. A file has a place in it that is shared, too, and never waits; a socket can't be
// opened.
SystemResult<async::Stream> standard_stream(int number, int access) {
    struct stat about{};
    if (::fstat(number, &about) != 0) return system_failure();
    int own = -1;
    if (S_ISFIFO(about.st_mode) || S_ISCHR(about.st_mode)) {
        const std::string path = "/proc/self/fd/" + std::to_string(number);
        own = ::open(path.c_str(), access | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    }
    if (own < 0) own = ::fcntl(number, F_DUPFD_CLOEXEC, 0);
    if (own < 0) return system_failure();
    return async::Stream(own);
}

}  // namespace

SystemResult<async::Stream> standard_input() {
    return standard_stream(STDIN_FILENO, O_RDONLY);
}

SystemResult<async::Stream> standard_output() {
    return standard_stream(STDOUT_FILENO, O_WRONLY);
}

}  // namespace pelisto::platform
