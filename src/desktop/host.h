#pragma once

#include "async/task.h"
#include "desktop/job.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <thread>

namespace pelisto::desktop {

// A thread beside the window's, on which all waiting happens. When the host goes, everything that is still
// under way is dropped at once.
class Host {
public:
    // Gets each answer, on the host's own thread.
    using Deliver = std::function<void(Answer)>;

    Host(std::filesystem::path socket, Deliver deliver);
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
    std::unique_ptr<Thread> thread_;
};

}  // namespace pelisto::desktop
