#include "desktop/state.h"

#include "base/text.h"
#include "ipc/screen_actions.h"
#include "model/device.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <utility>

namespace pelisto::desktop {

using ipc::DesktopCommand;
using model::DeviceId;
using model::GraphNodeId;
using model::SourceId;
using ui_core::Intent;
using ui_core::phrase;

namespace command = ipc::desktop_command;
namespace effect = ui_core::effect;
namespace intent = ui_core::intent;
namespace message = ui::message;
namespace scope = ipc::action_scope;

namespace {

template <class... Kinds, class... All>
bool is_any(const std::variant<All...>& value) {
    return (std::holds_alternative<Kinds>(value) || ...);
}

// Whether success would leave this desktop without its fleet: signing out, deleting the account,
// or revoking the local device. Revoking another device doesn't count. execute() asks this
// beforehand, and the answer to the job acts on it.
bool signs_out(const DesktopCommand& asked, const DeviceId& local) {
    if (const auto* feature = std::get_if<command::Feature>(&asked)) {
        return std::holds_alternative<scope::Settings>(feature->scope) &&
               (feature->action == ipc::screen_action::kDeleteAccount ||
                feature->action == ipc::screen_action::kSignOut);
    }
    const auto* apply = std::get_if<command::Apply>(&asked);
    if (!apply || !apply->effect) return false;
    const auto* revoked = std::get_if<effect::RevokeDevice>(&*apply->effect);
    return revoked && revoked->device == local;
}

SourceId battery_of(const GraphNodeId& node) {
    if (const auto* device = std::get_if<DeviceId>(&node)) return SourceId::for_device(*device);
    // A node that is no device has to be a source, or std::get throws.
    return std::get<SourceId>(node);
}

// No name means a reset: SaveName passes std::nullopt for that.
Intent rename(const GraphNodeId& node, std::optional<std::string> name) {
    if (const auto* device = std::get_if<DeviceId>(&node))
        return intent::RenameDevice{*device, std::move(name)};
    return intent::RenameAccessory{std::get<SourceId>(node), std::move(name)};
}
Intent remove(const GraphNodeId& node) {
    if (const auto* device = std::get_if<DeviceId>(&node)) return intent::RevokeDevice{*device};
    return intent::DeleteAccessory{std::get<SourceId>(node)};
}

// The rules of all messages and answers.
class Update {
public:
    // Keeps a reference to the state and one time for the whole change.
    Update(Desktop& state, Timestamp now) : state_(state), now_(now) {}

    // ---- Pages ----

    Todo operator()(message::Intent&& asked) {
        if (!state_.is_ready()) return {};
        const auto* shows = std::get_if<intent::ShowDetail>(&asked.intent);
        // Has to come before the dispatch, which moves the intent away. After that `shows` is good
        // only for a yes or no.
        const std::optional<SourceId> battery = shows ? known_battery_of(shows->node) : std::nullopt;
        const bool turns_page = is_any<intent::OpenPage, intent::Back>(asked.intent);
        const bool moves =
            turns_page || is_any<intent::ShowDetail, intent::CloseDetail, intent::FocusNode>(asked.intent);

        auto next = state_.model()->dispatch(std::move(asked.intent), now_);
        if (!next) return show(next.error().text());
        // The new UI state waits in the command until the daemon has succeeded, so the page stays
        // as it is after a failure.
        if (next->command) return execute(std::move(*next->command), std::move(next->ui));
        state_.model()->ui = std::move(next->ui);
        state_.status.reset();
        if (turns_page) {
            state_.diagnostics = state_.add_module = false;
            state_.form.reset();
        }
        if (moves) {
            // An open rename or removal belongs to the node that was in view.
            state_.device_edit.reset();
            state_.transition.start(now_);
        }
        Todo todo = battery ? load_history(*battery) : Todo();
        todo.reveal = shows ? kDetailsName : kControlsInList;
        return todo;
    }

    Todo operator()(const message::SwitchMode& asked) {
        state_.mode = asked.mode;
        return open_another();
    }
    Todo operator()(message::ToggleDiagnostics) {
        state_.diagnostics = !state_.diagnostics;
        return open_another();
    }
    Todo operator()(message::ToggleAddModule asked) {
        // Takes the value from the message and doesn't flip it, unlike the diagnostics above.
        state_.add_module = asked.open;
        return {.reveal = kModuleChoice};
    }

    // ---- Setting up this desktop ----

    Todo operator()(const message::ShowSetupStep& asked) {
        state_.setup_step = asked.step;
        state_.status.reset();
        state_.transition.start(now_);
        return {};
    }
    Todo operator()(const message::RunSetupStep& asked) {
        if (!state_.is_ready()) return {};
        const auto steps = state_.model()->desktop_setup();
        const auto found = steps.find(asked.step);
        // A step that the model doesn't list, or lists with a true value, isn't run.
        if (found == steps.end() || found->second) return {};
        return execute(command::Setup(asked.step));
    }

    // ---- Actions that the daemon describes ----

    Todo operator()(message::RunAction&& asked) {
        if (!state_.is_ready() || !is_offered(asked.scope, asked.action)) return {};
        state_.status.reset();
        // Without inputs there is nothing to fill in, so the action runs at once. Otherwise
        // SubmitForm sends it later.
        if (asked.action.inputs.empty()) {
            return execute(command::Feature(std::move(asked.scope), std::move(asked.action.id), {}));
        }
        state_.form = Form(std::move(asked.action), std::move(asked.scope), {});
        return {};
    }
    Todo operator()(message::SetField&& typed) {
        if (!state_.is_ready() || !state_.form) return {};
        const auto& inputs = state_.form->action.inputs;
        // Text for an input that the form doesn't have is dropped, so the values hold no stray
        // ids.
        if (std::ranges::count(inputs, typed.input, &ipc::ActionInput::id) == 0) return {};
        state_.form->values[std::move(typed.input)] = std::move(typed.text);
        return {};
    }
    Todo operator()(message::SubmitForm) {
        const std::optional<Form>& form = state_.form;
        if (!state_.is_ready() || !form || !form->is_complete()) return {};
        // Asked again, since the form may have been open for a while.
        if (!is_offered(form->scope, form->action)) return {};
        // The values are copied. The form stays open until the command succeeds, so after a
        // failure the person can send the same text again.
        return execute(command::Feature(form->scope, form->action.id, form->values));
    }
    Todo operator()(message::CancelForm) {
        if (state_.is_busy()) return {};
        state_.form.reset();
        state_.status.reset();
        return {};
    }

    // ---- Names and removal ----

    Todo operator()(message::StartRename&& asked) {
        if (!state_.is_ready()) return {};
        state_.status.reset();
        // There is one edit at a time, so this replaces a removal that was being asked about, and
        // AskRemove replaces a rename.
        state_.device_edit = Rename(asked.target, std::move(asked.name));
        return {.focus = kDeviceNameField, .reveal = kDeviceEdit};
    }
    Todo operator()(message::EditDeviceName&& typed) {
        if (Rename* edit = ready_edit<Rename>()) edit->typed_name = std::move(typed.text);
        return {};
    }
    Todo operator()(const message::SaveName& asked) {
        const Rename* edit = ready_edit<Rename>();
        if (!edit) return {};
        // A reset comes before the check, so it works whatever is in the field.
        if (asked.reset) return change_device(rename(edit->target, std::nullopt));
        const auto name = model::DeviceRecord::custom_name(edit->typed_name);
        // Both layers count: a refused name and a missing one inside end in the same message.
        if (name && *name) return change_device(rename(edit->target, *name));
        return show(phrase("Ad boş olamaz ve {} karakteri geçemez.", {std::to_string(model::kLongestName)}));
    }
    Todo operator()(const message::AskRemove& asked) {
        if (!state_.is_ready()) return {};
        state_.status.reset();
        state_.device_edit = Removal(asked.target);
        return {.reveal = kDeviceEdit};
    }
    Todo operator()(message::ConfirmRemove) {
        // The target comes from the edit that AskRemove opened. Without it, or with a rename open
        // instead, nothing is removed.
        const Removal* edit = ready_edit<Removal>();
        return edit ? change_device(remove(edit->target)) : Todo();
    }
    Todo operator()(message::CancelEdit) {
        if (state_.is_busy()) return {};
        state_.device_edit.reset();
        state_.status.reset();
        return {};
    }

    // ---- The look ----

    Todo operator()(const message::SetColorMode& asked) {
        // Builds on what is still being saved, so quick changes add up. From dark and material,
        // light and then glass give light with glass, though the first isn't saved yet.
        Appearance wanted = state_.chosen.value_or(state_.appearance);
        wanted.color = asked.mode;
        return choose(wanted);
    }
    Todo operator()(const message::SetSurface& asked) {
        Appearance wanted = state_.chosen.value_or(state_.appearance);
        wanted.surface = asked.surface;
        return choose(wanted);
    }
    Todo operator()(const message::SystemTheme& told) {
        state_.system_mode = told.mode;
        return {};
    }
    Todo operator()(const message::SystemAccent& told) {
        // An unknown accent leaves the last known one in place.
        if (told.argb) state_.accent = told.argb;
        return {};
    }
    Todo operator()(const message::WindowResized& told) {
        // A negative size would turn into a huge unsigned one: -1 into 4294967295.
        const auto size = [](int pixels) { return static_cast<std::uint32_t>(std::max(pixels, 0)); };
        state_.window = {size(told.width), size(told.height)};
        return {};
    }
    Todo operator()(message::Frame) {
        state_.transition.advance(now_);
        return {};
    }

    // ---- The daemon ----

    Todo operator()(message::Refresh asked) {
        Todo todo = refresh(asked.starts_daemon);
        const auto* failure = std::get_if<ipc::HostError>(&state_.fleet);
        const bool is_away = failure && failure->kind == ipc::HostError::Connection;
        // Only a lost connection gives way to Connecting, and only if a load really starts. Other
        // errors stay in view until the answer comes.
        if (todo.job && asked.starts_daemon && is_away) state_.fleet = Connecting();
        return todo;
    }

    Todo operator()(message::GoogleSignIn) {
        const auto* failure = std::get_if<ipc::HostError>(&state_.fleet);
        if (!failure || !failure->can_sign_in || state_.is_busy()) return {};
        // Makes the answer to a load that is still under way too old to count.
        ++state_.generation;
        state_.command = SigningIn();
        state_.status.reset();
        return {.job = job::SignIn()};
    }

    Todo answered(const job::LoadSnapshot& asked, ipc::HostResult<ipc::DesktopSnapshot>&& result) {
        // Cleared even for an answer that is too old, or refresh() would refuse from then on.
        state_.refreshing = false;
        if (asked.generation != state_.generation) return {};
        if (result) {
            // Before install(), which turns Failed into Idle. forget_error() needs to see Failed
            // to keep the text of a command that has just gone wrong.
            if (!state_.model()) forget_error();
            install(std::move(*result));
            return {};
        }
        if (state_.model()) forget_error();
        // Leaves Connecting behind, which the error then replaces, so the order matters.
        forget_fleet();
        state_.fleet = std::move(result.error());
        state_.diagnostics = false;
        return {};
    }

    Todo answered(const job::Execute&, ipc::HostResult<ipc::DesktopSnapshot>&& result) {
        // Ends the command before refresh() asks is_busy(), and keeps a copy of what it was to
        // bring.
        const Command done = std::exchange(state_.command, Idle());
        if (!result) {
            state_.command = Failed();
            // Form and edit stay open, and the UI state that waited in the command is dropped.
            return show(result.error().text(), refresh());
        }
        // Throws unless the state was Executing. That holds as long as execute() alone starts this
        // job.
        const auto& [ui, signed_out] = std::get<Executing>(done);
        if (signed_out) {
            // The snapshot that came with the result isn't installed. A new one is loaded for what
            // comes after.
            forget_fleet();
            return refresh();
        }
        // Set first, so that the snapshot is installed into the page the command leads to. Forms
        // and setup steps bring no UI state and leave it alone.
        if (state_.model() && ui) state_.model()->ui = *ui;
        install(std::move(*result));
        state_.form.reset();
        state_.device_edit.reset();
        return {};
    }

    Todo answered(const job::SignIn&, ipc::HostResult<ipc::DesktopSnapshot>&& result) {
        state_.command = Idle();
        state_.status.reset();
        // The snapshot in the result isn't used; refresh() asks for one whether the sign-in worked
        // or not.
        return result ? refresh() : show(result.error().text(), refresh());
    }

    Todo answered(const job::LoadHistory& asked, ipc::HostResult<ipc::DesktopSnapshot>&& result) {
        // Another source was asked for meanwhile, or the fleet is gone.
        if (asked.generation != state_.history_generation) return {};
        // Stands for an error as well as for a snapshot without this source, and is replaced only
        // if a history is found.
        state_.history = {asked.source, ui_core::battery_history::Failed()};
        if (!result) return {};
        const auto found = result->host.battery_history.find(asked.source);
        if (found != result->host.battery_history.end()) state_.history->history = std::move(found->second);
        return {};
    }

    // What was chosen meanwhile is saved next: two at once could overtake each other.
    Todo answered(const job::SaveAppearance& asked, ipc::HostResult<ipc::DesktopSnapshot>&& result) {
        // Emptied first, because choose() starts a job only if nothing was chosen before. It is
        // set for as long as a save runs, so there is a value to take.
        const Appearance wanted = *std::exchange(state_.chosen, std::nullopt);
        Todo next = wanted == asked.appearance ? Todo() : choose(wanted);
        if (!result)
            return show(phrase("Görünüm kaydedilemedi. {}", {result.error().text()}), std::move(next));
        // Reached only after a successful save. After a failure the earlier look stays, and a
        // newer choice is still tried.
        state_.appearance = asked.appearance;
        state_.status.reset();
        return next;
    }

private:
    // Also to a person who is further down on the page.
    Todo show(std::string error, Todo next = {}) {
        state_.status = std::move(error);
        // Replaces where `next` wanted to go, but keeps its job.
        next.reveal = kStatus;
        return next;
    }

    // What went wrong, was asked or half typed belongs to the page that closes.
    Todo open_another() {
        state_.status.reset();
        state_.form.reset();
        state_.device_edit.reset();
        if (Model* model = state_.model()) model->ui.pending_confirm.reset();
        state_.transition.start(now_);
        return {};
    }

    Todo choose(const Appearance& wanted) {
        // A value that was there already means that a save is running. Then the wish is just
        // noted, and the answer to that save starts the next one.
        if (std::exchange(state_.chosen, wanted)) return {};
        return {.job = job::SaveAppearance(wanted)};
    }

    Todo refresh(bool starts_daemon = false) {
        if (state_.refreshing || state_.is_busy()) return {};
        state_.refreshing = true;
        // The generation travels with the job, so the answer can be told from one that a command
        // has overtaken.
        return {.job = job::LoadSnapshot(state_.generation, starts_daemon)};
    }

    Todo execute(DesktopCommand asked, std::optional<ui_core::UiState> next_ui = std::nullopt) {
        // A load sent before the command may show the fleet as it was. If it left with generation
        // 4 and this makes it 5, its answer is dropped.
        ++state_.generation;
        state_.command =
            Executing(std::move(next_ui), signs_out(asked, state_.model()->snapshot.local_device));
        state_.status.reset();
        return {.job = job::Execute(std::move(asked))};
    }

    Todo change_device(Intent asked) {
        auto next = state_.model()->dispatch(std::move(asked), now_);
        if (!next) return show(next.error().text());
        // The UI state goes along with the command and isn't taken over without one.
        return next->command ? execute(std::move(*next->command), std::move(next->ui)) : Todo();
    }

    Todo load_history(const SourceId& source) {
        state_.history = {source, ui_core::battery_history::Loading()};
        return {.job = job::LoadHistory(source, ++state_.history_generation)};
    }

    void install(ipc::DesktopSnapshot snapshot) {
        // The failure has been shown by now, so the next time a fleet comes or goes its text may
        // be cleared.
        if (std::holds_alternative<Failed>(state_.command)) state_.command = Idle();
        if (Model* model = state_.model()) {
            model->install(std::move(snapshot), now_);
        } else {
            state_.fleet = Model::make(std::move(snapshot), state_.profile);
        }
        // Comes after the new snapshot is in, as it asks whether the action still exists there.
        if (state_.form && !is_offered(state_.form->scope, state_.form->action)) state_.form.reset();
    }

    // Where a fleet comes or goes, what went wrong before is of no use any more, unless it was just now.
    void forget_error() {
        if (!std::holds_alternative<Failed>(state_.command)) state_.status.reset();
    }

    void forget_fleet() {
        state_.fleet = Connecting();
        state_.form.reset();
        state_.device_edit.reset();
        state_.history.reset();
        // Without this a late answer could bring back the history of the fleet that is gone.
        ++state_.history_generation;
    }

    // The edit that is open, if it is one of this kind and may go on.
    template <class Edit>
    Edit* ready_edit() {
        // Points into the state, so it is of no use once device_edit is set or reset.
        return state_.is_ready() && state_.device_edit ? std::get_if<Edit>(&*state_.device_edit) : nullptr;
    }

    // Nothing for a node whose battery the fleet doesn't list, so ShowDetail then asks for no
    // history.
    std::optional<SourceId> known_battery_of(const GraphNodeId& node) const {
        const SourceId source = battery_of(node);
        const auto& known = state_.model()->snapshot.fleet.batteries;
        if (std::ranges::count(known, source, &model::BatterySource::id) == 0) return std::nullopt;
        return source;
    }

    // Whether the action stands on the screen that is shown.
    bool is_offered(const ipc::ActionScope& on, const ipc::FeatureAction& action) const {
        // The check for a model comes first, since is_shown() needs one to ask for the page.
        return state_.model() && is_shown(on) && state_.model()->has_action(on, action);
    }
    bool is_shown(const ipc::ActionScope& on) const {
        if (std::holds_alternative<scope::Privacy>(on)) return true;
        // Diagnostics cover the page: while they are open its actions don't count, and while they
        // are closed theirs don't. Privacy was let through above in both cases.
        if (std::holds_alternative<scope::Diagnostics>(on) || state_.diagnostics) {
            return std::holds_alternative<scope::Diagnostics>(on) && state_.diagnostics;
        }
        const auto* feature = std::get_if<scope::Feature>(&on);
        // A scope that is none of the others belongs to the settings page.
        const ui_core::Page wanted =
            feature ? ui_core::Page(ui_core::page::Feature(feature->page)) : ui_core::page::Settings();
        return state_.model()->page(now_) == wanted;
    }

    Desktop& state_;
    Timestamp now_;
};

// Where a new window starts; WindowResized replaces it with the real size.
WindowSize first_size(ui::Mode mode) {
    switch (mode) {
        case ui::Mode::Desktop: return {1360, 900};
        case ui::Mode::Popup: return {620, 640};
        case ui::Mode::Widget: return {390, 530};
    }
}

}  // namespace

bool Form::is_complete() const {
    return std::ranges::all_of(action.inputs, [&](const ipc::ActionInput& input) {
        const auto typed = values.find(input.id);
        // Optional inputs may stay empty. A required one needs more than blanks, and without
        // inputs the form is complete.
        return !input.required || (typed != values.end() && !trim(typed->second).empty());
    });
}

Desktop Desktop::open(ui::Mode mode, ui_core::ReleaseProfile profile, Appearance appearance) {
    // Members that aren't named here get the defaults of their declarations.
    return {.mode = mode, .profile = profile, .appearance = appearance, .window = first_size(mode)};
}

Todo Desktop::update(ui::Message asked, Timestamp now) {
    Todo todo = std::visit(Update(*this, now), std::move(asked));
    // Asked after the change, which may have brought the model or dropped it. This also runs for a
    // message that was ignored.
    if (model()) model()->follow_consents(now);
    return todo;
}

Todo Desktop::update(Answer answer, Timestamp now) {
    Todo todo = std::visit(
        [&](const auto& done) { return Update(*this, now).answered(done, std::move(answer.result)); },
        answer.job);
    if (model()) model()->follow_consents(now);
    return todo;
}

}  // namespace pelisto::desktop
