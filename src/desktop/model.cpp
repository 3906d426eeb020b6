/*
 * Holds the daemon's last snapshot beside the person's own state, and answers from both what is
 * shown and allowed. The view, the page and dispatch see the host through one filter that drops
 * late requests, so for the same moment they agree. Dispatch changes nothing here: the caller puts
 * the new state in place, or first has the command done. The clicks on requests depend on a list
 * that is renewed just by follow_consents, so that must run before takes_clicks can be right.
 */
#include "desktop/model.h"

#include <algorithm>
#include <utility>
#include <variant>

namespace pelisto::desktop {

using ipc::DesktopSetupStep;
using ipc::FeatureScreen;
using model::SyncFeatureModule;
using ui_core::FleetLayout;
using ui_core::UiState;

namespace {

// How long a request must have lain in its place before it takes clicks.
constexpr Duration kTimeToSee = std::chrono::milliseconds(500);

// By the width alone, unlike the layout that the daemon publishes for others.
FleetLayout layout_for(WindowSize window) {
    // The bounds belong to the wider layout: 719 is a list, 720 two panes, 1200 a grid.
    if (window.width < 720) return FleetLayout::List;
    return window.width < 1200 ? FleetLayout::TwoPane : FleetLayout::Grid;
}

bool is_needed(DesktopSetupStep step, const model::ModuleSet& enabled) {
    // Autostart doesn't depend on modules; Bluetooth and Pam share one.
    switch (step) {
        case DesktopSetupStep::Autostart: return true;
        case DesktopSetupStep::FileManagerBookmarks: return enabled.contains(SyncFeatureModule::SharedFolder);
        case DesktopSetupStep::SshConfiguration: return enabled.contains(SyncFeatureModule::Terminal);
        case DesktopSetupStep::HyprlandPortal: return enabled.contains(SyncFeatureModule::ScreenControl);
        case DesktopSetupStep::Bluetooth:
        case DesktopSetupStep::Pam: return enabled.contains(SyncFeatureModule::ProximityHid);
    }
}

// Looks at the actions of a section and of its rows. Whole actions are compared, so the same id
// with other inputs doesn't match.
bool holds(const FeatureScreen& screen, const ipc::FeatureAction& action) {
    const auto has = [&](const auto& part) { return std::ranges::count(part.actions, action) > 0; };
    return std::ranges::any_of(screen.sections, [&](const ipc::FeatureSection& section) {
        return has(section) || std::ranges::any_of(section.rows, has);
    });
}

const FeatureScreen* screen_of(const ipc::DesktopSnapshot& snapshot, const ipc::ActionScope& scope) {
    if (const auto* feature = std::get_if<ipc::action_scope::Feature>(&scope)) {
        const auto found = snapshot.features.find(feature->page);
        return found == snapshot.features.end() ? nullptr : &found->second;
    }
    const bool settings = std::holds_alternative<ipc::action_scope::Settings>(scope);
    const std::optional<FeatureScreen>& screen = settings ? snapshot.settings : snapshot.diagnostics;
    // Points into the snapshot, so it holds until that is replaced or changed.
    return screen ? &*screen : nullptr;
}

}  // namespace

Model Model::make(ipc::DesktopSnapshot snapshot, ui_core::ReleaseProfile profile) {
    // Must come before the snapshot is moved away, as it reads the preferences in it.
    UiState ui = UiState::with_profile(profile, snapshot.preferences);
    return {std::move(snapshot), std::move(ui)};
}

void Model::install(ipc::DesktopSnapshot newer, Timestamp now) {
    // Made with the same profile, so that preferences are compared in the form this edition keeps
    // them.
    Model fresh = make(std::move(newer), ui.profile);
    const bool same_device = fresh.snapshot.local_device == snapshot.local_device;
    // The usual case: the state isn't touched, and a drag goes on.
    if (same_device && fresh.ui.preferences == ui.preferences) {
        snapshot = std::move(fresh.snapshot);
        return;
    }
    // Both parts must be new before the steps below, since dispatch reads them.
    const UiState old = std::exchange(ui, std::move(fresh.ui));
    snapshot = std::move(fresh.snapshot);
    // Places in the map of another device mean nothing here, so the fresh state stands as it is.
    if (!same_device) return;

    const auto go_back_to = [&](ui_core::Intent place) {
        auto next = dispatch(std::move(place), now);
        // A step that fails or would need the daemon is skipped, and the next starts from what was
        // reached so far.
        if (next && !next->command) ui = std::move(next->ui);
    };
    go_back_to(ui_core::intent::OpenPage{old.page});
    if (old.detail_node) go_back_to(ui_core::intent::ShowDetail{*old.detail_node});
    if (old.focus_node) go_back_to(ui_core::intent::FocusNode{*old.focus_node});
}

Result<ui_core::ViewState, ui_core::UiError> Model::view(WindowSize window, Timestamp now,
                                                         std::uint32_t map_node_px) const {
    ui_core::HostSnapshot shown_on = host(now);
    // The measures of this window replace those in the daemon's snapshot.
    shown_on.width_dp = window.width;
    shown_on.height_dp = window.height;
    shown_on.graph_width_px = map_width_px(window);
    shown_on.graph_node_px = map_node_px;
    shown_on.graph_gap_px = kMapGapPx;
    auto view = ui.view(snapshot.fleet, shown_on, snapshot.local_device, now);
    if (view) view->layout = layout_for(window);
    return view;
}

ui_core::Page Model::page(Timestamp now) const {
    // A page that has become unavailable gives way to the default one.
    return ui.page_available(ui.page, host(now)) ? ui.page : ui_core::Page();
}

std::optional<Timestamp> Model::next_end(Timestamp now) const {
    std::optional<Timestamp> next;
    const auto ends = [&](Timestamp at) {
        // Keeps the earliest moment after now. One that equals now has passed already; otherwise a
        // timer set by it would be set for the same moment again.
        if (at > now && (!next || at < *next)) next = at;
    };
    if (const auto undo = ui.undo_ends()) ends(*undo);
    for (const auto& [id, deadline] : snapshot.consent_deadlines) ends(deadline);
    for (const ShownConsent& consent : consents) ends(consent.since + kTimeToSee);
    return next;
}

// New ones lie below the others. Where one has gone, those below it move up, or those above it down.
void Model::follow_consents(Timestamp now) {
    std::vector<ShownConsent> shown;
    for (const ui_core::PendingConsent& each : snapshot.host.pending_consents) {
        // For the time being each counts as new.
        if (can_be_answered(each, now)) shown.push_back({each.id, now});
    }
    // Finds the first place where the old and the new order differ.
    const auto same = std::ranges::mismatch(consents, shown, {}, &ShownConsent::id, &ShownConsent::id);
    // If the old list is the beginning of the new one, nothing has moved and the old times are
    // kept: from 1 to 1, 2 just 2 starts now. From 1, 2 to 2, or to 1, everything left starts
    // anew.
    if (same.in1 == consents.end()) std::ranges::copy(consents, shown.begin());
    consents = std::move(shown);
}

bool Model::takes_clicks(std::string_view consent, Timestamp now) const {
    const auto shown = std::ranges::find(consents, consent, &ShownConsent::id);
    // A request that follow_consents hasn't seen yet takes no clicks.
    if (shown == consents.end()) return false;
    return now >= shown->since + kTimeToSee || now < shown->since;  // the clock was put back
}

Result<Model::Next, ui_core::UiError> Model::dispatch(ui_core::Intent intent, Timestamp now) const {
    auto outcome = ui.dispatch(std::move(intent), snapshot.fleet, host(now), snapshot.local_device, now);
    if (!outcome) return failure(outcome);
    Next next{.ui = std::move(outcome->state)};
    const bool changed = next.ui.preferences != ui.preferences;
    // Moving about in the window needs no daemon, so there is no command.
    if (!changed && !outcome->effect) return next;
    ipc::desktop_command::Apply apply{.effect = std::move(outcome->effect)};
    // The daemon gets the preferences before and after, and an effect alone goes without them.
    if (changed) apply.preferences = {ui.preferences, next.ui.preferences};
    next.command = std::move(apply);
    return next;
}

bool Model::has_action(const ipc::ActionScope& scope, const ipc::FeatureAction& action) const {
    if (std::holds_alternative<ipc::action_scope::Privacy>(scope)) {
        return std::ranges::count(snapshot.privacy, action, &ipc::PrivacyNotice::stop) > 0;
    }
    const FeatureScreen* screen = screen_of(snapshot, scope);
    return screen && holds(*screen, action);
}

const ipc::FeatureRow* Model::row_of(const ipc::ActionScope& scope, const ipc::FeatureAction& action) const {
    const FeatureScreen* screen = screen_of(snapshot, scope);
    if (!screen) return nullptr;
    for (const ipc::FeatureSection& section : screen->sections) {
        for (const ipc::FeatureRow& row : section.rows) {
            // The first row that has it wins. An action that belongs to the section itself is
            // found in no row and gives null.
            if (std::ranges::count(row.actions, action) > 0) return &row;
        }
    }
    return nullptr;
}

std::map<DesktopSetupStep, bool> Model::desktop_setup() const {
    auto steps = snapshot.desktop_setup.value_or(std::map<DesktopSetupStep, bool>());
    // Steps of modules that are off are dropped, whether done or not: without Terminal,
    // SshConfiguration goes.
    std::erase_if(steps, [&](const auto& step) { return !is_needed(step.first, ui.preferences.modules); });
    return steps;
}

bool Model::can_be_answered(const ui_core::PendingConsent& consent, Timestamp now) const {
    const auto deadline = snapshot.consent_deadlines.find(consent.id);
    // The deadline itself is too late already, and a request without one can't be answered.
    return deadline != snapshot.consent_deadlines.end() && now < deadline->second;
}

// As the daemon sent it, without the requests that came too late.
ui_core::HostSnapshot Model::host(Timestamp now) const {
    // A copy, so the late requests stay in the snapshot.
    ui_core::HostSnapshot host = snapshot.host;
    if (snapshot.desktop_setup && !host.setup) host.setup.emplace();  // opens the page of the set-up
    std::erase_if(host.pending_consents, [&](const auto& each) { return !can_be_answered(each, now); });
    return host;
}

}  // namespace pelisto::desktop
