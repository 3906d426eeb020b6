#pragma once

#include "communication/sim_inventory.h"
#include "model/election.h"
#include "model/ids.h"
#include "proto/kept.h"

#include <map>
#include <string>
#include <vector>

namespace pelisto::v1 {
class AppIcon;
class CallState;
class NotificationPosted;
class OneTimeCode;
class PhoneStatus;
}  // namespace pelisto::v1

namespace pelisto::communication {

template <class T>
using ByDevice = std::map<model::DeviceId, T>;

// A notification of another device. What is not for everybody's eyes is left out while others may look.
struct MirroredNotification {
    proto::Kept<v1::NotificationPosted> notification;
    bool alert = false;  // this device is the one that draws attention to it

    bool operator==(const MirroredNotification&) const = default;
};

struct PresentedCall {
    proto::Kept<v1::CallState> call;
    bool alert = false;  // this device is the one that rings

    bool operator==(const PresentedCall&) const = default;
};

// All that the communication engine knows, for whoever shows it.
struct CommunicationView {
    ByDevice<std::map<std::string, MirroredNotification>> notifications;  // by their keys
    ByDevice<std::map<std::string, PresentedCall>> calls;                 // this device's too
    ByDevice<std::vector<proto::Kept<v1::OneTimeCode>>> codes;            // oldest first
    ByDevice<SmsSimInventory> sims;
    std::map<std::string, proto::Kept<v1::AppIcon>> icons;
    model::PresenceReports presence;  // this device's too
    ByDevice<proto::Kept<v1::PhoneStatus>> phone_status;
    bool call_active = false;  // one of the calls rings or is under way

    bool operator==(const CommunicationView&) const = default;
};

}  // namespace pelisto::communication
