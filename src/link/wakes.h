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
    void failed(const model::DeviceId& device) { devices_[device].next = {}; }

    // The same for somebody who has time: every six minutes, and sooner where the device is expected.
    bool reserve_unasked(const model::DeviceId& device);

    // It may be there, or was until now.
    void expect(const model::DeviceId& device) { devices_[device].is_expected = true; }
    bool is_expected(const model::DeviceId& device) { return devices_[device].is_expected; }

    // Expects those that have come back, as the cloud has seen them, and forgets those that are gone.
    void follow(const std::vector<model::DeviceRecord>& devices);

private:
    struct Device {
        async::Instant next;
        async::Instant next_unasked;
        bool is_expected = false;
        Timestamp last_seen;
    };
    std::map<model::DeviceId, Device> devices_;
};

}  // namespace pelisto::link
