/*
 * Turns a descriptor into futures whose polls make the system call at once and wait only on
 * EAGAIN. A poll that must wait joins the list of its direction and makes sure that one reactor
 * wait is outstanding there. Its completion only wakes the list, and the tasks then poll again, so
 * a wake is a hint and not a result.
 */
#include "async/stream.h"

#include "async/loop_state.h"

#include <array>
#include <cerrno>

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace pelisto::async {

struct Stream::State : std::enable_shared_from_this<State> {
    using Descriptor = boost::asio::posix::stream_descriptor;

    // Without nonblocking mode an idle read() would hold up the whole thread instead of giving
    // EAGAIN.
    explicit State(int its_descriptor) : descriptor(Loop::current().state().io, its_descriptor) {
        ::fcntl(its_descriptor, F_SETFL, ::fcntl(its_descriptor, F_GETFL) | O_NONBLOCK);
        int type = 0;
        socklen_t size = sizeof type;
        // Fails on a pipe or terminal, for which Write::poll then uses write() instead of send().
        is_socket = ::getsockopt(its_descriptor, SOL_SOCKET, SO_TYPE, &type, &size) == 0;
    }

    struct Direction {
        Descriptor::wait_type type;
        WaitList waiting;
        bool asked = false;
    };

    // The reactor keeps this record, never a task: whoever waits may be gone when the answer comes.
    void wait(Direction& direction) {
        if (std::exchange(direction.asked, true)) return;
        // `self` keeps the state, and with it `direction`, alive until the handler has run, even
        // if the stream is gone by then.
        descriptor.async_wait(direction.type,
                              [self = shared_from_this(), &direction](boost::system::error_code) {
                                  // Lets the next poll that finds nothing ask again. The error
                                  // code is ignored, as the repeated call reports a failure
                                  // itself.
                                  direction.asked = false;
                                  direction.waiting.wake_all();
                              });
    }

    Descriptor descriptor;
    bool is_socket = false;
    Direction reading{Descriptor::wait_read, {}};
    Direction writing{Descriptor::wait_write, {}};
    Direction ending{Descriptor::wait_error, {}};
};

namespace {

// Repeats a call that a signal has interrupted. Gives what it gave, or -errno.
template <class Call>
std::ptrdiff_t result_of(Call call) {
    for (;;) {
        const std::ptrdiff_t result = call();
        if (result >= 0) return result;
        if (errno != EINTR) return -errno;
    }
}

}  // namespace

Stream::Stream(int descriptor) : state_(std::make_shared<State>(descriptor)) {}

Stream::~Stream() {
    if (!state_) return;
    boost::system::error_code error;  // the descriptor is gone either way
    // Closed here and not with the state, which a future or the handler may hold for longer.
    std::ignore = state_->descriptor.close(error);
}

int Stream::descriptor() const {
    return state_->descriptor.native_handle();
}

bool Stream::Read::poll(Node& node) {
    const int descriptor = state_->descriptor.native_handle();
    // Bytes are taken only by a poll that says yes, so a read dropped while it waits has lost
    // none.
    result_ = result_of([&] { return ::read(descriptor, to_.data(), to_.size()); });
    if (result_ != -EAGAIN) return true;
    waiter_.wait(state_->reading.waiting, node);
    state_->wait(state_->reading);
    return false;
}

bool Stream::Write::poll(Node& node) {
    const int descriptor = state_->descriptor.native_handle();
    // A socket whose other end is gone gives an error, not a signal that ends the process.
    result_ = result_of([&] {
        return state_->is_socket ? ::send(descriptor, from_.data(), from_.size(), MSG_NOSIGNAL)
                                 : ::write(descriptor, from_.data(), from_.size());
    });
    if (result_ != -EAGAIN) return true;
    waiter_.wait(state_->writing.waiting, node);
    state_->wait(state_->writing);
    return false;
}

bool Stream::Ready::poll(Node& node) {
    static constexpr std::array<short, 3> kEvents{POLLIN, POLLOUT, 0};  // POLLHUP needs no asking
    pollfd question{state_->descriptor.native_handle(), kEvents[static_cast<std::size_t>(what_)], 0};
    // An error or hangup also counts as ready, whatever was asked for; the system call that
    // follows tells which it is.
    if (::poll(&question, 1, 0) > 0) return true;
    State::Direction& direction = what_ == To::Read    ? state_->reading
                                  : what_ == To::Write ? state_->writing
                                                       : state_->ending;
    waiter_.wait(direction.waiting, node);
    state_->wait(direction);
    return false;
}

}  // namespace pelisto::async
