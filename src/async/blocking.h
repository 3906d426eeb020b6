#pragma once

#include "async/select.h"
#include "async/sync.h"
#include "async/task.h"

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

namespace pelisto::async {

enum class Threads : std::uint8_t { Pool, Patient };

// Runs `work` on one of these threads, then `done` on that of the loop.
void run_on(Threads threads, std::function<void()> work, std::function<void()> done);

template <class F>
class [[nodiscard]] Blocking {
public:
    using T = std::invoke_result_t<F&>;

    Blocking(Threads threads, F function)
        : job_(std::make_shared<Job>(std::move(function))),
          threads_(threads) {}

    bool poll(Node& node) {
        if (job_->done) return true;
        waiter_.wait(job_->waiting, node);
        if (!std::exchange(job_->started, true)) {
            run_on(
                threads_, [job = job_] { job->run(); },
                [job = job_] {
                    job->done = true;
                    job->waiting.wake_all();
                });
        }
        return false;
    }
    T take() {
        if (job_->outcome.error) std::rethrow_exception(job_->outcome.error);
        if constexpr (!std::is_void_v<T>) return std::move(*job_->outcome.value);
    }
    void leave() noexcept { waiter_.leave(); }

private:
    struct Job {
        explicit Job(F its_function) : function(std::move(its_function)) {}
        void run() {
            try {
                if constexpr (std::is_void_v<T>) {
                    function();
                } else {
                    outcome.value.emplace(function());
                }
            } catch (...) {
                outcome.error = std::current_exception();
            }
        }
        F function;
        Outcome<T> outcome;
        bool started = false;
        bool done = false;
        WaitList waiting;
    };

    std::shared_ptr<Job> job_;
    Threads threads_;
    Waiter waiter_;
};

// Runs a function that blocks on one of four threads, and gives its result. When it is abandoned it still
// runs to its end, and the result is dropped: so it must own all that it uses. Virtual time stands still
// meanwhile.
template <class F>
Blocking<F> run_blocking(F function) {
    return Blocking<F>(Threads::Pool, std::move(function));
}

// The same on a thread that works for these alone, in the order in which they were asked for: for what may
// wait for a person for hours, such as their keyring, and would keep the four from all others.
template <class F>
Blocking<F> run_patiently(F function) {
    return Blocking<F>(Threads::Patient, std::move(function));
}

// The same for work on what bears only one at a time, such as the files of a folder: functions run one after
// the other, in the order of the calls, also those whose callers have gone. Copies share the order.
class BlockingOrder {
public:
    template <class F>
    Task<std::invoke_result_t<F&>> run(F function) const {
        return run_in(order_, std::move(function));
    }

private:
    // Belongs to the work and not to its caller, who may go before it is done.
    struct Turn {
        std::shared_ptr<Mutex> order;
        Mutex::Guard guard;
    };

    template <class F>
    static Task<std::invoke_result_t<F&>> run_in(std::shared_ptr<Mutex> order, F function) {
        Mutex::Guard guard = co_await order->lock();
        co_return co_await run_blocking([turn = Turn(std::move(order), std::move(guard)),
                                         function = std::move(function)] { return function(); });
    }

    std::shared_ptr<Mutex> order_ = std::make_shared<Mutex>();
};

}  // namespace pelisto::async
