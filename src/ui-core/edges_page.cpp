/*
 * Turns an EdgePlan, the on/off switch and the stored pair settings into a page of ready Turkish
 * text, and gives the JSON tables for it. EdgesPageView::build makes one row for each screen edge,
 * copies the plan's side into it and asks EdgePairView::build for the settings of that peer. The
 * small text functions word single values, and prompt() decides whether to offer switching
 * crossing on. Nothing is stored between calls: the page is built anew from its arguments.
 */
#include "ui-core/edges_page.h"

#include "base/json.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <string_view>

namespace pelisto::ui_core {

using json::field;

namespace {

// Zero is worded as off, not as "0 px". Only the exact presets get a name: 30 gives "Hafif (30
// px)", but 31 gives plain "31 px".
std::string resistance_text(std::uint32_t px) {
    switch (px) {
        case 0: return "Kapalı";
        case 30: return "Hafif (30 px)";
        case 80: return "Orta (80 px)";
        case 160: return "Güçlü (160 px)";
        default: return std::to_string(px) + " px";
    }
}

std::string pixels_text(std::uint32_t px) {
    return std::to_string(px) + " px";
}

std::string milliseconds_text(std::uint32_t ms) {
    return std::to_string(ms) + " ms";
}

// Percent to a factor with a decimal comma and two places, in whole numbers so that nothing is
// rounded. The remainder needs a leading zero below 10: 105 gives 1 and 5, hence "1,05×", where
// without it the text would read "1,5×". 50 gives "0,50×".
std::string speed_text(std::uint32_t percent) {
    const std::string hundredths = std::to_string(percent % 100);
    return std::to_string(percent / 100) + "," + (hundredths.size() < 2 ? "0" : "") + hundredths + "×";
}

std::string switch_text(bool on) {
    return on ? "Açık" : "Kapalı";
}

// The question that offers to switch crossing on, or none if no side would gain from it. A side
// that is offline or unsupported has another status than Disabled even while the switch is off, so
// it raises no question.
std::optional<std::string> prompt(const EdgePlan& plan) {
    // Takes the first match in the order of the plan; with several such sides the question names
    // just that one.
    const auto side = std::ranges::find_if(plan.sides, [](const SideBadge& badge) {
        return badge.status == SideStatus::Disabled && badge.route.has_value();
    });
    if (side == plan.sides.end()) return std::nullopt;
    // The placeholders are filled in order, first the edge, then the peer: "sağ kenardan Tablet
    // cihazına". The view of the name points into the plan, which outlives this call.
    return phrase(
        "Haritaya göre imleç {} kenardan {} cihazına geçecek. Bu cihazda kenar geçişi açılsın mı?",
        {edge_word(side->edge), side->peer_name ? std::string_view(*side->peer_name) : kUnknownDevice});
}

}  // namespace

// The strings are the names in the JSON text and the order here is the order of writing, so both
// are part of the format. A setting that is not set is written as null, and names not listed are
// ignored on reading. constinit makes the table ready before any dynamic initialisation could use
// it.
constinit const json::Record EdgePairSettings::json_table{
    "EdgePairSettings",
    {
        field<&EdgePairSettings::resistance_px>("resistance_px"),
        field<&EdgePairSettings::dwell_ms>("dwell_ms"),
        field<&EdgePairSettings::timeout_ms>("timeout_ms"),
        field<&EdgePairSettings::back_px>("back_px"),
        field<&EdgePairSettings::pointer_speed_pct>("pointer_speed_pct"),
        field<&EdgePairSettings::return_tap_ms>("return_tap_ms"),
        field<&EdgePairSettings::push_back_return>("push_back_return"),
        field<&EdgePairSettings::forward_gestures>("forward_gestures"),
        field<&EdgePairSettings::invert_scroll>("invert_scroll"),
    }};

constinit const json::Record EdgeSettingLine::json_table{
    "EdgeSettingLine",
    {field<&EdgeSettingLine::label>("label"), field<&EdgeSettingLine::value_tr>("value_tr")}};

constinit const json::Record EdgePairView::json_table{"EdgePairView",
                                                      {
                                                          field<&EdgePairView::title>("title"),
                                                          field<&EdgePairView::read_only>("read_only"),
                                                          field<&EdgePairView::note_tr>("note_tr"),
                                                          field<&EdgePairView::lines>("lines"),
                                                      }};

constinit const json::Record EdgeSwitchView::json_table{"EdgeSwitchView",
                                                        {
                                                            field<&EdgeSwitchView::enabled>("enabled"),
                                                            field<&EdgeSwitchView::title>("title"),
                                                            field<&EdgeSwitchView::subtitle>("subtitle"),
                                                        }};

// A row without a neighbour still carries all these fields, with null for the empty ones.
constinit const json::Record EdgeRow::json_table{"EdgeRow",
                                                 {
                                                     field<&EdgeRow::edge>("edge"),
                                                     field<&EdgeRow::title>("title"),
                                                     field<&EdgeRow::peer>("peer"),
                                                     field<&EdgeRow::peer_name>("peer_name"),
                                                     field<&EdgeRow::route>("route"),
                                                     field<&EdgeRow::status>("status"),
                                                     field<&EdgeRow::reason_tr>("reason_tr"),
                                                     field<&EdgeRow::pair>("pair"),
                                                 }};

// The member cannot be called switch, a C++ keyword, so edge_switch and its JSON name differ.
constinit const json::Record EdgesPageView::json_table{"EdgesPageView",
                                                       {
                                                           field<&EdgesPageView::title>("title"),
                                                           field<&EdgesPageView::edge_switch>("switch"),
                                                           field<&EdgesPageView::placed>("placed"),
                                                           field<&EdgesPageView::notice_tr>("notice_tr"),
                                                           field<&EdgesPageView::rows>("rows"),
                                                           field<&EdgesPageView::prompt_tr>("prompt_tr"),
                                                           field<&EdgesPageView::edit_on_map>("edit_on_map"),
                                                       }};

// Gives one line for each setting that is present, or none at all instead of a view with an empty
// list.
std::optional<EdgePairView> EdgePairView::build(const EdgePairSettings& settings) {
    EdgePairView view;
    // Tests whether the optional holds something, not what it holds: a stored false or 0 still
    // gets its line, such as "Ters kaydırma: Kapalı". The text function must accept the type
    // inside the optional.
    const auto add = [&](std::string_view label, const auto& value, auto text) {
        if (value) view.lines.emplace_back(std::string(label), text(*value));
    };
    // The order of these calls is the order of the lines in the view.
    add("Kenar direnci", settings.resistance_px, resistance_text);
    add("Bekleme", settings.dwell_ms, milliseconds_text);
    add("Zaman aşımı", settings.timeout_ms, milliseconds_text);
    add("Geri dönüş mesafesi", settings.back_px, pixels_text);
    add("İmleç hızı", settings.pointer_speed_pct, speed_text);
    add("Çift basış penceresi", settings.return_tap_ms, milliseconds_text);
    add("Karşıdan itince dönüş", settings.push_back_return, switch_text);
    add("Jest iletimi", settings.forward_gestures, switch_text);
    add("Ters kaydırma", settings.invert_scroll, switch_text);
    if (view.lines.empty()) return std::nullopt;
    return view;
}

// Expects enabled to agree with the state the plan was made from, since the statuses come from the
// plan while the switch and the prompt follow this argument.
EdgesPageView EdgesPageView::build(const EdgePlan& plan, bool enabled, const EdgePairs& pairs) {
    EdgesPageView page{.edge_switch = {.enabled = enabled}, .placed = plan.placed, .notice_tr = plan.note};
    // Goes over the edges, not over plan.sides, so an edge without a neighbour gets its row too.
    for (const model::ScreenEdge edge : kScreenEdges) {
        // The reference is into the vector and holds only until the next row is added, so it is
        // used within this turn of the loop alone.
        EdgeRow& row = page.rows.emplace_back(EdgeRow{.edge = edge, .title = std::string(edge_title(edge))});
        if (const SideBadge* side = plan.side(edge)) {
            row.peer = side->peer;
            row.peer_name = side->peer_name;
            row.route = side->route;
            row.status = side->status;
            row.reason_tr = side->reason_tr;
            // Settings belong to the peer and not to the edge. A peer without an entry, or with an
            // entry where nothing is set, leaves the pair empty.
            const auto settings = pairs.find(side->peer);
            if (settings != pairs.end()) row.pair = EdgePairView::build(settings->second);
        } else if (plan.placed) {
            // Said only if this device has a cell. Without one no edge can have a neighbour, and
            // the notice of the page explains that once instead of four times.
            row.reason_tr = "Bu kenarda bitişik cihaz yok";
        }
    }
    if (!enabled) page.prompt_tr = prompt(plan);
    return page;
}

}  // namespace pelisto::ui_core
