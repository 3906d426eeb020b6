/*
 * Judges whether the pointer can cross from one device to a peer at a given edge, and words the
 * reason if it cannot. Pairs::badge joins two separate answers: a route, which rests on
 * capabilities alone, and the status from judge, which also weighs presence, the local setting and
 * the runtime state. EdgePlan::from_inputs collects the badges of the local device's present
 * neighbours, while other callers may ask about pairs that do not touch yet. Pairs holds
 * references through its inputs, so what they refer to must outlive it.
 */
#include "ui-core/edge_crossing.h"

#include "base/json.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <array>
#include <cstddef>

namespace pelisto::ui_core {

using json::field;
using model::DeviceId;
using model::DeviceRecord;
using model::ScreenEdge;

namespace {

constexpr model::KnownCapability kCapture = "input.capture.v1";
constexpr model::KnownCapability kInject = "input.inject.v1";
constexpr model::KnownCapability kEdge = "input.edge.v1";

struct RuntimeText {
    SideStatus status;
    std::string_view reason;  // empty where there is none
};
// Indexed by EdgeRuntime::index(), so the entries must follow the order of the variant's
// alternatives. An alternative added there without a text here would still compile and be shown as
// Ready, since a missing entry is zero-initialised.
constexpr std::array<RuntimeText, std::variant_size_v<EdgeRuntime>> kRuntimeTexts{{
    {SideStatus::Connecting, "Bağlanıyor"},
    {SideStatus::Ready, {}},
    {SideStatus::Connecting, "{} cihazının onayı bekleniyor"},
    {SideStatus::Refused, "{} kenar geçişini reddetti"},
    {SideStatus::Refused, "Kenar geçişi durduruldu"},
    {SideStatus::Retrying, "Bağlantı koptu; yeniden denenecek"},
    {SideStatus::CompositorRefused,
     "Masaüstü {} kenarda imleci yakalayamıyor: ekranları o kenarda hizalayın"},
    {SideStatus::Retrying, "{} meşgul; yeniden denenecek"},
}};

}  // namespace

constinit const json::Record edge_runtime::Waiting::json_table{"Waiting",
                                                               {field<&Waiting::retry_at_ms>("retry_at_ms")}};

constinit const json::Record SideBadge::json_table{"SideBadge",
                                                   {
                                                       field<&SideBadge::owner>("owner"),
                                                       field<&SideBadge::edge>("edge"),
                                                       field<&SideBadge::peer>("peer"),
                                                       field<&SideBadge::peer_name>("peer_name"),
                                                       field<&SideBadge::route>("route"),
                                                       field<&SideBadge::status>("status"),
                                                       field<&SideBadge::reason_tr>("reason_tr"),
                                                   }};

ScreenEdge opposite(ScreenEdge edge) {
    // Indexed by the edge, in the order left, right, top, bottom. Applying it twice gives the edge
    // back.
    static constexpr std::array kOpposites{ScreenEdge::Right, ScreenEdge::Left, ScreenEdge::Bottom,
                                           ScreenEdge::Top};
    return kOpposites[static_cast<std::size_t>(edge)];
}

std::string_view edge_word(ScreenEdge edge) {
    static constexpr std::array<std::string_view, 4> kWords{"sol", "sağ", "üst", "alt"};
    return kWords[static_cast<std::size_t>(edge)];
}

std::string_view edge_title(ScreenEdge edge) {
    static constexpr std::array<std::string_view, 4> kTitles{"Sol kenar", "Sağ kenar", "Üst kenar",
                                                             "Alt kenar"};
    return kTitles[static_cast<std::size_t>(edge)];
}

model::DeviceArrangement view_arrangement(const model::DeviceArrangement& arrangement,
                                          std::span<const DeviceRecord> devices) {
    // Filters a copy, so the stored arrangement keeps the devices that are left out here.
    model::DeviceArrangement shown = arrangement;
    shown.retain_devices([&](const DeviceId& id) {
        return std::ranges::find(devices, id, &DeviceRecord::id) != devices.end();
    });
    return shown;
}

std::optional<std::string> Pairs::name(const DeviceId& device) const {
    const DeviceRecord* record = find_device(inputs_.devices, device);
    // An unknown device has no name at all, so a badge can leave peer_name unset, while label puts
    // kUnknownDevice in its place.
    if (!record) return std::nullopt;
    return record->display_name();
}

std::string Pairs::label(const DeviceId& device) const {
    return name(device).value_or(std::string(kUnknownDevice));
}

bool Pairs::known(const DeviceId& device) const {
    // Either source is enough, since a peer can have stated its capabilities without having a
    // record here.
    return inputs_.devices.contains(device) || inputs_.capabilities.contains(device);
}

bool Pairs::can(const DeviceId& device, model::KnownCapability capability) const {
    const auto said = inputs_.capabilities.find(device);
    // What the device said is final, even if the set is empty: a record that lists input.inject.v1
    // does not help once the device has said {}. The record counts only for a device that has said
    // nothing.
    if (said != inputs_.capabilities.end()) return said->second.contains(capability.text);
    const DeviceRecord* record = find_device(inputs_.devices, device);
    return record && record->has(capability);
}

SideBadge Pairs::badge(const DeviceId& owner, ScreenEdge edge, const DeviceId& peer) const {
    SideBadge side{.owner = owner, .edge = edge, .peer = peer, .peer_name = name(peer)};
    // Set independently of the status, so an offline peer that is able to receive still has a
    // route.
    if (can_send(owner) && can_receive(peer)) side.route = EdgeRoute::Desktop;

    const auto [status, reason] = judge(owner, edge, peer);
    side.status = status;
    // An empty reason, as for Ready and Possible, leaves reason_tr unset instead of storing an
    // empty string.
    if (!reason.empty()) side.reason_tr = reason;
    return side;
}

bool Pairs::can_send(const DeviceId& device) const {
    // Crossing needs input.edge.v1 at both ends; capture is needed only to send and inject only to
    // receive.
    return can(device, kCapture) && can(device, kEdge);
}

bool Pairs::can_receive(const DeviceId& device) const {
    return can(device, kInject) && can(device, kEdge);
}

// What is known of the crossing at an edge is about the neighbour that stands there now.
EdgeRuntime Pairs::runtime(ScreenEdge edge, const DeviceId& peer) const {
    const auto found = inputs_.runtime.find(edge);
    // An edge without a neighbour never equals the peer. If Tablet stands on the right with an
    // Active crossing and the question is about Dizüstü on that edge, the answer is Connecting,
    // not Active. Meaningful only for sides of the local device, which judge ensures before
    // calling.
    const bool running =
        found != inputs_.runtime.end() && inputs_.arrangement.neighbour(inputs_.local, edge) == peer;
    return running ? found->second : edge_runtime::Connecting();
}

// The first check that fails decides, so the order sets which reason is shown: a peer that is both
// unable to receive and offline is Unsupported, not Offline. Missing capabilities come before
// conditions that can pass.
std::pair<SideStatus, std::string> Pairs::judge(const DeviceId& owner, ScreenEdge edge,
                                                const DeviceId& peer) const {
    const bool is_local = owner == inputs_.local;
    // Has to come before the capability checks, because can returns false for a device nobody
    // knows and the reason would then claim that it is unable.
    if (!known(peer) || !known(owner)) return {SideStatus::Unsupported, "Cihaz bilgisi henüz yok"};
    if (!can_send(owner)) {
        return {SideStatus::Unsupported,
                is_local ? "Bu cihaz imleç gönderemez" : phrase("{} imleç gönderemez", {label(owner)})};
    }
    if (!can_receive(peer)) return {SideStatus::Unsupported, phrase("{} imleç alamaz", {label(peer)})};
    if (!inputs_.online.contains(peer)) return {SideStatus::Offline, phrase("{} çevrimdışı", {label(peer)})};
    // The setting and the runtime state below describe the local device only, so a side owned by
    // another device gets no further than Possible.
    if (!is_local) return {SideStatus::Possible, {}};
    if (!inputs_.edges_enabled) return {SideStatus::Disabled, "Bu cihazda kenar geçişi kapalı"};

    const EdgeRuntime state = runtime(edge, peer);
    const auto& [status, reason] = kRuntimeTexts[state.index()];
    // One value is passed for the placeholder: the edge for CompositorRefused, whose text speaks
    // of an edge, and the peer's label for the others.
    const bool names_edge = std::holds_alternative<edge_runtime::CompositorRefused>(state);
    return {status, phrase(reason, {names_edge ? std::string(edge_word(edge)) : label(peer)})};
}

EdgePlan EdgePlan::from_inputs(const EdgeInputs& inputs) {
    const Pairs pairs(inputs);
    EdgePlan plan{.device = inputs.local, .placed = inputs.arrangement.cell_of(inputs.local).has_value()};
    if (!plan.placed) plan.note = "Bu cihaz haritada yerleştirilmedi";
    for (const ScreenEdge edge : kScreenEdges) {
        const std::optional<DeviceId> neighbour = inputs.arrangement.neighbour(inputs.local, edge);
        // Edges without a neighbour are left out, so sides holds at most one badge for each edge
        // and cannot be indexed by edge; use side for that.
        if (neighbour) plan.sides.push_back(pairs.badge(inputs.local, edge, *neighbour));
    }
    return plan;
}

const SideBadge* EdgePlan::side(ScreenEdge edge) const {
    const auto found = std::ranges::find(sides, edge, &SideBadge::edge);
    // Points into sides, so it is valid only as long as the plan lives and its sides are not
    // changed. Null means that nobody stands at that edge.
    return found == sides.end() ? nullptr : &*found;
}

}  // namespace pelisto::ui_core
