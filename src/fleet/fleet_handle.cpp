/*
 * Turns each call into an event with a one-shot reply, sends it to the current account's inbox and
 * awaits the answer. The public calls differ only in event and limit.
 */
#include "fleet/fleet_handle.h"

#include <chrono>
#include <utility>

namespace pelisto::fleet {

using async::Task;
using engine::EngineError;
using engine::EngineResult;

namespace {

constexpr Duration kEditLimit = std::chrono::seconds(60);

Task<EngineResult<void>> send(FleetHandle::Inbox inbox, std::function<Event(event::Done)> make) {
    // Marks the value as seen, so that changed() waits for a newer one instead of waking for the
    // same empty inbox.
    while (!inbox.get_and_mark()) {
        const bool changed = co_await inbox.changed();
        if (!changed) co_return std::unexpected(EngineError::Temporary("fleet stopped"));
    }
    async::Sender<Event> events = *inbox.get();
    auto [reply, answer] = async::one_shot<EngineResult<void>>();
    const bool sent = co_await events.send(make(std::move(reply)));
    if (!sent) co_return std::unexpected(EngineError::Temporary("account ended"));
    auto done = co_await answer;
    // No answer came although the event was sent, so it may have been acted on.
    if (!done) co_return std::unexpected(EngineError::Temporary("account ended"));
    co_return *std::move(done);
}

}  // namespace

Task<EngineResult<void>> FleetHandle::request(Duration limit, MakeEvent make) const {
    // One limit spans all waits: an edit that waits 50 seconds for an account has 10 left.
    auto done = co_await async::with_timeout(limit, send(inbox, std::move(make)));
    if (!done) co_return std::unexpected(EngineError(kTimedOut));
    co_return *std::move(done);
}

Task<EngineResult<void>> FleetHandle::edit(FleetEdit edit) const {
    return request(kEditLimit, [edit = std::move(edit)](event::Done done) -> Event {
        return event::Edit(edit, std::move(done));
    });
}

Task<EngineResult<void>> FleetHandle::ring(model::DeviceId device, bool ringing, Duration limit) const {
    return request(limit, [device, ringing](event::Done done) -> Event {
        return event::Ring(device, ringing, std::move(done));
    });
}

Task<EngineResult<void>> FleetHandle::sync_now(
    Duration limit, std::optional<std::vector<model::BatteryComponent>> reading) const {
    return request(limit, [reading = std::move(reading)](event::Done done) -> Event {
        // Copies reading, since captures are const in a lambda that isn't mutable.
        return event::SyncNow(reading, std::move(done));
    });
}

}  // namespace pelisto::fleet
