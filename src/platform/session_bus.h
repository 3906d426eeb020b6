#pragma once

#include "async/async.h"
#include "platform/system_error.h"

#include <chrono>
#include <memory>
#include <string>

struct sd_bus;
struct sd_bus_message;
struct sd_bus_slot;

namespace pelisto::platform {

// Messages are filled and read with the calls of <systemd/sd-bus.h>. None of those that wait may be used: the
// other side may be silent for ever.
struct BusDeleter {
    void operator()(sd_bus* bus) const noexcept;
    void operator()(sd_bus_message* message) const noexcept;
    void operator()(sd_bus_slot* slot) const noexcept;
};
using BusMessage = std::unique_ptr<sd_bus_message, BusDeleter>;
using BusSlot = std::unique_ptr<sd_bus_slot, BusDeleter>;  // something that holds while this lives

// Who is asked, and for what.
struct BusMethod {
    const char* destination;
    const char* path;
    const char* interface;
    const char* name;
};

// A connection of its own to the bus on which the programs of a desktop session speak with each other. It is
// served by the loop, and ends when this is dropped.
class SessionBus {
public:
    // Fails where there is none. One that is there but silent shows at the first question.
    static SystemResult<SessionBus> open();

    SessionBus(SessionBus&&) noexcept;
    SessionBus& operator=(SessionBus&&) noexcept;
    ~SessionBus();

    BusMessage call(const BusMethod& method) const;

    // The answer, unless it is a refusal. Where the other program isn't there the bus refuses for it.
    async::Task<SystemResult<BusMessage>> ask(BusMessage call, Duration limit = std::chrono::seconds(5));

    // Without an answer.
    void send(BusMessage message);

    // Notifies at each signal that fits to the rule, such as "type='signal',member='NameOwnerChanged'".
    BusSlot listen(const std::string& rule, async::Notify& heard);

    // Ready once the connection is gone.
    async::CancelToken::Cancelled lost() const;

    // To offer an object to others. What they call runs within the loop: it must not drop this bus.
    sd_bus* handle() const;

private:
    struct State;
    explicit SessionBus(std::unique_ptr<State> state);

    std::unique_ptr<State> state_;
};

}  // namespace pelisto::platform
