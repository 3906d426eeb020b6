/*
 * Builds what the settings show of modules, pages and presets out of three constant tables.
 * settings() walks the modules and has chips() gather the offered pages of those that are on,
 * while profiles() compares the enabled set with the set of each preset. module_of() and
 * module_title() index their tables by enumerator value, so the order of the rows is part of their
 * logic as well as the order of the lists. The functions keep no state, and the json::Record
 * tables name the keys under which the results are serialised.
 */
#include "ui-core/feature_page.h"

#include "base/json.h"

#include <algorithm>
#include <functional>
#include <iterator>

namespace pelisto::ui_core {

using json::field;
using model::SyncFeatureModule;
using model::SyncModulePreset;

namespace {

struct PageTexts {
    FeaturePage page;
    SyncFeatureModule module;
    const char* title;
};
// Two pages can name the same module: Proximity and BluetoothHid both belong to ProximityHid,
// Edges and WirelessDebugging both to AdvancedTools. The rows must follow the order of
// FeaturePage, because module_of() finds them by position.
constexpr PageTexts kPages[] = {
    {FeaturePage::Screen, SyncFeatureModule::ScreenControl, "Ekran & Kontrol"},
    {FeaturePage::Everyday, SyncFeatureModule::EverydaySharing, "Pano & Dosya"},
    {FeaturePage::Communication, SyncFeatureModule::Communication, "Arama & Bildirim"},
    {FeaturePage::Folder, SyncFeatureModule::SharedFolder, "Paylaşılan Klasör"},
    {FeaturePage::Camera, SyncFeatureModule::Camera, "Kamera"},
    {FeaturePage::Audio, SyncFeatureModule::Audio, "Ses"},
    {FeaturePage::Terminal, SyncFeatureModule::Terminal, "Terminal"},
    {FeaturePage::Proximity, SyncFeatureModule::ProximityHid, "Yakınlık kilidi"},
    {FeaturePage::BluetoothHid, SyncFeatureModule::ProximityHid, "Bluetooth klavye ve fare"},
    {FeaturePage::Edges, SyncFeatureModule::AdvancedTools, "Ekran kenarları"},
    {FeaturePage::WirelessDebugging, SyncFeatureModule::AdvancedTools, "Kablosuz hata ayıklama"},
};
// With less_equal as the comparison, equal neighbours count as unsorted, so the pages must
// strictly ascend. As the enumerators run from 0 without gaps and there is a row for each name,
// page n is then in row n. A page added with its name but without a row, or a row out of place,
// stops the build.
static_assert(std::ranges::is_sorted(kPages, std::ranges::less_equal(), &PageTexts::page) &&
              std::size(kPages) == json_names(FeaturePage()).size());

struct ModuleTexts {
    SyncFeatureModule module;
    const char* title;
    const char* subtitle;
};
constexpr ModuleTexts kModules[] = {
    {SyncFeatureModule::ScreenControl, "Ekran & Kontrol", "Ekranı izleme, uzaktan kontrol ve yansıtma"},
    {SyncFeatureModule::EverydaySharing, "Pano & Dosya",
     "Evrensel pano, dosya ve metin gönderme, cihazı bulma"},
    {SyncFeatureModule::Communication, "Arama & Bildirim",
     "Gelen çağrı, SMS yanıtı, bildirim ve doğrulama kodu"},
    {SyncFeatureModule::SharedFolder, "Paylaşılan Klasör", "Cihazlar arası canlı klasör paylaşımı"},
    {SyncFeatureModule::Camera, "Kamera", "Başka cihazın kamerasını webcam gibi kullanma"},
    {SyncFeatureModule::Audio, "Ses", "Cihazlar arası düşük gecikmeli ses aktarımı"},
    {SyncFeatureModule::Terminal, "Terminal", "Güvenli uzak kabuk oturumu"},
    {SyncFeatureModule::ProximityHid, "Yakınlık & Klavye",
     "Saat yakınken kilit açma, Bluetooth klavye ve fare"},
    {SyncFeatureModule::AdvancedTools, "Gelişmiş Araçlar", "Ekran kenarı geçişi ve kablosuz hata ayıklama"},
};
// The same guard for module_title(): a repeated, misplaced or missing row would shift the index
// and give a module the title of another.
static_assert(std::ranges::is_sorted(kModules, std::ranges::less_equal(), &ModuleTexts::module) &&
              std::size(kModules) == json_names(SyncFeatureModule()).size());

struct PresetTexts {
    SyncModulePreset preset;
    const char* title;
};
// These rows are walked and not indexed, so their order matters just for the list, and no
// assertion ties them to the enum. A new preset needs a row here to appear in profiles().
constexpr PresetTexts kPresets[] = {
    {SyncModulePreset::Minimal, "Yalnız pil"},
    {SyncModulePreset::ScreenAndBattery, "Pil & ekran"},
    {SyncModulePreset::Daily, "Günlük"},
    {SyncModulePreset::Full, "Tümü"},
};

// Goes through the whole table, since the pages of a module are not found by index and there may
// be several. ProximityHid gives two chips if both its pages are offered, one if one is, and an
// empty list otherwise.
std::vector<PageChip> chips(SyncFeatureModule module, const FeaturePages& offered) {
    std::vector<PageChip> chips;
    for (const PageTexts& texts : kPages) {
        if (texts.module == module && offered.contains(texts.page)) {
            chips.emplace_back(texts.page, texts.title);
        }
    }
    return chips;
}

}  // namespace

// As constinit forbids initialisation at run time, the table is ready before any dynamic
// initialiser could use it. The quoted names are the keys in the JSON, so changing one changes the
// format.
constinit const json::Record PageChip::json_table{"PageChip",
                                                  {
                                                      field<&PageChip::page>("page"),
                                                      field<&PageChip::title>("title"),
                                                  }};

constinit const json::Record SettingsModule::json_table{"SettingsModule",
                                                        {
                                                            field<&SettingsModule::module>("module"),
                                                            field<&SettingsModule::title>("title"),
                                                            field<&SettingsModule::subtitle>("subtitle"),
                                                            field<&SettingsModule::enabled>("enabled"),
                                                            field<&SettingsModule::pages>("pages"),
                                                        }};

constinit const json::Record ProfileChip::json_table{"ProfileChip",
                                                     {
                                                         field<&ProfileChip::preset>("preset"),
                                                         field<&ProfileChip::title>("title"),
                                                         field<&ProfileChip::selected>("selected"),
                                                     }};

// The page must be a declared enumerator, as the index is not checked. BluetoothHid, for example,
// has the value 8 and so reads the ninth row, which names ProximityHid.
SyncFeatureModule module_of(FeaturePage page) {
    return kPages[static_cast<std::size_t>(page)].module;
}

// The view points to a string literal, so it stays valid as long as the program runs.
std::string_view module_title(SyncFeatureModule module) {
    return kModules[static_cast<std::size_t>(module)].title;
}

std::vector<SettingsModule> settings(const model::ModuleSet& enabled, const FeaturePages& offered) {
    std::vector<SettingsModule> list;
    for (const auto& [module, title, subtitle] : kModules) {
        const bool on = enabled.contains(module);
        // A module that is off gets no pages even if the host offers them. One that is on can have
        // none too, if the host offers none of its pages, so read the state from enabled and not
        // from an empty list.
        list.emplace_back(module, title, subtitle, on, on ? chips(module, offered) : std::vector<PageChip>());
    }
    return list;
}

std::vector<ProfileChip> profiles(const model::ModuleSet& enabled) {
    std::vector<ProfileChip> list;
    for (const auto& [preset, title] : kPresets) {
        // Compares whole sets, so one module more or less than the preset leaves it unselected. A
        // set that fits no preset selects nothing.
        list.emplace_back(preset, title, model::modules(preset) == enabled);
    }
    return list;
}

}  // namespace pelisto::ui_core
