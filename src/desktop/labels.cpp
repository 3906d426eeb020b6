#include "desktop/labels.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <functional>

namespace pelisto::desktop {
namespace {

struct CapabilityLabel {
    model::KnownCapability capability;
    std::string_view label;

    constexpr std::string_view text() const { return capability.text; }
};
constexpr CapabilityLabel kCapabilities[] = {
    {"audio.capture.v1", "Sistem sesini paylaşma"},
    {"audio.headset.switch.v1", "Kulaklık kaynak geçişi"},
    {"audio.playback.v1", "Paylaşılan sesi oynatma"},
    {"battery.accessories", "Aksesuar pili"},
    {"battery.alerts", "Pil uyarıları"},
    {model::kBatteryReport, "Pil durumu"},
    {"camera.audio.v1", "Mikrofon paylaşımı"},
    {"camera.effects.v1", "Kamera efektleri"},
    {"camera.sink.pipewire.v1", "PipeWire kamera"},
    {"camera.sink.v4l2.v1", "V4L2 kamera"},
    {"camera.sink.view.v1", "Kamerayı görüntüleme"},
    {"camera.source.v1", "Kamera paylaşımı"},
    {"clipboard.files.receive.v1", "Panoya dosya alma"},
    {"clipboard.files.send.v1", "Panodan dosya gönderme"},
    {"clipboard.receive", "Pano alma"},
    {"clipboard.send", "Pano gönderme"},
    {"continue.open", "Diğer cihazda devam etme"},
    {"drag.landing.v1", "Bırakılan dosyaları alma"},
    {"drag.origin.v1", "Sürükleyerek dosya gönderme"},
    {"files.receive", "Dosya alma"},
    {"files.set.v1", "Dosya grupları"},
    {"find.leftbehind.v1", "Geride bırakma uyarısı"},
    {"find.location.v1", "Cihaz konumu"},
    {"find.ring", "Cihazı çaldırma"},
    {"folder.client.cloudfiles.v1", "Windows eşitlenen dosyalar"},
    {"folder.client.fuse.v1", "Linux dosya yöneticisi"},
    {"folder.client.saf.v1", "Android dosya yöneticisi"},
    {"folder.client.winfsp.v1", "Windows dosya yöneticisi"},
    {"folder.host.v1", "Klasör paylaşma"},
    {"input.capture.v1", "Klavye ve fare paylaşımı"},
    {"input.desktop.v1", "Masaüstü giriş denetimi"},
    {"input.dictation.v1", "Dikte"},
    {"input.edge.v1", "Ekran kenarından geçiş"},
    {"input.gesture.receive.v1", "Hareketleri alma"},
    {"input.gesture.send.v1", "Hareketleri aktarma"},
    {"input.hid.device.v1", "Bluetooth giriş cihazı"},
    {"input.hid.host.v1", "Bluetooth giriş alıcısı"},
    {"input.inject.v1", "Uzaktan kontrol"},
    {"input.multitouch.v1", "Çoklu dokunma"},
    {"input.presentation.v1", "Sunum kumandası"},
    {"input.stylus.v1", "Kalem"},
    {"input.tablet.hid.v1", "Tablet giriş aygıtı"},
    {"input.touchpad.v1", "Dokunmatik yüzey"},
    {"input.viewer.v1", "İzleyici giriş denetimi"},
    {"link.lan.v1", "Yerel ağ bağlantısı"},
    {model::kPeerLink, "Cihazlar arası bağlantı"},
    {"lock.prover.v1", "Yakınlık doğrulama"},
    {"lock.target.pam.v1", "Linux oturum kilidi"},
    {"lock.target.trustagent.v1", "Android güven aracısı"},
    {"lock.target.v1", "Yakınlık kilidi"},
    {"media.control", "Medya kumandası"},
    {"media.recent.v1", "Son fotoğraf ve videolar"},
    {"media.source", "Medya paylaşımı"},
    {"mms.sink.v1", "MMS yanıtlama"},
    {"mms.source.v1", "MMS paylaşımı"},
    {"notifications.progress.v1", "Bildirim ilerlemesi"},
    {"notifications.sink", "Bildirim alma"},
    {"notifications.source", "Bildirim paylaşımı"},
    {"otp.source", "Doğrulama kodları"},
    {"presence.live", "Çevrimiçi durum"},
    {"remote.control.v1", "Uzaktan kontrole açık"},
    {"remote.viewer.v1", "Uzaktan kontrol etme"},
    {"screen.sink.v1", "Ekran görüntüleme"},
    {"screen.source.v1", "Ekran paylaşımı"},
    {"screen.virtual.v1", "İkinci ekran"},
    {"screen.window.group.v1", "Pencere grupları"},
    {"screen.window.v1", "Pencere paylaşımı"},
    {"settings.sync.v1", "Ayar eşitleme"},
    {"sms.sink", "SMS yanıtlama"},
    {"sms.source", "SMS paylaşımı"},
    {"system.actions.v1", "Sistem eylemleri"},
    {"system.commands.v1", "Özel sistem komutları"},
    {"tabs.handoff.v1", "Sekme devri"},
    {"telephony.contacts.v1", "Kişiler"},
    {"telephony.control", "Arama yönetimi"},
    {"telephony.dial.v1", "Arama başlatma"},
    {"telephony.history.v1", "Arama geçmişi"},
    {"telephony.source", "Telefon aramaları"},
    {"telephony.status.v1", "Telefon şebeke durumu"},
    {"terminal.client.v1", "Uzak terminal istemcisi"},
    {"terminal.host.v1", "Uzak terminal paylaşımı"},
    {"wake.push", "Bildirimle uyandırma"},
};
static_assert(std::ranges::is_sorted(kCapabilities, std::ranges::less_equal(), &CapabilityLabel::text));

constexpr std::array<std::string_view, 7> kCategories = {
    "Bağlantı", "Pil", "İletişim", "Paylaşım ve klasör", "Ekran ve giriş", "Medya ve kamera", "Sistem",
};
static_assert(kCategories.size() == json_names(model::CapabilityCategory()).size());

constexpr std::array<std::string_view, 11> kFeatures = {
    "Uzak ekran, pencereler ve giriş",
    "Pano, fotoğraflar ve medya",
    "Arama, SMS ve kişiler",
    "Paylaşılan klasörler",
    "Kamera ve mikrofon",
    "Ses yönlendirme",
    "Uzak terminal",
    "Yakınlık kilidi",
    "Bluetooth klavye ve fare",
    "Ekran kenarları ve giriş paylaşımı",
    "Kablosuz hata ayıklama",
};
static_assert(kFeatures.size() == json_names(ui_core::FeaturePage()).size());

}  // namespace

std::string capability_name(const model::Capability& capability) {
    const std::string_view text = capability.text();
    const auto* found = std::ranges::lower_bound(kCapabilities, text, {}, &CapabilityLabel::text);
    return std::string(found != std::end(kCapabilities) && found->text() == text ? found->label : text);
}

std::string_view category_name(model::CapabilityCategory category) {
    return kCategories[static_cast<std::size_t>(category)];
}

std::string_view feature_title(ui_core::FeaturePage page) {
    return kFeatures[static_cast<std::size_t>(page)];
}

}  // namespace pelisto::desktop
