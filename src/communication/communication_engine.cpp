#include "communication/communication_engine.h"

#include "communication/ports.h"
#include "communication/session.h"
#include "link/link_feature.h"

#include <algorithm>
#include <array>
#include <utility>

namespace pelisto::communication {

using engine::AccountContext;
using engine::EngineError;
using engine::EngineResult;
using link::LinkFeature;
using model::DeviceRecord;

struct CommunicationEngine::State {
    static async::Task<EngineResult<void>> run(std::shared_ptr<State> self, AccountContext account);

    CommunicationPorts ports;
    Shared shared;
    bool is_running = false;
};

namespace {

// A capability that nothing stands behind would have peers ask for what never comes.
EngineResult<void> validate(const CommunicationPorts& ports, const DeviceRecord& device) {
    struct Need {
        model::KnownCapability capability;
        bool is_met;
    };
    const std::array needs{
        Need{"presence.live", ports.presence != nullptr},
        Need{"notifications.source", ports.notifications && ports.notification_salt},
        Need{"telephony.source", ports.telephony != nullptr},
        Need{"telephony.dial.v1", ports.telephony != nullptr},
        Need{"telephony.status.v1", ports.telephony && ports.telephony->status()},
        Need{"sms.source", ports.sms != nullptr},
        Need{"telephony.contacts.v1", ports.contacts != nullptr},
        Need{"telephony.history.v1", ports.call_log != nullptr},
        Need{"otp.source", ports.notifications || ports.sms},
    };
    const bool all_met = std::ranges::all_of(
        needs, [&](const Need& need) { return need.is_met || !device.has(need.capability); });
    if (all_met) return {};
    return std::unexpected(EngineError::LocalSetup("communication capability requires a platform port"));
}

// Nothing of an account is shown once its session has ended, however that happens.
class Reset {
public:
    Reset(Shared& shared, bool& is_running) : shared_(shared), is_running_(is_running) { is_running_ = true; }
    Reset(const Reset&) = delete;
    Reset& operator=(const Reset&) = delete;
    ~Reset() {
        is_running_ = false;
        shared_.requests.clear();
        shared_.view.set(CommunicationView());
    }

private:
    Shared& shared_;
    bool& is_running_;
};

}  // namespace

async::Task<EngineResult<void>> CommunicationEngine::State::run(std::shared_ptr<State> self,
                                                                AccountContext account) {
    const CommunicationPorts& ports = self->ports;
    const auto valid = validate(ports, account.local);
    if (!valid) co_return valid;
    if (!account.link) {
        co_return std::unexpected(EngineError::LocalSetup("communication requires links to other devices"));
    }
    auto phone = account.link->claim_feature(LinkFeature::Phone, false);
    if (!phone) co_return std::unexpected(phone.error());
    std::optional<link::FeatureSubscription> everyday;
    if (ports.telephony_control && account.local.has("telephony.control")) {
        auto claimed = account.link->claim_feature(LinkFeature::Everyday, false);
        if (!claimed) co_return std::unexpected(claimed.error());
        everyday = *std::move(claimed);
    }
    if (self->is_running) co_return std::unexpected(EngineError::LocalSetup("communication already running"));

    self->shared.failure.set(std::nullopt);
    if (self->shared.remembered.account != account.account)
        self->shared.remembered = {.account = account.account};
    const Reset reset(self->shared, self->is_running);
    Session session(ports, self->shared, account);
    auto ended = co_await session.run(*std::move(phone), std::move(everyday));
    co_return std::unexpected(std::move(ended));
}

CommunicationEngine::CommunicationEngine(CommunicationPorts ports)
    : state_(std::make_shared<State>(std::move(ports))) {}

engine::AccountFeature CommunicationEngine::feature() const {
    engine::AccountFeature feature{
        .name = "communication",
        .run = [state = state_](AccountContext account) { return State::run(state, std::move(account)); },
        .battery_alert_winner = [state = state_](const std::vector<DeviceRecord>& devices,
                                                 Timestamp now) -> engine::AlertWinner {
            const model::LiveAlertElection election(state->shared.view.get().presence);
            const auto winner = election.winner(devices, now, "battery.alerts");
            if (!winner) return engine::Nobody();
            return *winner;
        }};
    if (state_->ports.notifications) {  // peers have to learn that they are shared no more
        feature.run_switched_off = [state = state_](AccountContext account) {
            account.local.fields.capabilities.clear();
            return State::run(state, std::move(account));
        };
    }
    return feature;
}

async::WatchReader<CommunicationView> CommunicationEngine::view() const {
    return state_->shared.view.subscribe();
}

async::BroadcastReader<ReceivedCode> CommunicationEngine::codes() const {
    return state_->shared.codes.subscribe();
}

async::WatchReader<std::optional<EngineError>> CommunicationEngine::failure() const {
    return state_->shared.failure.subscribe();
}

WaitingRequests& CommunicationEngine::requests() const {
    return state_->shared.requests;
}

}  // namespace pelisto::communication
