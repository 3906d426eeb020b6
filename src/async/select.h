#pragma once

#include "async/loop.h"

#include <array>
#include <exception>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <variant>

// Waiting for several things. All of these are futures themselves, so that they combine. Only what wins takes
// anything: an item stays in its queue, a change stays unseen, a granted lock passes on.
namespace pelisto::async {

namespace detail {
// The same in each run, so that a test that fails does so again.
inline constinit thread_local std::uint32_t fair_state = 1;
inline std::uint32_t next_fair_start() {
    fair_state = fair_state * 1'664'525 + 1'013'904'223;
    return fair_state >> 16;
}
}  // namespace detail

template <bool kFair, class... Fs>
class [[nodiscard]] Select {
public:
    using Result = std::variant<ResultOf<Fs>...>;

    explicit Select(Fs&&... futures) : futures_(std::in_place, Held<Fs>(std::forward<Fs>(futures))...) {}

    bool poll(Node& node) { return poll(node, std::index_sequence_for<Fs...>()); }

    // Losers that were given as temporaries have ended when this returns.
    Result take() {
        Result result = take(std::index_sequence_for<Fs...>());
        futures_.reset();
        return result;
    }

    void leave() noexcept {
        if (futures_) std::apply([](auto&... futures) { (futures.leave(), ...); }, *futures_);
    }

private:
    template <std::size_t... I>
    bool poll(Node& node, std::index_sequence<I...>) {
        if constexpr (!kFair) {
            return ((std::get<I>(*futures_).poll(node) && (winner_ = I, true)) || ...);
        } else {
            // Twice over all of them: from the start on, then those before it.
            const std::size_t start = detail::next_fair_start() % sizeof...(Fs);
            return ((I >= start && std::get<I>(*futures_).poll(node) && (winner_ = I, true)) || ...) ||
                   ((I < start && std::get<I>(*futures_).poll(node) && (winner_ = I, true)) || ...);
        }
    }

    template <std::size_t... I>
    Result take(std::index_sequence<I...>) {
        using Take = Result (*)(Select&);
        static constexpr Take kTakes[] = {[](Select& select) {
            return Result(std::in_place_index<I>, take_result(std::get<I>(*select.futures_)));
        }...};
        return kTakes[winner_](*this);
    }

    std::optional<std::tuple<Held<Fs>...>> futures_;
    std::size_t winner_ = 0;
};

// The first that is ready, asked in the written order each time; `index()` is its place. See also first_of.h.
template <Future... Fs>
Select<false, Fs...> select(Fs&&... futures) {
    return Select<false, Fs...>(std::forward<Fs>(futures)...);
}

// The same from a random start, then round, so that a busy one can't starve the others.
template <Future... Fs>
Select<true, Fs...> select_fair(Fs&&... futures) {
    return Select<true, Fs...>(std::forward<Fs>(futures)...);
}

// A branch of a select that can be switched off.
template <class F>
class [[nodiscard]] When {
public:
    When(bool on, F&& future) : on_(on), future_(std::forward<F>(future)) {}
    bool poll(Node& node) { return on_ && future_.poll(node); }
    decltype(auto) take() { return future_.take(); }
    void leave() { future_.leave(); }

private:
    bool on_;
    Held<F> future_;
};
template <Future F>
When<F> when(bool on, F&& future) {
    return When<F>(on, std::forward<F>(future));
}

// All side by side. The first exception ends the others and is thrown on.
template <class... Fs>
class [[nodiscard]] Join {
public:
    using Result = std::tuple<ResultOf<Fs>...>;

    explicit Join(Fs&&... futures) : futures_(std::in_place, Held<Fs>(std::forward<Fs>(futures))...) {}

    bool poll(Node& node) { return poll(node, std::index_sequence_for<Fs...>()); }

    Result take() {
        futures_.reset();
        if (exception_) std::rethrow_exception(std::exchange(exception_, nullptr));
        return std::apply([](auto&... results) { return Result(std::move(*results)...); }, results_);
    }

    void leave() noexcept {
        if (futures_) std::apply([](auto&... futures) { (futures.leave(), ...); }, *futures_);
    }

private:
    template <std::size_t... I>
    bool poll(Node& node, std::index_sequence<I...>) {
        try {
            return (poll_one<I>(node) & ...);
        } catch (...) {
            exception_ = std::current_exception();
            return true;
        }
    }

    template <std::size_t I>
    bool poll_one(Node& node) {
        auto& result = std::get<I>(results_);
        if (!result && std::get<I>(*futures_).poll(node)) result.emplace(take_result(std::get<I>(*futures_)));
        return result.has_value();
    }

    std::optional<std::tuple<Held<Fs>...>> futures_;
    std::tuple<std::optional<ResultOf<Fs>>...> results_;
    std::exception_ptr exception_;
};
template <Future... Fs>
Join<Fs...> join(Fs&&... futures) {
    return Join<Fs...>(std::forward<Fs>(futures)...);
}

// The result, or nothing when the time has passed. The work is asked first, so it wins a tie; on a time-out
// it has ended when the caller goes on. The time runs from the call on.
template <class F>
class [[nodiscard]] Timeout {
public:
    Timeout(Duration limit, F&& future)
        : future_(std::in_place, std::forward<F>(future)),
          sleep_(sleep(limit)) {}

    bool poll(Node& node) {
        done_ = future_->poll(node);
        return done_ || sleep_.poll(node);
    }
    std::optional<ResultOf<F>> take() {
        std::optional<ResultOf<F>> result;
        if (done_) result.emplace(take_result(*future_));
        future_.reset();
        return result;
    }
    void leave() noexcept {
        if (future_) future_->leave();
        sleep_.leave();
    }

private:
    std::optional<Held<F>> future_;
    Sleep sleep_;
    bool done_ = false;
};
template <Future F>
Timeout<F> with_timeout(Duration limit, F&& future) {
    return Timeout<F>(limit, std::forward<F>(future));
}

// How a task ended: with its value, or with an exception.
template <class T>
struct Outcome {
    std::optional<std::conditional_t<std::is_void_v<T>, Unit, T>> value;
    std::exception_ptr error;

    // The exception's own text, for logs. Empty if there was none.
    std::string error_text() const;
};

std::string exception_text(const std::exception_ptr& error);
template <class T>
std::string Outcome<T>::error_text() const {
    return exception_text(error);
}

template <class T, class F>
Outcome<T> outcome_of(F& future) {
    try {
        return {take_result(future), nullptr};
    } catch (...) {
        return {std::nullopt, std::current_exception()};
    }
}

// The boundary of a feature: catches whatever the work throws.
template <class F>
class [[nodiscard]] Guarded {
public:
    explicit Guarded(F&& future) : future_(std::forward<F>(future)) {}
    bool poll(Node& node) {
        try {
            return future_.poll(node);
        } catch (...) {
            exception_ = std::current_exception();
            return true;
        }
    }
    Outcome<TakenOf<F>> take() {
        if (exception_) return {std::nullopt, std::exchange(exception_, nullptr)};
        return outcome_of<TakenOf<F>>(future_);
    }
    void leave() { future_.leave(); }

private:
    Held<F> future_;
    std::exception_ptr exception_;
};
template <Future F>
Guarded<F> guarded(F&& future) {
    return Guarded<F>(std::forward<F>(future));
}

}  // namespace pelisto::async
