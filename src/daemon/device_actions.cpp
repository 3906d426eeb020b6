/*
 * Decides whether an action on a device may start, and turns a refusal into a text a person can
 * read. Sound, screen and camera first have their capabilities checked here against the person's
 * toggles and the fleet, and a failed check returns at once with its own text. Other actions, and
 * these three once they pass, go on to the dispatch of the UI state, whose failure is passed on as
 * text.
 */
#include "daemon/device_actions.h"

#include "model/device.h"
#include "ui-core/intent.h"

#include <algorithm>

namespace pelisto::daemon {

using model::DeviceId;
using model::KnownCapability;
using ui_core::DeviceAction;
using ui_core::FleetSnapshot;

namespace {

using Toggles = model::CapabilityToggleState;

// Both the toggle and the device's own record have to agree: a capability that is announced but
// switched off doesn't count. A revoked device, or one that the snapshot doesn't list, offers
// nothing.
bool offers(const FleetSnapshot& fleet, const Toggles& toggles, const DeviceId& device,
            KnownCapability capability) {
    return toggles.is_enabled(device, capability) &&
           std::ranges::any_of(fleet.devices, [&](const model::DeviceRecord& each) {
               return each.id == device && !each.fields.revoked && each.has(capability);
           });
}

bool can_be_heard(const FleetSnapshot& fleet, const Toggles& toggles, const DeviceId& local,
                  const DeviceId& device) {
    constexpr KnownCapability kCapture = "audio.capture.v1";
    constexpr KnownCapability kPlayback = "audio.playback.v1";
    // Sound travels from the other device to this one, so capture is asked of that one and
    // playback of this one.
    return toggles.is_enabled(device, kCapture) && toggles.is_enabled(local, kPlayback) &&
           std::ranges::any_of(fleet.devices, [&](const model::DeviceRecord& each) {
               return each.id == device && each.has(kCapture);
           });
}

// Whether this device may show what the other one sees.
bool can_be_seen(const FleetSnapshot& fleet, const Toggles& toggles, const DeviceId& local,
                 const DeviceId& device, KnownCapability sink, KnownCapability source) {
    // The picture travels from source to sink, so this device needs the sink and the other one the
    // source; swapping the two arguments would test the opposite direction.
    return device != local && offers(fleet, toggles, local, sink) && offers(fleet, toggles, device, source);
}

}  // namespace

ui_core::DeviceActions action_routes(ui_core::ReleaseProfile profile) {
    // Ring is the only action put forward, whatever the profile.
    return ui_core::filter_routes(profile, {DeviceAction::Ring});
}

Result<void, std::string> validate_device_action(const ui_core::UiState& state, const FleetSnapshot& fleet,
                                                 const ui_core::HostSnapshot& host, const DeviceId& local,
                                                 const DeviceId& device, DeviceAction action, Timestamp now) {
    const Toggles& toggles = state.preferences.toggles;
    constexpr const char* kNotSeen = "Görüntü için gereken cihaz izinleri kapalı.";
    if (action == DeviceAction::RouteAudio && !can_be_heard(fleet, toggles, local, device)) {
        return std::unexpected("Cihaz ses kaynağı olarak kullanılamıyor.");
    }
    if (action == DeviceAction::WatchScreen &&
        !can_be_seen(fleet, toggles, local, device, "screen.sink.v1", "screen.source.v1")) {
        return std::unexpected(kNotSeen);
    }
    if (action == DeviceAction::UseCamera &&
        !can_be_seen(fleet, toggles, local, device, "camera.sink.view.v1", "camera.source.v1")) {
        return std::unexpected(kNotSeen);
    }
    // The value of a successful dispatch is dropped; only a failure matters here.
    const auto outcome = state.dispatch(ui_core::intent::Activate(device, action), fleet, host, local, now);
    if (!outcome) return std::unexpected(outcome.error().text());
    return {};
}

}  // namespace pelisto::daemon
