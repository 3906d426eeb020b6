/*
 * Drives an sd-bus connection from the event loop, so that no call has to block on the bus.
 * State::serve lets sd-bus handle what is there, then sleeps until the socket is ready or `sent`
 * is notified. ask, send and listen hand their message to sd-bus and notify `sent`; answers and
 * signals come back through take_answer and notify, which sd-bus calls while serve processes. When
 * processing fails, serve ends and cancels `lost`.
 */
#include "platform/session_bus.h"

#include "async/stream.h"

#include <cstdint>
#include <new>
#include <utility>

#include <fcntl.h>
#include <poll.h>
#include <systemd/sd-bus.h>

namespace pelisto::platform {

using async::Task;

void BusDeleter::operator()(sd_bus* bus) const noexcept {
    sd_bus_close(bus);
    sd_bus_unref(bus);
}
void BusDeleter::operator()(sd_bus_message* message) const noexcept {
    sd_bus_message_unref(message);
}
void BusDeleter::operator()(sd_bus_slot* slot) const noexcept {
    sd_bus_slot_unref(slot);
}

namespace {

constexpr std::uint64_t kNoLimit = UINT64_MAX;  // ours are kept by the loop

// These calls fail for want of memory, and for arguments that make no sense.
void expect(int result) {
    if (result < 0) throw std::system_error(-result, std::generic_category(), "sd-bus");
}

int notify(sd_bus_message*, void* heard, sd_bus_error*) {
    static_cast<async::Notify*>(heard)->notify();
    return 0;
}

int take_answer(sd_bus_message* answer, void* reply, sd_bus_error*) {
    // sd-bus only lends the answer for the length of the callback, so BusMessage needs a reference
    // of its own to give back.
    static_cast<async::Reply<BusMessage>*>(reply)->send(BusMessage(sd_bus_message_ref(answer)));
    return 0;
}

}  // namespace

struct SessionBus::State {
    State(sd_bus* its_bus, int descriptor) : bus(its_bus), stream(descriptor), service(serve()) {}

    Task<> serve() {
        for (;;) {
            const int done = sd_bus_process(bus.get(), nullptr);
            if (done < 0) break;
            if (done > 0) {
                // One step of sd-bus, then a turn for the others: a flood of messages mustn't hold
                // up the loop.
                co_await async::yield();
                continue;
            }
            // Asked anew each round. A socket is writable most of the time, so waiting for that
            // with nothing to send would spin. `sent` ends the wait because a message handed over
            // meanwhile may need POLLOUT.
            const bool unsent = (sd_bus_get_events(bus.get()) & POLLOUT) != 0;
            co_await async::select(stream.readable(), async::when(unsent, stream.writable()),
                                   sent.notified());
        }
        lost.cancel();
    }

    std::unique_ptr<sd_bus, BusDeleter> bus;
    async::Stream stream;  // the same connection, to wait for it
    async::Notify sent;
    async::CancelToken lost;
    // As the last member it is made after the others and destroyed before them, and serve uses
    // them all.
    async::Running<void> service;
};

SystemResult<SessionBus> SessionBus::open() {
    sd_bus* bus = nullptr;
    const int opened = sd_bus_open_user(&bus);
    if (opened < 0) return system_failure(-opened);
    // sd-bus closes its own descriptor, so the stream gets a duplicate to own.
    const int descriptor = ::fcntl(sd_bus_get_fd(bus), F_DUPFD_CLOEXEC, 0);
    if (descriptor < 0) {
        // Closing the bus may change errno, so it is saved first.
        const int reason = errno;
        BusDeleter()(bus);
        return system_failure(reason);
    }
    return SessionBus(std::make_unique<State>(bus, descriptor));
}

SessionBus::SessionBus(std::unique_ptr<State> state) : state_(std::move(state)) {}
SessionBus::SessionBus(SessionBus&&) noexcept = default;
SessionBus& SessionBus::operator=(SessionBus&&) noexcept = default;
SessionBus::~SessionBus() = default;

BusMessage SessionBus::call(const BusMethod& method) const {
    sd_bus_message* call = nullptr;
    expect(sd_bus_message_new_method_call(handle(), &call, method.destination, method.path, method.interface,
                                          method.name));
    return BusMessage(call);
}

Task<SystemResult<BusMessage>> SessionBus::ask(BusMessage call, Duration limit) {
    auto [reply, answer] = async::one_shot<BusMessage>();
    sd_bus_slot* slot = nullptr;
    const int asked = sd_bus_call_async(handle(), &slot, call.get(), take_answer, &reply, kNoLimit);
    if (asked < 0) co_return system_failure(-asked);
    // Declared after `reply`, so it is dropped first: after a timeout sd-bus forgets the question,
    // and take_answer is never called with a reply that is gone.
    const BusSlot question(slot);
    state_->sent.notify();

    auto answered = co_await async::with_timeout(limit, std::move(answer));
    if (!answered) co_return system_failure(std::errc::timed_out);
    BusMessage message = std::move(**answered);
    // A refusal arrives as an answer, too; sd-bus translates the name of its error into an errno.
    if (sd_bus_message_is_method_error(message.get(), nullptr) > 0) {
        co_return system_failure(sd_bus_message_get_errno(message.get()));
    }
    co_return message;
}

void SessionBus::send(BusMessage message) {
    sd_bus_send(handle(), message.get(), nullptr);  // fails only where `lost` tells it
    state_->sent.notify();
}

// sd-bus gets the bare address of `heard`, which therefore must outlive the returned slot.
BusSlot SessionBus::listen(const std::string& rule, async::Notify& heard) {
    sd_bus_slot* slot = nullptr;
    sd_bus_add_match_async(handle(), &slot, rule.c_str(), notify, nullptr, &heard);  // as above
    state_->sent.notify();
    return BusSlot(slot);
}

async::CancelToken::Cancelled SessionBus::lost() const {
    return state_->lost.cancelled();
}

sd_bus* SessionBus::handle() const {
    return state_->bus.get();
}

}  // namespace pelisto::platform
