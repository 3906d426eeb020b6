#pragma once

#include "communication/calls.h"
#include "communication/code_exchange.h"
#include "communication/communication_engine.h"
#include "communication/mirrored_notifications.h"
#include "communication/own_notifications.h"
#include "communication/peers.h"
#include "communication/phone_service.h"
#include "communication/presence.h"
#include "communication/remote_phones.h"
#include "communication/waiting_requests.h"
#include "link/feature_subscription.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::communication {

// What an engine shows of its sessions.
struct Shared {
    async::Watch<CommunicationView> view;
    async::Broadcast<ReceivedCode> codes{32};
    async::Watch<std::optional<engine::EngineError>> failure;
    WaitingRequests requests;

    // What the next session of the same account goes on with.
    struct Remembered {
        std::string account;
        Mirrored mirrored;
        bool shares_notifications = false;
    } remembered;
};

// The work for one account: hears what peers and this machine say, one thing at a time, has the right part
// act on it, and shows what comes of it. What goes wrong with one of them is noted, and the others go on.
class Session {
public:
    Session(const CommunicationPorts& ports, Shared& shared, const engine::AccountContext& account);

    // Until the links or what the machine tells come to an end. `everyday` brings the state of other phones.
    async::Task<engine::EngineError> run(link::FeatureSubscription phone,
                                         std::optional<link::FeatureSubscription> everyday);

private:
    using Ending = async::Task<engine::EngineError>;
    struct Rule;
    static const std::map<std::uint32_t, Rule>& rules();

    // Peers
    Ending take_links(link::FeatureSubscription links, link::LinkFeature feature);
    async::Task<> known(model::DeviceId device) const;
    async::Task<> read_route(link::FeatureLink opened, link::LinkFeature feature);
    engine::EngineResult<void> greet(const Link& link);
    engine::EngineResult<void> receive(const Link& link, const proto::Body& message);
    void forget(const Link& link);
    bool prune();
    void withdraw_notifications();

    // This machine
    template <class T, class Take>
    Ending follow(Changing<T>& changing, Take take);
    template <class T, class Take>
    Ending take_each(Coming<T> coming, Refusal end, Take take);
    Ending take_notifications();
    Ending follow_presence();
    Ending follow_devices();

    // What goes on by itself
    Ending watch_routes();
    Ending watch_jobs();
    Ending keep_view();
    void publish_view();
    void note(const engine::EngineResult<void>& done);

    const CommunicationPorts& ports_;
    Shared& shared_;
    async::WatchReader<std::vector<model::DeviceRecord>> devices_;
    Changing<ScreenPrivacy> privacy_;
    Changing<std::vector<v1::NotificationPosted>> shown_;

    Peers peers_;
    Presence presence_;
    Calls calls_;
    CodeExchange codes_;
    MirroredNotifications mirrored_;
    OwnNotifications own_;
    PhoneService phone_;
    RemotePhones remote_phones_;

    async::Notify changed_;
    async::TaskSet<> routes_;
    Jobs jobs_;
};

}  // namespace pelisto::communication
