/*
 * Sets up a fleet, the host that shows it and the state of its interface, so that a test can act
 * on them. A test changes the public members as it needs, sends intents through `accept` or
 * `refuse`, and reads the result with `view`. These three pass the same fleet, host, device and
 * time to the state, so a change to a member counts from the next call on.
 */
#pragma once

#include "model/ids_testing.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/ui_state.h"
#include "ui-core/view_state.h"

#include <chrono>
#include <optional>
#include <string>

#include <gtest/gtest.h>

// A small fleet as one of its devices shows it, for tests of what a person sees and does.
namespace pelisto::ui_core {

inline constexpr model::KnownCapability kEdges = "input.edge.v1";
inline constexpr model::KnownCapability kSendsPointer = "input.capture.v1";
inline constexpr model::KnownCapability kTakesPointer = "input.inject.v1";
inline constexpr model::KnownCapability kTerminal = "terminal.host.v1";

struct Household {
    const model::DeviceId desk = model::device_id(1);  // shows the interface; left of the laptop
    const model::DeviceId laptop = model::device_id(2);
    const model::DeviceId phone = model::device_id(3);  // not placed
    const model::DeviceId watch = model::device_id(4);
    const model::DeviceId stranger = model::device_id(9);  // was put out of the fleet
    const model::SourceId mouse = model::accessory_id(1);
    // Made from `laptop`, so it must stay declared below it: members are initialised in the order
    // of declaration.
    const model::SourceId own_battery = model::SourceId::for_device(laptop);

    // A fixed time, so results do not depend on the clock. A test may move it on; the times stored
    // in the fleet then stay behind.
    Timestamp now = *Timestamp::parse("2026-01-02T03:04:05Z");
    FleetSnapshot fleet;
    HostSnapshot host;
    UiState state;

    explicit Household(ReleaseProfile profile = ReleaseProfile::Full)
        : state(UiState::with_profile(profile, {})) {
        using enum model::FormFactor;
        const model::CapabilitySet computer{kEdges, kSendsPointer, kTakesPointer, kTerminal};
        add(desk, "Masa", Desktop, computer);
        add(laptop, "Dizüstü", Laptop, computer);
        add(phone, "Telefon", Phone, {});
        add(watch, "Saat", Watch, {});
        add(stranger, "Yabancı", Laptop, computer);
        // Means the device added last, so it must directly follow the stranger's `add`.
        fleet.devices.back().fields.revoked = true;
        fleet.batteries = {
            {mouse, battery("Fare", model::SourceKind::Accessory)},
            {own_battery, battery("Dizüstü", model::SourceKind::Self)},
        };
        // Neighbouring cells in one row, so the desk's right edge meets the laptop.
        fleet.arrangement.tiles = {{desk, {0, 0}}, {laptop, {1, 0}}};

        host.width_dp = 1200;
        host.height_dp = 800;
        host.graph_width_px = 1000;
        host.routes = {DeviceAction::OpenTerminal, DeviceAction::EdgeSwitch};
        host.pages = {FeaturePage::Terminal, FeaturePage::Camera};
        host.setup = {{SetupStep::Bluetooth, false}, {SetupStep::Location, false}};
        host.pending_consents = {
            {"7", laptop, "Dizüstü", model::SyncFeatureModule::Terminal, "kabuk", false}};
        // The laptop is not trusted, but that can be changed; the phone has the initial values.
        host.peer_trust = {{laptop, {.trusted = false, .editable = true}}, {phone, {}}};
        host.edge_enabled = true;
    }

    ViewState view() const {
        auto view = state.view(fleet, host, desk, now);
        // An error fails the test but does not end it; the caller goes on with an empty view.
        if (view) return std::move(*view);
        ADD_FAILURE() << view.error().text();
        return {};
    }

    // What follows from an intent that is accepted.
    std::optional<Effect> accept(Intent intent) {
        auto outcome = state.dispatch(std::move(intent), fleet, host, desk, now);
        if (!outcome) {
            ADD_FAILURE() << outcome.error().text();
            return std::nullopt;
        }
        // Only the state moves on. The effect is handed back and not applied to `fleet` or `host`,
        // so a test that needs its result must make that change itself.
        state = std::move(outcome->state);
        return std::move(outcome->effect);
    }

    // Why an intent is refused; empty if it is not.
    std::string refuse(Intent intent) const {
        // The outcome is dropped even if the intent is accepted, so the state stays as it was.
        const auto outcome = state.dispatch(std::move(intent), fleet, host, desk, now);
        return outcome ? "" : outcome.error().text();
    }

private:
    void add(const model::DeviceId& id, std::string name, model::FormFactor form,
             model::CapabilitySet capabilities) {
        // Added for each device, so the phone and the watch have this capability although they are
        // given an empty set.
        capabilities.insert(model::kBatteryReport);
        fleet.devices.push_back({id,
                                 {.name = std::move(name),
                                  .platform = model::Platform::Linux,
                                  .form_factor = form,
                                  .capabilities = std::move(capabilities),
                                  .last_seen_at = now}});
    }

    // The laptop reports them all, its own battery as well as the mouse's.
    model::BatteryFields battery(std::string name, model::SourceKind kind) const {
        return {.reporter = laptop,
                .kind = kind,
                .accessory_type = model::AccessoryType::Earbuds,
                .name = std::move(name),
                .components = {{.level_percent = 40}},
                .observed_at = now};
    }
};

}  // namespace pelisto::ui_core
