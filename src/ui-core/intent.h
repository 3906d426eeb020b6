#pragma once

#include "model/arrangement.h"
#include "model/capability.h"
#include "model/ids.h"
#include "model/modules.h"
#include "ui-core/device_action.h"
#include "ui-core/page.h"
#include "ui-core/setup.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

// What a person asks for with one gesture. UiState::dispatch judges it and carries it out.
namespace pelisto::ui_core {

namespace intent {

struct OpenPage {
    Page page;
};
struct Back {};

struct ShowDetail {
    model::GraphNodeId node;
};
struct CloseDetail {};

struct SetModule {
    model::SyncFeatureModule module{};
    bool enabled = false;
};
struct ApplyPreset {
    model::SyncModulePreset preset{};
};

// Selects a node on the map.
struct FocusNode {
    model::GraphNodeId node;
};
struct ClearFocus {};

struct SetCapability {
    model::GraphNodeId node;
    model::Capability capability;
    bool enabled = false;
};

// Names are as typed; none brings the reported one back.
struct RenameDevice {
    model::DeviceId device;
    std::optional<std::string> name;
};
struct RenameAccessory {
    model::SourceId source;
    std::optional<std::string> name;
};
struct RevokeDevice {
    model::DeviceId device;
};
struct DeleteAccessory {
    model::SourceId source;
};

struct Activate {
    model::DeviceId device;
    DeviceAction action{};
};

struct SetupNext {};
struct SetupPrevious {};
struct StartSetupStep {
    SetupStep step{};
};

struct SetPeerTrust {
    model::DeviceId device;
    bool trusted = false;
};
struct AnswerConsent {
    std::string id;
    bool allow = false;
    bool remember = false;
};

// Puts a tile down on a map that was drawn with these measures, which may differ from the host's. Needs no
// drag and leaves one alone.
struct PlaceAt {
    model::DeviceId device;
    std::int64_t x = 0;
    std::int64_t y = 0;
    std::uint32_t graph_width_px = 0;
    std::uint32_t graph_node_px = 0;
    std::uint32_t graph_gap_px = 0;
};

// A drag across the host's own map, in its pixels.
struct StartDrag {
    model::DeviceId device;
};
struct MoveDrag {
    std::int64_t x = 0;
    std::int64_t y = 0;
};
struct Drop {
    std::int64_t x = 0;
    std::int64_t y = 0;
};
struct CancelDrag {};

// Moves a device by one cell.
struct Nudge {
    model::DeviceId device;
    model::ScreenEdge toward{};
};

// Takes a device off the map. Where that ends a running edge crossing, the first request only asks, and the
// second one for the same device confirms.
struct Unplace {
    model::DeviceId device;
};
struct UndoArrangement {};

struct SetEdgeCrossing {
    bool enabled = false;
};

}  // namespace intent

using Intent =
    std::variant<intent::OpenPage, intent::Back, intent::ShowDetail, intent::CloseDetail, intent::SetModule,
                 intent::ApplyPreset, intent::FocusNode, intent::ClearFocus, intent::SetCapability,
                 intent::RenameDevice, intent::RenameAccessory, intent::RevokeDevice, intent::DeleteAccessory,
                 intent::Activate, intent::SetupNext, intent::SetupPrevious, intent::StartSetupStep,
                 intent::SetPeerTrust, intent::AnswerConsent, intent::PlaceAt, intent::StartDrag,
                 intent::MoveDrag, intent::Drop, intent::CancelDrag, intent::Nudge, intent::Unplace,
                 intent::UndoArrangement, intent::SetEdgeCrossing>;

}  // namespace pelisto::ui_core
