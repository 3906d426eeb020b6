/*
 * Builds the settings page from top to bottom. The look always comes first; the way to the setup,
 * the diagnostics, the daemon's own settings and the list of what is coming follow only if the
 * view or the snapshot has them. Pressing something sends a message or an intent, and nothing is
 * changed here.
 */
#include "desktop/view_settings.h"

#include "desktop/view_feature.h"

namespace pelisto::desktop {

namespace message = ui::message;

namespace {

// The choice that equals the present value is marked as selected.
Element appearance(const Appearance& now) {
    const auto color = [&](std::string label, ui::ColorMode mode) {
        return choice(std::move(label), message::SetColorMode(mode), mode == now.color);
    };
    const auto surface = [&](std::string label, ui::SurfaceMode mode) {
        return choice(std::move(label), message::SetSurface(mode), mode == now.surface);
    };
    return panel(column(10, heading("Görünüm", 18), muted("Tema"),
                        wrap(8, color("Sistem", ui::ColorMode::System), color("Açık", ui::ColorMode::Light),
                             color("Koyu", ui::ColorMode::Dark)),
                        muted("Yüzey"),
                        wrap(8, surface("Material 3", ui::SurfaceMode::Material),
                             surface("Glass", ui::SurfaceMode::Glass))),
                 ColorRole::SurfaceContainer);
}

}  // namespace

Element settings_page(const Desktop& state, const ui_core::ViewState& view) {
    const ipc::DesktopSnapshot& snapshot = state.model()->snapshot;
    Element page = filling(column(13, heading("Ayarlar", 32), appearance(state.appearance)));
    // Appends, so the order of the calls below is the order on the page.
    const auto add = [&page](Element element) { page.children.push_back(std::move(element)); };
    if (view.setup) {
        // Disabled while a command runs, unlike the diagnostics below, which only toggle what is
        // shown.
        add(control("Masaüstü kurulumu",
                    when_ready(state, ui_core::intent::OpenPage(ui_core::page::Setup()))));
    }
    if (snapshot.diagnostics) add(control("Tanı ve günlükler", message::ToggleDiagnostics()));
    if (snapshot.settings) add(feature_screen(state, ipc::action_scope::Settings(), &*snapshot.settings));
    if (auto announced = coming_soon(view.coming_soon)) add(std::move(*announced));
    return page;
}

}  // namespace pelisto::desktop
