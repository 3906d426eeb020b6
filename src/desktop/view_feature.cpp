/*
 * Draws screens that arrive as plain data, and the form that an action opens. feature_screen goes
 * from the status through the sections to their rows, and its buttons send RunAction with the
 * action and its scope. form takes its fields from the inputs of that action and shows what Form
 * holds for them. Apart from two actions that get a warning in the form, nothing here depends on
 * what a screen is about.
 */
#include "desktop/view_feature.h"

#include "desktop/labels.h"
#include "ipc/screen_actions.h"

namespace pelisto::desktop {

namespace message = ui::message;

namespace {

// Several rows may offer the same: `row` tells apart what is said of their buttons.
Element actions(const Desktop& state, const ipc::ActionScope& scope,
                const std::vector<ipc::FeatureAction>& offered, const std::string& row = "") {
    // With no actions offered this stays an empty wrap, which is added to the page all the same.
    Element buttons = wrap(8);
    for (const ipc::FeatureAction& action : offered) {
        Element button = control(action.label, when_ready(state, message::RunAction(action, scope)));
        // Changes what is spoken, not what is seen: "Kaldır" in the row "Telefon" becomes "Kaldır,
        // Telefon". It relies on control() giving a ui::Button, for std::get throws on any other
        // node.
        if (!row.empty()) std::get<ui::Button>(button.node).name = action.label + ", " + row;
        buttons.children.push_back(keyed(action.id, std::move(button)));
    }
    return buttons;
}

// The label is both drawn above the field and given as its name. An input with no value yet shows
// an empty field.
Element input(const Desktop& state, const Form& form, const ipc::ActionInput& input) {
    const auto typed = form.values.find(input.id);
    return column(5, text(input.label),
                  filling({ui::Field{.name = input.label,
                                     .text = typed == form.values.end() ? "" : typed->second,
                                     .secret = input.secret,
                                     .typed = when_ready(state, message::SetField(input.id, ""))}}));
}

}  // namespace

Element feature_screen(const Desktop& state, const ipc::ActionScope& scope,
                       const ipc::FeatureScreen* screen) {
    if (!screen) return text("Yerel servis bu ekran için veri bildirmedi.");
    // Starts without children, which the check at the end relies on.
    Element page = filling(column(12));
    if (screen->status) page.children.push_back(text(*screen->status));
    for (const ipc::FeatureSection& section : screen->sections) {
        Element list = column(10, heading(section.title, 19));
        for (const ipc::FeatureRow& row : section.rows) {
            // By its actions, for two rows may have one title.
            list.children.push_back(keyed(
                row.actions.empty() ? row.title : row.actions.front().id,
                column(
                    6,
                    column(5, text(row.title), row.detail ? std::optional(muted(*row.detail)) : std::nullopt),
                    actions(state, scope, row.actions, row.title))));
        }
        // No row is passed, so these buttons are spoken by their label alone.
        list.children.push_back(actions(state, scope, section.actions));
        page.children.push_back(panel(std::move(list), state.transition.radius_scale()));
    }
    // Reached with no children only if there is neither a status nor a section. A section without
    // rows still adds its panel, so this text doesn't appear then.
    if (page.children.empty()) page.children.push_back(text("Gösterilecek kayıt yok."));
    return page;
}

Element form(const Desktop& state, const Form& form) {
    Element fields = column(12, heading(form.action.label, 24));
    // The row tells which entry the action is about. Without a model, or if the model finds no
    // such row, the form goes without that line.
    const ipc::FeatureRow* row_of_it =
        state.model() ? state.model()->row_of(form.scope, form.action) : nullptr;
    if (row_of_it) fields.children.push_back(text(row_of_it->title));
    if (form.action.id == ipc::screen_action::kDeleteAccount) {
        fields.children.push_back(
            muted("Pelisto hesabı ve filo verileri kalıcı olarak silinecek. Diğer uygulamalar oturumunuzu "
                  "kullanıyorsa ortak girişiniz korunur."));
    }
    // Only the beginning of the id is compared, so what follows the prefix doesn't matter.
    // Deleting the account is matched by its whole id.
    if (form.action.id.starts_with(ipc::screen_action::kRevokePeer))
        fields.children.push_back(muted(kRemovalOfAnother));
    for (const ipc::ActionInput& each : form.action.inputs) {
        fields.children.push_back(keyed(each.id, input(state, form, each)));
    }
    // "Uygula" can be pressed only once the form is complete and changes are possible; "Vazgeç"
    // depends on neither.
    fields.children.push_back(row(
        8,
        control("Uygula", form.is_complete() ? when_ready(state, message::SubmitForm()) : std::nullopt, true),
        control("Vazgeç", message::CancelForm())));
    return panel(std::move(fields));
}

}  // namespace pelisto::desktop
