#pragma once

#include <concepts>
#include <coroutine>
#include <cstdint>
#include <exception>
#include <optional>
#include <source_location>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>

// Coroutines that whoever awaits them polls, and that are cancelled at once by being destroyed.
//
// A task can be dropped at any wait, from any place that is not itself, and when that statement is over all
// of its guards have run. So nothing here resumes a task to tell it that it ends: events only mark tasks as
// woken, and the loop asks the marked ones, from the root down. What can be waited for is a *future*: an
// object with
//
//     bool poll(Node& waiter)   is it ready? If not, wake the waiter once it is worth asking again
//     T take()                  its value, called at once after a poll that said yes
//     void leave()              the waiter is gone
//
// `co_await future()` uses a temporary up. `co_await name` borrows: when the waiting ends without a result,
// the future lives on and may be awaited again.
namespace pelisto::async {

// What is written in place of void where a value is needed.
using Unit = std::monostate;

// A broken rule of this library: prints the text and what every task waits for, and ends the process.
[[noreturn]] void broken(std::string_view text);

// Part of broken(), for tests that hang.
void print_waits();

// Somebody who can be woken.
class Node {
public:
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    // Marks the way up to the root, which then runs with the next turn of the loop. Runs nothing by itself,
    // so anybody may call it at any time, guards included.
    void wake() noexcept;

protected:
    explicit Node(bool is_root) : is_root_(is_root) {}
    ~Node() = default;

    Node* up_ = nullptr;
    bool woken_ = true;
    const bool is_root_;

private:
    friend class Frame;
    friend class Loop;
    friend void print_waits();
};

template <class F>
concept Future = requires(std::remove_reference_t<F>& future, Node& node) {
    { future.poll(node) } -> std::same_as<bool>;
    future.take();
    future.leave();
};

// What a future gives, with Unit for void.
template <class F>
using TakenOf = decltype(std::declval<std::remove_reference_t<F>&>().take());
template <class F>
using ResultOf = std::conditional_t<std::is_void_v<TakenOf<F>>, Unit, std::decay_t<TakenOf<F>>>;

template <Future F>
ResultOf<F> take_result(F& future) {
    if constexpr (std::is_void_v<TakenOf<F>>) {
        future.take();
        return Unit{};
    } else {
        return future.take();
    }
}

// A future that an operation holds while it waits: owned if it was given as a temporary, borrowed if by name.
template <class F>
class Held {
public:
    explicit Held(F&& future) : future_(std::forward<F>(future)) {}
    Held(Held&& other) noexcept : future_(std::forward<F>(other.future_)) {}
    ~Held() {
        if constexpr (std::is_lvalue_reference_v<F>) future_.leave();
    }

    bool poll(Node& node) { return future_.poll(node); }
    decltype(auto) take() { return future_.take(); }
    void leave() { future_.leave(); }

private:
    F future_;
};

// What a suspended task waits for.
class Wait {
public:
    virtual bool poll(Node& node) = 0;

protected:
    ~Wait() = default;
};

// The running state of a coroutine: what its parent polls.
class Frame : public Node {
public:
    // Goes on if it was woken and what it waits for is ready. True when the coroutine is over.
    bool step(Node& parent) {
        up_ = &parent;
        if (!woken_) return false;
        woken_ = false;
        busy_ = true;
        if (!wait_ || is_ready()) {
            wait_ = nullptr;
            self_.resume();
        }
        busy_ = false;
        return self_.done();
    }

    void leave() noexcept { up_ = nullptr; }

    void end() noexcept {
        if (busy_) broken("a task was ended from inside itself: report to its owner, who ends it");
        self_.destroy();
    }

    // A task that is never out of work lets the others have their turn after this many waits.
    static constexpr int kWaitsInOneTurn = 128;
    static inline constinit thread_local int waits_left = kWaitsInOneTurn;

protected:
    explicit Frame(std::coroutine_handle<> self) noexcept;
    ~Frame();

    template <class F>
    class Awaiter final : public Wait {
    public:
        Awaiter(Frame& frame, F&& future) : frame_(frame), future_(std::forward<F>(future)) {}

        bool await_ready() {
            if (--waits_left > 0) return future_.poll(frame_);
            frame_.wake();
            return false;
        }
        void await_suspend(std::coroutine_handle<>) noexcept { frame_.wait_ = this; }
        decltype(auto) await_resume() {
            frame_.throw_on();
            return future_.take();
        }

        bool poll(Node& node) override { return future_.poll(node); }

    private:
        Frame& frame_;
        Held<F> future_;
    };

    void throw_on() {
        if (exception_) std::rethrow_exception(std::exchange(exception_, nullptr));
    }

private:
    friend void print_waits();

    // What is thrown while the wait is asked reaches the coroutine where it waits.
    bool is_ready() {
        try {
            return wait_->poll(*this);
        } catch (...) {
            exception_ = std::current_exception();
            return true;
        }
    }

    const std::coroutine_handle<> self_;
    Wait* wait_ = nullptr;
    bool busy_ = false;

protected:
    std::exception_ptr exception_;  // that is to be thrown on
    std::source_location place_;    // of the latest wait

private:
    // All frames of this thread, for broken().
    Frame* previous_;
    Frame* next_ = nullptr;
};

template <class T>
class TaskResult {
public:
    template <class U = T>
    void return_value(U&& value) {
        value_.emplace(std::forward<U>(value));
    }
    T take() { return std::move(*value_); }

private:
    std::optional<T> value_;
};

template <>
class TaskResult<void> {
public:
    void return_void() noexcept {}
    void take() noexcept {}
};

// A coroutine that runs nothing until it is awaited (or spawned, or started), and ends at once when it is
// dropped: its innermost guards first, then outwards, its parameters last. Once it has delivered it is empty,
// and an empty task is never ready.
template <class T = void>
class [[nodiscard]] Task {
public:
    class promise_type final : public Frame, public TaskResult<T> {
    public:
        promise_type() : Frame(std::coroutine_handle<promise_type>::from_promise(*this)) {}

        Task get_return_object() noexcept { return Task(this); }
        std::suspend_always initial_suspend() const noexcept { return {}; }
        std::suspend_always final_suspend() const noexcept { return {}; }
        void unhandled_exception() noexcept { exception_ = std::current_exception(); }

        template <Future F>
        Awaiter<F> await_transform(F&& future, std::source_location place = std::source_location::current()) {
            place_ = place;
            return {*this, std::forward<F>(future)};
        }

        T take() {
            throw_on();
            return TaskResult<T>::take();
        }
    };

    Task() = default;
    Task(Task&& other) noexcept : frame_(std::exchange(other.frame_, nullptr)) {}
    Task& operator=(Task&& other) noexcept {
        Task moved(std::move(other));
        std::swap(frame_, moved.frame_);
        return *this;
    }
    ~Task() { reset(); }

    void reset() noexcept {
        if (frame_) std::exchange(frame_, nullptr)->end();
    }
    explicit operator bool() const { return frame_ != nullptr; }

    bool poll(Node& node) { return frame_ && frame_->step(node); }
    T take() {
        const Task ended(std::move(*this));
        return ended.frame_->take();
    }
    void leave() noexcept {
        if (frame_) frame_->leave();
    }

private:
    explicit Task(promise_type* frame) : frame_(frame) {}

    promise_type* frame_ = nullptr;
};

}  // namespace pelisto::async
