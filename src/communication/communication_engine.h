#pragma once

#include "async/async.h"
#include "communication/view.h"
#include "engine/account_feature.h"

#include <memory>
#include <optional>

namespace pelisto::communication {

class CallLogSource;  // all of these in ports.h
class ContactsSource;
class NotificationSaltStore;
class NotificationSink;
class NotificationSource;
class PresenceSource;
class SmsSource;
class TelephonySource;
class WaitingRequests;  // waiting_requests.h

// What this machine has for the engine. Where it has nothing, a pointer is null.
struct CommunicationPorts {
    std::shared_ptr<PresenceSource> presence;
    std::shared_ptr<NotificationSource> notifications;
    std::shared_ptr<NotificationSink> notification_sink;
    std::shared_ptr<NotificationSaltStore> notification_salt;
    std::shared_ptr<TelephonySource> telephony;
    std::shared_ptr<SmsSource> sms;
    std::shared_ptr<ContactsSource> contacts;
    std::shared_ptr<CallLogSource> call_log;
    bool telephony_control = false;  // it may follow the telephones of others
};

// Brings a phone's calls, messages, notifications and one-time codes to the person's other devices, and what
// they do with them back to the phone. Every device runs the same engine; its ports and its capabilities
// decide what it gives and what it takes. Copies are the same engine.
class CommunicationEngine {
public:
    explicit CommunicationEngine(CommunicationPorts ports);

    // Runs for one account at a time. Refuses to where this device claims a capability that it has no port
    // for.
    engine::AccountFeature feature() const;

    // Empty while no account is there.
    async::WatchReader<CommunicationView> view() const;

    // The codes that have come from peers for this device to show, from now on.
    async::BroadcastReader<proto::Kept<v1::OneTimeCode>> codes() const;

    // The latest thing that went wrong without ending anything.
    async::WatchReader<std::optional<engine::EngineError>> failure() const;

    // For whoever asks a peer for something.
    WaitingRequests& requests() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace pelisto::communication
