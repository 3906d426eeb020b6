/*
 * Ends processes through handles that the kernel ties to one process, so that a signal can't reach
 * a later one with the same number. Both public functions gather such handles and pass them to
 * end, which sends SIGTERM, waits for a while, sends SIGKILL and then waits without a limit.
 */
#include "platform/end_programs.h"

#include "async/async.h"
#include "async/stream.h"
#include "base/file.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <filesystem>

#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

constexpr Duration kPatience = std::chrono::seconds(5);
constexpr std::size_t kLongestName = 15;  // that the kernel keeps of a process

// Stands for one process, also when its number has been given to another one.
using Handle = async::Stream;

bool send(const Handle& process, int signal) {
    return ::syscall(SYS_pidfd_send_signal, process.descriptor(), signal, nullptr, 0) == 0;
}

// The owner of a process's folder in /proc is normally its effective user. A process that has
// ended meanwhile counts as not ours.
bool is_ours(const std::filesystem::path& folder) {
    struct stat owner{};
    return ::stat(folder.c_str(), &owner) == 0 && owner.st_uid == ::geteuid();
}

std::vector<Handle> find(const std::vector<std::string>& names) {
    std::vector<Handle> found;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
        const std::string folder = entry.path().filename();
        pid_t process = 0;
        // A name that doesn't begin with a digit, such as "self", leaves the 0 and is passed over.
        std::from_chars(folder.data(), folder.data() + folder.size(), process);
        if (process <= 0 || process == ::getpid() || !is_ours(entry.path())) continue;
        const int handle = static_cast<int>(::syscall(SYS_pidfd_open, process, 0));
        if (handle < 0) continue;
        Handle candidate(handle);  // first, so that the name is that of the process we hold
        const std::string name = read_file(entry.path() / "comm", 100).value_or("");
        // The file ends in a line break and holds the shortened name: "gnome-terminal-server" is
        // looked for as "gnome-terminal-" and a line break.
        const bool wanted = std::ranges::any_of(
            names, [&name](const std::string& each) { return name == each.substr(0, kLongestName) + "\n"; });
        if (wanted) found.push_back(std::move(candidate));
    }
    return found;
}

// A handle becomes readable when its process ends and stays so, so waiting for one after the other
// takes no longer than the slowest.
async::Task<> all_ended(std::vector<Handle>& processes) {
    for (Handle& process : processes) co_await process.readable();
}

// Takes the handles by value, since they must stay open while it waits. The patience is for all of
// them together.
async::Task<> end(std::vector<Handle> processes) {
    for (const Handle& process : processes) send(process, SIGTERM);
    if (co_await async::with_timeout(kPatience, all_ended(processes))) co_return;
    for (const Handle& process : processes) send(process, SIGKILL);
    co_await all_ended(processes);
}

}  // namespace

// The search is done during this call and not when the task runs, so the names need not outlive
// it.
async::Task<> end_programs(const std::vector<std::string>& names) {
    return end(find(names));
}

async::Task<> end_process(pid_t process) {
    std::vector<Handle> processes;
    const int handle = static_cast<int>(::syscall(SYS_pidfd_open, process, 0));
    // Without a handle the list stays empty, and end has nothing to wait for.
    if (handle >= 0) processes.emplace_back(handle);
    return end(std::move(processes));
}

}  // namespace pelisto::platform
