#include "ui-core/coming_soon.h"

#include "base/json.h"

#include <initializer_list>

namespace pelisto::ui_core {

using json::field;

namespace {

constexpr const char* kMedia = "Medya";
constexpr const char* kScreenAndInput = "Ekran ve giriş";
constexpr const char* kHeadsetSwitch = "Kulaklık kaynak anahtarlama";
constexpr const char* kSharedInput = "Ortak klavye, fare ve dokunmatik yüzey";

struct Category {
    const char* name;
    std::initializer_list<const char*> titles;
};
constexpr Category kCategories[] = {
    {"İletişim",
     {"Çağrılar ve kişiler", "SMS, MMS ve doğrulama kodları", "Bildirim eşitleme",
      "Rahatsız Etmeyin eşitleme"}},
    {"Paylaşım",
     {"Evrensel pano", "Dosya gönderme ve kenardan sürükleme", "Paylaşılan klasörler",
      "Son fotoğraflar ve ekran görüntüleri", "Açık sayfa, sekme ve dosya devri"}},
    {kScreenAndInput,
     {"İkinci ekran, kalem ve dokunma", kSharedInput, "Ekran ve uzak uygulama pencereleri", "Uzaktan kontrol",
      "Sunum kumandası ve dikte"}},
    {kMedia,
     {"Medya kontrolü", "Sistem ve medya sesi paylaşımı", "Kablosuz kamera ve efektler", "Mikrofon paylaşımı",
      kHeadsetSwitch}},
    {"Güvenlik ve sistem",
     {"Cihazı bulma ve son konum", "Geride bırakma uyarısı", "Saatle kilit açma", "Uzak terminal",
      "Uzak komutlar", "Ortak ayarlar"}},
    {"Bağlantı", {"İnternetsiz mod", "Sinyal ve ağ durumu"}},
};

}  // namespace

constinit const json::Record ComingSoon::json_table{"ComingSoon",
                                                    {
                                                        field<&ComingSoon::title>("title"),
                                                        field<&ComingSoon::category>("category"),
                                                        field<&ComingSoon::coming_soon>("coming_soon"),
                                                    }};

std::vector<ComingSoon> coming_soon(ReleaseProfile profile) {
    if (profile == ReleaseProfile::Full) return {};
    std::vector<ComingSoon> list;
    for (const Category& category : kCategories) {
        for (const char* title : category.titles) list.emplace_back(title, category.name);
    }
    return list;
}

std::vector<ComingSoon> accessory_coming_soon(ReleaseProfile profile, DeviceIcon accessory) {
    if (profile == ReleaseProfile::Full) return {};
    switch (accessory) {
        case DeviceIcon::Headphones:
        case DeviceIcon::Earbuds: return {{kHeadsetSwitch, kMedia}};
        case DeviceIcon::Mouse:
        case DeviceIcon::Keyboard: return {{kSharedInput, kScreenAndInput}};
        default: return {};
    }
}

}  // namespace pelisto::ui_core
