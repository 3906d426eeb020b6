#pragma once

#include "async/pause.h"
#include "async/task.h"
#include "link/error.h"
#include "model/device.h"
#include "model/fleet_link.h"
#include "model/ids.h"
#include "proto/envelope.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// What the rest of the system asks of the links between this device and the others of its account.
namespace pelisto::link {

class DataStream;           // data_stream.h
class FeatureSubscription;  // feature_subscription.h
class LinkRoute;            // link_router.h
enum class LinkFeature : std::uint8_t;

// Until it is dropped, this side doesn't close a link on which nothing is sent. The other side still does
// after two minutes, unless somebody holds one there, too.
using LinkLease = std::shared_ptr<const void>;

// The link to one other device. It lasts as long as its connection: a new connection is a new link.
class PeerLink {
public:
    virtual ~PeerLink() = default;

    virtual const model::DeviceId& peer() const = 0;
    virtual bool is_open() const = 0;
    virtual LinkLease lease() = 0;
    virtual std::optional<model::LinkPath> path() const = 0;  // none before one is chosen

    // Ready once the whole message is on its way.
    virtual async::Task<LinkResult<void>> send(proto::Body message) = 0;

    // The first word of the name tells the feature, such as "term_7". The stream holds a lease.
    virtual async::Task<LinkResult<DataStream>> open_stream(std::string name) = 0;

    // What comes in for one feature, from now on and on this link alone.
    virtual LinkResult<LinkRoute> claim(LinkFeature feature, bool streams) = 0;

    // Ready once the link has ended, with the reason.
    virtual async::Task<LinkError> closed() = 0;
    virtual void close() = 0;
};

// This device's end of all links of one account.
class LinkSession {
public:
    virtual ~LinkSession() = default;

    // The public key by which others know this device, in the form of DeviceFields::node_id.
    virtual std::string endpoint_key() const = 0;

    // The open link to a device, or null. Connects nobody.
    virtual std::shared_ptr<PeerLink> connected(const model::DeviceId& peer) const = 0;

    // The open link, or a new one: 20 seconds at most. If `wake` says so, the device is woken.
    virtual async::Task<LinkResult<std::shared_ptr<PeerLink>>> ensure_connected(model::DeviceId peer,
                                                                                bool wake) = 0;

    // The same for who has all the time there is: ready once there is a link, or can't be one. Dials every
    // few seconds, and wakes seldom: the device may be away for weeks.
    virtual async::Task<LinkResult<std::shared_ptr<PeerLink>>> wait_for(model::DeviceId peer) = 0;

    // Somebody has asked in vain for what the device has: whoever waits for it has it woken at once, or as
    // soon as that may be. Programs ask without end: each time is fine.
    virtual void want(const model::DeviceId& peer) = 0;

    // Answers a device that has asked to be connected with: gives a link that stands, or makes one.
    virtual async::Task<LinkResult<std::shared_ptr<PeerLink>>> on_wake(model::DeviceId peer) = 0;

    // Gives all links, those of now and those to come, with what they bring for a feature. One claim a
    // feature at a time.
    virtual LinkResult<FeatureSubscription> claim_feature(LinkFeature feature, bool streams) = 0;

    // Tells which devices there are. Only those of them that have links are let in, and links to others end.
    virtual async::Task<LinkResult<void>> replace_fleet(std::vector<model::DeviceRecord> devices) = 0;

    // Ends the link to a device, and lets that in no more for as long as somebody holds this: whoever puts it
    // out of the account needn't wait until the cloud's list says so.
    virtual std::shared_ptr<const void> refuse(const model::DeviceId& peer) = 0;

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
    WakeSender wake;             // empty without a cloud
    async::Comeback comeback{};  // after which devices are looked for at once
};
using OpenLinks = std::function<async::Task<LinkResult<std::shared_ptr<LinkSession>>>(LinkRequest request)>;

}  // namespace pelisto::link
