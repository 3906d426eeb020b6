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

    bool operator==(const OpenPage&) const = default;
};
struct Back {
    bool operator==(const Back&) const = default;
};

struct ShowDetail {
    model::GraphNodeId node;

    bool operator==(const ShowDetail&) const = default;
};
struct CloseDetail {
    bool operator==(const CloseDetail&) const = default;
};

struct SetModule {
    model::SyncFeatureModule module{};
    bool enabled = false;

    bool operator==(const SetModule&) const = default;
};
struct ApplyPreset {
    model::SyncModulePreset preset{};

    bool operator==(const ApplyPreset&) const = default;
};

// Selects a node on the map.
struct FocusNode {
    model::GraphNodeId node;

    bool operator==(const FocusNode&) const = default;
};
struct ClearFocus {
    bool operator==(const ClearFocus&) const = default;
};

struct SetCapability {
    model::GraphNodeId node;
    model::Capability capability;
    bool enabled = false;

    bool operator==(const SetCapability&) const = default;
};

// Names are as typed; none brings the reported one back.
struct RenameDevice {
    model::DeviceId device;
    std::optional<std::string> name;

    bool operator==(const RenameDevice&) const = default;
};
struct RenameAccessory {
    model::SourceId source;
    std::optional<std::string> name;

    bool operator==(const RenameAccessory&) const = default;
};
struct RevokeDevice {
    model::DeviceId device;

    bool operator==(const RevokeDevice&) const = default;
};
struct DeleteAccessory {
    model::SourceId source;

    bool operator==(const DeleteAccessory&) const = default;
};

struct Activate {
    model::DeviceId device;
    DeviceAction action{};

    bool operator==(const Activate&) const = default;
};

struct SetupNext {
    bool operator==(const SetupNext&) const = default;
};
struct SetupPrevious {
    bool operator==(const SetupPrevious&) const = default;
};
struct StartSetupStep {
    SetupStep step{};

    bool operator==(const StartSetupStep&) const = default;
};

struct SetPeerTrust {
    model::DeviceId device;
    bool trusted = false;

    bool operator==(const SetPeerTrust&) const = default;
};
struct AnswerConsent {
    std::string id;
    bool allow = false;
    bool remember = false;

    bool operator==(const AnswerConsent&) const = default;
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

    bool operator==(const PlaceAt&) const = default;
};

// A drag across the host's own map, in its pixels.
struct StartDrag {
    model::DeviceId device;

    bool operator==(const StartDrag&) const = default;
};
struct MoveDrag {
    std::int64_t x = 0;
    std::int64_t y = 0;

    bool operator==(const MoveDrag&) const = default;
};
struct Drop {
    std::int64_t x = 0;
    std::int64_t y = 0;

    bool operator==(const Drop&) const = default;
};
struct CancelDrag {
    bool operator==(const CancelDrag&) const = default;
};

// Moves a device by one cell.
struct Nudge {
    model::DeviceId device;
    model::ScreenEdge toward{};

    bool operator==(const Nudge&) const = default;
};

// Takes a device off the map. Where that ends a running edge crossing, the first request only asks, and the
// second one for the same device confirms.
struct Unplace {
    model::DeviceId device;

    bool operator==(const Unplace&) const = default;
};
struct UndoArrangement {
    bool operator==(const UndoArrangement&) const = default;
};

struct SetEdgeCrossing {
    bool enabled = false;

    bool operator==(const SetEdgeCrossing&) const = default;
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
