#pragma once

#include "accessory-helper/clock.h"

#include <functional>
#include <map>
#include <utility>

namespace pelisto::accessory_helper::testing {

// Hours pass at once. What is set for a moment happens while somebody waits for it to pass. It starts a
// thousand seconds after the start of 1970.
class VirtualClock final : public Clock {
public:
    void at(Duration moment, std::function<void()> event) { events_.emplace(moment, std::move(event)); }
    void set_utc(Timestamp now) { start_ = now - elapsed_; }

    Duration elapsed() const override { return elapsed_; }
    Timestamp utc_now() const override { return start_ + elapsed_; }
    void wait(Duration length) override {
        const Duration end = elapsed_ + length;
        while (!events_.empty() && events_.begin()->first <= end) {
            const auto event = events_.extract(events_.begin());
            elapsed_ = event.key();
            event.mapped()();
        }
        elapsed_ = end;
    }

private:
    Duration elapsed_{};
    Timestamp start_ = *Timestamp::from_unix(1000);
    std::multimap<Duration, std::function<void()>> events_;
};

}  // namespace pelisto::accessory_helper::testing
