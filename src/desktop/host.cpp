#include "desktop/host.h"

#include "async/async.h"
#include "async/blocking.h"
#include "async/loop.h"
#include "base/log.h"

#include <chrono>
#include <exception>
#include <future>
#include <string>
#include <utility>

namespace pelisto::desktop {

using async::Task;
using ipc::DesktopSnapshot;
using ipc::HostError;
using ipc::HostResult;

namespace {

constexpr Duration kStartLimit = std::chrono::seconds(10);
constexpr Duration kStartPause = std::chrono::milliseconds(100);

bool is_away(const HostResult<DesktopSnapshot>& result) {
    return !result && result.error().kind == HostError::Connection;
}

Task<HostResult<DesktopSnapshot>> load(std::filesystem::path socket, Host::StartDaemon start_daemon) {
    auto result = co_await ipc::snapshot(socket);
    if (!is_away(result) || !start_daemon) co_return result;
    auto started = start_daemon();
    if (!started) co_return std::unexpected(HostError(HostError::Service, std::move(started.error())));
    const async::Instant deadline = async::later(async::MonoClock::now(), kStartLimit);
    while (is_away(result) && async::MonoClock::now() < deadline) {
        co_await async::sleep(kStartPause);
        result = co_await ipc::snapshot(socket);
    }
    co_return result;
}

Task<HostResult<DesktopSnapshot>> sign_in(std::filesystem::path socket) {
    auto started = co_await ipc::request_action(std::move(socket), ipc::request::GoogleSignIn());
    if (!started) co_return std::unexpected(HostError(HostError::Connection, std::move(started.error())));
    co_return DesktopSnapshot();
}

Task<HostResult<DesktopSnapshot>> save(Appearance appearance) {
    auto saved = co_await async::run_blocking([appearance] { return save_appearance(appearance); });
    if (!saved) co_return std::unexpected(HostError(HostError::Service, std::move(saved.error())));
    co_return DesktopSnapshot();
}

struct Start {
    const std::filesystem::path& socket;
    const Host::StartDaemon& start_daemon;

    auto operator()(job::LoadSnapshot job) const {
        return load(socket, job.starts_daemon ? start_daemon : nullptr);
    }
    auto operator()(job::Execute job) const { return ipc::execute(socket, std::move(job.command)); }
    auto operator()(job::SignIn) const { return sign_in(socket); }
    auto operator()(const job::LoadHistory& job) const {
        return ipc::execute(socket, ipc::desktop_command::BatteryHistory(job.source));
    }
    auto operator()(const job::SaveAppearance& job) const { return save(job.appearance); }
};

// Always with an answer, for the state waits for it.
Task<> answer(std::filesystem::path socket, Host::StartDaemon start_daemon, Job job, Host::Deliver deliver) {
    HostResult<DesktopSnapshot> result;
    try {
        result = co_await std::visit(Start(socket, start_daemon), job);
    } catch (const std::exception& fault) {
        result = std::unexpected(HostError(HostError::Service, fault.what()));
    }
    deliver({std::move(job), std::move(result)});
}

Task<> serve(async::CancelToken& end, async::TaskSet<>& tasks) {
    for (;;) {
        const auto event = co_await async::select(end.cancelled(), tasks.next());
        if (event.index() == 0) co_return;
        if (std::get<1>(event).error) log::error("pelisto::desktop", "A task beside the window has failed");
    }
}

}  // namespace

struct Host::Thread {
    async::Loop* loop = nullptr;
    async::TaskSet<>* tasks = nullptr;
    async::CancelToken* end = nullptr;
    std::thread thread;

    void work(std::promise<void> ready) {
        async::Loop its_loop;
        async::CancelToken its_end;
        async::TaskSet<> its_tasks;
        loop = &its_loop;
        end = &its_end;
        tasks = &its_tasks;
        ready.set_value();
        its_loop.run(serve(its_end, its_tasks));
    }
};

Host::Host(std::filesystem::path socket, Deliver deliver, StartDaemon start_daemon)
    : socket_(std::move(socket)),
      deliver_(std::move(deliver)),
      start_daemon_(std::move(start_daemon)),
      thread_(std::make_unique<Thread>()) {
    std::promise<void> ready;
    const auto is_ready = ready.get_future();
    thread_->thread = std::thread(&Thread::work, thread_.get(), std::move(ready));
    is_ready.wait();
}

Host::~Host() {
    thread_->loop->post([end = thread_->end] { end->cancel(); });
    thread_->thread.join();
}

void Host::start(Job job) {
    run([this, job = std::move(job)] { return answer(socket_, start_daemon_, job, deliver_); });
}

void Host::run(std::function<Task<>()> make) {
    thread_->loop->post([tasks = thread_->tasks, make = std::move(make)] { tasks->spawn(make()); });
}

}  // namespace pelisto::desktop
