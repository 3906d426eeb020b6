/*
 * Reads the system's clocks and sleeps on the one that keeps counting during suspend.
 */
#include "accessory-helper/clock.h"

#include <cerrno>

#include <time.h>

namespace pelisto::accessory_helper {
namespace {

timespec read(clockid_t clock) {
    timespec time{};
    ::clock_gettime(clock, &time);
    return time;
}

}  // namespace

Duration SystemClock::elapsed() const {
    const timespec time = read(CLOCK_BOOTTIME);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

Timestamp SystemClock::utc_now() const {
    const timespec time = read(CLOCK_REALTIME);
    // A time that Timestamp cannot hold becomes the latest one it can.
    return Timestamp::from_unix(time.tv_sec, static_cast<std::int32_t>(time.tv_nsec))
        .value_or(Timestamp::latest());
}

void SystemClock::wait(Duration length) {
    // Sleeping until a fixed moment means that a signal can restart the wait without making it
    // longer.
    const Duration end = elapsed() + length;
    const timespec time{.tv_sec = end / std::chrono::seconds(1),
                        .tv_nsec = (end % std::chrono::seconds(1)).count()};
    while (::clock_nanosleep(CLOCK_BOOTTIME, TIMER_ABSTIME, &time, nullptr) == EINTR) {
    }
}

}  // namespace pelisto::accessory_helper
