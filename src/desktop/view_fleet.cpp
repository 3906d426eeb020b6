/*
 * Lays out the list of devices and accessories together with the details of the selected one. In
 * the List layout either the details or the list fills the page; otherwise the list stands in a
 * pane of fixed width with the details, or a hint, beside it. Both kinds of entry end in one
 * common entry(), whose button sends ShowDetail. The selection comes back through the view's
 * detail, which marks the entry and decides what is shown beside it.
 */
#include "desktop/view_fleet.h"

#include "desktop/icons.h"
#include "desktop/view_battery.h"
#include "desktop/view_details.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <string_view>
#include <variant>

namespace pelisto::desktop {

using ui_core::AccessoryView;
using ui_core::DeviceView;
using ui_core::FleetLayout;

namespace intent = ui_core::intent;

namespace {

// A presence added to the enum needs a case here.
std::string_view presence_label(model::DevicePresence presence) {
    switch (presence) {
        case model::DevicePresence::Online: return "Çevrimiçi";
        case model::DevicePresence::Asleep: return "Uykuda";
        case model::DevicePresence::Offline: return "Çevrimdışı";
    }
}

// Gives the text of the id, whichever kind of node it belongs to. It is the key of an entry and
// also of the scrolled details.
std::string key_of(const model::GraphNodeId& node) {
    return std::visit([](const auto& id) { return std::string(id.text()); }, node);
}

// Made for one drawing of the page: it refers to the state and the view, which have to outlive it.
class Fleet {
public:
    Fleet(const Desktop& state, const ui_core::ViewState& view, Timestamp now)
        : state_(state),
          view_(view),
          now_(now),
          grid_(view.layout == FleetLayout::Grid) {}

    // In the List layout `compact` is true, which gives the details their way back to the list.
    // Beside the list they don't need one.
    Element page() const {
        if (view_.layout == FleetLayout::List) {
            return view_.detail ? scroll_details(true) : scroll_list();
        }
        Element entries = scroll_list();
        // scroll() has to give a ui::Scroll node, for std::get throws on any other. The same holds
        // in scroll_list().
        std::get<ui::Scroll>(entries.node).tight = true;
        Element pane{ui::Panel{.padding = {12, 12}, .role = ColorRole::SurfaceContainer},
                     elements(std::move(entries))};
        // 460 leaves room for two entries in a row, 280 for one.
        pane.width = ui::pixels(grid_ ? 460 : 280);
        pane.height = ui::kFill;
        Element page{ui::Row{.spacing = 16},
                     elements(std::move(pane), view_.detail ? scroll_details(false) : no_details())};
        page.width = page.height = ui::kFill;
        return page;
    }

private:
    Element scroll_list() const {
        Element area = scroll("list", list());
        std::get<ui::Scroll>(area.node).returns = true;
        return area;
    }
    // Another device's page begins at its top.
    Element scroll_details(bool compact) const {
        // Needs view_.detail, which both callers check first.
        return scroll(key_of(view_.detail->tree.node),
                      details_page(state_, view_, *view_.detail, compact, now_));
    }
    static Element no_details() {
        return panel(
            column(8, heading("Cihaz ayrıntıları", 24), muted("Ayrıntılarını görmek için bir cihaz seçin.")),
            ColorRole::SurfaceContainerLow);
    }

    // Devices and accessories are arranged apart, so an odd number of devices doesn't draw an
    // accessory into their last row. The line about missing devices and the title of the
    // accessories are optional, and column() leaves them out when empty.
    Element list() const {
        std::vector<Element> devices;
        for (const DeviceView& device : view_.devices) devices.push_back(entry(device));
        std::vector<Element> accessories;
        for (const AccessoryView& accessory : view_.accessories) accessories.push_back(entry(accessory));

        std::optional<Element> none;
        if (devices.empty()) none = muted("Kayıtlı cihaz bulunamadı.");
        std::optional<Element> title;
        if (!accessories.empty()) {
            title = Element{ui::Box{.padding = {8, 0}}, elements(heading("Aksesuarlar", 18))};
        }
        return filling(column(8, heading("Cihazlar", 24), setup_link(), std::move(none),
                              arrange(std::move(devices)), std::move(title),
                              arrange(std::move(accessories))));
    }

    // Shown only while steps are left: with 2 pending it reads "Kurulumu tamamla · 2 adım".
    std::optional<Element> setup_link() const {
        const std::size_t pending = pending_setup_steps();
        if (pending == 0) return std::nullopt;
        return control(ui_core::phrase("Kurulumu tamamla · {} adım", {std::to_string(pending)}),
                       when_ready(state_, intent::OpenPage(ui_core::page::Setup())), true);
    }
    std::size_t pending_setup_steps() const {
        // Without a desktop setup in the snapshot the number comes from the view, and one that is
        // missing counts as 0.
        if (!state_.model()->snapshot.desktop_setup) return view_.setup_banner_pending.value_or(0);
        // Counts the steps whose second part is false: of true, false, false two are pending.
        return std::ranges::count(state_.model()->desktop_setup(), false,
                                  [](const auto& step) { return step.second; });
    }

    // Two in a row where there is room.
    std::vector<Element> arrange(std::vector<Element> entries) const {
        if (!grid_) return entries;
        for (Element& each : entries) each.height = ui::kFill;  // as high as its neighbour
        // Fills the last row, so that a single entry keeps half the width. The loop below also
        // depends on an even number, for it takes entries[i + 1] unchecked: three entries become
        // the rows (0, 1) and (2, space).
        if (entries.size() % 2 != 0) entries.push_back(filling({ui::Space()}));
        std::vector<Element> rows;
        for (std::size_t i = 0; i < entries.size(); i += 2) {
            rows.push_back(
                {ui::Row{.spacing = 8}, elements(std::move(entries[i]), std::move(entries[i + 1]))});
        }
        return rows;
    }

    // This computer reads "Bu bilgisayar · Çevrimiçi", another device only "Çevrimiçi".
    Element entry(const DeviceView& device) const {
        const std::string_view presence = presence_label(device.presence);
        return entry(device.id, device.name,
                     device.local ? ui_core::phrase("Bu bilgisayar · {}", {presence}) : std::string(presence),
                     device.icon, device.battery ? &*device.battery : nullptr);
    }
    Element entry(const AccessoryView& accessory) const {
        // An accessory has no presence, so its second line names the device that reports it. If
        // that device isn't in the view, the line is just "Aksesuar".
        const auto reporter = std::ranges::find(view_.devices, accessory.reporter, &DeviceView::id);
        return entry(accessory.id, accessory.name,
                     reporter == view_.devices.end() ? "Aksesuar" : reporter->name, accessory.icon,
                     &accessory.battery);
    }

    // `battery` may be null; then there is neither a badge nor a line about its age, and the
    // spoken name ends with the status.
    Element entry(const model::GraphNodeId& node, const std::string& name, std::string status,
                  ui_core::DeviceIcon icon, const ui_core::BatteryView* battery) const {
        std::optional<Element> freshness;
        std::optional<Element> badge;
        // Has to be put together before `status` is moved into the texts below.
        std::string spoken = name + ", " + status;
        if (battery) {
            const std::string age = battery_freshness(*battery, now_);
            // The words follow the age with nothing between, so battery_words has to bring its own
            // separator.
            spoken += ", " + age + battery_words(*battery);
            freshness = muted(age, 12);
            badge = battery_badge(*battery, 35);
        }
        Element texts = filling(
            column(2, heading(name, grid_ ? 16 : 18), muted(std::move(status), 12), std::move(freshness)));
        Element face;
        if (grid_) {
            Element top = row(0, device_icon(icon, 28), filling({ui::Space()}), std::move(badge));
            // A fixed height, as high as the badge, so the names of neighbours line up even if one
            // of them has no badge.
            top.height = ui::pixels(35);
            face = column(4, std::move(top), std::move(texts));
        } else {
            face = row(9, device_icon(icon, 28), std::move(texts), std::move(badge));
        }
        // The key is the id, not the name, so two devices of one name stay apart and a renamed one
        // stays the same entry.
        return keyed(key_of(node),
                     filling({ui::Button{.press = when_ready(state_, intent::ShowDetail(node)),
                                         .look = ui::Button::ListItem,
                                         .selected = view_.detail && view_.detail->tree.node == node,
                                         .choice = true,
                                         .padding = {10, 11},
                                         .name = std::move(spoken)},
                              elements(filling(std::move(face)))}));
    }

    const Desktop& state_;
    const ui_core::ViewState& view_;
    const Timestamp now_;
    const bool grid_;
};

}  // namespace

Element fleet_page(const Desktop& state, const ui_core::ViewState& view, Timestamp now) {
    return Fleet(state, view, now).page();
}

}  // namespace pelisto::desktop
