#include "platform/own_process.h"

#include "platform/descriptor.h"

#include <csignal>

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace pelisto::platform {

SystemResult<std::filesystem::path> program_file() {
    std::error_code error;
    auto path = std::filesystem::read_symlink("/proc/self/exe", error);
    if (error) return std::unexpected(error);
    return path;
}

void leave_own_terminal() {
    // Whoever shares its terminal with a shell belongs to the shell's session.
    const Descriptor terminal(::open("/dev/tty", O_RDWR | O_CLOEXEC));
    if (!terminal || ::getsid(0) != ::getpid()) return;
    // The window closes only when nobody holds the terminal any more.
    const Descriptor nothing(::open("/dev/null", O_RDWR | O_CLOEXEC));
    if (!nothing) return;
    for (const int standard : {0, 1, 2}) {
        if (::isatty(standard) != 0) ::dup2(nothing.number(), standard);
    }
    const auto before = std::signal(SIGHUP, SIG_IGN);  // which the kernel sends to those who leave
    ::ioctl(terminal.number(), TIOCNOTTY);
    std::signal(SIGHUP, before);
}

}  // namespace pelisto::platform
