/*
 * Runs trees of tasks on one thread, fed by a Boost.Asio reactor and a heap of deadlines. Waking
 * goes up: an event or a due timer marks a node and those above it, and the root at the top joins
 * the ready ring. run_turn() works off that ring and polls down from each root. Only when the ring
 * is empty does the loop block or, in virtual time, move its clock to the next deadline. A broken
 * rule prints what the thread's live frames wait for and aborts.
 */
#include "async/loop.h"

#include "async/loop_state.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include <sys/timerfd.h>
#include <unistd.h>

namespace pelisto::async {
namespace {

constinit thread_local Loop* current_loop = nullptr;
constinit thread_local Frame* latest_frame = nullptr;

// So many turns in a row may pass before the reactor is asked, so that tasks which keep waking
// each other can't shut out events.
constexpr int kTurnsBetweenEvents = 64;

Duration read_clock(clockid_t clock) {
    timespec now{};
    ::clock_gettime(clock, &now);
    return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}

}  // namespace

// ---- Broken rules ----

Frame::Frame(std::coroutine_handle<> self) noexcept : Node(false), self_(self), previous_(latest_frame) {
    if (previous_) previous_->next_ = this;
    latest_frame = this;
}

// Frames may end in any order, so each closes the gap between its neighbours; the last one hands
// latest_frame back to the one before it.
Frame::~Frame() {
    if (previous_) previous_->next_ = next_;
    (next_ ? next_->previous_ : latest_frame) = previous_;
}

// One line for each innermost wait, then those that wait for it: "waits session.cpp:124 < session.cpp:125".
void print_waits() {
    std::vector<const Node*> asked_by_a_frame;
    for (const Frame* frame = latest_frame; frame; frame = frame->previous_)
        asked_by_a_frame.push_back(frame->up_);
    for (const Frame* frame = latest_frame; frame; frame = frame->previous_) {
        // A frame that another one reports to is not innermost; it appears further along in that
        // one's line.
        if (std::ranges::find(asked_by_a_frame, frame) != asked_by_a_frame.end()) continue;
        std::string line = "  waits ";
        for (const Node* node = frame; node && !node->is_root_; node = static_cast<const Frame*>(node)->up_) {
            const std::source_location place = static_cast<const Frame*>(node)->place_;
            std::string_view file = place.file_name();
            // Without a slash rfind() gives npos, and npos + 1 is 0, so the whole name stays.
            file.remove_prefix(file.rfind('/') + 1);
            if (node != frame) line += " < ";
            line += place.line() == 0 ? std::string("to be started")
                                      : std::string(file) + ":" + std::to_string(place.line());
        }
        std::fprintf(stderr, "%s\n", line.c_str());
    }
}

void broken(std::string_view text) {
    std::fprintf(stderr, "async: %.*s\n", static_cast<int>(text.size()), text.data());
    print_waits();
    std::abort();
}

// ---- Waking ----

void Node::wake() noexcept {
    // A node that is already woken ends the climb: whoever woke it went on to the root, which is
    // queued already. So a root enters the ring once, however many of its nodes wake.
    for (Node* node = this; node && !node->woken_; node = node->up_) {
        node->woken_ = true;
        if (!node->is_root_) continue;
        if (!current_loop) broken("only Loop::post may be called from another thread");
        current_loop->state().ready(static_cast<Root*>(node)->ready_);
        return;
    }
}

Root::Root() : Node(true), ready_(*this) {
    // wake() passes over a node that counts as woken, and Loop::Main wakes itself as soon as this
    // constructor is done.
    woken_ = false;
    ++Loop::current().state().roots;
}

Root::~Root() {
    --Loop::current().state().roots;
}

// ---- Deadlines: a heap in which each timer knows its place ----

bool Timers::before(const Timer& one, const Timer& other) {
    return one.deadline_ != other.deadline_ ? one.deadline_ < other.deadline_ : one.order_ < other.order_;
}

// The only way into a slot of the heap that also updates place_, on which remove() relies to find
// a timer without a search.
void Timers::put(std::size_t place, Timer* timer) {
    heap_[place] = timer;
    timer->place_ = place;
}

void Timers::add(Timer& timer) {
    timer.order_ = ++order_;
    heap_.push_back(&timer);
    rise(heap_.size() - 1, &timer);
}

void Timers::remove(Timer& timer) {
    // kNowhere tells Timer::leave() that there is nothing left to remove.
    const std::size_t place = std::exchange(timer.place_, Timer::kNowhere);
    Timer* last = heap_.back();
    heap_.pop_back();
    if (last == &timer) return;
    // The last timer fills the gap but may come from another branch, so it can belong higher as
    // well as lower. In 1, 10, 2, 11, 12, 3, 4, removing 11 puts 4 below 10, and it has to rise.
    if (place > 0 && before(*last, *heap_[(place - 1) / 2])) {
        rise(place, last);
    } else {
        sink(place, last);
    }
}

void Timers::rise(std::size_t place, Timer* timer) {
    while (place > 0 && before(*timer, *heap_[(place - 1) / 2])) {
        put(place, heap_[(place - 1) / 2]);
        place = (place - 1) / 2;
    }
    put(place, timer);
}

void Timers::sink(std::size_t place, Timer* timer) {
    for (;;) {
        std::size_t child = place * 2 + 1;
        if (child >= heap_.size()) break;
        if (child + 1 < heap_.size() && before(*heap_[child + 1], *heap_[child])) ++child;
        if (!before(*heap_[child], *timer)) break;
        put(place, heap_[child]);
        place = child;
    }
    put(place, timer);
}

void Timers::wake_due(Instant now) {
    while (!heap_.empty() && heap_.front()->deadline_ <= now) {
        Timer& timer = *heap_.front();
        // Taken out before the wake, so that the front of the heap moves on. The wake only queues
        // the root; the task finds its deadline passed when it is polled.
        remove(timer);
        timer.node_->wake();
    }
}

bool Timer::poll(Node& node) {
    if (deadline_ <= MonoClock::now()) {
        leave();
        return true;
    }
    // Set at every poll, since a named Sleep may be polled by a different node in each select,
    // while its place in the heap stays.
    node_ = &node;
    if (place_ == kNowhere) Loop::current().state().timers.add(*this);
    return false;
}

void Timer::remove() noexcept {
    Loop::current().state().timers.remove(*this);
}

// ---- Clocks ----

Instant MonoClock::now() {
    const Loop::State& state = Loop::current().state();
    return state.time == Loop::Time::Virtual ? state.now : Instant(read_clock(CLOCK_BOOTTIME));
}

Timestamp utc_now() {
    const Loop::State& state = Loop::current().state();
    if (state.time == Loop::Time::Virtual) return state.utc_at_zero + state.now.time_since_epoch();
    return Timestamp() + read_clock(CLOCK_REALTIME);
}

Instant later(Instant start, Duration length) {
    // Compares before adding, because the sum could overflow: a huge length gives the end of time
    // instead of a moment in the past.
    return length > Instant::max() - start ? Instant::max() : start + length;
}

Instant Interval::take() {
    const Instant now = MonoClock::now();
    // The division drops the remainder, which skips missed ticks. With next_ at 10, a period of 5
    // and now at 23, due is 10 + 13 / 5 * 5 = 20 and the next tick is 25. The period must not be
    // zero.
    const Instant due = next_ + (now - next_) / period_ * period_;
    next_ = due + period_;
    return due;
}

void Loop::set_utc(Timestamp now) {
    if (state_->time != Time::Virtual) broken("the wall clock can be set in virtual time only");
    // Only the offset changes, so timers don't notice. Setting noon after 10 virtual seconds
    // stores 11:59:50 for zero.
    state_->utc_at_zero = now - state_->now.time_since_epoch();
}

Loop::HoldClock::HoldClock() {
    ++Loop::current().state().clock_holds;
}
Loop::HoldClock::~HoldClock() {
    --Loop::current().state().clock_holds;
}

// ---- The loop ----

Loop::State::State(Time its_time) : time(its_time), work(io.get_executor()), alarm(io) {
    if (time == Time::Virtual) return;
    alarm.assign(::timerfd_create(CLOCK_BOOTTIME, TFD_NONBLOCK | TFD_CLOEXEC));
    wait_for_alarm();
}

void Loop::State::wait_for_alarm() {
    alarm.async_wait(
        boost::asio::posix::stream_descriptor::wait_read, [this](boost::system::error_code error) {
            if (error) return;
            std::uint64_t times = 0;
            [[maybe_unused]] const ssize_t size = ::read(alarm.native_handle(), &times, sizeof times);
            // An expired timer is no longer armed. Were the old deadline kept here, set_alarm()
            // would take the same one for already set and return.
            alarm_set_to = Instant::max();
            wait_for_alarm();
        });
}

// The kernel's timer, unlike a limit given to the reactor, goes on while the machine sleeps.
void Loop::State::set_alarm(Instant deadline) {
    if (deadline == alarm_set_to) return;
    alarm_set_to = deadline;
    const Duration since = deadline.time_since_epoch();
    // Rounding down keeps the nanoseconds from 0 to 999,999,999, as the kernel demands. A setting
    // of all zeros, left for Instant::max(), disarms the timer.
    const auto seconds = std::chrono::floor<std::chrono::seconds>(since);
    itimerspec setting{};
    if (deadline != Instant::max()) setting.it_value = {seconds.count(), (since - seconds).count()};
    ::timerfd_settime(alarm.native_handle(), TFD_TIMER_ABSTIME, &setting, nullptr);
}

Loop::Loop(Time time) : state_(std::make_unique<State>(time)) {
    if (current_loop) broken("this thread has a loop already");
    current_loop = this;
}

Loop::~Loop() {
    if (state_->roots > 0) broken("a task outlives its loop: declare it after what it uses");
    for (auto* threads : {&state_->pool, &state_->patient}) {
        if (*threads) (*threads)->join();  // abandoned work runs to its end
    }
    // What was dropped while the reactor held it unwinds now, on data of its own.
    while (state_->bridged > 0) state_->io.run_one();
    // Cleared last, since what unwinds above may still ask for Loop::current().
    current_loop = nullptr;
}

bool Loop::finish(Duration limit) {
    // Real time even in a virtual loop, whose own clock would stand still here. Only reactor
    // events are handled meanwhile; no root is run.
    const Duration end = read_clock(CLOCK_BOOTTIME) + limit;
    while (state_->clock_holds > 0 || state_->bridged > 0) {
        const Duration left = end - read_clock(CLOCK_BOOTTIME);
        if (left <= Duration::zero()) return false;
        state_->io.run_one_for(left);
    }
    return true;
}

Loop& Loop::current() {
    if (!current_loop) broken("this needs a loop, and the thread has none");
    return *current_loop;
}

void Loop::post(std::function<void()> function) {
    boost::asio::post(state_->io, std::move(function));
}

// First the events, if nothing is ready or enough turns have passed, then all roots that are ready now.
// Whoever wakes meanwhile has the next turn.
void Loop::run_turn() {
    State& state = *state_;
    if (!state.ready_roots.is_linked()) {
        wait_for_events();
        state.turns = 0;
    } else if (++state.turns == kTurnsBetweenEvents) {
        state.io.poll();
        if (state.time == Time::Real) state.timers.wake_due(MonoClock::now());
        state.turns = 0;
    }

    Link last;
    // Marks the end of this turn. Roots that wake from here on queue behind it, so one that keeps
    // waking itself can't hold the turn open.
    last.insert_before(state.ready_roots);
    while (state.ready_roots.next() != &last) {
        Link* first = state.ready_roots.next();
        Root& root = static_cast<Root::Ready*>(first)->root;
        // Unlinked and reset before run(), so that a wake during the run queues the root again
        // instead of being lost. The loop asks for the front anew each time, as a run may remove
        // other roots from the ring.
        first->unlink();
        root.woken_ = false;
        Frame::waits_left = Frame::kWaitsInOneTurn;
        root.run();
    }
}

void Loop::wait_for_events() {
    State& state = *state_;
    if (state.time == Time::Real) {
        // Deadlines may have passed during the last turn. If that makes a root ready, the reactor
        // is only polled, since blocking would hold the root up.
        state.timers.wake_due(MonoClock::now());
        if (state.ready_roots.is_linked()) {
            state.io.poll();
            return;
        }
        state.set_alarm(state.timers.next());
        state.io.run_one();
        state.io.poll();
        state.timers.wake_due(MonoClock::now());
        return;
    }
    // Events that are already there go before any jump of the clock.
    if (state.io.poll() > 0) return;
    if (state.clock_holds > 0) {
        state.io.run_one();
    } else if (state.timers.next() != Instant::max()) {
        // The clock moves before the wake, because Timer::poll() compares with it and would
        // otherwise go on waiting.
        state.now = state.timers.next();
        state.timers.wake_due(state.now);
    } else if (state.io.run_one_for(state.longest_silence) == 0) {
        broken("nothing is ready and no timer runs");
    }
}

}  // namespace pelisto::async
