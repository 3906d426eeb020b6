#pragma once

#include "async/task.h"
#include "base/time.h"

#include <chrono>
#include <functional>
#include <memory>

namespace pelisto::async {

// Time since the machine started, which goes on while it sleeps and never jumps (CLOCK_BOOTTIME). In virtual
// time it starts at zero and moves only when nothing is left to do.
struct MonoClock {
    using duration = Duration;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<MonoClock>;
    static constexpr bool is_steady = true;

    static time_point now();
};
using Instant = MonoClock::time_point;

Timestamp utc_now();

// A place in a doubly linked, intrusive ring. It leaves by itself when it dies.
class Link {
public:
    Link() = default;
    Link(const Link&) = delete;
    Link& operator=(const Link&) = delete;
    ~Link() { unlink(); }

    bool is_linked() const { return next_ != this; }
    void insert_before(Link& place) noexcept {
        unlink();
        next_ = &place;
        previous_ = place.previous_;
        previous_->next_ = this;
        place.previous_ = this;
    }
    void unlink() noexcept {
        previous_->next_ = next_;
        next_->previous_ = previous_;
        previous_ = next_ = this;
    }
    Link* next() const { return next_; }
    Link* previous() const { return previous_; }

private:
    Link* previous_ = this;
    Link* next_ = this;
};

// The top of a tree of tasks: what the loop itself runs.
class Root : public Node {
protected:
    Root();
    ~Root();

private:
    friend class Loop;
    friend class Node;

    virtual void run() = 0;

    struct Ready : Link {
        explicit Ready(Root& its_root) : root(its_root) {}
        Root& root;
    } ready_;
};

// Runs tasks on its thread. One a thread at a time; all tasks must be gone before it.
class Loop {
public:
    // Virtual time is for tests: the clock jumps to the next deadline whenever nothing else is to be done, so
    // that hours pass in microseconds and each run is the same. If there is nothing to wait for either, the
    // process ends after 5 seconds with a list of what all tasks wait for.
    enum class Time : std::uint8_t { Real, Virtual };

    explicit Loop(Time time = Time::Real);
    Loop(const Loop&) = delete;
    Loop& operator=(const Loop&) = delete;
    ~Loop();

    // Runs the task and all others until it has ended.
    template <class T>
    T run(Task<T> task) {
        Main<Task<T>> main(std::move(task));
        while (!main.done) run_turn();
        return main.task.take();
    }

    // Runs the task and all others for so many turns. Whether it has ended. For tests, which drop it then.
    template <class T>
    bool run_turns(Task<T>& task, int turns) {
        Main<Task<T>&> main(task);
        while (turns-- > 0 && !main.done) run_turn();
        task.leave();
        return main.done;
    }

    // Gives work that was begun and abandoned this long, in real time, to come to its end. If it does not,
    // the process has to leave without the loop's end, which would wait on: for a name server or a person.
    bool finish(Duration limit);

    // Has the loop call a function. The only call that other threads may make.
    void post(std::function<void()> function);

    // Virtual time only: moves the wall clock by itself, as a person or a time server would.
    void set_utc(Timestamp now);

    // While one lives, virtual time stands still. For whatever waits for another thread or process, or else
    // all time limits would pass at once.
    class HoldClock {
    public:
        HoldClock();
        HoldClock(const HoldClock&) = delete;
        HoldClock& operator=(const HoldClock&) = delete;
        ~HoldClock();
    };

    // The loop of this thread, for the pieces of this library.
    static Loop& current();
    struct State;
    State& state() { return *state_; }

private:
    template <class F>
    struct Main final : Root {
        explicit Main(F&& its_task) : task(std::forward<F>(its_task)) { wake(); }
        void run() override { done = task.poll(*this); }
        F task;
        bool done = false;
    };

    void run_turn();
    void wait_for_events();

    std::unique_ptr<State> state_;
};

// A place in the loop's list of deadlines.
class Timer {
public:
    explicit Timer(Instant deadline) : deadline_(deadline) {}
    Timer(Timer&& other) noexcept : deadline_(other.deadline_) {}  // before it is polled
    Timer(const Timer&) = delete;
    ~Timer() { leave(); }

    Instant deadline() const { return deadline_; }

    bool poll(Node& node);
    void leave() noexcept {
        if (place_ != kNowhere) remove();
    }

private:
    friend class Loop;
    friend class Timers;
    static constexpr std::size_t kNowhere = ~std::size_t{0};

    void remove() noexcept;

    Instant deadline_;
    std::uint64_t order_ = 0;  // of equal deadlines, the earlier one first
    std::size_t place_ = kNowhere;
    Node* node_ = nullptr;
};

// Waits until a moment that is fixed when it is made: by name it keeps its deadline over several selects.
class [[nodiscard]] Sleep {
public:
    explicit Sleep(Instant deadline) : timer_(deadline) {}
    bool poll(Node& node) { return timer_.poll(node); }
    void take() noexcept {}
    void leave() noexcept { timer_.leave(); }

private:
    Timer timer_;
};

// The moment a length of time after another; at most the end of time.
Instant later(Instant start, Duration length);

inline Sleep sleep_until(Instant deadline) {
    return Sleep(deadline);
}
inline Sleep sleep(Duration length) {
    return Sleep(later(MonoClock::now(), length));
}

// Lets every other task that is ready have its turn.
class [[nodiscard]] Yield {
public:
    bool poll(Node& node) {
        if (std::exchange(asked_, true)) return true;
        node.wake();
        return false;
    }
    void take() noexcept { asked_ = false; }
    void leave() noexcept {}

private:
    bool asked_ = false;
};
inline Yield yield() {
    return {};
}

// Falls due again and again, on a grid of its own: first, first + period and so on. A tick stays due until it
// is taken; those that were missed meanwhile are skipped.
class Interval {
public:
    explicit Interval(Duration period) : Interval(period, MonoClock::now()) {}
    Interval(Duration period, Instant first) : period_(period), next_(first) {}

    // Gives the moment at which the tick was due.
    class [[nodiscard]] Tick {
    public:
        explicit Tick(Interval& interval) : interval_(interval), timer_(interval.next_) {}
        bool poll(Node& node) { return timer_.poll(node); }
        Instant take() { return interval_.take(); }
        void leave() noexcept { timer_.leave(); }

    private:
        Interval& interval_;
        Timer timer_;
    };
    Tick tick() { return Tick(*this); }

private:
    Instant take();

    Duration period_;
    Instant next_;
};

}  // namespace pelisto::async
