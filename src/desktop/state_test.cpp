#include "desktop/state.h"

#include "desktop/testing.h"

#include <functional>
#include <vector>

namespace pelisto::desktop {
namespace {

using ipc::DesktopCommand;
using ipc::DesktopSetupStep;

namespace command = ipc::desktop_command;
namespace effect = ui_core::effect;
namespace history = ui_core::battery_history;
namespace intent = ui_core::intent;
namespace message = ui::message;
namespace page = ui_core::page;
namespace scope = ipc::action_scope;

DesktopCommand apply(ipc::DesktopEffect wanted) {
    return command::Apply{.effect = std::move(wanted)};
}
std::optional<DesktopCommand> command_of(const Todo& todo) {
    const auto* execute = todo.job ? std::get_if<job::Execute>(&*todo.job) : nullptr;
    return execute ? std::optional(execute->command) : std::nullopt;
}

ipc::FeatureScreen screen_with(const ipc::FeatureAction& action) {
    return {.sections = {{.actions = {action}}}};
}

// ---- The daemon ----

TEST(Desktop, FindsTheDaemonOrSaysWhyNot) {
    OpenHousehold home;
    Desktop& desktop = home.desktop;
    // The household opens with its fleet already known, so the test goes back to the state before
    // the first snapshot.
    desktop.fleet = Connecting();

    const Todo first = home.send(message::Refresh());
    // The 0 is the generation of snapshots. It stays 0 in the second LoadSnapshot below too, as no
    // command has run in between.
    EXPECT_EQ(first.job, Job(job::LoadSnapshot(0)));
    EXPECT_FALSE(home.send(message::Refresh()).job) << "one is on its way";

    ipc::HostError signed_out{.kind = ipc::HostError::SignedOut, .detail = "Açın.", .can_sign_in = true};
    home.answer(first.job, std::unexpected(signed_out));
    EXPECT_EQ(std::get<ipc::HostError>(desktop.fleet), signed_out);
    EXPECT_FALSE(desktop.is_ready());

    home.answer(home.send(message::Refresh()).job,
                std::unexpected(ipc::HostError(ipc::HostError::Connection)));
    // Unlike the plain refreshes, this one passes its flag on to the job and replaces the known
    // error with Connecting.
    const Todo start = home.send(message::Refresh(true));
    EXPECT_EQ(start.job, Job(job::LoadSnapshot(0, true)));
    EXPECT_TRUE(std::holds_alternative<Connecting>(desktop.fleet)) << "it takes a moment";
    home.answer(start.job, std::unexpected(signed_out));

    const Todo sign_in = home.send(message::GoogleSignIn());
    EXPECT_EQ(sign_in.job, Job(job::SignIn()));
    // SigningIn counts as busy, so neither a second sign-in nor a refresh gets through until the
    // first has been answered.
    EXPECT_FALSE(home.send(message::GoogleSignIn()).job);
    EXPECT_FALSE(home.send(message::Refresh()).job);
    // A failed sign-in hands back a job of its own, a new snapshot. Its answer is what makes the
    // desktop ready below, after which there is nothing left to sign in to.
    const Todo second = home.fail(sign_in.job, "Tarayıcı açılamadı.");
    EXPECT_EQ(desktop.status, "Tarayıcı açılamadı.");

    home.answer(second.job);
    EXPECT_TRUE(desktop.is_ready());
    EXPECT_FALSE(home.send(message::GoogleSignIn()).job);
}

TEST(Desktop, LosesTheFleetWithTheDaemon) {
    OpenHousehold home;
    home.send(message::ToggleDiagnostics());
    home.send(message::StartRename(home.phone, "Telefon"));
    const Todo history = home.send(intent::ShowDetail(home.laptop));
    home.fail(home.send(message::Refresh()).job, "Gitti.");
    EXPECT_FALSE(home.desktop.model() || home.desktop.device_edit || home.desktop.diagnostics);
    // The history was asked for while there was still a fleet. Its late answer must not bring back
    // something that belongs to a device no longer known.
    home.answer(history.job);
    EXPECT_FALSE(home.desktop.history);
}

// It would stand below the next invitation to sign in, and above whatever comes then.
TEST(Desktop, ForgetsAnErrorWithWhatItWasAbout) {
    OpenHousehold home;
    const std::optional<std::string>& status = home.desktop.status;
    const auto fail_to_save = [&] {
        home.send(message::StartRename(home.phone, "Telefon"));
        return home.fail(home.send(message::SaveName()).job, "Olmadı.");
    };
    // The snapshot lifts the lock but leaves the message standing, so that it can still be read.
    // Cancelling is what clears it.
    home.answer(fail_to_save().job);
    EXPECT_EQ(status, "Olmadı.");
    home.send(message::CancelForm());
    EXPECT_FALSE(status);

    home.answer(fail_to_save().job);
    home.fail(home.send(message::Refresh()).job, "Gitti.");
    EXPECT_FALSE(status);
    // The fleet is already gone here, so the next failure takes nothing away and the message
    // stays. It goes with the first snapshot that succeeds, when the invitation to sign in makes
    // way for the fleet.
    home.desktop.status = "Tarayıcı açılamadı.";
    home.fail(home.send(message::Refresh()).job, "Gitti.");
    EXPECT_TRUE(status) << "there was nothing to lose";
    home.answer(home.send(message::Refresh()).job);
    EXPECT_FALSE(status);

    // Here the refresh that fails is the one the failed command asked for, with no good snapshot
    // in between. Above, a snapshot had come first, and the later loss of the fleet cleared the
    // message.
    home.fail(fail_to_save().job, "Gitti.");
    EXPECT_EQ(status, "Olmadı.") << "it may say why the fleet has gone";
}

// A command makes the snapshots stale that were asked for before it.
TEST(Desktop, ShowsACommandOnceItIsDone) {
    OpenHousehold home{ui_core::ReleaseProfile::Full};
    Desktop& desktop = home.desktop;
    // Held back on purpose: it is answered only after the command has been sent, and so belongs to
    // an older generation.
    const Todo before = home.send(message::Refresh());
    const model::Capability terminal = ui_core::kTerminal;
    const Todo change = home.send(intent::SetCapability(home.laptop, terminal, false));
    EXPECT_EQ(std::get<command::Apply>(command_of(change).value()).effect,
              ipc::DesktopEffect(effect::CapabilityPreferenceChanged(home.laptop, terminal, false)));
    EXPECT_TRUE(desktop.is_busy());
    EXPECT_FALSE(home.send(intent::ShowDetail(home.phone)).job);
    EXPECT_FALSE(desktop.model()->ui.detail_node) << "nothing changes meanwhile";

    // Emptied by hand to make a stale snapshot visible: had the answer been taken in, the devices
    // would be back. It still has to end `refreshing`, or no later refresh could start.
    desktop.model()->snapshot.fleet.devices.clear();
    home.answer(before.job);
    EXPECT_TRUE(desktop.model()->snapshot.fleet.devices.empty());
    EXPECT_FALSE(desktop.refreshing);

    const auto is_on = [&] {
        return desktop.model()->ui.preferences.toggles.is_enabled(home.laptop, terminal);
    };
    // The change is not shown while the command runs. The new ui waits in Executing and takes
    // effect with the answer, so a failure has nothing to undo.
    EXPECT_TRUE(is_on());
    home.state.preferences.toggles.off = {{home.laptop, {terminal}}};
    home.answer(change.job);
    EXPECT_FALSE(is_on());
    EXPECT_TRUE(desktop.is_ready());
}

TEST(Desktop, LocksAfterAFailedCommandUntilItKnowsMore) {
    OpenHousehold home;
    home.send(message::StartRename(home.phone, "Telefon"));
    const Todo save = home.send(message::SaveName());
    const Todo refresh = home.fail(save.job, "Bulut yanıt vermedi.");
    EXPECT_EQ(home.desktop.status, "Bulut yanıt vermedi.");
    EXPECT_EQ(refresh.reveal, kStatus) << "it may stand above what is seen";
    // The command is Failed now, which is neither busy nor ready: the fleet is still shown, but
    // nothing may be changed until the refresh is answered.
    EXPECT_FALSE(home.send(message::SaveName()).job);
    home.answer(refresh.job);
    EXPECT_EQ(command_of(home.send(message::SaveName())), command_of(save))
        << "what was typed is still there";
}

TEST(Desktop, StartsAnewAfterACommandThatSignsOut) {
    struct Case {
        const char* name;
        std::function<Todo(OpenHousehold&)> ask;
        bool signs_out;
    };
    // An action is run only if it is on the screen being shown, so it is put into the settings and
    // that page is opened first. The cases differ in the id alone, which therefore decides whether
    // access ends.
    const auto settings_action = [](const std::string& id) {
        return [id](OpenHousehold& home) {
            const ipc::FeatureAction action{.id = id};
            home.desktop.model()->snapshot.settings = screen_with(action);
            home.send(intent::OpenPage(page::Settings()));
            return home.send(message::RunAction(action, scope::Settings()));
        };
    };
    // A pointer to the member lets the table name a device before there is a household, as each
    // case makes its own.
    const auto remove = [](const model::DeviceId ui_core::Household::* device) {
        return [device](OpenHousehold& home) {
            home.send(message::AskRemove(home.*device));
            return home.send(message::ConfirmRemove());
        };
    };
    for (const auto& [name, ask, signs_out] : {
             Case{"sign-out", settings_action("sign-out"), true},
             Case{"delete-account", settings_action("delete-account"), true},
             Case{"another action", settings_action("update"), false},
             Case{"this machine", remove(&OpenHousehold::desk), true},
             Case{"another machine", remove(&OpenHousehold::laptop), false},
         }) {
        OpenHousehold home;
        const Todo next = home.answer(ask(home).job);
        // A command that signs out drops the fleet even though it succeeded, and asks for a job to
        // start over. After any other case the fleet stays and nothing is left to do.
        EXPECT_EQ(home.desktop.model() != nullptr, !signs_out) << name;
        EXPECT_EQ(next.job.has_value(), signs_out) << name;
    }
}

TEST(Desktop, LoadsTheHistoryOfWhatIsShown) {
    OpenHousehold home;
    EXPECT_FALSE(home.send(intent::ShowDetail(home.phone)).job) << "it has no battery";
    const Todo laptop = home.send(intent::ShowDetail(home.laptop));
    const Todo mouse = home.send(intent::ShowDetail(home.mouse));
    // A laptop's history is that of its own battery, a mouse's that of the mouse itself. The
    // numbers count requests: the phone used none up, so the laptop gets 1 and the mouse 2.
    EXPECT_EQ(laptop.job, Job(job::LoadHistory(home.own_battery, 1)));
    EXPECT_EQ(mouse.job, Job(job::LoadHistory(home.mouse, 2)));

    const auto shown = [&] { return home.desktop.history->history; };
    // Only the laptop's battery has a history. Its answer bears the number 1 while 2 is the
    // latest, so the mouse stays at Loading; the mouse's own answer then finds nothing and ends as
    // Failed.
    home.host.battery_history = {{home.own_battery, history::Ready()}};
    home.answer(laptop.job);
    EXPECT_EQ(shown(), ui_core::BatteryHistory(history::Loading())) << "overtaken";
    home.answer(mouse.job);
    EXPECT_EQ(shown(), ui_core::BatteryHistory(history::Failed())) << "the daemon has none";
    home.answer(home.send(intent::ShowDetail(home.laptop)).job);
    EXPECT_EQ(shown(), ui_core::BatteryHistory(history::Ready()));
}

// ---- Pages ----

TEST(Desktop, ClosesWhatAnotherPageHides) {
    struct Case {
        const char* name;
        ui::Message message;
        bool form, edit, diagnostics, add_module;  // still open
        // Left out, it means that the message has to clear the error that stood there before.
        const char* status = "";
    };
    const auto asks = [](ui_core::Intent intent) { return message::Intent(std::move(intent)); };
    // Taken from another household than the one each message goes to, which works because the ids
    // are the same in all of them.
    const model::DeviceId phone = ui_core::Household().phone;
    // Another page closes everything, while a look at a device ends only the edit. A switch of
    // mode also closes the form, but keeps the diagnostics and the choice of modules. What is
    // refused closes nothing and puts its reason in place of the old error.
    for (const auto& [name, message, form, edit, diagnostics, add_module, status] : {
             Case{"OpenPage", asks(intent::OpenPage(page::Settings())), false, false, false, false},
             Case{"Back", asks(intent::Back()), false, false, false, false},
             Case{"ShowDetail", asks(intent::ShowDetail(phone)), true, false, true, true},
             Case{"CloseDetail", asks(intent::CloseDetail()), true, false, true, true},
             Case{"FocusNode", asks(intent::FocusNode(phone)), true, false, true, true},
             Case{"ClearFocus", asks(intent::ClearFocus()), true, true, true, true},
             Case{"SwitchMode", message::SwitchMode(ui::Mode::Popup), false, false, true, true},
             Case{"ToggleDiagnostics", message::ToggleDiagnostics(), false, false, false, true},
             Case{"ToggleAddModule", message::ToggleAddModule(), true, true, true, false, "Olmadı."},
             Case{"ShowSetupStep", message::ShowSetupStep(DesktopSetupStep::Pam), true, true, true, true},
             Case{"refused", asks(intent::OpenPage(page::Requests())), true, true, true, true,
                  "The requested control is unavailable"},
         }) {
        OpenHousehold home;
        Desktop& desktop = home.desktop;
        // Set directly, since opening these by messages would close some of them again: toggling
        // the diagnostics, for one, ends the form and the edit.
        desktop.form.emplace();
        desktop.device_edit = Rename(phone, "Tel");
        desktop.diagnostics = desktop.add_module = true;
        desktop.status = "Olmadı.";
        home.send(message);
        EXPECT_EQ(desktop.form.has_value(), form) << name;
        EXPECT_EQ(desktop.device_edit.has_value(), edit) << name;
        EXPECT_EQ(desktop.diagnostics, diagnostics) << name;
        EXPECT_EQ(desktop.add_module, add_module) << name;
        EXPECT_EQ(desktop.status.value_or(""), status) << name;
    }
}

TEST(Desktop, ForgetsTheQuestionOfTheMapWithIt) {
    OpenHousehold home;
    home.desktop.mode = ui::Mode::Popup;
    home.desktop.model()->ui.pending_confirm = home.laptop;
    home.send(message::SwitchMode(ui::Mode::Desktop));
    EXPECT_FALSE(home.desktop.model()->ui.pending_confirm);
}

TEST(Desktop, SetsUpWhatTheModulesNeed) {
    OpenHousehold home{ui_core::ReleaseProfile::Full};
    ipc::DesktopSnapshot& snapshot = home.desktop.model()->snapshot;
    // The command is never answered, so it is set back to Idle by hand. Otherwise the next step
    // would be refused for being busy, whatever the reason under test.
    const auto run = [&](DesktopSetupStep step) {
        const Todo todo = home.send(message::RunSetupStep(step));
        home.desktop.command = Idle();
        return command_of(todo);
    };
    EXPECT_FALSE(run(DesktopSetupStep::Pam));
    // The flag tells whether a step is done, so Pam can be run and Autostart cannot. A step that
    // isn't listed, as in the check above, can't be run either.
    snapshot.desktop_setup = {{DesktopSetupStep::Autostart, true}, {DesktopSetupStep::Pam, false}};
    EXPECT_EQ(run(DesktopSetupStep::Pam), DesktopCommand(command::Setup(DesktopSetupStep::Pam)));
    EXPECT_FALSE(run(DesktopSetupStep::Autostart)) << "done";
    home.desktop.model()->ui.preferences.modules.erase(model::SyncFeatureModule::ProximityHid);
    EXPECT_FALSE(run(DesktopSetupStep::Pam)) << "nobody needs it";
}

// ---- Actions with inputs ----

TEST(Desktop, AsksForTheInputsOfAnAction) {
    OpenHousehold home;
    Desktop& desktop = home.desktop;
    const ipc::FeatureAction action{.id = "add",
                                    .inputs = {{.id = "host", .required = true}, {.id = "note"}}};
    const ipc::ActionScope settings = scope::Settings();
    const message::RunAction run(action, settings);
    desktop.model()->snapshot.settings = screen_with(action);
    home.send(run);
    EXPECT_FALSE(desktop.form) << "its screen isn't shown";
    home.send(intent::OpenPage(page::Settings()));
    home.send(run);

    // The action has no input called port, so the value is dropped and the command below carries
    // the host alone. The note was never filled in; it isn't required and doesn't hold the form
    // back.
    home.send(message::SetField("port", "7"));
    // A space and a no-break space: blank is judged beyond ASCII, so a required input can't be
    // passed with characters that show nothing.
    home.send(message::SetField("host", " \u00A0"));
    EXPECT_FALSE(home.send(message::SubmitForm()).job) << "blank";
    home.send(message::SetField("host", "ev"));
    const Todo submit = home.send(message::SubmitForm());
    EXPECT_EQ(command_of(submit), DesktopCommand(command::Feature(settings, "add", {{"host", "ev"}})));
    home.send(message::CancelForm());
    EXPECT_TRUE(desktop.form) << "until the daemon has answered";
    // The refresh after the failure is answered with the current snapshot, which still has the
    // action, so the form and its values survive. The plain answer further down brings a snapshot
    // without it, and the form closes.
    home.answer(home.fail(submit.job, "Olmadı.").job, desktop.model()->snapshot);
    EXPECT_EQ(desktop.form->values.at("host"), "ev");
    home.answer(home.send(message::SubmitForm()).job, desktop.model()->snapshot);
    EXPECT_FALSE(desktop.form);

    home.send(run);
    EXPECT_TRUE(desktop.form);
    home.answer(home.send(message::Refresh()).job);
    EXPECT_FALSE(desktop.form) << "the action has gone";
}

// ---- Names and removal ----

TEST(Desktop, SavesNames) {
    const ui_core::Household household;
    const std::string error = "Ad boş olamaz ve 64 karakteri geçemez.";
    struct Case {
        model::GraphNodeId target;
        std::string typed;
        bool reset;
        std::optional<DesktopCommand> command;
    };
    // No name at all stands for a reset, which gives up the name a person chose.
    const auto device = [&](std::optional<std::string> name) {
        return apply(effect::RenameDevice(household.phone, std::move(name)));
    };
    // Blanks around a name are cut off, 64 letters pass and 65 don't, and an em space alone counts
    // as empty. An empty field is fine for a reset, as the typed name isn't used then. An
    // accessory is renamed by an effect of its own.
    for (const auto& [target, typed, reset, command] : {
             Case{household.phone, " Işıl ", false, device("Işıl")},
             Case{household.phone, std::string(64, 'a'), false, device(std::string(64, 'a'))},
             Case{household.phone, std::string(65, 'a'), false, {}},
             Case{household.phone, "\u2003", false, {}},
             Case{household.phone, "", true, device(std::nullopt)},
             Case{household.mouse, "Fare", false, apply(effect::RenameAccessory(household.mouse, "Fare"))},
         }) {
        OpenHousehold home;
        EXPECT_EQ(home.send(message::StartRename(target, "Telefon")).focus, kDeviceNameField);
        home.send(message::EditDeviceName(typed));
        EXPECT_EQ(command_of(home.send(message::SaveName(reset))), command) << typed;
        EXPECT_EQ(home.desktop.status, command ? std::nullopt : std::optional(error));
        EXPECT_TRUE(home.desktop.device_edit) << "until the daemon has answered";
    }
}

// Whatever is pressed, only the button of the question itself removes anything.
TEST(Desktop, RemovesOnlyWhatWasAskedFor) {
    OpenHousehold home;
    const auto confirm = [&] { return command_of(home.send(message::ConfirmRemove())); };
    EXPECT_FALSE(confirm());
    // A rename is open in the same place as a removal would be, so confirming has to look at which
    // of the two it is. Saving a name checks the same the other way round.
    home.send(message::StartRename(home.phone, "Telefon"));
    EXPECT_FALSE(confirm());
    home.send(message::AskRemove(home.phone));
    EXPECT_FALSE(home.send(message::SaveName()).job);
    home.send(message::CancelEdit());
    EXPECT_FALSE(confirm());
    home.send(message::AskRemove(home.mouse));
    EXPECT_EQ(confirm(), apply(effect::DeleteAccessory(home.mouse)));
}

// ---- The gate ----

TEST(Desktop, ChangesNothingWhileACommandRuns) {
    OpenHousehold home;
    Desktop& desktop = home.desktop;
    const ipc::FeatureAction action{.id = "stop", .inputs = {{.id = "why"}}};
    desktop.model()->snapshot.privacy = {{"Kabuk açık.", action}};
    // The form and the edit are open and the action is on its screen, so that the messages have
    // something to act on and it is the running command that stops them.
    desktop.form = Form(action, scope::Privacy(), {});
    desktop.device_edit = Rename(home.phone, "Tel");
    desktop.command = Executing();
    for (const ui::Message& each : std::vector<ui::Message>{
             message::Intent(intent::OpenPage(page::Settings())),
             message::RunAction(action, scope::Privacy()), message::SetField("why", "x"),
             message::SubmitForm(), message::StartRename(home.mouse, "Fare"), message::EditDeviceName("x"),
             message::SaveName(), message::AskRemove(home.phone), message::ConfirmRemove(),
             message::CancelForm(), message::CancelEdit()}) {
        EXPECT_FALSE(home.send(each).job) << each.index();
    }
    // The absence of a job isn't enough: a message could still have changed the page, the form or
    // the typed name, and the answer would then meet another state than the one it was asked from.
    EXPECT_EQ(desktop.model()->ui.page, page::Page());
    EXPECT_TRUE(desktop.form->values.empty());
    EXPECT_EQ(std::get<Rename>(desktop.device_edit.value()).typed_name, "Tel");
}

// ---- The look ----

TEST(Desktop, SavesTheLookBeforeItShows) {
    OpenHousehold home;
    Desktop& desktop = home.desktop;
    const Appearance dark{.color = ui::ColorMode::Dark};
    const Appearance dark_glass{.color = ui::ColorMode::Dark, .surface = ui::SurfaceMode::Glass};
    const Todo first = home.send(message::SetColorMode(ui::ColorMode::Dark));
    EXPECT_EQ(first.job, Job(job::SaveAppearance(dark)));
    // The choice is kept though no job comes of it. When the first save is answered, the look that
    // was saved differs from the one chosen, so a second job saves both changes together.
    EXPECT_FALSE(home.send(message::SetSurface(ui::SurfaceMode::Glass)).job) << "one after the other";
    const Todo second = home.answer(first.job);
    EXPECT_EQ(desktop.appearance, dark);
    EXPECT_EQ(second.job, Job(job::SaveAppearance(dark_glass)));
    // The look stays at the last one saved. The failed choice is given up as well, so the same
    // surface can be asked for again at once.
    home.fail(second.job, "Disk dolu.");
    EXPECT_EQ(desktop.appearance, dark);
    EXPECT_EQ(desktop.status, "Görünüm kaydedilemedi. Disk dolu.");
    EXPECT_TRUE(home.send(message::SetSurface(ui::SurfaceMode::Glass)).job);
}

TEST(Desktop, FollowsWindowAndDesktop) {
    OpenHousehold home;
    home.send(message::WindowResized(1023, -1));
    EXPECT_EQ(home.desktop.window, WindowSize(1023, 0));
    home.send(message::SystemTheme(ui::ColorMode::Dark));
    home.send(message::SystemAccent(0xFF0000FF));
    // Without a colour the message leaves the last known accent in place. In the window's size
    // above, a negative height becomes 0.
    home.send(message::SystemAccent());
    EXPECT_EQ(home.desktop.system_mode, ui::ColorMode::Dark);
    EXPECT_EQ(home.desktop.accent, 0xFF0000FF);
}

TEST(Transition, SpringsOpenAndEnds) {
    using namespace std::chrono_literals;
    const Timestamp start;
    Transition transition;
    EXPECT_EQ(transition.radius_scale(), 1);
    transition.start(start);
    // The radius starts at three quarters, has sprung past its full size after 300 ms, and the
    // transition is over by 450 ms.
    EXPECT_FLOAT_EQ(transition.radius_scale(), 0.75F);
    transition.advance(start + 300ms);
    EXPECT_GT(transition.radius_scale(), 1);
    EXPECT_TRUE(transition.is_running());
    transition.advance(start + 450ms);
    EXPECT_FALSE(transition.is_running());
    transition.start(start);
    // A time before the start ends the transition. If it merely waited, it would go on running for
    // the hour the clock needs to catch up.
    transition.advance(start - 1h);
    EXPECT_FALSE(transition.is_running()) << "the clock was set back";
}

}  // namespace
}  // namespace pelisto::desktop
