#pragma once

#include "base/time.h"
#include "ipc/desktop_snapshot.h"
#include "ui-core/intent.h"
#include "ui-core/ui_error.h"
#include "ui-core/ui_state.h"
#include "ui-core/view_state.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::desktop {

// Logical pixels inside the window's frame.
struct WindowSize {
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    bool operator==(const WindowSize&) const = default;
};

// How large the map of devices is drawn; its nodes are smaller where the whole could not be seen. Whoever
// puts a device down on it tells the same measures (ui_core::intent::PlaceAt), or it lands in another cell.
inline constexpr std::uint32_t kMapNodePx = 84;
inline constexpr std::uint32_t kMapGapPx = 16;
constexpr std::uint32_t map_width_px(WindowSize window) {
    constexpr std::uint32_t margins = 120;  // of window, page, card, and the names at the map's sides
    return window.width > margins ? window.width - margins : 0;
}

// A request for the person's consent, and since when it lies where it does.
struct ShownConsent {
    std::string id;
    Timestamp since;
};

// What the daemon told last, and where the person is in it.
struct Model {
    ipc::DesktopSnapshot snapshot;
    ui_core::UiState ui;
    std::vector<ShownConsent> consents{};  // from top to bottom

    static Model make(ipc::DesktopSnapshot snapshot, ui_core::ReleaseProfile profile);

    // Takes in a newer snapshot. The open page and the selection stay where they can; all else that has begun
    // here, such as a drag, stays unless preferences were changed elsewhere.
    void install(ipc::DesktopSnapshot newer, Timestamp now);

    Result<ui_core::ViewState, ui_core::UiError> view(WindowSize window, Timestamp now,
                                                      std::uint32_t map_node_px = kMapNodePx) const;
    ui_core::Page page(Timestamp now) const;  // of that view

    // When the next of its controls ends by itself, such as the answer to a request, or begins to take
    // clicks.
    std::optional<Timestamp> next_end(Timestamp now) const;

    // Notices which requests have come, gone or moved: after each change, and when time went by.
    void follow_consents(Timestamp now);

    // Whether a click can be meant for that request, and not for what lay there just before.
    bool takes_clicks(std::string_view consent, Timestamp now) const;

    // The state that follows from an intent. With a command it holds only once the daemon has done that.
    struct Next {
        ui_core::UiState ui;
        std::optional<ipc::DesktopCommand> command;
    };
    Result<Next, ui_core::UiError> dispatch(ui_core::Intent intent, Timestamp now) const;

    // Whether the daemon still offers the action on that screen.
    bool has_action(const ipc::ActionScope& scope, const ipc::FeatureAction& action) const;

    // What the action is for, where a screen offers the same for several; null if it stands by itself.
    const ipc::FeatureRow* row_of(const ipc::ActionScope& scope, const ipc::FeatureAction& action) const;

    // The parts of the desktop that the modules in use need, and whether each is set up.
    std::map<ipc::DesktopSetupStep, bool> desktop_setup() const;

private:
    bool can_be_answered(const ui_core::PendingConsent& consent, Timestamp now) const;
    ui_core::HostSnapshot host(Timestamp now) const;
};

}  // namespace pelisto::desktop
