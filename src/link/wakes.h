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
    async::Instant next(const model::DeviceId& device) { return devices_[device].next; }
    void failed(const model::DeviceId& device);  // it wasn't

    // The same for somebody who has time: every six minutes, and a few times a day as soon as the device is
    // expected. One that is there, but makes no link, is woken at once, and then less and less often. Others
    // are woken no more than 250 times a day: a phone that falls asleep after each link has to find its rest.
    bool reserve_unasked(const model::DeviceId& device, bool is_there);

    // It may be there, or was until now.
    void expect(const model::DeviceId& device) { devices_[device].is_expected = true; }
    bool is_due(const model::DeviceId& device);  // for that reason

    // There is a link: what was in vain until now doesn't count against later wakes of a device that is
    // there.
    void linked(const model::DeviceId& device);

    // Expects those that have come back, as the cloud has seen them, and forgets those that are gone.
    void follow(const std::vector<model::DeviceRecord>& devices);

private:
    struct Device {
        async::Instant next;
        Timestamp last_seen;
        async::Instant next_unasked;
        async::Instant next_early;  // of those that were expected
        bool is_expected = false;

        // Of those that are there, but make no link.
        struct InVain {
            int times = 0;  // in a row
            async::Instant next;
            Duration pause{};
        } in_vain;
    };
    std::map<model::DeviceId, Device> devices_;
};

}  // namespace pelisto::link
