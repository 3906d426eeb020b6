#pragma once

#include "async/select.h"

#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>

// A select whose branches carry what is done with their results, so that nobody counts positions:
//
//     const auto failed = co_await first_of<std::optional<Failure>>(
//         on(requests.recv(), [this](auto request) { return answer(std::move(request)); }),
//         on(network.changed(), [this] { look_again(); }),
//         on(sleep(limit), [] { return Failure::TimedOut; }));
//
// A handler takes the result, or no parameter where that tells nothing. It returns what first_of gives, or a
// task for that, which is waited for too (parameters by value); nothing stands for an empty optional. As
// after any select, futures that were given as temporaries have ended before, so a handler may replace what
// they came from.
namespace pelisto::async {

template <class F, class Handler>
struct [[nodiscard]] On {
    F future;
    Handler handler;
};
template <Future F, class Handler>
On<F, Handler> on(F&& future, Handler handler) {
    return {std::forward<F>(future), std::move(handler)};
}

template <class T, class Select, class... Handlers>
class [[nodiscard]] FirstOf {
public:
    FirstOf(Select select, Handlers... handlers)
        : select_(std::move(select)),
          handlers_(std::move(handlers)...) {}

    bool poll(Node& node) {
        if (!value_ && !task_) {
            if (!select_.poll(node)) return false;
            handle(select_.take(), std::index_sequence_for<Handlers...>());
        }
        return value_ || task_.poll(node);
    }

    T take() {
        if (!value_) return task_.take();
        if constexpr (!std::is_void_v<T>) return *std::move(value_);
    }

    void leave() noexcept {
        select_.leave();
        task_.leave();
    }

private:
    template <std::size_t... I>
    void handle(typename Select::Result result, std::index_sequence<I...>) {
        ((result.index() == I ? call(std::get<I>(handlers_), std::move(std::get<I>(result))) : void()), ...);
    }

    template <class Handler, class Result>
    void call(Handler& handler, Result&& result) {
        if constexpr (std::is_invocable_v<Handler&>) {
            keep([&] { return handler(); });
        } else {
            keep([&] { return handler(std::forward<Result>(result)); });
        }
    }

    template <class Call>
    void keep(Call call) {
        using Given = decltype(call());
        if constexpr (std::is_same_v<Given, Task<T>>) {
            task_ = call();
        } else if constexpr (!std::is_void_v<Given>) {
            static_assert(std::is_convertible_v<Given, T>, "neither what first_of gives nor a task for it");
            value_.emplace(call());
        } else {
            call();
            if constexpr (std::is_void_v<T>) {
                value_.emplace();
            } else {
                value_.emplace(std::nullopt);
            }
        }
    }

    Select select_;
    std::tuple<Handlers...> handlers_;
    std::optional<std::conditional_t<std::is_void_v<T>, Unit, T>> value_;
    Task<T> task_;
};

// In the written order, as select().
template <class T = void, class... Fs, class... Handlers>
FirstOf<T, Select<false, Fs...>, Handlers...> first_of(On<Fs, Handlers>... branches) {
    return {select(std::forward<Fs>(branches.future)...), std::move(branches.handler)...};
}

// From a random start, as select_fair().
template <class T = void, class... Fs, class... Handlers>
FirstOf<T, Select<true, Fs...>, Handlers...> first_of_fair(On<Fs, Handlers>... branches) {
    return {select_fair(std::forward<Fs>(branches.future)...), std::move(branches.handler)...};
}

}  // namespace pelisto::async
