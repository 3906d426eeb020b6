#include "model/modules.h"

namespace pelisto::model {

ModuleSet modules(SyncModulePreset preset) {
    using enum SyncFeatureModule;
    switch (preset) {
        case SyncModulePreset::Minimal: return {};
        case SyncModulePreset::ScreenAndBattery: return {ScreenControl};
        case SyncModulePreset::Daily: return {ScreenControl, EverydaySharing, Communication};
        case SyncModulePreset::Full:
            return {ScreenControl, EverydaySharing, Communication, SharedFolder, Camera,
                    Audio,         Terminal,        ProximityHid,  AdvancedTools};
    }
}

}  // namespace pelisto::model
