#pragma once

#include "base/time.h"
#include "model/ids.h"
#include "ui-core/arrangement_edits.h"
#include "ui-core/effect.h"
#include "ui-core/grid_geometry.h"
#include "ui-core/intent.h"
#include "ui-core/page.h"
#include "ui-core/preferences.h"
#include "ui-core/release_profile.h"
#include "ui-core/ui_error.h"

#include <optional>

namespace pelisto::ui_core {

struct FleetSnapshot;
struct HostSnapshot;
struct Outcome;
struct ViewState;

// A device on its way across the map.
struct TileDrag {
    model::DeviceId device;
    std::optional<Point> pointer;  // none until it has moved

    bool operator==(const TileDrag&) const = default;
};

// What undoes the last change of the arrangement that was made here.
struct SavedChange {
    ArrangementOps ops;
    Timestamp at;  // when the change was made

    bool operator==(const SavedChange&) const = default;
};

// Where a person is in the interface, and what they have chosen. Each program keeps one and asks it two
// questions: what to show, and what follows from an intent. Both depend on the fleet and on the host as they
// are at that moment; `local` is the device that shows the interface.
struct UiState {
    std::optional<model::GraphNodeId> detail_node;  // whose details are open
    std::optional<model::GraphNodeId> focus_node;   // selected on the map
    std::optional<TileDrag> drag;
    std::optional<SavedChange> last_change;
    std::optional<model::DeviceId> pending_confirm;  // to leave the map once the person confirms it
    Preferences preferences;
    ReleaseProfile profile{};
    Page page;
    Page back_page;

    // At home, with the preferences cut down to what the release offers.
    static UiState with_profile(ReleaseProfile profile, Preferences preferences);

    // Everything that a screen shows. What is no longer there, such as a page that the host has ceased to
    // offer, is left out; it fails only for a fleet that breaks the rules of the model.
    Result<ViewState, UiError> view(const FleetSnapshot& fleet, const HostSnapshot& host,
                                    const model::DeviceId& local, Timestamp now) const;

    // The state that follows, for the caller to put in the place of this one, and what has to be done
    // elsewhere. Changed preferences are the caller's to save.
    Result<Outcome, UiError> dispatch(Intent intent, const FleetSnapshot& fleet, const HostSnapshot& host,
                                      const model::DeviceId& local, Timestamp now) const;

    // When the offer to undo the last change ends by itself; none if there is no such change.
    std::optional<Timestamp> undo_ends() const;

    // Whether the page can be opened now.
    bool page_available(const Page& page_asked, const HostSnapshot& host) const;

    bool operator==(const UiState&) const = default;
};

struct Outcome {
    UiState state;
    std::optional<Effect> effect;

    bool operator==(const Outcome&) const = default;
};

}  // namespace pelisto::ui_core
