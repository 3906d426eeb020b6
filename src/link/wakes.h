#pragma once

#include "async/loop.h"
#include "model/device.h"
#include "model/ids.h"

#include <map>
#include <vector>

namespace pelisto::link {

// When each device may be woken. That costs the cloud a message, and the device its battery.
class Wakes {
public:
    // Whether it may be woken now for somebody who needs it: every 30 seconds. Who may has to do it.
    bool reserve(const model::DeviceId& device);
    async::Instant next(const model::DeviceId& device);
    void failed(const model::DeviceId& device);  // it wasn't, so that doesn't count

    // Somebody asks in vain for what the device has, until it is found. Programs do that without end: so 20
    // such wakes may follow one another, and then one each half hour.
    void want(const model::DeviceId& device) { devices_[device].wanted = async::MonoClock::now(); }
    void found(const model::DeviceId& device) { devices_[device].wanted = kNever; }
    async::Instant wanted(const model::DeviceId& device);  // when it may be woken for that

    // The same for somebody who has time: six minutes after the latest wake, and sooner where the device is
    // expected. All in all that is no more than 250 times a day.
    bool is_due(const model::DeviceId& device);

    // It may be there, or was until now. One that is there for sure, but makes no link, is worth more wakes.
    void expect(const model::DeviceId& device, bool is_there = false);

    // Expects those that have come back, as the cloud has seen them.
    void follow(const std::vector<model::DeviceRecord>& devices);

private:
    static constexpr async::Instant kNever = async::Instant::min();
    struct Spent {
        async::Instant latest_wake = kNever;
        async::Instant due;      // for somebody who has time...
        async::Instant used_up;  // ...whose wakes have taken the day's share of all the time until then
        async::Instant used_up_in_vain;  // the same of those who ask in vain
    };
    struct Device {
        Spent spent;
        Spent before;                    // the latest wake, which may still fail
        async::Instant wanted = kNever;  // when somebody has last asked in vain
        Timestamp last_seen;
    };
    std::map<model::DeviceId, Device> devices_;
};

}  // namespace pelisto::link
