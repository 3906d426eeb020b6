#include "base/testing.h"

#include <linux/capability.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace pelisto::inline base::testing {
namespace {

// Mode bits stop root, too, in each program that closes a folder and in all that it starts: nothing else does
// for the root of a container. From the first moment on, since threads keep what they were started with. No
// other program has this file: the small cloud, for one, writes beside programs that somebody else has built.
[[gnu::constructor]] void obey_mode_bits() {
    constexpr int kRight = CAP_DAC_OVERRIDE;
    __user_cap_header_struct whose{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3]{};
    ::prctl(PR_CAPBSET_DROP, kRight, 0, 0, 0);  // who isn't root may not, and needn't
    ::syscall(SYS_capget, &whose, rights);
    for (auto* set : {&rights[0].inheritable, &rights[0].permitted, &rights[0].effective})
        *set &= ~(1U << kRight);
    ::syscall(SYS_capset, &whose, rights);
}

}  // namespace

UnwritableFolder::UnwritableFolder(std::filesystem::path path) : path_(std::move(path)) {
    std::filesystem::permissions(path_, std::filesystem::perms(0500));
}

UnwritableFolder::~UnwritableFolder() {
    std::filesystem::permissions(path_, std::filesystem::perms(0700));
}

}  // namespace pelisto::inline base::testing
