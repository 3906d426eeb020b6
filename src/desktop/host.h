#pragma once

#include "async/task.h"
#include "desktop/job.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <thread>

namespace pelisto::desktop {

// A thread beside the window's, on which all waiting happens. When the host goes, everything that is still
// under way is dropped at once.
class Host {
public:
    // Gets each answer, on the host's own thread.
    using Deliver = std::function<void(Answer)>;

    // How to start a daemon where none runs, with a text for people if it can't be started. Empty where a
    // person's own daemon is none of the window's business.
    using StartDaemon = std::function<Result<void, std::string>()>;

    Host(std::filesystem::path socket, Deliver deliver, StartDaemon start_daemon = {});
    Host(const Host&) = delete;
    Host& operator=(const Host&) = delete;
    ~Host();

    void start(Job job);

    // For what is no job, such as watching the desktop's colours. The task is made on the host's thread.
    void run(std::function<async::Task<>()> make);

private:
    struct Thread;

    std::filesystem::path socket_;
    Deliver deliver_;
    StartDaemon start_daemon_;
    std::unique_ptr<Thread> thread_;
};

}  // namespace pelisto::desktop
