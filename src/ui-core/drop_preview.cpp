/*
 * Works out what would happen if a dragged device were dropped at a point, leaving the arrangement
 * in use unchanged. preview_drop first turns away devices and arrangements that cannot be edited,
 * then aim turns the pointer into a target and a list of edits, with first_drop standing in where
 * the map shows no placed grid. The edits are tried on a copy, and only if all of them succeed do
 * they and the copy enter the preview. describe reads that updated copy to word the caption and
 * judge the touching sides, so it has to come last.
 */
#include "ui-core/drop_preview.h"

#include "base/json.h"
#include "ui-core/device_map.h"
#include "ui-core/phrase.h"

#include <array>
#include <cmath>
#include <cstddef>
#include <string_view>
#include <tuple>

namespace pelisto::ui_core {

using json::field;
using model::Cell;
using model::DeviceId;
using model::Place;
using model::ScreenEdge;
using model::Unplace;

namespace {

// "on its left", and so on.
std::string_view position_word(ScreenEdge edge) {
    // Indexed by the enumerator's value, so the words must keep the order of ScreenEdge: left,
    // right, top, bottom.
    static constexpr std::array<std::string_view, 4> kWords{"solunda", "sağında", "üstünde", "altında"};
    return kWords[static_cast<std::size_t>(edge)];
}

std::string_view refusal(model::ArrangementError error) {
    switch (error.kind()) {
        case model::ArrangementError::OutOfRange: return "Haritanın sınırı aşıldı";
        case model::ArrangementError::Full: return "Harita dolu";
        default: return "Bu konum kullanılamaz";
    }
}

// The first two devices of an arrangement: the dragged one next to the one that it was dropped nearest to.
ArrangementOps first_drop(const std::vector<PositionedNode>& nodes, const DeviceId& device, Point pointer) {
    struct Candidate {
        double distance;
        DeviceId id;
        double right;  // how far right of its centre, and how far below, the pointer is
        double down;
    };
    std::optional<Candidate> nearest;
    for (const PositionedNode& node : nodes) {
        const auto* id = std::get_if<DeviceId>(&node.id);
        // The dragged device may have a node of its own, and it cannot serve as its own neighbour.
        if (!id || !node.draggable || *id == device) continue;
        const Point center = node.center();
        const auto right = static_cast<double>(pointer.x - center.x);
        const auto down = static_cast<double>(pointer.y - center.y);
        // The squared distance orders candidates just as the distance would, without a square
        // root: 10 left and 10 down gives 200.
        const Candidate candidate{right * right + down * down, *id, right, down};
        // At equal distance the smaller id wins, so the result does not depend on the order of the
        // nodes.
        if (!nearest ||
            std::tie(candidate.distance, candidate.id) < std::tie(nearest->distance, nearest->id)) {
            nearest = candidate;
        }
    }
    // With nobody to stand beside, the device is placed alone on the default cell.
    if (!nearest) return {Place{device, Cell()}};

    // The larger offset picks the side, and a tie goes to left or right: (-10, 10) gives Left,
    // (-10, -11) gives Top. A pointer exactly on the centre gives Right. y grows downwards, so a
    // negative offset means above.
    const bool above_or_below = std::abs(nearest->right) < std::abs(nearest->down);
    const ScreenEdge edge = above_or_below ? (nearest->down < 0 ? ScreenEdge::Top : ScreenEdge::Bottom)
                                           : (nearest->right < 0 ? ScreenEdge::Left : ScreenEdge::Right);
    // The dragged device has to come last, because aim reads the target cell from the last edit.
    return {Place{nearest->id, Cell()}, Place{device, *Cell().step(edge)}};
}

// What the pointer means. Sets the target and gives the edit that leads there, empty if nothing would change.
ArrangementOps aim(DragPreview& preview, const ManagerView& map, DropReach reach) {
    const DeviceId& device = preview.device;
    const bool on_map = Area{0, 0, map.width_px, map.height_px}.contains(preview.pointer);
    // Without a placed grid there are no cells to hit, so a point on the map counts by its
    // nearness to a node, and a point off the map means nothing in either reach.
    if (map.mode != MapMode::Placed || !map.grid) {
        if (!on_map) return {};
        ArrangementOps ops = first_drop(map.nodes, device, preview.pointer);
        preview.target = drop_target::Cell{std::get<Place>(ops.back()).cell};
        return ops;
    }

    const std::optional<Cell> former = preview.arrangement.cell_of(device);
    std::optional<Cell> cell;
    // OneBeyond hands the grid points outside the map too, so that the grid decides how far beyond
    // its edge still counts. With DrawnCells a point off the map never becomes a cell.
    if (reach == DropReach::OneBeyond) {
        cell = map.grid->cell_at_drop(preview.pointer);
    } else if (on_map) {
        cell = map.grid->cell_at(preview.pointer);
    }
    if (cell) {
        preview.target = drop_target::Cell{*cell};
        // Hovering over its own cell keeps that cell as the target but yields no edit, so the
        // preview stays invalid with the "no change" caption. A device without a cell never
        // matches here.
        if (cell == former) return {};
        // Read before any edit is applied, so this is the present occupant. It gets no edit of its
        // own: the single Place below has to account for it when applied.
        preview.swap_with = preview.arrangement.at(*cell);
        return {Place{device, *cell}};
    }
    // Away from the cells, a placed device is taken off, while one that was not placed has nothing
    // to lose and keeps the target Nothing.
    if (!former) return {};
    preview.target = drop_target::Unplace();
    return {Unplace{device}};
}

// Tells how the device would stand to its new neighbours, and adds the sides where they would touch.
void describe(const Pairs& pairs, DragPreview& preview) {
    const std::string label = pairs.label(preview.device);
    std::string neighbours;
    for (const ScreenEdge edge : kScreenEdges) {
        const std::optional<DeviceId> peer = preview.arrangement.neighbour(preview.device, edge);
        if (!peer) continue;
        // The caption says where the device stands as seen from the peer. A peer at the device's
        // left edge gives back = Right, hence "sağında".
        const ScreenEdge back = opposite(edge);
        const std::string peer_label = pairs.label(*peer);
        const SideBadge own = pairs.badge(preview.device, edge, *peer);
        const SideBadge theirs = pairs.badge(*peer, back, preview.device);
        // Two badges for each neighbour, the device's own side first, in the order of
        // kScreenEdges.
        preview.would_sides.insert(preview.would_sides.end(), {own, theirs});

        static constexpr std::string_view kCrosses = "; imleç {} cihazının {} kenarından {} cihazına geçer";
        if (!neighbours.empty()) neighbours += " · ";
        neighbours += phrase("{}, {} cihazının {}", {label, peer_label, position_word(back)});
        // If both directions have a route, only the one from the peer to the dragged device is
        // told. A route rests on capabilities alone, so the caption can speak of a crossing whose
        // badge is not ready.
        if (theirs.route) {
            neighbours += phrase(kCrosses, {peer_label, edge_word(back), label});
        } else if (own.route) {
            neighbours += phrase(kCrosses, {label, edge_word(edge), peer_label});
        } else {
            neighbours += phrase("; {} → {}: desteklenmiyor", {edge_title(edge), peer_label});
        }
    }
    preview.caption_tr =
        neighbours.empty()
            ? phrase("Bırakınca: {} bu hücrede; bitişik cihaz yok, kenar geçişi olmaz", {label})
            : "Bırakınca: " + neighbours;
}

}  // namespace

constinit const json::Record drop_target::Cell::json_table{"Cell", {field<&Cell::cell>("cell")}};

constinit const json::Record DragPreview::json_table{"DragPreview",
                                                     {
                                                         field<&DragPreview::device>("device"),
                                                         field<&DragPreview::pointer>("pointer"),
                                                         field<&DragPreview::target>("target"),
                                                         field<&DragPreview::swap_with>("swap_with"),
                                                         field<&DragPreview::valid>("valid"),
                                                         field<&DragPreview::caption_tr>("caption_tr"),
                                                         field<&DragPreview::would_sides>("would_sides"),
                                                         field<&DragPreview::ops>("ops"),
                                                         field<&DragPreview::arrangement>("arrangement"),
                                                         field<&DragPreview::confirm_tr>("confirm_tr"),
                                                     }};

DragPreview preview_drop(const EdgeInputs& inputs, const ManagerView& map, const DeviceId& device,
                         Point pointer, DropReach reach) {
    // Keeps the present arrangement even after the edits, so that runtime states are matched with
    // the neighbours they were reported for.
    const Pairs pairs(inputs);
    // Every early return below leaves valid false, ops empty and the arrangement as it is. Only
    // the caption, and what aim has set by then, can differ.
    DragPreview preview{.device = device,
                        .pointer = pointer,
                        .caption_tr = "Bırakınca: değişiklik yok",
                        .arrangement = inputs.arrangement};
    const model::DeviceRecord* record = find_device(inputs.devices, device);
    if (!record || record->fields.form_factor == model::FormFactor::Watch) {
        preview.caption_tr = "Bu cihaz haritaya yerleştirilemez";
        return preview;
    }
    if (preview.arrangement.read_only) {
        preview.caption_tr = sync_text(arrangement_sync::ReadOnly());
        return preview;
    }

    ArrangementOps ops = aim(preview, map, reach);
    if (ops.empty()) return preview;
    // Applied to a copy, so that a refusal of the second edit of a first drop cannot leave the
    // first one in the preview. The target and swap_with from aim remain after a refusal.
    model::DeviceArrangement after = preview.arrangement;
    for (const model::ArrangementOp& op : ops) {
        if (const auto applied = after.apply(op); !applied) {
            preview.caption_tr = refusal(applied.error());
            return preview;
        }
    }

    preview.valid = true;
    preview.ops = std::move(ops);
    // Must precede describe, which looks up the new neighbours in preview.arrangement.
    preview.arrangement = std::move(after);
    if (std::holds_alternative<drop_target::Unplace>(preview.target)) {
        preview.caption_tr = phrase("Bırakınca: {} haritadan kaldırılır", {pairs.label(device)});
        preview.confirm_tr = unplace_confirmation(inputs, device);
    } else {
        describe(pairs, preview);
    }
    return preview;
}

}  // namespace pelisto::ui_core
