#include "platform/folder_lock.h"

#include "async/loop.h"
#include "async/stream.h"
#include "base/log.h"
#include "platform/descriptor.h"

#include <chrono>

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

constexpr Duration kPause = std::chrono::seconds(1);

struct flock whole_file() {
    struct flock lock{};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    return lock;
}

}  // namespace

async::Task<SystemResult<void>> own_folder(std::filesystem::path folder) {
    Descriptor file(
        ::open((folder / "pelisto.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file) co_return system_failure();
    pid_t last_owner = 0;
    for (;;) {
        struct flock lock = whole_file();
        if (::fcntl(file.number(), F_SETLK, &lock) == 0) break;
        if (errno != EACCES && errno != EAGAIN) co_return system_failure();

        lock = whole_file();
        if (::fcntl(file.number(), F_GETLK, &lock) != 0 || lock.l_type == F_UNLCK) continue;
        if (lock.l_pid != last_owner) {
            last_owner = lock.l_pid;
            log::info("pelisto_platform::folder_lock", "Waiting for the process that has the data folder",
                      {{"process", last_owner}});
        }
        Descriptor owner(static_cast<int>(::syscall(SYS_pidfd_open, last_owner, 0)));
        if (owner) {
            async::Stream process(owner.release());
            co_await process.readable();
        } else {
            co_await async::sleep(kPause);  // it has just ended, or is hidden from us
        }
    }
    file.release();  // until the process ends: to close it would give the folder away
    co_return SystemResult<void>();
}

}  // namespace pelisto::platform
