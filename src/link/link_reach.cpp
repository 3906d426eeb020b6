#include "link/link_reach.h"

#include "link/goodbye.h"

#include <algorithm>
#include <array>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr std::array<Duration, 4> kPauses{5s, 15s, 30s, 60s};

// Trying again won't help.
bool is_final(const LinkError& error) {
    return error.kind == LinkError::Closed || error.kind == LinkError::Revoked ||
           error == goodbye_error(GoodbyeReason::Revoked);
}

}  // namespace

struct LinkReach::Effort {
    explicit Effort(async::Instant first) : deadline(first) {}

    async::Watch<async::Instant> deadline;  // only ever moves later
    std::optional<Answer> outcome;
    async::WaitList waiting;

    void end(Answer answer) {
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
        known->deadline.set(deadline);
    }
    const std::shared_ptr<Effort> effort = known;
    co_return co_await async::Until(
        effort->waiting, [&effort] { return effort->outcome.has_value(); },
        [&effort] { return *effort->outcome; });
}

// One attempt, cut off at the deadline, wherever that has moved meanwhile.
async::Task<LinkReach::Answer> LinkReach::attempt(model::DeviceId device, std::shared_ptr<Effort> effort) {
    auto deadline = effort->deadline.subscribe();
    auto connecting = session_->ensure_connected(device, true);
    for (;;) {
        auto event =
            co_await async::select(deadline.changed(), connecting, async::sleep_until(deadline.get()));
        if (event.index() == 1) co_return std::get<1>(std::move(event));
        if (event.index() == 2) co_return std::unexpected(LinkError(LinkError::TimedOut));
    }
}

async::Task<> LinkReach::reach(model::DeviceId device, std::shared_ptr<Effort> effort) {
    for (std::size_t failures = 0;; ++failures) {
        Answer answer = co_await attempt(device, effort);
        const async::Instant now = async::MonoClock::now();
        if (answer || is_final(answer.error()) || now >= effort->deadline.get()) {
            efforts_.erase(device);
            effort->end(std::move(answer));
            co_return;
        }
        const async::Instant due = now + kPauses[std::min(failures, kPauses.size() - 1)];
        auto deadline = effort->deadline.subscribe();
        auto back = comeback_.subscribe();
        for (;;) {
            const auto event = co_await async::select(deadline.changed(), back.changed(),
                                                      async::sleep_until(std::min(due, deadline.get())));
            if (event.index() != 0) break;
        }
    }
}

}  // namespace pelisto::link
