#pragma once

#include "model/capability.h"
#include "ui-core/feature_page.h"

#include <string>
#include <string_view>

// What people read in place of identifiers.
namespace pelisto::desktop {

// The capability's own text if this version has no name for it.
std::string capability_name(const model::Capability& capability);

std::string_view category_name(model::CapabilityCategory category);

// The heading of a page; the links to it have shorter titles.
std::string_view feature_title(ui_core::FeaturePage page);

// What happens to another device that is removed from the account.
inline constexpr const char* kRemovalOfAnother =
    "Bu cihazın hesaba erişimi kalıcı olarak iptal edilecek. Tekrar kullanmak için o cihazda kurulum "
    "verilerini silip yeniden kurun ve oturum açın.";

}  // namespace pelisto::desktop
