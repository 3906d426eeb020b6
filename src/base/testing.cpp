/*
 * Gives tests a folder of their own, a disk that is full or fails, and a view of the log. A
 * condition begins in the constructor of its class and the destructor lifts it, so the scope of
 * the object is the span of the test that it covers. What FailingDisk sets is read by the fsync at
 * the end, which stands in for the library's.
 */
#include "base/testing.h"

#include "base/log.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <mutex>
#include <stdexcept>

#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace pelisto::inline base::testing {
namespace {

// Reads the errno of the call made in its first argument, so nothing may come between that call
// and this check.
void must(bool succeeded, const char* what) {
    if (!succeeded) throw std::system_error(errno, std::generic_category(), what);
}

// Guards disk_fails and is held while that function runs. The function must therefore neither sync
// a file nor set up a FailingDisk, as the mutex isn't recursive.
std::mutex disk_mutex;
std::function<bool()> disk_fails;

void set_disk(std::function<bool()> fails) {
    const std::lock_guard lock(disk_mutex);
    disk_fails = std::move(fails);
}

}  // namespace

TestFolder::TestFolder() {
    std::string name = std::filesystem::temp_directory_path() / "pelisto-test-XXXXXX";
    // mkdtemp writes the name it chose over the six X in place, so name is the folder's path only
    // after the call.
    must(::mkdtemp(name.data()) != nullptr, "mkdtemp");
    path_ = name;
}

TestFolder::~TestFolder() {
    std::error_code ignored;  // a folder that stays behind spoils no test
    std::filesystem::remove_all(path_, ignored);
}

std::vector<std::string> TestFolder::names() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(path_))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

FullDisk::FullDisk() {
    rlimit limit{};
    must(::getrlimit(RLIMIT_FSIZE, &limit) == 0, "getrlimit");
    limit_ = limit.rlim_cur;
    std::signal(SIGXFSZ, SIG_IGN);  // the write fails instead
    // Only the soft limit goes to zero. The hard one stays, so that a process without privileges
    // may raise the soft one again in the destructor.
    limit.rlim_cur = 0;
    must(::setrlimit(RLIMIT_FSIZE, &limit) == 0, "setrlimit");
}

FullDisk::~FullDisk() {
    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = limit_;
    ::setrlimit(RLIMIT_FSIZE, &limit);
}

FailingDisk::FailingDisk(std::function<bool()> fails) {
    set_disk(std::move(fails));
}

FailingDisk::~FailingDisk() {
    // An empty function lets fsync through to the system.
    set_disk(nullptr);
}

// Held by the capture and by the sink's lambda alike, so the mutex and the lines live as long as
// either of them.
struct LogCapture::State {
    std::mutex mutex;
    std::vector<std::string> lines;
    log::Sink replaced;
};

LogCapture::LogCapture() : state_(std::make_shared<State>()) {
    log::set_lowest_level(log::Level::Debug);
    state_->replaced = log::set_sink([state = state_](std::string_view line) {
        const std::lock_guard lock(state->mutex);
        state->lines.emplace_back(line);
    });
}

LogCapture::~LogCapture() {
    log::set_sink(std::move(state_->replaced));
    log::set_lowest_level(log::Level::Info);
}

std::vector<std::string> LogCapture::lines() const {
    const std::lock_guard lock(state_->mutex);
    return state_->lines;
}

// lines() gives a copy, so the search runs without the lock.
bool LogCapture::contains(std::string_view text) const {
    return std::ranges::any_of(lines(), [text](const std::string& line) { return line.contains(text); });
}

}  // namespace pelisto::inline base::testing

// In place of the system's in each test program: every file of ours goes through it.
extern "C" int fsync(int file) {
    // Held until the return, so the syncs of several threads run one after another.
    const std::lock_guard lock(pelisto::testing::disk_mutex);
    if (pelisto::testing::disk_fails && pelisto::testing::disk_fails()) {
        errno = EIO;
        return -1;
    }
    // The raw system call, because ::fsync would be this very function again.
    return static_cast<int>(::syscall(SYS_fsync, file));
}
