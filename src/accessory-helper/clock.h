#pragma once

#include "base/time.h"

namespace pelisto::accessory_helper {

// Time, and waiting for it to pass. Tests give a clock whose hours take no time.
class Clock {
public:
    Clock() = default;
    Clock(const Clock&) = delete;
    Clock& operator=(const Clock&) = delete;
    virtual ~Clock() = default;

    // Since a moment that stays the same. Never goes back, and goes on while the machine sleeps.
    virtual Duration elapsed() const = 0;
    virtual Timestamp utc_now() const = 0;
    virtual void wait(Duration length) = 0;
};

class SystemClock final : public Clock {
public:
    Duration elapsed() const override;
    Timestamp utc_now() const override;
    void wait(Duration length) override;
};

}  // namespace pelisto::accessory_helper
