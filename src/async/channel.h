#pragma once

#include "async/sync.h"

#include <deque>
#include <memory>
#include <optional>
#include <utility>

namespace pelisto::async {

// ---- One value, once: a promise and its future ----

namespace detail {
template <class T>
struct OneShot {
    std::optional<T> value;
    bool reply_gone = false;
    bool answer_gone = false;
    WaitList waiting;
};
}  // namespace detail

template <class T>
class Answer;

// The side that has to give the value.
template <class T>
class Reply {
public:
    Reply(Reply&&) noexcept = default;
    Reply& operator=(Reply&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Reply() {
        if (!state_) return;
        state_->reply_gone = true;
        state_->waiting.wake_all();
    }

    // False if nobody waits for it any more. Only the first value counts.
    bool send(T value) {
        if (state_->answer_gone || state_->value) return false;
        state_->value = std::move(value);
        state_->waiting.wake_all();
        return true;
    }

    bool wanted() const { return !state_->answer_gone; }

    // Ready once nobody waits for the value any more.
    class [[nodiscard]] Unwanted {
    public:
        explicit Unwanted(Reply& reply) : reply_(reply) {}
        bool poll(Node& node) {
            if (!reply_.wanted()) return true;
            waiter_.wait(reply_.state_->waiting, node);
            return false;
        }
        void take() noexcept {}
        void leave() noexcept { waiter_.leave(); }

    private:
        Reply& reply_;
        Waiter waiter_;
    };
    Unwanted unwanted() { return Unwanted(*this); }

private:
    template <class U>
    friend std::pair<Reply<U>, Answer<U>> one_shot();
    explicit Reply(std::shared_ptr<detail::OneShot<T>> state) : state_(std::move(state)) {}
    std::shared_ptr<detail::OneShot<T>> state_;
};

// The side that waits: a future of the value, or of nothing when the other side is gone without one.
template <class T>
class [[nodiscard]] Answer {
public:
    Answer(Answer&&) noexcept = default;
    Answer& operator=(Answer&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Answer() {
        if (!state_) return;
        state_->answer_gone = true;
        state_->waiting.wake_all();
    }

    bool poll(Node& node) {
        if (state_->value || state_->reply_gone) return true;
        waiter_.wait(state_->waiting, node);
        return false;
    }
    std::optional<T> take() { return std::exchange(state_->value, std::nullopt); }
    void leave() noexcept { waiter_.leave(); }

private:
    template <class U>
    friend std::pair<Reply<U>, Answer<U>> one_shot();
    explicit Answer(std::shared_ptr<detail::OneShot<T>> state) : state_(std::move(state)) {}
    std::shared_ptr<detail::OneShot<T>> state_;
    Waiter waiter_;
};

template <class T>
std::pair<Reply<T>, Answer<T>> one_shot() {
    auto state = std::make_shared<detail::OneShot<T>>();
    return {Reply<T>(state), Answer<T>(state)};
}

// ---- A bounded queue, from any number of senders to one receiver ----

namespace detail {
template <class T>
struct Queue {
    struct Sending : Waiter {
        explicit Sending(T its_item) : item(std::move(its_item)) {}
        Sending(Sending&& other) noexcept : Waiter(), item(std::move(other.item)) {}
        T item;
        enum class Step : std::uint8_t { New, Waiting, Delivered } step = Step::New;
    };

    explicit Queue(std::size_t its_limit) : limit(its_limit) {}

    // The longest-waiting sender puts its item into the place that has become free.
    std::optional<T> pop() {
        if (items.empty()) return std::nullopt;
        std::optional<T> item(std::move(items.front()));
        items.pop_front();
        if (!blocked.empty()) {
            auto& sending = static_cast<Sending&>(blocked.first());
            items.push_back(std::move(sending.item));
            sending.step = Sending::Step::Delivered;
            WaitList::wake(sending);
            sending.leave();
        }
        return item;
    }

    void push(T item) {
        items.push_back(std::move(item));
        waiting.wake_all();
    }

    const std::size_t limit;
    std::deque<T> items;
    WaitList blocked;  // senders, while it is full
    WaitList waiting;  // the receiver
    std::size_t senders = 0;
    bool receiver_gone = false;
};
}  // namespace detail

template <class T>
class Receiver;

template <class T>
class Sender {
public:
    Sender(const Sender& other) : Sender(other.state_) {}
    Sender(Sender&&) noexcept = default;
    Sender& operator=(Sender other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Sender() {
        if (state_ && --state_->senders == 0) state_->waiting.wake_all();
    }

    // Waits for a free place; in order of arrival. False: there is no receiver. The item of a send that is
    // abandoned before it had a place is lost.
    class [[nodiscard]] Send {
    public:
        Send(std::shared_ptr<detail::Queue<T>> state, T item)
            : state_(std::move(state)),
              sending_(std::move(item)) {}
        bool poll(Node& node) {
            if (sending_.step == Step::Delivered || state_->receiver_gone) return true;
            if (sending_.step == Step::New && state_->items.size() < state_->limit) {
                state_->push(std::move(sending_.item));
                sending_.step = Step::Delivered;
                return true;
            }
            sending_.step = Step::Waiting;
            sending_.wait(state_->blocked, node);
            return false;
        }
        bool take() noexcept { return sending_.step == Step::Delivered; }
        void leave() noexcept {
            sending_.leave();
            if (sending_.step == Step::Waiting) sending_.step = Step::New;
        }

    private:
        using Step = typename detail::Queue<T>::Sending::Step;
        std::shared_ptr<detail::Queue<T>> state_;
        typename detail::Queue<T>::Sending sending_;
    };
    Send send(T item) { return Send(state_, std::move(item)); }

    // False, with the item untouched, if it is full or there is no receiver.
    bool try_send(T& item) {
        if (state_->receiver_gone || state_->items.size() >= state_->limit) return false;
        state_->push(std::move(item));
        return true;
    }

    bool has_receiver() const { return !state_->receiver_gone; }

private:
    template <class U>
    friend std::pair<Sender<U>, Receiver<U>> queue(std::size_t limit);
    explicit Sender(std::shared_ptr<detail::Queue<T>> state) : state_(std::move(state)) { ++state_->senders; }
    std::shared_ptr<detail::Queue<T>> state_;
};

template <class T>
class Receiver {
public:
    Receiver(Receiver&&) noexcept = default;
    Receiver& operator=(Receiver&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Receiver() {
        if (!state_) return;
        state_->receiver_gone = true;
        state_->items.clear();
        state_->blocked.wake_all();
    }

    // Nothing: all senders are gone and the queue is empty, now and for ever.
    class [[nodiscard]] Receive {
    public:
        explicit Receive(Receiver& receiver) : receiver_(receiver) {}
        bool poll(Node& node) {
            detail::Queue<T>& queue = *receiver_.state_;
            if (!queue.items.empty() || queue.senders == 0) return true;
            waiter_.wait(queue.waiting, node);
            return false;
        }
        std::optional<T> take() { return receiver_.try_recv(); }
        void leave() noexcept { waiter_.leave(); }

    private:
        Receiver& receiver_;
        Waiter waiter_;
    };
    Receive recv() { return Receive(*this); }

    std::optional<T> try_recv() { return state_->pop(); }

private:
    template <class U>
    friend std::pair<Sender<U>, Receiver<U>> queue(std::size_t limit);
    explicit Receiver(std::shared_ptr<detail::Queue<T>> state) : state_(std::move(state)) {}
    std::shared_ptr<detail::Queue<T>> state_;
};

template <class T>
std::pair<Sender<T>, Receiver<T>> queue(std::size_t limit) {
    auto state = std::make_shared<detail::Queue<T>>(limit);
    return {Sender<T>(state), Receiver<T>(state)};
}

// ---- A broadcast: values in a row, each for every reader ----

template <class T>
class BroadcastReader;

// Keeps the latest values, as many as its limit says. The sender never waits: a reader that falls behind by
// more is told how many it missed, and goes on with the oldest that is left.
template <class T>
class Broadcast {
public:
    explicit Broadcast(std::size_t limit) : state_(std::make_shared<State>(limit)) {}
    Broadcast(Broadcast&&) noexcept = default;
    ~Broadcast() {
        if (!state_) return;
        state_->closed = true;
        state_->waiting.wake_all();
    }

    void send(T value) {
        if (state_->values.size() == state_->limit) {
            state_->values.pop_front();
            ++state_->first;
        }
        state_->values.push_back(std::move(value));
        state_->waiting.wake_all();
    }

    // A new reader begins with the next value.
    BroadcastReader<T> subscribe() const { return BroadcastReader<T>(state_); }

private:
    friend class BroadcastReader<T>;
    struct State {
        explicit State(std::size_t its_limit) : limit(its_limit) {}
        const std::size_t limit;
        std::deque<T> values;
        std::uint64_t first = 0;  // number of the oldest value, counted from the beginning
        bool closed = false;
        WaitList waiting;
    };
    std::shared_ptr<State> state_;
};

// What a reader gets: a value, or how many it missed, or neither when the broadcast is over.
template <class T>
struct Heard {
    std::optional<T> value;
    std::uint64_t missed = 0;
};

template <class T>
class BroadcastReader {
public:
    class [[nodiscard]] Receive {
    public:
        explicit Receive(BroadcastReader& reader) : reader_(reader) {}
        bool poll(Node& node) {
            const auto& state = *reader_.state_;
            if (reader_.next_ < state.first + state.values.size() || state.closed) return true;
            waiter_.wait(reader_.state_->waiting, node);
            return false;
        }
        Heard<T> take() { return reader_.take(); }
        void leave() noexcept { waiter_.leave(); }

    private:
        BroadcastReader& reader_;
        Waiter waiter_;
    };
    Receive recv() { return Receive(*this); }

private:
    friend class Broadcast<T>;
    using State = typename Broadcast<T>::State;

    explicit BroadcastReader(std::shared_ptr<State> state)
        : state_(std::move(state)),
          next_(state_->first + state_->values.size()) {}

    Heard<T> take() {
        if (next_ < state_->first) {
            return {{}, state_->first - std::exchange(next_, state_->first)};
        }
        if (next_ == state_->first + state_->values.size()) return {};
        return {state_->values[static_cast<std::size_t>(next_++ - state_->first)]};
    }

    std::shared_ptr<State> state_;
    std::uint64_t next_;
};

}  // namespace pelisto::async
