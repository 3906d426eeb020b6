#pragma once

#include "async/loop.h"

#include <memory>

namespace pelisto::async {

class WaitList;

// A place among those that wait for something.
class Waiter : private Link {
public:
    Waiter() = default;
    Waiter(Waiter&&) noexcept : Waiter() {}  // before it waits

    // Keeps its place if it has one.
    void wait(WaitList& list, Node& node) noexcept;
    void leave() noexcept { unlink(); }

private:
    friend class WaitList;
    Node* node_ = nullptr;
};

// In order of arrival.
class WaitList {
public:
    bool empty() const { return !ring_.is_linked(); }
    Waiter& first() const { return *static_cast<Waiter*>(ring_.next()); }
    void wake_all() noexcept {
        for (Link* link = ring_.next(); link != &ring_; link = link->next())
            wake(*static_cast<Waiter*>(link));
    }
    static void wake(Waiter& waiter) noexcept { waiter.node_->wake(); }

private:
    friend class Waiter;
    Link ring_;
};

inline void Waiter::wait(WaitList& list, Node& node) noexcept {
    node_ = &node;
    if (!is_linked()) insert_before(list.ring_);
}

// A condition variable as a future: of whatever `take` gives once `ready` holds. Whoever changes what `ready`
// looks at wakes the list, which the two functions keep alive.
template <class Ready, class Take>
class [[nodiscard]] Until {
public:
    Until(WaitList& list, Ready ready, Take take)
        : list_(list),
          ready_(std::move(ready)),
          take_(std::move(take)) {}

    bool poll(Node& node) {
        if (ready_()) return true;
        waiter_.wait(list_, node);
        return false;
    }
    auto take() { return take_(); }
    void leave() noexcept { waiter_.leave(); }

private:
    WaitList& list_;
    Ready ready_;
    Take take_;
    Waiter waiter_;
};

// A number of permits, granted strictly in order of arrival. What was granted to a waiter that has gone
// meanwhile passes to the next one.
class Semaphore {
public:
    explicit Semaphore(std::size_t permits) : permits_(permits) {}
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;
    ~Semaphore() {
        if (!waiting_.empty()) broken("a semaphore or lock ended while a task waits for it");
    }

    // Given back when it dies.
    class [[nodiscard]] Permit {
    public:
        Permit() = default;
        Permit(Permit&& other) noexcept : semaphore_(std::exchange(other.semaphore_, nullptr)) {}
        Permit& operator=(Permit&& other) noexcept {
            std::swap(semaphore_, other.semaphore_);
            return *this;
        }
        ~Permit() { release(); }

        void release() noexcept {
            if (semaphore_) std::exchange(semaphore_, nullptr)->give_back();
        }
        explicit operator bool() const { return semaphore_ != nullptr; }

    private:
        friend class Semaphore;
        explicit Permit(Semaphore& semaphore) : semaphore_(&semaphore) {}
        Semaphore* semaphore_ = nullptr;
    };

    class [[nodiscard]] Acquire : private Waiter {
    public:
        explicit Acquire(Semaphore& semaphore) : semaphore_(semaphore) {}
        Acquire(Acquire&& other) noexcept : semaphore_(other.semaphore_) {}
        ~Acquire() { leave(); }

        bool poll(Node& node) {
            if (granted_) return true;
            if (semaphore_.permits_ > 0) {
                --semaphore_.permits_;
                return granted_ = true;
            }
            wait(semaphore_.waiting_, node);
            return false;
        }
        Permit take() {
            granted_ = false;
            return Permit(semaphore_);
        }
        void leave() noexcept {
            Waiter::leave();
            if (std::exchange(granted_, false)) semaphore_.give_back();
        }

    private:
        friend class Semaphore;
        friend class Notify;
        Semaphore& semaphore_;
        bool granted_ = false;
    };

    Acquire acquire() { return Acquire(*this); }

    // Empty if there is none left.
    Permit try_acquire() {
        if (permits_ == 0) return {};
        --permits_;
        return Permit(*this);
    }

    std::size_t available() const { return permits_; }

private:
    friend class Notify;

    void give_back() noexcept {
        if (waiting_.empty()) {
            ++permits_;
            return;
        }
        auto& next = static_cast<Acquire&>(waiting_.first());
        next.granted_ = true;
        WaitList::wake(next);
        next.Waiter::leave();
    }

    std::size_t permits_;  // none while somebody waits
    WaitList waiting_;
};

// Held by one at a time, in order of arrival.
class Mutex {
public:
    using Guard = Semaphore::Permit;
    Semaphore::Acquire lock() { return semaphore_.acquire(); }
    Guard try_lock() { return semaphore_.try_acquire(); }
    bool is_locked() const { return semaphore_.available() == 0; }

private:
    Semaphore semaphore_{1};
};

// Wakes one waiter. One wake is stored while nobody waits.
class Notify {
public:
    void notify() noexcept {
        if (wakes_.permits_ == 0) wakes_.give_back();
    }

    class [[nodiscard]] Notified {
    public:
        explicit Notified(Notify& notify) : wakes_(notify.wakes_), acquire_(notify.wakes_) {}
        Notified(Notified&&) noexcept = default;
        ~Notified() { leave(); }

        bool poll(Node& node) { return acquire_.poll(node); }
        void take() noexcept { acquire_.granted_ = false; }  // used up, not given back
        void leave() noexcept {
            acquire_.leave();
            if (wakes_.permits_ > 1) wakes_.permits_ = 1;
        }

    private:
        Semaphore& wakes_;
        Semaphore::Acquire acquire_;
    };
    Notified notified() { return Notified(*this); }

private:
    Semaphore wakes_{0};
};

// Tells a tree of tasks to stop. Copies are the same token.
class CancelToken {
public:
    CancelToken();

    // Cancelled with this one, but not the other way round.
    CancelToken child() const;
    void cancel() const noexcept;
    bool is_cancelled() const;

    struct State;
    class [[nodiscard]] Cancelled {
    public:
        explicit Cancelled(std::shared_ptr<State> state) : state_(std::move(state)) {}
        bool poll(Node& node);
        void take() noexcept {}
        void leave() noexcept { waiter_.leave(); }

    private:
        std::shared_ptr<State> state_;
        Waiter waiter_;
    };
    Cancelled cancelled() const { return Cancelled(state_); }

private:
    explicit CancelToken(std::shared_ptr<State> state) : state_(std::move(state)) {}

    std::shared_ptr<State> state_;
};

}  // namespace pelisto::async
