#include "platform/child.h"

#include "async/blocking.h"
#include "platform/descriptor.h"
#include "platform/signals.h"

#include <climits>
#include <csignal>
#include <functional>
#include <utility>

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

// What a new process does with itself before it becomes the program; false leaves the reason in errno.
// Between fork and exec only plain system calls are safe, since other threads may have held any lock.
using Preparation = std::function<bool(pid_t parent)>;

bool die_with(pid_t parent) {
    if (::prctl(PR_SET_PDEATHSIG, SIGKILL) != 0) return false;
    if (::getppid() != parent) ::_exit(1);  // it was gone before it could be tied to us
    return true;
}

int exit_status(int how) {
    return WIFSIGNALED(how) ? 128 + WTERMSIG(how) : WEXITSTATUS(how);
}

bool fall_silent() {
    const int nothing = ::open("/dev/null", O_RDWR);
    return nothing >= 0 && ::dup2(nothing, 0) == 0 && ::dup2(nothing, 1) == 1 && ::dup2(nothing, 2) == 2;
}

bool print_to(int output) {
    const int nothing = ::open("/dev/null", O_RDONLY);
    return nothing >= 0 && ::dup2(nothing, 0) == 0 && ::dup2(output, 1) == 1;
}

// The second process belongs to nobody, so that nobody has to wait for its end.
bool leave_our_session(pid_t) {
    if (::setsid() < 0) return false;
    const pid_t second = ::fork();
    if (second > 0) ::_exit(0);
    return second == 0 && fall_silent();
}

// The first process stays, to end as the second one does, and is all that can be killed from here.
bool leave_a_watcher(pid_t parent) {
    if (!die_with(parent) || ::setsid() < 0) return false;
    const pid_t second = ::fork();
    if (second <= 0) return second == 0 && fall_silent();
    ::close_range(3, UINT_MAX, 0);  // or it would seem that the program has not begun
    int how = 0;
    while (::waitpid(second, &how, 0) < 0 && errno == EINTR) continue;
    ::_exit(exit_status(how));
}

void become(char* const* arguments) {
    for (int signal = 1; signal < NSIG; ++signal) ::signal(signal, SIG_DFL);
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::close_range(3, UINT_MAX, CLOSE_RANGE_CLOEXEC);
    ::execvp(arguments[0], arguments);
}

// Some launchers leave us with the ends of children ignored: then nobody could tell how they went.
void mind_the_ends_of_children() {
    struct sigaction present{};
    ::sigaction(SIGCHLD, nullptr, &present);
    if (present.sa_handler == SIG_IGN) ::signal(SIGCHLD, SIG_DFL);
}

// Returns once the program runs, or with the reason why it doesn't.
SystemResult<pid_t> start_process(const std::filesystem::path& program,
                                  const std::vector<std::string>& arguments, const Preparation& prepare) {
    std::vector<char*> pointers{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);

    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return system_failure();
    const Descriptor failure_reader(ends[0]);
    Descriptor failure_writer(ends[1]);

    mind_the_ends_of_children();
    // No handler of ours may run in the new process: it would speak to our loop.
    sigset_t all;
    sigset_t before;
    ::sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);
    const pid_t parent = ::getpid();
    const pid_t process = ::fork();
    if (process == 0) {
        if (prepare(parent)) become(pointers.data());
        const int reason = errno;
        [[maybe_unused]] const ssize_t told = ::write(failure_writer.number(), &reason, sizeof reason);
        ::_exit(127);
    }
    const int fork_error = errno;
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (process < 0) return system_failure(fork_error);

    failure_writer.close();
    int reason = 0;
    ssize_t size = 0;
    do size = ::read(failure_reader.number(), &reason, sizeof reason);
    while (size < 0 && errno == EINTR);
    if (size == 0) return process;
    ::waitpid(process, nullptr, 0);
    return system_failure(reason);
}

}  // namespace

SystemResult<Child> Child::start(const std::filesystem::path& program,
                                 const std::vector<std::string>& arguments) {
    return watch(start_process(program, arguments, die_with));
}

SystemResult<Child::WithOutput> Child::start_with_output(const std::filesystem::path& program,
                                                         const std::vector<std::string>& arguments) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return system_failure();
    async::Stream output(ends[0]);
    const Descriptor its_end(ends[1]);
    auto child = watch(start_process(
        program, arguments, [&](pid_t parent) { return die_with(parent) && print_to(its_end.number()); }));
    if (!child) return failure(child);
    return WithOutput{*std::move(child), std::move(output)};
}

SystemResult<Child> Child::watch_detached(const std::filesystem::path& program,
                                          const std::vector<std::string>& arguments) {
    return watch(start_process(program, arguments, leave_a_watcher));
}

SystemResult<Child> Child::watch(SystemResult<pid_t> process) {
    if (!process) return failure(process);
    const int handle = static_cast<int>(::syscall(SYS_pidfd_open, *process, 0));
    if (handle < 0) {
        const int reason = errno;
        ::kill(*process, SIGKILL);
        ::waitpid(*process, nullptr, 0);
        return system_failure(reason);
    }
    return Child(*process, async::Stream(handle));
}

Child::Child(Child&& other) noexcept
    : process_(std::exchange(other.process_, 0)),
      handle_(std::move(other.handle_)),
      status_(other.status_) {}

Child& Child::operator=(Child&& other) noexcept {
    std::swap(process_, other.process_);
    std::swap(handle_, other.handle_);
    std::swap(status_, other.status_);
    return *this;
}

// The kernel may need a while to end it, for which the loop has no time.
Child::~Child() {
    if (process_ == 0 || status()) return;
    kill();
    async::run_on(async::Threads::Pool, [process = process_] { ::waitpid(process, nullptr, 0); }, [] {});
}

std::optional<int> Child::status() {
    if (status_) return status_;
    int how = 0;
    const pid_t ended = ::waitpid(process_, &how, WNOHANG);
    if (ended == 0) return std::nullopt;
    if (ended < 0) {
        status_ = 1;  // somebody else has waited for it: how it went is lost
    } else {
        status_ = exit_status(how);
    }
    return status_;
}

async::Task<int> Child::ended() {
    while (!status()) co_await handle_.readable();
    co_return *status_;
}

void Child::kill() noexcept {
    if (!status()) ::kill(process_, SIGKILL);
}

void Child::ask_forward() noexcept {
    if (!status()) ::kill(process_, kForwardSignal);
}

SystemResult<void> start_detached(const std::filesystem::path& program,
                                  const std::vector<std::string>& arguments) {
    const auto first = start_process(program, arguments, leave_our_session);
    if (!first) return std::unexpected(first.error());
    ::waitpid(*first, nullptr, 0);
    return {};
}

}  // namespace pelisto::platform
