#pragma once

#include "model/device.h"

#include <cstdint>
#include <map>
#include <optional>
#include <span>

// Several devices of a person could show the same alert, code or call at the same moment. An election picks
// the one that was touched last. Each device holds it for itself, with the same rules on the same data, and
// shows the thing only when it is elected; so nobody has to ask the others.
namespace pelisto::model {

// Who shows battery alerts, by the stored records alone: for devices that hear nothing of each other. Of
// those touched at the same time a phone comes first.
struct AlertElection {
    static std::optional<DeviceId> winner(std::span<const DeviceRecord> devices, Timestamp now);
};

// What a device last told about itself over a link.
struct PresenceReport {
    std::uint64_t last_interaction_ms = 0;  // since the start of 1970
    bool do_not_disturb = false;
    bool screen_on = false;  // elects nobody

    bool operator==(const PresenceReport&) const = default;
};
using PresenceReports = std::map<DeviceId, PresenceReport>;

// The same with what the devices report at this moment, which counts more than their records.
class LiveAlertElection {
public:
    // The reports must outlive the election.
    explicit LiveAlertElection(const PresenceReports& reports) : reports_(reports) {}

    // When the device was last touched.
    std::optional<Timestamp> interaction(const DeviceRecord& device) const;

    // Who shows a one-time code that came from `origin`: perhaps that device itself, when the person uses it.
    std::optional<DeviceId> active_device(std::span<const DeviceRecord> devices, Timestamp now,
                                          const DeviceId& origin) const;

    // Who shows something that takes the given capability. The device that it came from, if any, needs none
    // and comes first of those touched at the same time. Devices that should report but don't, or that are
    // not to be disturbed, are left out.
    std::optional<DeviceId> winner(std::span<const DeviceRecord> devices, Timestamp now,
                                   KnownCapability capability,
                                   const std::optional<DeviceId>& origin = std::nullopt) const;

private:
    const PresenceReports& reports_;
};

}  // namespace pelisto::model
