#pragma once

#include "async/loop_state.h"
#include "async/select.h"
#include "async/sync.h"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>

// The bridge to the reactor's own coroutines, for HTTP, TLS and name look-ups. Its headers cost each file
// seconds, so few files include it. Let one bridged coroutine do one operation in a straight line and own all
// that it uses; select, time limits and retries stay outside.
namespace pelisto::async {

template <class T>
class [[nodiscard]] Bridged {
public:
    explicit Bridged(boost::asio::awaitable<T> operation)
        : record_(std::make_shared<Record>()),
          operation_(std::move(operation)) {}
    Bridged(Bridged&&) noexcept = default;
    ~Bridged() {
        if (!record_ || !record_->running) return;
        // A little later, when it has begun: one that is told earlier throws, and that ends the program.
        Loop::current().post(
            [record = record_] { record->signal.emit(boost::asio::cancellation_type::terminal); });
    }

    bool poll(Node& node) {
        if (operation_) begin();
        if (!record_->running) return true;
        waiter_.wait(record_->waiting, node);
        return false;
    }
    T take() {
        if (record_->outcome.error) std::rethrow_exception(record_->outcome.error);
        if constexpr (!std::is_void_v<T>) return std::move(*record_->outcome.value);
    }
    void leave() noexcept { waiter_.leave(); }

private:
    // The reactor keeps it until the operation has unwound, which is a little after it was dropped.
    struct Record {
        Outcome<T> outcome;
        bool running = false;
        WaitList waiting;
        boost::asio::cancellation_signal signal;

        void end(std::exception_ptr error) {
            outcome.error = std::move(error);
            running = false;
            --Loop::current().state().bridged;
            waiting.wake_all();
        }
    };

    void begin() {
        ++Loop::current().state().bridged;
        record_->running = true;
        const auto spawn = [this](auto handler) {
            boost::asio::co_spawn(
                Loop::current().state().io, *std::exchange(operation_, std::nullopt),
                boost::asio::bind_cancellation_slot(record_->signal.slot(), std::move(handler)));
        };
        if constexpr (std::is_void_v<T>) {
            spawn([record = record_](std::exception_ptr error) { record->end(std::move(error)); });
        } else {
            spawn([record = record_](std::exception_ptr error, T value) {
                if (!error) record->outcome.value.emplace(std::move(value));
                record->end(std::move(error));
            });
        }
    }

    std::shared_ptr<Record> record_;
    std::optional<boost::asio::awaitable<T>> operation_;
    Waiter waiter_;
};

template <class T>
Bridged<T> from_asio(boost::asio::awaitable<T> operation) {
    return Bridged<T>(std::move(operation));
}

}  // namespace pelisto::async
