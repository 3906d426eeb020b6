/*
 * Claims a folder by a record lock on a file in it, which the kernel drops when the process ends,
 * however it ends. own_folder gives lock a limited time to get it; lock tries, looks up who is in
 * the way, waits for that process to end and tries again. end_owner_of_other_session uses the same
 * look-up, but ends the owner if its log-in session is another one.
 */
#include "platform/folder_lock.h"

#include "async/async.h"
#include "async/stream.h"
#include "base/log.h"
#include "platform/descriptor.h"
#include "platform/end_programs.h"
#include "platform/login_session.h"

#include <algorithm>
#include <chrono>
#include <optional>

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

constexpr const char* kTarget = "pelisto_platform::folder_lock";
constexpr const char* kLockFile = "pelisto.lock";
constexpr Duration kPause = std::chrono::seconds(1);
constexpr Duration kPatience = std::chrono::seconds(8);  // with an owner that is ending

// Start and length stay 0, which means from the first byte to the end, however long the file
// grows.
struct flock whole_file() {
    struct flock lock{};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    return lock;
}

// Another process that has locked the file; 0 for one that is hidden from us.
std::optional<pid_t> owner_of(const Descriptor& file) {
    // The call overwrites this with the lock that is in the way, or sets F_UNLCK. Locks of our own
    // process are never reported.
    struct flock lock = whole_file();
    if (::fcntl(file.number(), F_GETLK, &lock) != 0 || lock.l_type == F_UNLCK) return std::nullopt;
    return std::max(lock.l_pid, 0);
}

async::Task<SystemResult<void>> lock(const Descriptor& file) {
    pid_t last_owner = 0;
    for (;;) {
        struct flock lock = whole_file();
        if (::fcntl(file.number(), F_SETLK, &lock) == 0) co_return SystemResult<void>();
        if (errno != EACCES && errno != EAGAIN) co_return system_failure();

        const auto owner = owner_of(file);
        // It was let go between the two calls, so the next try may succeed at once.
        if (!owner) continue;
        if (*owner != last_owner) {
            last_owner = *owner;
            log::info(kTarget, "Waiting for the process that has the data folder", {{"process", last_owner}});
        }
        // For an owner of 0 this fails, which leads to the pause below.
        Descriptor handle(static_cast<int>(::syscall(SYS_pidfd_open, last_owner, 0)));
        if (handle) {
            async::Stream process(handle.release());
            co_await process.readable();
        } else {
            co_await async::sleep(kPause);  // it has just ended, or is hidden from us
        }
    }
}

}  // namespace

async::Task<SystemResult<void>> own_folder(std::filesystem::path folder) {
    // O_CREAT makes the file but not the folder, so a missing folder is an error here. Programs we
    // start don't inherit the descriptor.
    Descriptor file(::open((folder / kLockFile).c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file) co_return system_failure();
    auto locked = co_await async::with_timeout(kPatience, lock(file));
    // The outer result is empty when time ran out; the inner one tells whether locking itself
    // failed.
    if (!locked) co_return system_failure(EBUSY);
    if (*locked) file.release();  // until the process ends: to close it would give the folder away
    co_return *locked;
}

// For use before own_folder, not after it: closing any descriptor of the file drops the locks that
// this process has on it.
async::Task<> end_owner_of_other_session(std::filesystem::path folder) {
    const Descriptor file(::open((folder / kLockFile).c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    const auto owner = file ? owner_of(file) : std::nullopt;
    const auto its_session = owner ? login_session_of(*owner) : std::nullopt;
    if (!its_session || is_same(*its_session, own_login_session())) co_return;
    log::info(kTarget, "Taking over from another session", {{"process", *owner}});
    co_await end_process(*owner);
}

}  // namespace pelisto::platform
