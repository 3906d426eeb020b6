#pragma once

#include "async/task.h"
#include "link/error.h"
#include "model/device.h"
#include "model/fleet_link.h"
#include "model/ids.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// What the rest of the system asks of the links between this device and the others of its account.
namespace pelisto::link {

// Keeps a link open until it is dropped, also while nothing is sent.
using LinkLease = std::shared_ptr<const void>;

// The link to one other device. It lasts as long as its connection: a new connection is a new link.
class PeerLink {
public:
    virtual ~PeerLink() = default;

    virtual bool is_open() const = 0;
    virtual LinkLease lease() = 0;
    virtual std::optional<model::LinkPath> path() const = 0;  // none before one is chosen
};

// This device's end of all links of one account.
class LinkSession {
public:
    virtual ~LinkSession() = default;

    // By which others know this device's end, in the form of DeviceFields::node_id.
    virtual std::string endpoint_key() const = 0;

    // The open link to a device, or null. Connects nobody.
    virtual std::shared_ptr<PeerLink> connected(const model::DeviceId& peer) const = 0;

    // Answers a device that has asked to be connected with: gives a link that stands, or makes one.
    virtual async::Task<LinkResult<std::shared_ptr<PeerLink>>> on_wake(model::DeviceId peer) = 0;

    // Tells which devices there are. Only those of them that have links are let in, and links to others end.
    virtual async::Task<LinkResult<void>> replace_fleet(std::vector<model::DeviceRecord> devices) = 0;

    // Says goodbye on all links and closes the endpoint.
    virtual async::Task<> shutdown() = 0;
};

// Has a device that sleeps, or that only it can connect, told that this one wants a link.
using WakeSender = std::function<async::Task<LinkResult<void>>(model::DeviceId peer)>;

// What a session is opened for.
struct LinkRequest {
    std::string account;
    model::DeviceRecord device;  // this one
    bool only_local_network = false;
    WakeSender wake;  // empty without a cloud
};
using OpenLinks = std::function<async::Task<LinkResult<std::shared_ptr<LinkSession>>>(LinkRequest request)>;

}  // namespace pelisto::link
