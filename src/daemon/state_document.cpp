#include "daemon/state_document.h"

#include "ipc/fleet_status.h"

#include <array>
#include <chrono>

namespace pelisto::daemon {
namespace {

using engine::FleetHealth;

constexpr std::array<std::string_view, 3> kFeatureStates{"running", "restarting", "stopped"};

std::string_view status_of(const FleetHealth& fleet) {
    switch (fleet.state) {
        case FleetHealth::Stopped: return "stopped";
        case FleetHealth::SignedOut: return "signed_out";
        case FleetHealth::Connecting:
        case FleetHealth::Running: return "loading";  // until the fleet can be shown
        case FleetHealth::Failed: return "error";
    }
    return "error";
}

// What a person who is not signed in can do about it.
void offer_sign_in(const Observers& observers, json::Value& document) {
    if (!observers.sign_in) {
        document["message"] = "Google istemcisi bu kurulumda yapılandırılmadı.";
        return;
    }
    const SignIn::Status& status = observers.sign_in->get();
    if (std::holds_alternative<SignIn::Running>(status)) {
        document["message"] = "Google oturumunu tarayıcıda tamamlayın.";
        return;
    }
    if (const auto* failed = std::get_if<SignIn::Failed>(&status)) document["message"] = failed->text;
    document["canSignIn"] = true;
}

}  // namespace

json::Value feature_health(const engine::FeatureSupervisor::Health& features) {
    json::Value all{json::Value::Object()};
    for (const auto& [name, health] : features) {
        json::Value& feature = all[name];
        feature["error"] = health.error ? json::Value(health.error->text()) : json::Value();
        feature["restarts"] = health.restarts;
        feature["retryInMs"] =
            health.retry_in
                ? json::Value(std::chrono::duration_cast<std::chrono::milliseconds>(*health.retry_in).count())
                : json::Value();
        feature["state"] = kFeatureStates[static_cast<std::size_t>(health.state)];
    }
    return all;
}

json::Value empty_state_document(std::string_view status, ui_core::ReleaseProfile profile) {
    json::Value document = ipc::fleet_status(status);
    document["edition"] = profile == ui_core::ReleaseProfile::BatteryV1 ? "battery" : "full";
    return document;
}

json::Value state_document(const Observers& observers, const Controller& controller) {
    const Controller::Parts& parts = controller.parts();
    auto features = observers.features.get();
    json::Value document = empty_state_document("error", parts.profile);
    if (parts.capabilities) document["advertised"] = json::write_tree(*parts.capabilities).value();
    if (observers.message) document["message"] = *observers.message;
    if (parts.fleet) {
        // The fleet engine knows better about a feature that both have.
        for (const auto& [name, health] : parts.fleet->features.get())
            features.insert_or_assign(name, health);

        const FleetHealth& fleet = parts.fleet->health.get();
        document["status"] = status_of(fleet);
        if (fleet.error) document["message"] = fleet.error->text();
        if (fleet.state == FleetHealth::SignedOut) offer_sign_in(observers, document);
    }
    document["features"] = feature_health(features);
    return json::write_tree(document).value();  // with its keys in order
}

}  // namespace pelisto::daemon
