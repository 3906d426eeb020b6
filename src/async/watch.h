#pragma once

#include "async/sync.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace pelisto::async {

template <class T>
class WatchReader;

// The latest value of something, for any number of readers, who see that it changed but not each step.
template <class T>
class Watch {
public:
    explicit Watch(T value = T()) : state_(std::make_shared<State>(std::move(value))) {}
    Watch(Watch&&) noexcept = default;
    Watch& operator=(Watch&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Watch() {
        if (!state_) return;
        state_->closed = true;
        state_->waiting.wake_all();
    }

    // Wakes the readers also when the value is the same.
    void set(T value) {
        state_->value = std::move(value);
        ++state_->version;
        state_->waiting.wake_all();
    }

    // Wakes nobody when the value is the same. Whether it was different.
    bool set_if_changed(T value) {
        if (state_->value == value) return false;
        set(std::move(value));
        return true;
    }

    // Wakes nobody: for a value that is worth reading, but not worth running for. It counts as seen by those
    // who have seen the one before.
    void set_quietly(T value) { state_->value = std::move(value); }

    // Valid until the next wait.
    const T& get() const { return state_->value; }

    // A new reader counts the present value as seen.
    WatchReader<T> subscribe() const { return WatchReader<T>(state_); }

    std::size_t readers() const { return state_->readers; }

    // How many readers have not seen the present value.
    std::size_t unread() const {
        std::size_t count = 0;
        for (const Link* link = state_->ring.next(); link != &state_->ring; link = link->next()) {
            if (static_cast<const Seen*>(link)->version != state_->version) ++count;
        }
        return count;
    }

private:
    friend class WatchReader<T>;

    struct Seen : Link {
        std::uint64_t version = 0;
    };
    struct State {
        explicit State(T first) : value(std::move(first)) {}
        T value;
        std::uint64_t version = 0;
        bool closed = false;
        std::size_t readers = 0;
        Link ring;  // of Seen
        WaitList waiting;
    };

    std::shared_ptr<State> state_;
};

template <class T>
class WatchReader {
public:
    WatchReader(const WatchReader& other) : WatchReader(other.state_) { seen_.version = other.seen_.version; }
    WatchReader& operator=(const WatchReader& other) {
        if (this == &other) return *this;
        leave_watch();
        state_ = other.state_;
        join_watch(other.seen_.version);
        return *this;
    }
    ~WatchReader() { leave_watch(); }

    // Valid until the next wait.
    const T& get() const { return state_->value; }
    const T& get_and_mark() {
        seen_.version = state_->version;
        return state_->value;
    }

    bool has_changed() const { return seen_.version != state_->version; }
    bool closed() const { return state_->closed; }

    // True: there is a new value, which counts as seen now. False: the watch is gone and there is nothing
    // new.
    class [[nodiscard]] Changed {
    public:
        explicit Changed(WatchReader& reader) : reader_(reader) {}
        bool poll(Node& node) {
            if (reader_.has_changed() || reader_.closed()) return true;
            waiter_.wait(reader_.state_->waiting, node);
            return false;
        }
        bool take() {
            const bool changed = reader_.has_changed();
            reader_.get_and_mark();
            return changed;
        }
        void leave() noexcept { waiter_.leave(); }

    private:
        WatchReader& reader_;
        Waiter waiter_;
    };
    Changed changed() { return Changed(*this); }

private:
    friend class Watch<T>;
    using State = typename Watch<T>::State;

    explicit WatchReader(std::shared_ptr<State> state) : state_(std::move(state)) {
        join_watch(state_->version);
    }

    void join_watch(std::uint64_t version) {
        seen_.version = version;
        seen_.insert_before(state_->ring);
        ++state_->readers;
    }
    void leave_watch() {
        seen_.unlink();
        --state_->readers;
    }

    std::shared_ptr<State> state_;
    typename Watch<T>::Seen seen_;
};

}  // namespace pelisto::async
