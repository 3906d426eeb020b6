#pragma once

#include "async/select.h"
#include "async/sync.h"

#include <memory>
#include <utility>

namespace pelisto::async {

// Tasks that run by themselves. Declare one last in its class, after all that its tasks use, and read next(),
// or a failure stays unseen. Tasks that are spawned start after the caller's statement: parameters by value.
template <class T = void>
class TaskSet {
public:
    TaskSet() = default;
    TaskSet(const TaskSet&) = delete;
    TaskSet& operator=(const TaskSet&) = delete;
    ~TaskSet() { clear(); }

    void spawn(Task<T> task) {
        auto* entry = new Entry(*this, std::move(task));
        entry->insert_before(running_);
        ++size_;
        entry->wake();
    }

    // How the next task ended, in the order in which they end. Never ready while the set is empty.
    class [[nodiscard]] Next {
    public:
        explicit Next(TaskSet& set) : set_(set) {}
        bool poll(Node& node) {
            if (set_.ended_.is_linked()) return true;
            waiter_.wait(set_.waiting_, node);
            return false;
        }
        Outcome<T> take() {
            const std::unique_ptr<Entry> entry(static_cast<Entry*>(set_.ended_.next()));
            --set_.size_;
            return std::move(entry->outcome);
        }
        void leave() noexcept { waiter_.leave(); }

    private:
        TaskSet& set_;
        Waiter waiter_;
    };
    Next next() { return Next(*this); }

    // Ends all tasks, the newest first, and forgets the results that nobody has read.
    void clear() noexcept {
        for (Link* ring : {&running_, &ended_}) {
            while (ring->is_linked()) delete static_cast<Entry*>(ring->previous());
        }
        size_ = 0;
    }

    // Those that run and those whose end nobody has read.
    std::size_t size() const { return size_; }

private:
    struct Entry final : Link, Root {
        Entry(TaskSet& its_set, Task<T> its_task) : set(its_set), task(std::move(its_task)) {}
        void run() override {
            if (!task.poll(*this)) return;
            outcome = outcome_of<T>(task);
            this->insert_before(set.ended_);
            set.waiting_.wake_all();
        }
        TaskSet& set;
        Outcome<T> outcome;
        Task<T> task;
    };

    Link running_;  // rings
    Link ended_;
    std::size_t size_ = 0;
    WaitList waiting_;
};

// One task that runs by itself, until it ends or its owner drops it. Awaited, it gives the task's result.
template <class T>
class [[nodiscard]] Running {
public:
    explicit Running(Task<T> task) : set_(std::make_unique<TaskSet<T>>()) { set_->spawn(std::move(task)); }

    Running(Running&&) noexcept = default;
    Running& operator=(Running&& other) noexcept {
        next_.reset();
        other.next_.reset();
        set_ = std::move(other.set_);
        return *this;
    }

    void stop() noexcept { set_->clear(); }
    bool is_running() const { return set_->size() > 0; }

    bool poll(Node& node) {
        if (!next_) next_.emplace(set_->next());
        return next_->poll(node);
    }
    T take() {
        Outcome<T> outcome = next_->take();
        if (outcome.error) std::rethrow_exception(outcome.error);
        if constexpr (!std::is_void_v<T>) return std::move(*outcome.value);
    }
    void leave() noexcept { next_.reset(); }

private:
    std::unique_ptr<TaskSet<T>> set_;
    std::optional<typename TaskSet<T>::Next> next_;
};
template <class T>
Running<T> start(Task<T> task) {
    return Running<T>(std::move(task));
}

}  // namespace pelisto::async
