/*
 * Starts a UiState from a release profile and preferences, and decides whether a page can be
 * opened now.
 */
#include "ui-core/ui_state.h"

#include "ui-core/host_snapshot.h"

#include <utility>
#include <variant>

namespace pelisto::ui_core {

UiState UiState::with_profile(ReleaseProfile profile, Preferences preferences) {
    constrain(profile, preferences);
    return {.preferences = std::move(preferences), .profile = profile};
}

bool UiState::page_available(const Page& page_asked, const HostSnapshot& host) const {
    if (!allows_page(profile, page_asked)) return false;
    if (std::holds_alternative<page::Setup>(page_asked)) return host.setup.has_value();
    if (std::holds_alternative<page::Requests>(page_asked)) return !host.pending_consents.empty();
    const auto* shown = std::get_if<page::Feature>(&page_asked);
    // A page other than Setup, Requests or Feature needs only the profile; a feature needs both
    // its module in the preferences and its page from the host.
    return !shown ||
           (preferences.modules.contains(module_of(shown->feature)) && host.pages.contains(shown->feature));
}

}  // namespace pelisto::ui_core
