#include "ui-core/device_action.h"

#include "base/json.h"
#include "model/capability_tree.h"
#include "model/device.h"

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <optional>

namespace pelisto::ui_core {

using json::field;
using model::DeviceRecord;
using model::FormFactor;
using model::SyncFeatureModule;

namespace {

enum class ShownFor : std::uint8_t { Any, Handheld, AndroidHandheld, Watch };

struct ActionSpec {
    DeviceAction action;
    SyncFeatureModule module;
    ShownFor shown_for = ShownFor::Any;
    bool works_offline = false;
    const char* title;
    const char* local_subtitle = nullptr;  // none: the action makes no sense on the device itself
    const char* peer_subtitle;
    std::initializer_list<model::KnownCapability> capabilities;  // any one will do; none are needed if empty
};

constexpr ActionSpec kCatalogue[] = {
    {.action = DeviceAction::WatchScreen,
     .module = SyncFeatureModule::ScreenControl,
     .title = "Ekranı izle ve kontrol et",
     .peer_subtitle = "Bu cihazın ekranını görün ve uzaktan yönetin",
     .capabilities = {"screen.source.v1"}},
    {.action = DeviceAction::MirrorScreen,
     .module = SyncFeatureModule::ScreenControl,
     .title = "Ekranımı bu cihaza yansıt",
     .peer_subtitle = "Kendi ekranınızı bu cihazda gösterin",
     .capabilities = {"screen.sink.v1"}},
    {.action = DeviceAction::SendFiles,
     .module = SyncFeatureModule::EverydaySharing,
     .title = "Dosya veya metin gönder",
     .peer_subtitle = "Seçtiğiniz dosyayı ya da metni anında aktarın",
     .capabilities = {"files.receive", "file.transfer.v1"}},
    {.action = DeviceAction::Clipboard,
     .module = SyncFeatureModule::EverydaySharing,
     .works_offline = true,
     .title = "Pano ortaklığı",
     .local_subtitle = "Kopyaladığınız metin diğer cihazlarınızla eşitlenir",
     .peer_subtitle = "Kopyaladığınız metin bu cihazla eşitlenir",
     .capabilities = {"clipboard.send", "clipboard.receive", "clipboard.sync.v1"}},
    {.action = DeviceAction::Ring,
     .module = SyncFeatureModule::EverydaySharing,
     .title = "Cihazı çaldır",
     .peer_subtitle = "Kaybolan cihazı sesiyle bulun",
     .capabilities = {"find.ring", "find.device.v1"}},
    {.action = DeviceAction::CallsAndMessages,
     .module = SyncFeatureModule::Communication,
     .shown_for = ShownFor::Handheld,
     .title = "Arama, SMS ve bildirimler",
     .local_subtitle = "Bu cihazın çağrı ve mesajları diğer cihazlarınızda görünür",
     .peer_subtitle = "Gelen çağrıyı ve mesajları diğer cihazlarınızda görün"},
    {.action = DeviceAction::NotificationsAndCodes,
     .module = SyncFeatureModule::Communication,
     .works_offline = true,
     .title = "Bildirim ve kod aktarımı",
     .local_subtitle = "Bu cihaza gelen doğrulama kodları diğer cihazlarınıza da gider",
     .peer_subtitle = "Doğrulama kodları güvenle bu cihaza da gelir",
     .capabilities = {"wake.push", "settings.sync.v1", "notifications.source", "notifications.sink",
                      "otp.source"}},
    {.action = DeviceAction::BrowseFolders,
     .module = SyncFeatureModule::SharedFolder,
     .title = "Dosyalarına göz at",
     .peer_subtitle = "Bu cihazın paylaştığı klasörleri açın",
     .capabilities = {"folder.host.v1", "folder.share.v1"}},
    {.action = DeviceAction::ShareFolders,
     .module = SyncFeatureModule::SharedFolder,
     .title = "Klasörlerimi paylaş",
     .peer_subtitle = "Seçtiğiniz klasörleri bu cihaz açabilir",
     .capabilities = {"folder.client.saf.v1", "folder.client.fuse.v1", "folder.client.winfsp.v1",
                      "folder.client.cloudfiles.v1", "folder.client.v1"}},
    {.action = DeviceAction::UseCamera,
     .module = SyncFeatureModule::Camera,
     .title = "Kamerasını kullan",
     .peer_subtitle = "Bu cihazın kamerasını webcam gibi kullanın",
     .capabilities = {"camera.source.v1"}},
    {.action = DeviceAction::RouteAudio,
     .module = SyncFeatureModule::Audio,
     .title = "Sesi yönlendir",
     .peer_subtitle = "Sesi bu cihaza taşıyın ya da ondan alın",
     .capabilities = {"audio.capture.v1", "audio.playback.v1", "audio.source.v1", "audio.sink.v1"}},
    {.action = DeviceAction::OpenTerminal,
     .module = SyncFeatureModule::Terminal,
     .title = "Terminal aç",
     .peer_subtitle = "Bu cihazda güvenli bir kabuk oturumu başlatın",
     .capabilities = {"terminal.host.v1"}},
    {.action = DeviceAction::ProximityUnlock,
     .module = SyncFeatureModule::ProximityHid,
     .shown_for = ShownFor::Watch,
     .works_offline = true,
     .title = "Yakındayken kilidi aç",
     .peer_subtitle = "Saat yanınızdayken bu bilgisayarın kilidi açılır"},
    {.action = DeviceAction::BluetoothHid,
     .module = SyncFeatureModule::ProximityHid,
     .shown_for = ShownFor::Handheld,
     .works_offline = true,
     .title = "Klavye ve fare olarak bağlan",
     .peer_subtitle = "Bu bilgisayar cihaza Bluetooth klavye ve fare olur"},
    {.action = DeviceAction::EdgeSwitch,
     .module = SyncFeatureModule::AdvancedTools,
     .title = "Ekran kenarı geçişi",
     .peer_subtitle = "Fare ve klavye ekran kenarından bu cihaza geçer",
     .capabilities = {"input.edge.v1"}},
    {.action = DeviceAction::WirelessDebugging,
     .module = SyncFeatureModule::AdvancedTools,
     .shown_for = ShownFor::AndroidHandheld,
     .works_offline = true,
     .title = "Kablosuz hata ayıklama",
     .local_subtitle = "Bu telefonu bilgisayardan kablosuz kullanıma açın",
     .peer_subtitle = "Uygulamalarını ve ekranını bilgisayardan açın"},
};
static_assert(std::ranges::is_sorted(kCatalogue, std::ranges::less_equal(), &ActionSpec::action) &&
              std::size(kCatalogue) == json_names(DeviceAction()).size());

bool is_shown_for(ShownFor shown_for, const DeviceRecord& device) {
    const FormFactor form = device.fields.form_factor;
    const bool handheld = form == FormFactor::Phone || form == FormFactor::Tablet;
    switch (shown_for) {
        case ShownFor::Any: return true;
        case ShownFor::Handheld: return handheld;
        case ShownFor::AndroidHandheld: return handheld && device.fields.platform == model::Platform::Android;
        case ShownFor::Watch: return form == FormFactor::Watch;
    }
}

const char* title(const ActionSpec& spec, const DeviceRecord& device) {
    const FormFactor form = device.fields.form_factor;
    const bool computer = form == FormFactor::Desktop || form == FormFactor::Laptop;
    return spec.action == DeviceAction::BrowseFolders && computer ? "Klasörlerine göz at" : spec.title;
}

enum class Support : std::uint8_t { None, SwitchedOff, On };

Support support(const ActionSpec& spec, const DeviceRecord& device,
                const model::CapabilityToggleState& toggles) {
    if (spec.capabilities.size() == 0) return Support::On;
    Support support = Support::None;
    for (const model::KnownCapability capability : spec.capabilities) {
        if (!device.has(capability)) continue;
        if (toggles.is_enabled(device.id, capability)) return Support::On;
        support = Support::SwitchedOff;
    }
    return support;
}

}  // namespace

constinit const json::Record ActionView::json_table{"ActionView",
                                                    {
                                                        field<&ActionView::action>("action"),
                                                        field<&ActionView::title>("title"),
                                                        field<&ActionView::subtitle>("subtitle"),
                                                        field<&ActionView::enabled>("enabled"),
                                                    }};

SyncFeatureModule module_of(DeviceAction action) {
    return kCatalogue[static_cast<std::size_t>(action)].module;
}

std::vector<ActionView> device_actions(const DeviceRecord& device, const model::DeviceId& local,
                                       Timestamp now, const DeviceActions& routes,
                                       const model::CapabilityToggleState& toggles) {
    const bool is_local = device.id == local;
    const bool reachable = is_local || device.is_online(now);
    std::vector<ActionView> actions;
    for (const ActionSpec& spec : kCatalogue) {
        const char* subtitle = is_local ? spec.local_subtitle : spec.peer_subtitle;
        if (!subtitle || !routes.contains(spec.action) || !is_shown_for(spec.shown_for, device)) continue;
        const Support supported = support(spec, device, toggles);
        if (supported == Support::None) continue;
        actions.emplace_back(spec.action, title(spec, device), subtitle,
                             supported == Support::On && (reachable || spec.works_offline));
    }
    return actions;
}

}  // namespace pelisto::ui_core
