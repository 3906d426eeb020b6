#include "ui-core/device_action.h"

#include "model/capability_tree.h"
#include "model/device.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::device_id;
using model::DeviceFields;
using model::FormFactor;
using model::Platform;

constexpr model::KnownCapability kScreenSource = "screen.source.v1";
constexpr model::KnownCapability kFilesReceive = "files.receive";
constexpr model::KnownCapability kWakePush = "wake.push";
constexpr model::KnownCapability kClipboardSend = "clipboard.send";
constexpr model::KnownCapability kClipboardSync = "clipboard.sync.v1";
constexpr model::KnownCapability kFolderHost = "folder.host.v1";
constexpr Timestamp kNow = *Timestamp::from_unix(1'000'000);

DeviceActions all_actions() {
    DeviceActions actions;
    for (std::size_t i = 0; i < json_names(DeviceAction()).size(); ++i) {
        actions.insert(static_cast<DeviceAction>(i));
    }
    return actions;
}

// The actions of device 1 as another device shows them, or as it shows them itself; those that can't be
// started in brackets.
std::string actions(const DeviceFields& fields, int local = 2,
                    const model::CapabilityToggleState& toggles = {},
                    const DeviceActions& routes = all_actions()) {
    std::string text;
    for (const ActionView& view :
         device_actions({device_id(1), fields}, device_id(local), kNow, routes, toggles)) {
        const auto name = std::string(json_names(view.action)[static_cast<std::size_t>(view.action)]);
        text += (text.empty() ? "" : " ") + (view.enabled ? name : "(" + name + ")");
    }
    return text;
}

TEST(DeviceActions, DependOnWhatTheDeviceIsAndCanDo) {
    DeviceFields phone{.platform = Platform::Android,
                       .form_factor = FormFactor::Phone,
                       .capabilities = {kScreenSource, kFilesReceive, kWakePush},
                       .last_seen_at = kNow};
    EXPECT_EQ(actions(phone),
              "watch_screen send_files calls_and_messages notifications_and_codes bluetooth_hid "
              "wireless_debugging");
    EXPECT_EQ(actions(phone, 1), "calls_and_messages notifications_and_codes wireless_debugging");
    EXPECT_EQ(actions(phone, 2, {}, {DeviceAction::SendFiles, DeviceAction::Ring}), "send_files");

    phone.last_seen_at = kNow - model::kOnlineWindow - Duration(1);
    EXPECT_EQ(actions(phone),
              "(watch_screen) (send_files) (calls_and_messages) notifications_and_codes bluetooth_hid "
              "wireless_debugging");
    EXPECT_EQ(actions(phone, 1), "calls_and_messages notifications_and_codes wireless_debugging");

    EXPECT_EQ(actions({.platform = Platform::Linux, .form_factor = FormFactor::Tablet, .last_seen_at = kNow}),
              "calls_and_messages bluetooth_hid");
    EXPECT_EQ(actions({.platform = Platform::WearOs, .form_factor = FormFactor::Watch}), "proximity_unlock");
    EXPECT_EQ(actions({.form_factor = FormFactor::Laptop}), "");
}

TEST(DeviceActions, NeedOneCapabilityThatIsOn) {
    const DeviceFields desktop{.form_factor = FormFactor::Desktop,
                               .capabilities = {kClipboardSend, kClipboardSync},
                               .last_seen_at = kNow};
    EXPECT_EQ(actions(desktop, 2, {{{device_id(1), {kClipboardSend}}}}), "clipboard");
    EXPECT_EQ(actions(desktop, 2, {{{device_id(1), {kClipboardSend, kClipboardSync}}}}), "(clipboard)");
    EXPECT_EQ(actions(desktop, 2, {{{device_id(2), {kClipboardSend, kClipboardSync}}}}), "clipboard");
}

TEST(DeviceActions, SpeakOfTheDeviceAtHand) {
    const auto folders = [](FormFactor form) {
        const model::DeviceRecord device{device_id(1), {.form_factor = form, .capabilities = {kFolderHost}}};
        return device_actions(device, device_id(2), kNow, {DeviceAction::BrowseFolders}, {}).at(0).title;
    };
    EXPECT_EQ(folders(FormFactor::Laptop), "Klasörlerine göz at");
    EXPECT_EQ(folders(FormFactor::Phone), "Dosyalarına göz at");

    const model::DeviceRecord device{device_id(1), {.capabilities = {kClipboardSend}}};
    const auto subtitle = [&](int local) {
        return device_actions(device, device_id(local), kNow, {DeviceAction::Clipboard}, {}).at(0).subtitle;
    };
    EXPECT_EQ(subtitle(1), "Kopyaladığınız metin diğer cihazlarınızla eşitlenir");
    EXPECT_EQ(subtitle(2), "Kopyaladığınız metin bu cihazla eşitlenir");
}

}  // namespace
}  // namespace pelisto::ui_core
