#include "model/capability.h"

#include <algorithm>
#include <array>

namespace pelisto::model {
namespace {

struct Categorised {
    KnownCapability capability;
    CapabilityCategory category;
};

constexpr auto kCategories = [] {
    using enum CapabilityCategory;
    auto table = std::to_array<Categorised>({
        {kPeerLink, Connection},
        {"link.lan.v1", Connection},
        {"presence.live", Connection},
        {"wake.push", Connection},
        {"battery.accessories", Battery},
        {"battery.alerts", Battery},
        {kBatteryReport, Battery},
        {"mms.sink.v1", Communication},
        {"mms.source.v1", Communication},
        {"notifications.progress.v1", Communication},
        {"notifications.sink", Communication},
        {"notifications.source", Communication},
        {"otp.source", Communication},
        {"sms.sink", Communication},
        {"sms.source", Communication},
        {"telephony.contacts.v1", Communication},
        {"telephony.control", Communication},
        {"telephony.dial.v1", Communication},
        {"telephony.history.v1", Communication},
        {"telephony.source", Communication},
        {"telephony.status.v1", Communication},
        {"clipboard.files.receive.v1", SharingAndFiles},
        {"clipboard.files.send.v1", SharingAndFiles},
        {"clipboard.receive", SharingAndFiles},
        {"clipboard.send", SharingAndFiles},
        {"continue.open", SharingAndFiles},
        {"drag.landing.v1", SharingAndFiles},
        {"drag.origin.v1", SharingAndFiles},
        {"files.receive", SharingAndFiles},
        {"files.set.v1", SharingAndFiles},
        {"folder.client.cloudfiles.v1", SharingAndFiles},
        {"folder.client.fuse.v1", SharingAndFiles},
        {"folder.client.saf.v1", SharingAndFiles},
        {"folder.client.winfsp.v1", SharingAndFiles},
        {"folder.host.v1", SharingAndFiles},
        {"media.recent.v1", SharingAndFiles},
        {"tabs.handoff.v1", SharingAndFiles},
        {"input.capture.v1", ScreenAndInput},
        {"input.desktop.v1", ScreenAndInput},
        {"input.dictation.v1", ScreenAndInput},
        {"input.edge.v1", ScreenAndInput},
        {"input.gesture.receive.v1", ScreenAndInput},
        {"input.gesture.send.v1", ScreenAndInput},
        {"input.hid.device.v1", ScreenAndInput},
        {"input.hid.host.v1", ScreenAndInput},
        {"input.inject.v1", ScreenAndInput},
        {"input.multitouch.v1", ScreenAndInput},
        {"input.presentation.v1", ScreenAndInput},
        {"input.stylus.v1", ScreenAndInput},
        {"input.tablet.hid.v1", ScreenAndInput},
        {"input.touchpad.v1", ScreenAndInput},
        {"input.viewer.v1", ScreenAndInput},
        {"remote.control.v1", ScreenAndInput},
        {"remote.viewer.v1", ScreenAndInput},
        {"screen.sink.v1", ScreenAndInput},
        {"screen.source.v1", ScreenAndInput},
        {"screen.virtual.v1", ScreenAndInput},
        {"screen.window.group.v1", ScreenAndInput},
        {"screen.window.v1", ScreenAndInput},
        {"audio.capture.v1", MediaAndCamera},
        {"audio.headset.switch.v1", MediaAndCamera},
        {"audio.playback.v1", MediaAndCamera},
        {"camera.audio.v1", MediaAndCamera},
        {"camera.effects.v1", MediaAndCamera},
        {"camera.sink.pipewire.v1", MediaAndCamera},
        {"camera.sink.v4l2.v1", MediaAndCamera},
        {"camera.sink.view.v1", MediaAndCamera},
        {"camera.source.v1", MediaAndCamera},
        {"media.control", MediaAndCamera},
        {"media.source", MediaAndCamera},
        {"find.leftbehind.v1", SecurityAndSystem},
        {"find.location.v1", SecurityAndSystem},
        {"find.ring", SecurityAndSystem},
        {"lock.prover.v1", SecurityAndSystem},
        {"lock.target.pam.v1", SecurityAndSystem},
        {"lock.target.trustagent.v1", SecurityAndSystem},
        {"lock.target.v1", SecurityAndSystem},
        {"settings.sync.v1", SecurityAndSystem},
        {"system.actions.v1", SecurityAndSystem},
        {"system.commands.v1", SecurityAndSystem},
        {"terminal.client.v1", SecurityAndSystem},
        {"terminal.host.v1", SecurityAndSystem},
    });
    std::ranges::sort(table, {}, [](const Categorised& entry) { return entry.capability.text; });
    return table;
}();
static_assert(kCategories.size() == 82);

}  // namespace

Result<Capability, ValidationError> Capability::parse(std::string_view text) {
    if (!is_capability_text(text)) return std::unexpected(ValidationError("capability id"));
    return Capability(text);
}

std::optional<CapabilityCategory> Capability::category() const {
    const auto text = [](const Categorised& entry) { return entry.capability.text; };
    const auto found = std::ranges::lower_bound(kCategories, std::string_view(text_), {}, text);
    if (found == kCategories.end() || found->capability.text != text_) return std::nullopt;
    return found->category;
}

}  // namespace pelisto::model
