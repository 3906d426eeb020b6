#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "platform/system_error.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include <sys/types.h>

// Other programs, started without a shell: arguments arrive as they are. They get none of our descriptors. A
// program that is named without a folder is looked for in PATH.
namespace pelisto::platform {

// A process that lives no longer than this object, nor than our own process, however that ends. It shares our
// standard input, output and error.
class Child {
public:
    // The operating system ties the process to the thread that starts it: that of the loop.
    static SystemResult<Child> start(const std::filesystem::path& program,
                                     const std::vector<std::string>& arguments);

    // The same for a program that tells something: what it prints can be read here, and its standard input is
    // empty.
    struct WithOutput;
    static SystemResult<WithOutput> start_with_output(const std::filesystem::path& program,
                                                      const std::vector<std::string>& arguments);

    // Stands for a program that goes on by itself, as with start_detached: it tells how that one ends, and
    // ends without it.
    static SystemResult<Child> watch_detached(const std::filesystem::path& program,
                                              const std::vector<std::string>& arguments);

    Child(Child&& other) noexcept;
    Child& operator=(Child&& other) noexcept;
    ~Child();

    pid_t id() const { return process_; }

    // Its exit status, without waiting; nothing while it runs. Of a process that a signal has ended, 128 and
    // the signal's number.
    std::optional<int> status();

    // The same, once it has ended.
    async::Task<int> ended();

    // Ends it at once, whatever it is doing.
    void kill() noexcept;

    // Wants its window seen; for a program that minds forward_signal().
    void ask_forward() noexcept;

private:
    static SystemResult<Child> watch(SystemResult<pid_t> process);
    Child(pid_t process, async::Stream handle) : process_(process), handle_(std::move(handle)) {}

    pid_t process_;  // none when moved from
    async::Stream handle_;
    std::optional<int> status_;
};

struct Child::WithOutput {
    Child process;
    async::Stream output;
};

// Starts a program that goes on by itself, also after our own end, and without our terminal: its standard
// input is empty, and nobody sees what it prints.
SystemResult<void> start_detached(const std::filesystem::path& program,
                                  const std::vector<std::string>& arguments);

}  // namespace pelisto::platform
