/*
 * Applies one intent to the UI state and yields the next state and, for some intents, an effect to
 * be carried out elsewhere. UiState::dispatch copies the state and lets the Dispatcher overload
 * for the intent's type check the rules and change that copy; on an error the copy is dropped and
 * the caller's state stays as it was. What is known of devices, host and arrangement is read
 * through Situation. Drops, nudges and removals meet in change, which notes the inverse operations
 * that UndoArrangement later hands out.
 */
#include "ui-core/device_action.h"
#include "ui-core/drop_preview.h"
#include "ui-core/setup.h"
#include "ui-core/situation.h"
#include "ui-core/ui_state.h"
#include "ui-core/view_state.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <variant>

namespace pelisto::ui_core {

using model::DeviceId;
using model::ValidationError;

namespace {

// An undo is taken a little longer than it is offered, in whole milliseconds, so that a click in the last
// moment counts.
constexpr Duration kUndoTime = std::chrono::milliseconds(5000);

using Answer = Result<std::optional<Effect>, UiError>;

// The common answer for a control that is not on offer. Intents that can say more about the reason
// build their own UiError.
std::unexpected<UiError> refusal() {
    return std::unexpected(UiError::unavailable());
}

// The rules of all intents. Changes the state even where it refuses in the end: it works on a copy.
class Dispatcher {
public:
    // Keeps references only, so the state and the situation must outlive the visit.
    Dispatcher(UiState& state, Situation& at) : state_(state), at_(at) {}

    Answer operator()(const intent::OpenPage& asked) {
        if (!state_.page_available(asked.page, at_.host())) return refusal();
        open(asked.page);
        return std::nullopt;
    }

    // Details close only when Back is asked on the home page itself, so they survive the way
    // there. The way back is one step deep: from a feature opened in the settings it leads to the
    // settings, then home, and then stays there.
    Answer operator()(intent::Back) {
        if (std::holds_alternative<page::Home>(state_.page)) state_.detail_node.reset();
        state_.page = std::exchange(state_.back_page, page::Home());
        return std::nullopt;
    }

    // Details and map focus share their rule but are stored apart, so choosing one leaves the
    // other alone.
    Answer operator()(const intent::ShowDetail& asked) { return select(asked.node, state_.detail_node); }
    Answer operator()(const intent::FocusNode& asked) { return select(asked.node, state_.focus_node); }

    Answer operator()(intent::CloseDetail) {
        state_.detail_node.reset();
        return std::nullopt;
    }

    Answer operator()(intent::ClearFocus) {
        state_.focus_node.reset();
        return std::nullopt;
    }

    Answer operator()(const intent::SetModule& asked) {
        if (!allows_module_change(state_.profile, asked.module, asked.enabled)) return refusal();
        if (asked.enabled) {
            state_.preferences.modules.insert(asked.module);
        } else {
            state_.preferences.modules.erase(asked.module);
        }
        // Must follow the change of modules, because the guide is rebuilt from the preferences as
        // they are now.
        forget_finished_setup_step();
        return std::nullopt;
    }

    Answer operator()(const intent::ApplyPreset& asked) {
        if (!allows_preset(state_.profile, asked.preset)) return refusal();
        // Replaces the whole set; modules that were switched on one by one do not survive a
        // preset.
        state_.preferences.modules = model::modules(asked.preset);
        forget_finished_setup_step();
        return std::nullopt;
    }

    Answer operator()(intent::SetCapability&& asked) {
        if (!at_.fleet().contains(asked.node)) return refusal();
        if (!allows_capability(state_.profile, asked.capability)) return refusal();
        const auto tree = at_.fleet().tree(asked.node, state_.preferences);
        if (!tree) return std::unexpected(UiError(tree.error()));
        // Tried on a copy, so that the old toggles can still be asked below whether the capability
        // was on.
        model::CapabilityToggleState toggles = state_.preferences.toggles;
        if (const auto set = toggles.set_enabled(*tree, asked.capability, asked.enabled); !set) {
            return std::unexpected(UiError(set.error()));
        }
        const bool was_enabled = state_.preferences.toggles.is_enabled(asked.node, asked.capability);
        // Compared only after set_enabled has accepted the request, so an unsupported capability
        // is an error even where nothing would change. A repeated request succeeds without an
        // effect.
        if (was_enabled == asked.enabled) return std::nullopt;
        state_.preferences.toggles = std::move(toggles);
        return effect::CapabilityPreferenceChanged{asked.node, std::move(asked.capability), asked.enabled};
    }

    Answer operator()(intent::RenameDevice&& asked) {
        return effect::RenameDevice{asked.device, std::move(asked.name)};
    }

    Answer operator()(intent::RenameAccessory&& asked) {
        if (asked.source.is_self()) {
            return std::unexpected(UiError(ValidationError("SELF sources use the device name")));
        }
        return effect::RenameAccessory{asked.source, std::move(asked.name)};
    }

    Answer operator()(const intent::RevokeDevice& asked) { return effect::RevokeDevice{asked.device}; }

    Answer operator()(const intent::DeleteAccessory& asked) {
        if (asked.source.is_self()) {
            return std::unexpected(UiError(ValidationError("SELF sources cannot be removed as accessories")));
        }
        return effect::DeleteAccessory{asked.source};
    }

    Answer operator()(const intent::Activate& asked) {
        const model::DeviceRecord* device = at_.device(asked.device);
        if (!device || !state_.preferences.modules.contains(module_of(asked.action))) return refusal();
        // Works out the list of offered actions again, so an action that is absent or disabled at
        // this moment is refused even if the caller still shows it.
        const auto offered =
            device_actions(*device, at_.local(), at_.now(), at_.host().routes, state_.preferences.toggles);
        const auto found = std::ranges::find(offered, asked.action, &ActionView::action);
        if (found == offered.end() || !found->enabled) return refusal();

        // Where the edges page is available, an edge switch only leads to that page; otherwise it
        // becomes an effect like the other actions.
        const page::Feature edges{FeaturePage::Edges};
        if (asked.action == DeviceAction::EdgeSwitch && state_.page_available(edges, at_.host())) {
            open(edges);
            return std::nullopt;
        }
        return effect::Activate{asked.device, asked.action};
    }

    Answer operator()(intent::SetupNext) { return walk_setup(&SetupView::next); }
    Answer operator()(intent::SetupPrevious) { return walk_setup(&SetupView::previous); }

    Answer operator()(const intent::StartSetupStep& asked) {
        const auto guide = setup();
        // Only the step that the guide is at can be started, not a later one.
        if (!guide || guide->current != asked.step) return refusal();
        return effect::StartSetupStep{asked.step};
    }

    Answer operator()(const intent::SetPeerTrust& asked) {
        if (asked.device == at_.local() || !at_.device(asked.device)) return refusal();
        // Trust can be changed only for a known device other than the local one, and only where
        // the host lists it as editable.
        const auto trust = at_.host().peer_trust.find(asked.device);
        if (trust == at_.host().peer_trust.end() || !trust->second.editable) return refusal();
        return effect::SetPeerTrust{asked.device, asked.trusted};
    }

    Answer operator()(intent::AnswerConsent&& asked) {
        const auto& waiting = at_.host().pending_consents;
        const auto consent = std::ranges::find(waiting, asked.id, &PendingConsent::id);
        if (consent == waiting.end()) return refusal();
        // A wish to remember that the request does not permit is dropped without refusing the
        // answer: allow and remember with can_remember false becomes allow alone.
        return effect::AnswerConsent{std::move(asked.id), asked.allow,
                                     asked.remember && consent->can_remember};
    }

    Answer operator()(const intent::PlaceAt& asked) {
        const auto within = [](std::uint32_t px, std::uint32_t least, std::uint32_t most) {
            return px >= least && px <= most;
        };
        // Both ends of each range are allowed: a width of 8192 passes and 8193 is refused.
        if (!is_placeable(asked.device) || !within(asked.graph_width_px, 1, 8192) ||
            !within(asked.graph_node_px, 24, 128) || !within(asked.graph_gap_px, 0, 64)) {
            return refusal();
        }
        // The map is laid out again with the caller's measures, on a copy of the host data, so
        // that the pointer falls into the cell that the caller drew there.
        HostSnapshot host = at_.host();
        host.graph_width_px = asked.graph_width_px;
        host.graph_node_px = asked.graph_node_px;
        host.graph_gap_px = asked.graph_gap_px;
        const auto drawn = draw(host);
        if (!drawn) return std::unexpected(drawn.error());
        // A question left from an earlier request ends here; drop sets a new one if this placement
        // needs it.
        state_.pending_confirm.reset();
        return drop(*drawn, asked.device, {asked.x, asked.y}, DropReach::OneBeyond);
    }

    Answer operator()(const intent::StartDrag& asked) {
        if (!is_placeable(asked.device)) return refusal();
        // Replaces a drag that is still running. The pointer stays empty until the first MoveDrag.
        state_.drag = {asked.device, std::nullopt};
        state_.pending_confirm.reset();
        return std::nullopt;
    }

    Answer operator()(const intent::MoveDrag& asked) {
        if (!state_.drag) return refusal();
        state_.drag->pointer = {asked.x, asked.y};
        return std::nullopt;
    }

    Answer operator()(const intent::Drop& asked) {
        if (!state_.drag) return refusal();
        // Drawn while the drag is still in the state. If this fails, the changed copy is dropped
        // and the caller's drag goes on.
        const auto drawn = draw(at_.host());
        if (!drawn) return std::unexpected(drawn.error());
        // Copied out first, since the reset destroys the drag that holds the id.
        const DeviceId device = state_.drag->device;
        state_.drag.reset();
        return drop(*drawn, device, {asked.x, asked.y}, DropReach::DrawnCells);
    }

    Answer operator()(intent::CancelDrag) {
        state_.drag.reset();
        state_.pending_confirm.reset();
        return std::nullopt;
    }

    Answer operator()(const intent::Nudge& asked) {
        if (!is_placeable(asked.device)) return refusal();
        auto ops = nudge_ops(at_.edges(), asked.device, asked.toward);
        if (!ops) return refusal();
        return change(std::move(*ops));
    }

    Answer operator()(const intent::Unplace& asked) {
        if (!at_.arrangement().cell_of(asked.device) || !at_.arrangement_editable()) return refusal();
        // The first request only stores the question; the same request again goes through. Asking
        // for another device in between moves the question to that one, so the first device has to
        // be asked about anew.
        if (state_.pending_confirm != asked.device && unplace_confirmation(at_.edges(), asked.device)) {
            state_.pending_confirm = asked.device;
            return std::nullopt;
        }
        return change({model::Unplace{asked.device}});
    }

    Answer operator()(intent::UndoArrangement) {
        if (!at_.arrangement_editable() || !state_.last_change) return refusal();
        const Duration since = at_.now() - state_.last_change->at;
        // Accepts more than -5000 ms and less than 5001 ms, so a clock that was set back a little
        // does not cost the undo. At exactly -5000 ms or 5001 ms it is refused.
        if (since <= -kUndoTime || since >= kUndoTime + std::chrono::milliseconds(1)) return refusal();
        state_.pending_confirm.reset();
        // The exchange empties last_change, so a change can be undone once. The undo does not pass
        // through change and so cannot be undone itself.
        return effect::ChangeArrangement{std::exchange(state_.last_change, std::nullopt)->ops};
    }

    Answer operator()(const intent::SetEdgeCrossing& asked) {
        // Asks whether the host reports the setting at all, not whether it is on; a crossing that
        // is off can still be switched on.
        if (!at_.host().edge_enabled) return refusal();
        return effect::SetEdgeCrossing{asked.enabled};
    }

private:
    void open(const Page& page) {
        // Without this, opening the current page again would overwrite the way back: camera,
        // opened from the settings, would then lead home.
        if (page == state_.page) return;
        const bool from_settings = std::holds_alternative<page::Feature>(page) &&
                                   std::holds_alternative<page::Settings>(state_.page);
        state_.back_page = from_settings ? Page(page::Settings()) : Page(page::Home());
        state_.page = page;
    }

    Answer select(const model::GraphNodeId& node, std::optional<model::GraphNodeId>& selection) {
        if (!at_.fleet().contains(node)) return refusal();
        selection = node;
        return std::nullopt;
    }

    std::optional<SetupView> setup() const {
        const auto& steps = at_.host().setup;
        return steps ? std::optional(SetupView::build(*steps, state_.preferences)) : std::nullopt;
    }

    // Takes the member to follow, next or previous, so both directions share one rule. An empty
    // neighbour, as at either end of the guide, is refused.
    Answer walk_setup(std::optional<SetupStep> SetupView::* neighbour) {
        const auto guide = setup();
        if (!guide || !((*guide).*neighbour)) return refusal();
        state_.preferences.setup_cursor = (*guide).*neighbour;
        return std::nullopt;
    }

    // Other modules need other steps.
    void forget_finished_setup_step() {
        // If the rebuilt guide is no longer at the stored step, the cursor is cleared; an empty
        // cursor stays empty.
        const auto guide = setup();
        auto& cursor = state_.preferences.setup_cursor;
        if (guide && guide->current != cursor) cursor.reset();
    }

    // Watches belong to a phone and have no place of their own.
    bool is_placeable(const DeviceId& id) {
        // Also false for an unknown device and while the arrangement cannot be edited, so callers
        // need not test these again.
        const model::DeviceRecord* device = at_.device(id);
        return device && device->fields.form_factor != model::FormFactor::Watch && at_.arrangement_editable();
    }

    Result<ManagerView, UiError> draw(const HostSnapshot& host) const {
        auto view = state_.view(at_.snapshot(), host, at_.local(), at_.now());
        if (!view) return failure(view);
        return std::move(view->manager);
    }

    Answer drop(const ManagerView& map, const DeviceId& device, Point pointer, DropReach reach) {
        DragPreview preview = preview_drop(at_.edges(), map, device, pointer, reach);
        // Not an error, because an error would drop the copy in which Drop has already ended the
        // drag.
        if (!preview.valid || preview.ops.empty()) return std::nullopt;
        // The operations are not kept. Only the device is noted, and an Unplace for it then counts
        // as confirmed.
        if (preview.confirm_tr) {
            state_.pending_confirm = device;
            return std::nullopt;
        }
        return change(std::move(preview.ops));
    }

    // Remembers what undoes the change.
    Answer change(ArrangementOps ops) {
        // Needs the arrangement as it was before the operations, and has to run before they are
        // moved into the effect. Each change replaces the previous undo.
        auto undo = inverse_ops(at_.arrangement(), ops);
        if (!undo) return refusal();
        state_.last_change = {std::move(*undo), at_.now()};
        state_.pending_confirm.reset();
        return effect::ChangeArrangement{std::move(ops)};
    }

    UiState& state_;
    Situation& at_;
};

}  // namespace

Result<Outcome, UiError> UiState::dispatch(Intent intent, const FleetSnapshot& fleet,
                                           const HostSnapshot& host, const DeviceId& local,
                                           Timestamp now) const {
    // All rules work on this copy, so dispatch can stay const and an error leaves no half-made
    // change behind.
    UiState next = *this;
    Situation at(profile, fleet, host, local, now);
    auto effect = std::visit(Dispatcher(next, at), std::move(intent));
    if (!effect) return failure(effect);
    // An accepted intent can take away the page it was asked from, for instance by switching off
    // its module. The way back is then reset as well.
    if (!next.page_available(next.page, at.host())) next.page = next.back_page = page::Home();
    return Outcome{std::move(next), std::move(*effect)};
}

}  // namespace pelisto::ui_core
