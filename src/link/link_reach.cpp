/*
 * Tries to reach a device again and again until a link is there, an error is final or the time is
 * up. The first request for a device creates an Effort and spawns reach for it; later ones find it
 * in efforts_ and may extend its deadline. reach alternates between attempts and pauses, and
 * in_time cuts both off at the deadline. The outcome is stored in the Effort, which wakes all who
 * wait on it.
 */
#include "link/link_reach.h"

#include "async/first_of.h"
#include "link/goodbye.h"

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::on;

constexpr Duration kFirstPause = 5s;
constexpr Duration kLongestPause = 60s;

// Trying again won't help.
bool is_final(const LinkError& error) {
    // Of the goodbyes, Revoked alone is final. After another one, such as Shutdown, the device is
    // tried again.
    return error.kind == LinkError::Closed || error.kind == LinkError::Revoked ||
           error == goodbye_error(GoodbyeReason::Revoked);
}

}  // namespace

// Shared by the map, the running reach and the waiting requests, so a waiter can still read the
// outcome when the LinkReach is gone.
struct LinkReach::Effort {
    explicit Effort(async::Instant first) : deadline(first) {}

    async::Watch<async::Instant> deadline;  // only ever moves later
    std::optional<Answer> outcome;
    async::WaitList waiting;

    void end(Answer answer) {
        // The first outcome stands, and a later one is ignored.
        if (outcome) return;
        outcome = std::move(answer);
        waiting.wake_all();
    }
};

LinkReach::LinkReach(std::shared_ptr<LinkSession> session, async::Comeback comeback)
    : session_(std::move(session)),
      comeback_(std::move(comeback)),
      reaping_(async::start(reap())) {}

LinkReach::~LinkReach() {
    for (const auto& [device, effort] : efforts_) effort->end(std::unexpected(LinkError(LinkError::Closed)));
}

async::Task<> LinkReach::reap() {
    // reaping_ is the last member, so running_ exists before this starts and is still there when
    // it is destroyed.
    for (;;) co_await running_.next();
}

async::Task<LinkReach::Answer> LinkReach::request(model::DeviceId device, Duration within) {
    const async::Instant deadline = async::later(async::MonoClock::now(), within);
    if (within <= 0s || deadline == async::Instant::max())
        co_return std::unexpected(LinkError(LinkError::InvalidInput, "Invalid reach deadline"));
    if (auto link = session_->connected(device)) co_return link;

    std::shared_ptr<Effort>& known = efforts_[device];
    if (!known) {
        known = std::make_shared<Effort>(deadline);
        running_.spawn(reach(device, known));
    } else if (deadline > known->deadline.get()) {
        // A request for 30 s made 5 s after one for 10 s moves the end from 10 to 35 s. One that
        // would end sooner changes nothing.
        known->deadline.set(deadline);
    }
    // Its own reference, because reach erases the map entry before it wakes anyone, and `known`
    // refers into that entry.
    const std::shared_ptr<Effort> effort = known;
    co_return co_await async::Until(
        effort->waiting, [&effort] { return effort->outcome.has_value(); },
        [&effort] { return *effort->outcome; });
}

// What the attempt comes to, unless the deadline cuts it off, wherever that has moved meanwhile.
async::Task<LinkReach::Answer> LinkReach::in_time(async::Task<Answer> attempt,
                                                  std::shared_ptr<Effort> effort) {
    auto deadline = effort->deadline.subscribe();
    std::optional<Answer> answer;
    while (!answer) {
        // A moved deadline yields an empty answer, so the loop goes round and sleeps until the new
        // time. The same attempt carries on meanwhile.
        answer = co_await async::first_of<std::optional<Answer>>(
            on(deadline.changed(), [] {}), on(attempt, [](Answer link) { return link; }),
            on(async::sleep_until(deadline.get()),
               [] { return Answer(std::unexpected(LinkError(LinkError::TimedOut))); }));
    }
    co_return *std::move(answer);
}

// A device that comes meanwhile ends it.
async::Task<LinkReach::Answer> LinkReach::pause(model::DeviceId device, async::Task<> over) {
    auto event = co_await async::select(session_->wait_for(device), over);
    // If the wait for the device ends without a link, the rest of the pause is still served.
    // Otherwise reach would try again at once.
    if (event.index() == 0 && !std::get<0>(event)) co_await over;
    co_return std::unexpected(LinkError(LinkError::TimedOut));
}

async::Task<> LinkReach::reach(model::DeviceId device, std::shared_ptr<Effort> effort) {
    async::Pauses pauses(comeback_, kFirstPause, kLongestPause);
    for (;;) {
        Answer answer = co_await in_time(session_->ensure_connected(device, true), effort);
        // The time is checked after an attempt and not after a pause, so a pause that runs into
        // the deadline is followed by one more attempt, whose answer the waiters get.
        if (answer || is_final(answer.error()) || async::MonoClock::now() >= effort->deadline.get()) {
            // Erased before the effort ends, so a request made from then on starts afresh and
            // doesn't join one that is over.
            efforts_.erase(device);
            effort->end(std::move(answer));
            co_return;
        }
        // The result is dropped on purpose: the pause only passes time, and the next attempt finds
        // whatever link has come.
        co_await in_time(pause(device, pauses.next()), effort);
    }
}

}  // namespace pelisto::link
