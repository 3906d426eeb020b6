/*
 * Builds the page of one device or accessory as a tree of elements. details_page makes a
 * short-lived Details object, whose constructor brings both kinds of identity down to one
 * Identity, and page() then puts the sections one below the other. A section that doesn't apply
 * gives nothing or an empty list, which column() leaves out. The state is only read here: a press
 * sends a message or an intent, and when_ready withholds those that can't be carried out now.
 * Leaving an edit and unfolding the module choice go without when_ready.
 */
#include "desktop/view_details.h"

#include "desktop/icons.h"
#include "desktop/labels.h"
#include "desktop/view_battery.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <string_view>
#include <variant>

namespace pelisto::desktop {

using ui_core::AccessoryView;
using ui_core::BatteryView;
using ui_core::DeviceDetail;
using ui_core::DeviceView;
using ui_core::phrase;

namespace history = ui_core::battery_history;
namespace intent = ui_core::intent;
namespace message = ui::message;

namespace {

// What the page says of a device and of an accessory alike.
struct Identity {
    // Refers into the DeviceDetail, as `battery` does, so an Identity mustn't outlive the detail
    // it was made from.
    const std::string& name;
    ui_core::DeviceIcon icon{};
    std::string_view kind;
    // Null if the device has no battery reading; an accessory has one in its view.
    const BatteryView* battery = nullptr;
};

// Being this computer counts before the platform: a local Linux device is "Bu bilgisayar", another
// one is "Linux". A platform added to the enum needs a case here.
std::string_view kind_of(const DeviceView& device) {
    if (device.local) return "Bu bilgisayar";
    switch (device.platform) {
        case model::Platform::Android: return "Android";
        case model::Platform::WearOs: return "Wear OS";
        case model::Platform::Linux: return "Linux";
        case model::Platform::Windows: return "Bilgisayar";  // what all our computers say that they are
    }
}

// Only a device can be without a battery here. Whatever isn't an accessory is taken for a device,
// and std::get would throw for a third kind of identity.
Identity identity_of(const DeviceDetail& detail) {
    if (const auto* accessory = std::get_if<AccessoryView>(&detail.identity)) {
        return {accessory->name, accessory->icon, "Aksesuar", &accessory->battery};
    }
    // Has to be a reference: the result keeps the address of the name and of the battery, which
    // would dangle if they were those of a local copy.
    const auto& device = std::get<DeviceView>(detail.identity);
    return {device.name, device.icon, kind_of(device), device.battery ? &*device.battery : nullptr};
}

// Keeps references to what it was given and is meant to live for one call of page().
class Details {
public:
    Details(const Desktop& state, const ui_core::ViewState& view, const DeviceDetail& detail, bool compact,
            Timestamp now)
        : state_(state),
          view_(view),
          detail_(detail),
          compact_(compact),
          now_(now),
          node_(detail.tree.node),
          device_(std::get_if<DeviceView>(&detail.identity)),
          identity_(identity_of(detail)) {}

    // The order of the arguments is the order on the page. The sections that give a vector are
    // spliced into the column, so their panels stand directly in it and get the same spacing of
    // 14.
    Element page() const {
        return filling(column(14, back(), header(), edit(), battery(), trust(), capabilities(),
                              coming_soon(detail_.coming_soon), modules(), more_modules()));
    }

private:
    std::optional<Element> back() const {
        if (!compact_) return std::nullopt;
        return control("← Cihazlarıma dön", when_ready(state_, intent::CloseDetail()));
    }

    // `who` is moved in both branches of the layout below, of which only one is evaluated.
    Element header() const {
        Element who =
            filling(row(12, device_icon(identity_.icon, 40),
                        filling(column(0, heading(identity_.name, 32), muted(std::string(identity_.kind))))));
        if (compact_) who.id = kDetailsName;  // beside its list it stands where that does
        // A lambda, so that both layouts offer the same two buttons from one place.
        const auto buttons = [&] {
            return elements(
                control("Adı düzenle", when_ready(state_, message::StartRename(node_, identity_.name))),
                control("Kaldır", when_ready(state_, message::AskRemove(node_))));
        };
        // A window 920 wide has the buttons beside the name, one of 919 has them below it. Where
        // the page takes the place of the list they are below at any width.
        const bool wide = !compact_ && state_.window.width >= 920;
        return panel(wide ? row(12, std::move(who), row(8, buttons()))
                          : column(10, std::move(who), wrap(8, buttons())),
                     ColorRole::SurfaceContainerLow);
    }

    // ---- Names and removal ----

    // Two keys, so that no button of the one becomes a button of the other, with its focus.
    std::optional<Element> edit() const {
        // One optional holds either a renaming or a removal, so the two editors can't be open
        // together.
        const std::optional<DeviceEdit>& open = state_.device_edit;
        // An edit that is open for another node mustn't show here, or its buttons would seem to be
        // about this device. Both kinds of edit have a `target`, which the generic lambda reads.
        if (!open || std::visit([](const auto& each) { return each.target; }, *open) != node_)
            return std::nullopt;
        const auto* rename = std::get_if<Rename>(&*open);
        // Whatever isn't a renaming is taken for a removal. A third kind of edit would need a
        // branch of its own.
        Element edit = rename ? keyed("rename", name_editor(*rename)) : keyed("removal", removal_question());
        edit.id = kDeviceEdit;
        return edit;
    }

    // Shows the typed name from the state, not the name of the device, so a rebuilt page keeps
    // what has been typed. The Enter key and the save button send the same message; SaveName(true)
    // is the one that goes back to the default name.
    Element name_editor(const Rename& rename) const {
        Element field{ui::Field{.name = "Cihaz adı",
                                .text = rename.typed_name,
                                .typed = when_ready(state_, message::EditDeviceName()),
                                .entered = when_ready(state_, message::SaveName())}};
        field.id = kDeviceNameField;
        return panel(column(10, heading("Cihaz adı", 18), filling(std::move(field)),
                            wrap(8, control("Kaydet", when_ready(state_, message::SaveName()), true),
                                 control("Varsayılana sıfırla", when_ready(state_, message::SaveName(true))),
                                 cancel())),
                     ColorRole::SurfaceContainerHigh);
    }

    // Asks only. The removal is carried out on ConfirmRemove, while the button in the header
    // merely sends AskRemove.
    Element removal_question() const {
        return panel(
            column(9, heading(phrase("{} kaldırılsın mı?", {identity_.name}), 18),
                   muted(removal_consequence()),
                   wrap(8, control("Kaldırmayı onayla", when_ready(state_, message::ConfirmRemove()), true),
                        cancel())),
            kErrorTone);
    }
    // Three cases: an accessory, which may come back with its next reading, another device, and
    // this computer, which also loses its own access and is signed out.
    std::string removal_consequence() const {
        if (!device_) {
            return "Aksesuarın kaydı kaldırılacak. Aksesuar yeniden ölçüm bildirirse listede tekrar "
                   "görünebilir.";
        }
        // Past the check above device_ isn't null. The form that revokes a peer shows the same
        // text, so a change to it is seen there too.
        if (!device_->local) return kRemovalOfAnother;
        return "Bu kurulumun Pelisto erişimi kalıcı olarak kaldırılır ve oturum kapatılır. Tekrar kullanmak "
               "için kurulum verilerini silip yeniden kurun ve oturum açın.";
    }

    // Not passed through when_ready, so an edit can be left even while changes aren't possible.
    static Element cancel() { return control("İptal", message::CancelEdit()); }

    // ---- Battery ----

    Element battery() const {
        // Everything below relies on this return, history_line() too, which reads the battery
        // without a check. While the cloud is away, another device or an accessory is said to be
        // unknown; this computer is still said to report no battery, for that doesn't depend on
        // the cloud. The model has to exist here.
        if (!identity_.battery) {
            // What another device reported last may be known to the cloud alone.
            const bool is_known = !state_.model()->snapshot.cloud_away_since || (device_ && device_->local);
            return panel(muted(is_known ? "Bu cihaz pil bilgisi bildirmiyor." : "Pil durumu bilinmiyor."),
                         ColorRole::SurfaceContainerLow);
        }
        const BatteryView& battery = *identity_.battery;
        std::optional<std::string> line = history_line();
        return panel(
            column(10, heading("Pil durumu", 24), muted(battery_freshness(battery, now_)),
                   battery_values(battery), line ? std::optional(muted(std::move(*line))) : std::nullopt),
            ColorRole::SurfaceContainerHigh);
    }

    // What was loaded for this page holds over what came with the snapshot.
    std::optional<std::string> history_line() const {
        const std::optional<ShownHistory>& loaded = state_.history;
        // The loaded history counts only if its source is that of the battery shown, so one loaded
        // for another device doesn't appear on this page.
        const bool is_loaded = loaded && loaded->source == identity_.battery->source;
        if (!is_loaded && !detail_.battery_history) return std::nullopt;
        // One of the two exists after the check above. A loaded history that is still loading or
        // has failed also hides the one from the snapshot.
        const ui_core::BatteryHistory& known = is_loaded ? loaded->history : *detail_.battery_history;
        if (std::holds_alternative<history::Loading>(known)) return "Pil geçmişi yükleniyor…";
        if (std::holds_alternative<history::Failed>(known)) return "Pil geçmişi alınamadı.";
        // Any other state of the history gives no line at all, and so does a summary that comes
        // out empty.
        const auto* ready = std::get_if<history::Ready>(&known);
        return ready ? history_summary(ready->samples) : std::nullopt;
    }

    // ---- What it may and can do ----

    std::optional<Element> trust() const {
        // Accessories have no trust switch, nor has a device for which no peer trust is given.
        if (!device_ || !detail_.peer_trust) return std::nullopt;
        // If it isn't editable the switch stays visible with its value but can't be pressed.
        const auto [trusted, editable] = *detail_.peer_trust;
        return toggle(
            "Güvenilen cihaz", trusted,
            editable ? when_ready(state_, intent::SetPeerTrust(device_->id, !trusted)) : std::nullopt);
    }

    // One panel for each category, in the order of the tree. The heading appears only if there is
    // a category.
    std::vector<Element> capabilities() const {
        if (detail_.tree.categories.empty()) return {};
        std::vector<Element> all = elements(heading("Cihaz yetenekleri", 24));
        for (const auto& [category, entries] : detail_.tree.categories) {
            const std::string_view name = category_name(category);
            Element list = column(10, heading(std::string(name), 18));
            for (const auto& [capability, enabled] : entries) {
                // The intent carries the value wanted, not a request to flip: a switch that shows
                // on sends false.
                list.children.push_back(
                    toggle(capability_name(capability), enabled,
                           when_ready(state_, intent::SetCapability(node_, capability, !enabled))));
            }
            all.push_back(keyed(std::string(name), panel(std::move(list), state_.transition.radius_scale())));
        }
        return all;
    }

    // The "×" button sends SetModule with false, which is how a module leaves the page;
    // more_modules() sends true for the opposite.
    std::vector<Element> modules() const {
        std::vector<Element> all;
        if (!detail_.modules.empty()) all.push_back(heading("Modüller", 24));
        for (const ui_core::ModuleCard& module : detail_.modules) {
            Element card =
                column(8, row(8, filling(heading(module.title, 18)),
                              control(phrase("× {}", {module.title}),
                                      when_ready(state_, intent::SetModule(module.module, false)))));
            for (const ui_core::ActionView& action : module.actions)
                card.children.push_back(action_row(action));
            all.push_back(keyed(module.title, panel(std::move(card))));
        }
        return all;
    }

    // An enabled action needs device_, so the detail of an accessory mustn't bring one. A disabled
    // action doesn't touch the pointer, and its subtitle is still shown.
    Element action_row(const ui_core::ActionView& action) const {
        return column(
            3,
            control(action.title, action.enabled
                                      ? when_ready(state_, intent::Activate(device_->id, action.action))
                                      : std::nullopt),
            muted(action.subtitle));
    }

    // The button carries the state that it leads to: while the choice is open it sends false. The
    // choice itself is built only while open.
    std::vector<Element> more_modules() const {
        if (detail_.add_modules.empty()) return {};
        std::vector<Element> all =
            elements(control("Modül ekle", message::ToggleAddModule(!state_.add_module)));
        if (!state_.add_module) return all;
        Element choice = wrap(7);
        // Titles and order come from the settings, and add_modules only says which of them to
        // offer. A module that the settings don't list isn't offered.
        for (const ui_core::SettingsModule& module : view_.settings) {
            if (std::ranges::count(detail_.add_modules, module.module) == 0) continue;
            choice.children.push_back(
                control(module.title, when_ready(state_, intent::SetModule(module.module, true))));
        }
        choice.id = kModuleChoice;
        all.push_back(std::move(choice));
        return all;
    }

    const Desktop& state_;
    const ui_core::ViewState& view_;
    const DeviceDetail& detail_;
    const bool compact_;
    const Timestamp now_;
    // Refers to the id inside detail_, for either kind of identity.
    const model::GraphNodeId& node_;
    const DeviceView* device_;  // null for an accessory
    const Identity identity_;
};

}  // namespace

Element details_page(const Desktop& state, const ui_core::ViewState& view, const DeviceDetail& detail,
                     bool compact, Timestamp now) {
    return Details(state, view, detail, compact, now).page();
}

}  // namespace pelisto::desktop
