#pragma once

#include "async/sync.h"
#include "base/bytes.h"

#include <cstddef>
#include <memory>
#include <span>

namespace pelisto::async {

// Reads and writes a descriptor of which epoll(7) can tell: a socket, a pipe, a terminal. Owns it.
class Stream {
public:
    explicit Stream(int descriptor);
    Stream(Stream&&) noexcept = default;
    Stream& operator=(Stream&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Stream();

    int descriptor() const;

    struct State;

    // What was read or written is a number of bytes, at the end of a stream 0, and -errno after a failure.
    // Bytes that nobody took stay where they are.
    class [[nodiscard]] Read {
    public:
        Read(std::shared_ptr<State> state, std::span<std::uint8_t> to) : state_(std::move(state)), to_(to) {}
        bool poll(Node& node);
        std::ptrdiff_t take() const noexcept { return result_; }
        void leave() noexcept { waiter_.leave(); }

    private:
        std::shared_ptr<State> state_;
        std::span<std::uint8_t> to_;
        std::ptrdiff_t result_ = 0;
        Waiter waiter_;
    };
    Read read_some(std::span<std::uint8_t> to) { return Read(state_, to); }

    class [[nodiscard]] Write {
    public:
        Write(std::shared_ptr<State> state, ByteView from) : state_(std::move(state)), from_(from) {}
        bool poll(Node& node);
        std::ptrdiff_t take() const noexcept { return result_; }
        void leave() noexcept { waiter_.leave(); }

    private:
        std::shared_ptr<State> state_;
        ByteView from_;
        std::ptrdiff_t result_ = 0;
        Waiter waiter_;
    };
    Write write_some(ByteView from) { return Write(state_, from); }

    // Ready once the descriptor is readable or writable, as poll(2) has it, and takes nothing: for those that
    // give no bytes, such as a socket that listens or a process that runs, and for system calls that are not
    // here.
    class [[nodiscard]] Ready {
    public:
        enum class To : std::uint8_t { Read, Write, End };
        Ready(std::shared_ptr<State> state, To what) : state_(std::move(state)), what_(what) {}
        bool poll(Node& node);
        void take() noexcept {}
        void leave() noexcept { waiter_.leave(); }

    private:
        std::shared_ptr<State> state_;
        To what_;
        Waiter waiter_;
    };
    Ready readable() { return Ready(state_, Ready::To::Read); }
    Ready writable() { return Ready(state_, Ready::To::Write); }

    // Ready once the other end of a socket is closed both ways (POLLHUP). What it wrote before can still be
    // read.
    Ready left() { return Ready(state_, Ready::To::End); }

private:
    std::shared_ptr<State> state_;
};

}  // namespace pelisto::async
