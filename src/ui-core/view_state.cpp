/*
 * Makes the picture of a whole screen afresh on each call, from the state, a fleet, a host and the
 * time. UiState::view wraps these in a Situation and has a Projection read them. Its build() first
 * obtains the details and the graph, the two steps that can fail, and then fills a ViewState from
 * them and from smaller methods for alerts, map and notices. The state itself is not changed.
 * kNoticeTime serves both the notices and undo_ends, so that the two agree.
 */
#include "ui-core/view_state.h"

#include "base/json.h"
#include "ui-core/phrase.h"
#include "ui-core/situation.h"
#include "ui-core/ui_state.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <string_view>
#include <variant>

namespace pelisto::ui_core {

using json::field;
using json::flattened;
using model::DeviceId;
using model::GraphNodeId;

// The members of the alert stand beside "tone", not under a key of their own, so a reader finds
// "kind" at the top level.
constinit const json::Record AlertView::json_table{
    "AlertView", {flattened<&AlertView::alert>(), field<&AlertView::tone>("tone")}};

constinit const json::Record ViewState::json_table{
    "ViewState",
    {
        field<&ViewState::page>("page"),
        field<&ViewState::layout>("layout"),
        field<&ViewState::devices>("devices"),
        field<&ViewState::accessories>("accessories"),
        field<&ViewState::detail>("detail"),
        field<&ViewState::consent_banner>("consent_banner"),
        field<&ViewState::alerts>("alerts"),
        field<&ViewState::setup>("setup"),
        field<&ViewState::setup_banner_pending>("setup_banner_pending"),
        field<&ViewState::settings>("settings"),
        field<&ViewState::profiles>("profiles"),
        field<&ViewState::manager>("manager"),
        field<&ViewState::coming_soon>("coming_soon"),
        field<&ViewState::widget>("widget"),
        field<&ViewState::edge_crossing>("edge_crossing"),
    }};

namespace {

// How long after a change of the arrangement it is spoken of, and before it, should a clock be behind.
constexpr Duration kNoticeTime = std::chrono::seconds(5);

// Both bounds are exclusive: a change 4999 ms before or after now counts, one at 5000 ms does not.
bool just_changed(Timestamp changed_at, Timestamp now) {
    const Duration since = now - changed_at;
    return since > -kNoticeTime && since < kNoticeTime;
}

// The test for List comes first, and either side can decide it: 1600 x 479 is a List despite its
// width. From 600 x 480 it is TwoPane, and from a width of 1200 Grid.
FleetLayout layout_for(const HostSnapshot& host) {
    if (host.width_dp < 600 || host.height_dp < 480) return FleetLayout::List;
    return host.width_dp < 1200 ? FleetLayout::TwoPane : FleetLayout::Grid;
}

// What is not named here keeps the default of Tone: container SurfaceContainerLow and content
// OnSurface.
Tone tone_of(model::AlertKind kind) {
    switch (kind) {
        case model::AlertKind::Low:
            return {.tint = ColorRole::TertiaryContainer, .tint_alpha = 0.08F, .accent = ColorRole::Tertiary};
        case model::AlertKind::Critical:
            return {.tint = ColorRole::ErrorContainer, .tint_alpha = 0.16F, .accent = ColorRole::Error};
        case model::AlertKind::Full:
            return {
                .tint = ColorRole::SecondaryContainer, .tint_alpha = 0.06F, .accent = ColorRole::Secondary};
    }
}

// A view is put together here, from what the other files of this folder make of fleet and host.
class Projection {
public:
    // Members are set in the order of their declaration, so edges_ must stay declared before
    // plan_, which is computed from it. The state and the situation are kept by reference and must
    // outlive the projection.
    Projection(const UiState& state, Situation& at)
        : state_(state),
          at_(at),
          fleet_(at.fleet()),
          host_(at.host()),
          edges_(at.edges()),
          plan_(EdgePlan::from_inputs(edges_)),
          announced_(coming_soon(state.profile)) {}

    Result<ViewState, UiError> build() const {
        // Without this-> the name would mean the variable being declared, not the method.
        auto detail = this->detail();
        if (!detail) return failure(detail);
        const auto graph = fleet_.graph(state_.preferences);
        if (!graph) return std::unexpected(UiError(graph.error()));
        // An empty focus_node equals no id, so nothing is selected, just as for a node that has
        // left the graph. The pointer leads into graph, which lives until build() returns.
        const auto focused = std::ranges::find(graph->nodes, state_.focus_node, &model::GraphNode::id);
        const model::GraphNode* selected = focused == graph->nodes.end() ? nullptr : &*focused;

        ViewState view{
            .page = state_.page_available(state_.page, host_) ? state_.page : Page(),
            .layout = layout_for(host_),
            .devices = fleet_.device_views(at_.local(), at_.now()),
            .accessories = fleet_.accessory_views(at_.now()),
            .detail = std::move(*detail),
            .consent_banner = host_.pending_consents,
            .alerts = alerts(),
            .manager = manager(*graph, selected),
            .coming_soon = announced_,
            .widget = WidgetSummary::build(*graph, selected),
            .edge_crossing = EdgesPageView::build(plan_, edges_.edges_enabled, host_.edge_pairs),
        };
        if (host_.setup) {
            view.setup = SetupView::build(*host_.setup, state_.preferences);
            if (view.setup->pending > 0) view.setup_banner_pending = view.setup->pending;
        }
        // A release without modules gets neither settings nor profiles; both lists stay empty.
        if (!modules(state_.profile).empty()) {
            view.settings = settings(state_.preferences.modules, host_.pages);
            view.profiles = profiles(state_.preferences.modules);
        }
        return view;
    }

private:
    // No open node, or one that the fleet does not contain, is a success with an empty detail;
    // only a build that fails gives an error.
    Result<std::optional<DeviceDetail>, UiError> detail() const {
        if (!state_.detail_node || !fleet_.contains(*state_.detail_node)) return std::nullopt;
        auto detail = DeviceDetail::build(fleet_, *state_.detail_node, at_.local(), at_.now(), host_,
                                          state_.preferences);
        if (!detail) return std::unexpected(UiError(detail.error()));
        const auto* accessory = std::get_if<AccessoryView>(&detail->identity);
        detail->coming_soon = accessory ? accessory_coming_soon(state_.profile, accessory->icon) : announced_;
        for (auto& [category, entries] : detail->tree.categories) remove_forbidden(entries);
        // Must follow the removal above, which can leave a category without entries.
        std::erase_if(detail->tree.categories, [](const auto& category) { return category.second.empty(); });
        return std::move(*detail);
    }

    void remove_forbidden(std::vector<model::CapabilityEntry>& entries) const {
        std::erase_if(entries, [&](const model::CapabilityEntry& entry) {
            return !allows_capability(state_.profile, entry.capability);
        });
    }

    std::vector<AlertView> alerts() const {
        std::vector<AlertView> alerts;
        for (const model::BatteryAlert& alert : at_.snapshot().alerts) {
            // An alert is over at expire_at itself, not only after it. One whose source the fleet
            // does not know is left out too.
            const bool over = alert.dismissed_at || alert.cleared_at || at_.now() >= alert.expire_at;
            if (!over && fleet_.source(alert.source_id)) alerts.push_back({alert, tone_of(alert.kind)});
        }
        return alerts;
    }

    ManagerView manager(const model::FleetGraph& graph, const model::GraphNode* selected) const {
        const bool editable = at_.arrangement_editable();
        ManagerView map = ManagerView::map(graph, selected,
                                           {
                                               .available_px = host_.graph_width_px,
                                               .node_px = host_.graph_node_px,
                                               .gap_px = host_.graph_gap_px,
                                               .devices = fleet_.devices(),
                                               .arrangement = edges_.arrangement,
                                               .dragging = editable && state_.drag,
                                               .editable = editable,
                                           });
        fleet_.describe_graph(map, at_.now(), at_.online());
        // Filtered after describe_graph, which works on the same map, so that an action it might
        // add is filtered as well.
        remove_forbidden(map.quick_actions);
        map.coming_soon = announced_for_selected(map);

        map.sides = plan_.sides;
        if (state_.drag && state_.drag->pointer) {
            map.drag =
                preview_drop(edges_, map, state_.drag->device, *state_.drag->pointer, DropReach::DrawnCells);
        }
        map.notice = notice();
        if (map.mode == MapMode::Topology) map.banner_tr = invitation_to_arrange();
        map.sync_tr = sync_text(at_.snapshot().arrangement_state);
        map.last_change = last_change();
        map.confirm = question_before_unplacing();
        // A pointer on the device that shows the map gets no badge.
        if (host_.cursor_on && host_.cursor_on != at_.local()) {
            map.cursor = CursorBadge::build(map, *host_.cursor_on, name(*host_.cursor_on));
        }
        return map;
    }

    // A device gets the list of the release, an accessory the one for its icon, which is read from
    // the drawn nodes. With no selection, or one that is not drawn, the list is empty.
    std::vector<ComingSoon> announced_for_selected(const ManagerView& map) const {
        if (!map.selected) return {};
        if (std::holds_alternative<DeviceId>(*map.selected)) return announced_;
        const auto node = std::ranges::find(map.nodes, *map.selected, &PositionedNode::id);
        if (node == map.nodes.end()) return {};
        return accessory_coming_soon(state_.profile, node->icon);
    }

    // Gives one notice at most: a conflict hides the other two, and a recent change made here
    // hides one made elsewhere. The last value of each is whether undo is offered, which is so
    // only for a change made here.
    std::optional<ArrangementNotice> notice() const {
        const FleetSnapshot& snapshot = at_.snapshot();
        const ArrangementSyncState& sync = snapshot.arrangement_state;
        if (std::holds_alternative<arrangement_sync::Conflict>(sync)) {
            return {{ArrangementNoticeKind::Conflict, std::string(sync_text(sync)), false}};
        }
        if (state_.last_change && just_changed(state_.last_change->at, at_.now())) {
            const std::string_view text =
                std::holds_alternative<arrangement_sync::Pending>(sync)   ? "Yerleşim kaydediliyor · Geri al"
                : std::holds_alternative<arrangement_sync::Offline>(sync) ? "Yerleşim sıraya alındı · Geri al"
                                                                          : "Harita kaydedildi · Geri al";
            return {{ArrangementNoticeKind::Saved, std::string(text), true}};
        }
        const auto& by = snapshot.arrangement_updated_by;
        const auto& at = snapshot.arrangement_updated_at;
        // A change that the fleet credits to this device is left to the branch above, which goes
        // by state_.last_change.
        if (!by || !at || by == at_.local() || !just_changed(*at, at_.now())) return std::nullopt;
        return {{ArrangementNoticeKind::ChangedElsewhere,
                 phrase("Yerleşim {} cihazında değiştirildi", {name(*by).value_or("başka bir")}), false}};
    }

    // Watches do not count, so a computer and a watch make 1 and there is no invitation. Only the
    // Full release speaks of the pointer crossing the edges.
    std::optional<std::string> invitation_to_arrange() const {
        const auto placeable = std::ranges::count_if(fleet_.devices(), [](const auto& device) {
            return device.second->fields.form_factor != model::FormFactor::Watch;
        });
        if (placeable < 2) return std::nullopt;
        return state_.profile == ReleaseProfile::Full
                   ? "Cihazlarını masandaki gibi diz, imleç kenarlardan geçsin."
                   : "Cihazlarını sürükleyerek masandaki gibi diz.";
    }

    // Has no time limit, unlike the notice, and names this device as well. The name is empty for a
    // device that is not in the fleet.
    std::optional<LastArrangementChange> last_change() const {
        const auto& by = at_.snapshot().arrangement_updated_by;
        if (!by) return std::nullopt;
        return {{*by, name(*by), at_.snapshot().arrangement_updated_at}};
    }

    // Without a text from unplace_confirmation there is no question, even while pending_confirm is
    // set.
    std::optional<UnplaceConfirm> question_before_unplacing() const {
        if (!state_.pending_confirm) return std::nullopt;
        auto text = unplace_confirmation(edges_, *state_.pending_confirm);
        if (!text) return std::nullopt;
        return {{*state_.pending_confirm, std::move(*text)}};
    }

    std::optional<std::string> name(const DeviceId& device) const {
        const model::DeviceRecord* record = fleet_.device(device);
        return record ? std::optional(record->display_name()) : std::nullopt;
    }

    const UiState& state_;
    Situation& at_;
    const Fleet& fleet_;
    const HostSnapshot& host_;
    EdgeInputs edges_;
    EdgePlan plan_;
    std::vector<ComingSoon> announced_;
};

}  // namespace

Result<ViewState, UiError> UiState::view(const FleetSnapshot& fleet, const HostSnapshot& host,
                                         const DeviceId& local, Timestamp now) const {
    // The projection keeps a reference to this, so it has to be a variable that lives until
    // build() is done.
    Situation at(profile, fleet, host, local, now);
    return Projection(*this, at).build();
}

std::optional<Timestamp> UiState::undo_ends() const {
    if (!last_change) return std::nullopt;
    // This is the first moment at which just_changed is false, so a screen drawn then no longer
    // offers undo.
    return last_change->at + kNoticeTime;
}

}  // namespace pelisto::ui_core
