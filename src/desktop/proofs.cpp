/*
 * Turns a fixed table of setups into PNG pictures by sending each through the application's model,
 * state and view, without a window on a screen. For an entry the model first gives a view of the
 * fleet, the entry's step picks an intent from it, and the model carries that out. The resulting
 * UI state then goes into a Desktop, whose view a widget tree paints into an image. Entries share
 * the snapshot but not the model, so one can fail or change pages without touching the next.
 */
#include "desktop/proofs.h"

#include "desktop/state.h"
#include "desktop/view.h"
#include "desktop/widget_tree.h"

#include <QFile>
#include <QImage>
#include <optional>
#include <utility>

namespace pelisto::desktop {
namespace {

using ui_core::Intent;
using ui_core::ViewState;
namespace intent = ui_core::intent;

// What a person would do to get there, or why that can't be done.
using Step = Result<std::optional<Intent>, std::string>;

// A device with a battery rather than one without.
std::optional<model::GraphNodeId> other_node(const ViewState& view) {
    // The first remote device holds the place until one with a battery comes, and that one stays.
    // Of a PC without a battery, then a phone and a tablet with one, the PC is taken first, the
    // phone replaces it and the tablet doesn't.
    const ui_core::DeviceView* found = nullptr;
    for (const auto& device : view.devices) {
        if (device.local) continue;
        if (!found || (!found->battery && device.battery)) found = &device;
    }
    if (found) return found->id;
    if (!view.accessories.empty()) return view.accessories.front().id;
    return std::nullopt;
}

// A watch or earbuds among the accessories comes first, then a device that is a watch. With
// neither it settles for other_node(), so the result can be a node of another kind.
std::optional<model::GraphNodeId> node_with_parts(const ViewState& view) {
    for (const auto& accessory : view.accessories) {
        if (accessory.icon == ui_core::DeviceIcon::Watch || accessory.icon == ui_core::DeviceIcon::Earbuds)
            return accessory.id;
    }
    for (const auto& device : view.devices) {
        if (device.icon == ui_core::DeviceIcon::Watch) return device.id;
    }
    return other_node(view);
}

Step open_setup(const ViewState&, const model::DeviceId&) {
    return intent::OpenPage{ui_core::page::Setup()};
}
Step show_other(const ViewState& view, const model::DeviceId& local) {
    // The own device stands in where the fleet has nothing else, so this step can't fail.
    return intent::ShowDetail{other_node(view).value_or(local)};
}
Step show_parts(const ViewState& view, const model::DeviceId&) {
    if (const auto node = node_with_parts(view)) return intent::ShowDetail{*node};
    return std::unexpected("Uzak cihaz veya aksesuar kaydı yok.");
}
Step select_first(const ViewState& view, const model::DeviceId&) {
    // Empty, but no error: render() then draws the view as it is, with no intent carried out.
    if (view.manager.nodes.empty()) return std::nullopt;
    return intent::FocusNode{view.manager.nodes.front().id};
}
Step show_own(const ViewState&, const model::DeviceId& local) {
    return intent::ShowDetail{local};
}

struct Proof {
    const char* file;
    WindowSize size;
    ui::Mode mode;
    Appearance look;
    Step (*step)(const ViewState&, const model::DeviceId& local);
};

constexpr Appearance kDark{ui::ColorMode::Dark, ui::SurfaceMode::Material};
constexpr Appearance kLight{ui::ColorMode::Light, ui::SurfaceMode::Material};
constexpr Appearance kGlass{ui::ColorMode::Dark, ui::SurfaceMode::Glass};

constexpr Proof kProofs[] = {
    {"setup_wizard.png", {1360, 900}, ui::Mode::Desktop, kDark, open_setup},
    {"fleet_two_column.png", {1120, 780}, ui::Mode::Desktop, kDark, show_other},
    {"fleet_m3e_dark.png", {1360, 900}, ui::Mode::Desktop, kDark, show_other},
    {"fleet_m3e_light.png", {1360, 900}, ui::Mode::Desktop, kLight, show_other},
    {"fleet_glass.png", {1360, 900}, ui::Mode::Desktop, kGlass, show_other},
    {"device_detail_tree.png", {960, 900}, ui::Mode::Desktop, kDark, show_parts},
    {"sync_manager_popup.png", {620, 640}, ui::Mode::Popup, kDark, select_first},
    {"desktop_widget.png", {390, 530}, ui::Mode::Widget, kDark, select_first},
    {"own_device.png", {1120, 780}, ui::Mode::Desktop, kDark, show_own},
};

QImage picture(const Desktop& state, Timestamp now) {
    WidgetTree tree([](const ui::Message&) {});
    tree.resize(static_cast<int>(state.window.width), static_cast<int>(state.window.height));
    tree.present(view(state, now), style::Palette().theme(state.appearance, state.system_mode));
    QImage image(tree.size(), QImage::Format_RGBA8888);
    tree.render(&image);
    return image;
}

Result<void, std::string> render(const Proof& proof, Model model, const std::filesystem::path& directory) {
    // One time serves the view, the intent and the picture, so they can't disagree about it.
    const Timestamp now = model.snapshot.now();
    const auto view = model.view(proof.size, now);
    if (!view) return std::unexpected(view.error().text());
    const Step step = proof.step(*view, model.snapshot.local_device);
    if (!step) return std::unexpected(step.error());
    if (*step) {
        // Only the UI state is taken over below. A command that came with it would not be sent.
        auto next = model.dispatch(**step, now);
        if (!next) return std::unexpected(next.error().text());
        model.ui = std::move(next->ui);
    }
    // The profile is read from the model here, before the model is moved into the state.
    Desktop state = Desktop::open(proof.mode, model.ui.profile, proof.look);
    // open() gave the first size of the mode, 1360 by 900 for Desktop. The picture
    // fleet_two_column.png, for one, needs 1120 by 780 instead.
    state.window = proof.size;
    state.fleet = std::move(model);
    QFile file(QString::fromStdString(directory / proof.file));
    // QFile buffers what is written, so a full disk may show only at the flush.
    if (!file.open(QIODevice::WriteOnly) || !picture(state, now).save(&file, "PNG") || !file.flush())
        return std::unexpected(file.errorString().toStdString());
    return {};
}

}  // namespace

Result<void, std::string> render_proofs(const ipc::DesktopSnapshot& snapshot, ui_core::ReleaseProfile profile,
                                        const std::filesystem::path& directory) {
    std::error_code error;
    // A folder that is there already is no error.
    std::filesystem::create_directories(directory, error);
    if (error) return std::unexpected(error.message());
    std::string failures;
    for (const Proof& proof : kProofs) {
        const auto done = render(proof, Model::make(snapshot, profile), directory);
        if (done) continue;
        if (!failures.empty()) failures += "\n";
        failures += std::string(proof.file) + ": " + done.error();
    }
    if (!failures.empty()) return std::unexpected(failures);
    return {};
}

}  // namespace pelisto::desktop
