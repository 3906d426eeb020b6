/*
 * Turns a command from the desktop application into changes of settings, fleet, cloud, terminals
 * or account, and answers with a snapshot or a text for the person. desktop_command() reads the
 * JSON, insists on a desktop in the state document, and sends the command to the matching apply()
 * overload; actions of described screens go on through a table to a handler. Handlers check first,
 * then change, and many of them end in wait_for(), which follows the document until the change is
 * visible. account_lock_ keeps preference changes and account deletion apart, and editing_fleet_
 * lets one fleet edit run at a time. Values needed after a suspension are copied beforehand,
 * because the account may change meanwhile.
 */
#include "base/log.h"
#include "cloud/repository_reads.h"
#include "daemon/consent.h"
#include "daemon/controller.h"
#include "daemon/failure_words.h"
#include "daemon/offline_account.h"
#include "daemon/sign_in.h"
#include "ipc/desktop_command.h"
#include "ipc/screen_actions.h"
#include "model/device.h"
#include "platform/browser.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <utility>
#include <variant>

// What the desktop application has the daemon do for a person. Each command ends when the state document
// shows what it has changed; it has no time limit of its own, that is the channel's.
namespace pelisto::daemon {

using async::Task;
using engine::AccountContext;
using ipc::ActionScope;
using ipc::DesktopSnapshot;
using ipc::FeatureScreen;
using model::DeviceId;
using model::DeviceRecord;
using ui_core::FeaturePage;
using ui_core::Preferences;

namespace effect = ui_core::effect;

using Answer = ipc::CommandResult<DesktopSnapshot>;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon::ui_command";

constexpr const char* kNotInstalled = "Bu masaüstü işlemi bu kurulumda kullanılamıyor.";
constexpr const char* kNoSession = "Etkin masaüstü oturumu yok.";
constexpr const char* kNoFleet = "Filo kullanılamıyor.";

// Handed to the fleet's sync, so a refresh is bounded although commands as such are not.
constexpr Duration kRefreshLimit = std::chrono::seconds(12);
constexpr Duration kBrowserLimit =
    std::chrono::seconds(5);  // by then a browser that can't be opened has said so

// Gives a pointer into the given vector, or null where no record has the id. It is valid only as
// long as that vector is neither changed nor destroyed.
template <class Record, class Id>
const Record* find(const std::vector<Record>& records, const Id& id) {
    const auto found = std::ranges::find(records, id, &Record::id);
    return found == records.end() ? nullptr : &*found;
}

// Revoked devices can still be in the list, so being found is not enough.
bool is_member(const std::vector<DeviceRecord>& devices, const DeviceId& id) {
    const DeviceRecord* device = find(devices, id);
    return device && !device->fields.revoked;
}

// Looks at the actions of each section and of each row in it. A missing screen offers nothing. The
// waits below use this to see a change by the action that the screen offers afterwards.
bool offers(const std::optional<FeatureScreen>& screen, std::string_view action) {
    const auto is_there = [&](const auto& place) {
        return std::ranges::count(place.actions, action, &ipc::FeatureAction::id) > 0;
    };
    return screen && std::ranges::any_of(screen->sections, [&](const ipc::FeatureSection& section) {
               return is_there(section) || std::ranges::any_of(section.rows, is_there);
           });
}

// The person has typed the word that confirms what can't be taken back.
Result<void, std::string> confirm(const std::map<std::string, std::string>& fields) {
    // The whole map is compared, so an extra field, another key or a lower-case word fails as
    // well.
    if (fields == std::map<std::string, std::string>{{"confirm", "EVET"}}) return {};
    return std::unexpected("İşlem için EVET onayı gerekli.");
}

// What is changed in the cloud alone needs somebody who is signed in there.
Result<AccountContext, std::string> signed_in(const std::optional<AccountContext>& account) {
    if (!account) return std::unexpected(kNoSession);
    if (!account->offline) return *account;
    return std::unexpected(words_for(cloud::CloudFailure::NetworkUnavailable));
}

// Both lists must agree in length and order. Devices are compared in the form they have on the
// local channel, since that is what the snapshot holds, and batteries by their source alone, so a
// new reading doesn't hold up an edit.
bool shows(const DesktopSnapshot& desktop, const fleet::FleetView& fleet) {
    return std::ranges::equal(
               desktop.fleet.devices, fleet.devices, {}, {},
               [](const fleet::FleetDevice& each) { return model::for_local_channel(each.record); }) &&
           std::ranges::equal(desktop.fleet.batteries, fleet.batteries, {}, {}, &fleet::FleetBattery::source);
}

DeviceId device_of(const model::ArrangementOp& op) {
    return std::visit([](const auto& each) { return each.device; }, op);
}

}  // namespace

// Reading comes before the session check, so a malformed command is called invalid even when
// nobody is signed in. The command is passed on by value, so the coroutine that handles it owns it
// across its suspensions.
Task<Answer> Controller::desktop_command(json::Value command) {
    auto known = json::read_tree<ipc::DesktopCommand>(command);
    if (!known) co_return std::unexpected("Geçersiz masaüstü komutu.");
    if (!parts_.document.get().desktop) co_return std::unexpected(kNoSession);
    co_return co_await std::visit([this](auto each) { return apply(std::move(each)); }, *std::move(known));
}

// The document is looked at before the first wait, so a change that is already visible ends this
// at once. The condition may refer to locals of the calling coroutine, which stays suspended here
// until the answer is there.
Task<Answer> Controller::wait_for(Shows shows) const {
    async::WatchReader<ipc::StateDocument> document = parts_.document;
    for (;;) {
        // Marking the state as seen while reading it means that an update arriving during the
        // check still wakes changed() below. The reference is taken anew each round and not used
        // across the wait.
        const std::optional<DesktopSnapshot>& desktop = document.get_and_mark().desktop;
        if (!desktop) co_return std::unexpected("Etkin masaüstü oturumu kapandı.");
        if (shows(*desktop)) co_return *desktop;
        const bool changed = co_await document.changed();
        if (!changed) co_return std::unexpected("Masaüstü servisi durdu.");
    }
}

// The snapshot as it is now, without waiting. After a suspension this can be an error, because the
// desktop may have gone in the meantime.
Answer Controller::current() const {
    const std::optional<DesktopSnapshot>& desktop = parts_.document.get().desktop;
    if (!desktop) return std::unexpected("Etkin masaüstü oturumu kapandı.");
    return *desktop;
}

// ---- Preferences, actions and answers ----

Task<Answer> Controller::apply(ipc::desktop_command::Apply command) {
    // A preference change takes its effect along, since the two have to be checked against each
    // other. An effect alone goes to its own overload, and a command with neither is refused
    // through the catch-all below.
    if (command.preferences) return apply(*std::move(command.preferences), std::move(command.effect));
    if (!command.effect) return apply(std::monostate());
    return std::visit([this](auto each) { return apply(std::move(each)); }, *std::move(command.effect));
}

// Catches the effects that have no overload of their own, because an exact non-template overload
// is preferred to it. A new effect is therefore refused until somebody writes an overload for it.
template <class Other>
Task<Answer> Controller::apply(Other) {
    co_return std::unexpected(kNotInstalled);
}

Task<Answer> Controller::apply(ipc::desktop_command::Setup) {
    co_return std::unexpected(kNotInstalled);
}

// The application sends the preferences it started from and those it wants. They are saved only if
// the first still hold and the daemon arrives at the second by itself.
Task<Answer> Controller::apply(ipc::PreferenceChange change, std::optional<ipc::DesktopEffect> effect) {
    // Held until the change is visible, so neither another change of this kind nor an account
    // deletion comes in between.
    const auto lock = co_await account_lock_.lock();
    auto now = situation();
    if (!now) co_return failure(now);
    // Runs on the preferences that change_preferences() hands in, so the comparison with
    // change.previous is made against what is really being replaced.
    const auto next = [&](const Preferences& preferences) -> Result<Preferences, std::string> {
        if (preferences != change.previous) {
            return std::unexpected("Tercihler değişti. Güncel durumla yeniden deneyin.");
        }
        Preferences candidate = preferences;
        if (!effect) {
            // Only the modules are taken over, within what the profile permits. If change.next
            // differs in its toggles too, the candidate keeps the old toggles, is unequal to
            // change.next below, and the whole change is refused.
            candidate.modules = change.next.modules;
            ui_core::constrain(parts_.profile, candidate);
        } else if (const auto* capability = std::get_if<effect::CapabilityPreferenceChanged>(&*effect)) {
            // The new preferences are worked out from the named switch instead of being taken from
            // the application, then compared in the same way.
            auto changed = with_capability(*now, preferences,
                                           {capability->node, capability->capability, capability->enabled});
            if (!changed) return changed;
            candidate = *std::move(changed);
        } else {
            return std::unexpected("Bu eylem ve tercih işlemleri ayrı yapılır.");
        }
        if (candidate != change.next) return std::unexpected("İstenen tercih değişikliği geçersiz.");
        return candidate;
    };
    auto changed = co_await parts_.settings->change_preferences(next);
    if (!changed) co_return failure(changed);
    co_return co_await wait_for(
        [&](const DesktopSnapshot& desktop) { return desktop.preferences == change.next; });
}

Task<Answer> Controller::apply(effect::Activate effect) {
    // Takes the same path as a device action that arrives as a request. It answers with the
    // snapshot of the moment, since no particular change of the document is awaited.
    auto started = co_await answer(ipc::request::DeviceAction(effect.device, effect.action));
    if (!started) co_return failure(started);
    co_return current();
}

Task<Answer> Controller::apply(effect::AnswerConsent effect) {
    // from_chars doesn't accept a plus sign, so one is removed here. "+7" gives 7, while "",
    // "++7", "-1", "7x" and a number too large for 64 bits are refused.
    std::string_view digits = effect.id;
    if (digits.starts_with('+')) digits.remove_prefix(1);
    std::uint64_t id = 0;
    const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), id);
    if (digits.empty() || read.ec != std::errc() || read.ptr != digits.data() + digits.size()) {
        co_return std::unexpected("Onay kimliği geçersiz.");
    }
    auto answered = co_await answer(ipc::request::AnswerConsent(id, effect.allow, effect.remember));
    if (!answered) co_return failure(answered);
    co_return co_await wait_for(
        [&](const DesktopSnapshot& desktop) { return !desktop.consent_deadlines.contains(effect.id); });
}

// ---- The map and the fleet ----

Task<Answer> Controller::apply(effect::ChangeArrangement effect) {
    const std::optional<AccountContext>& account = parts_.account.get();
    if (!account) co_return std::unexpected(kNoSession);
    const std::optional<AccountMap>& map = parts_.arrangement.get();
    // The map may still be that of another account, and an edit must not end up there.
    if (!map || !map->belongs_to(*account)) co_return std::unexpected("Yerleşim henüz yüklenmedi.");
    const std::vector<DeviceRecord>& devices = account->devices.get();
    // One device that is unknown, revoked or a watch refuses the whole batch, so nothing is
    // applied by halves.
    const bool placeable = std::ranges::all_of(effect.ops, [&](const model::ArrangementOp& op) {
        const DeviceRecord* device = find(devices, device_of(op));
        return device && !device->fields.revoked && device->fields.form_factor != model::FormFactor::Watch;
    });
    if (!placeable) co_return std::unexpected("Cihaz haritaya yerleştirilemiyor.");

    // A copy of the shared pointer, because map refers into a watched value that can be replaced
    // while the edit is under way. The wait below still needs the store.
    const std::shared_ptr<cloud::ArrangementStore> store = map->store;
    const auto edited = co_await store->edit(std::move(effect.ops));
    if (!edited) co_return std::unexpected(edited.error().text());
    // Others may have edited the map since, so what this edit alone has led to may never be shown.
    co_return co_await wait_for([&](const DesktopSnapshot& desktop) {
        return desktop.fleet.arrangement.tiles == store->view().arrangement.tiles;
    });
}

// Others may have changed the same thing since, so what this edit alone has led to may never be shown. What
// the fleet engine shows by then is what counts.
Task<Answer> Controller::edit_fleet(fleet::FleetEdit edit) {
    // Held through the wait as well, so the next edit starts only when this one is visible or has
    // failed.
    const auto lock = co_await editing_fleet_.lock();
    if (!parts_.fleet) co_return std::unexpected(kNoFleet);
    auto context = signed_in(parts_.account.get());
    if (!context) co_return failure(context);
    // Kept as a copy to recognise the account later. A fleet shown for another account must not
    // pass for the confirmation of this edit.
    const std::string account = context->account;
    const auto edited = co_await parts_.fleet->edit(std::move(edit));
    if (!edited) co_return std::unexpected(words_for(edited.error()));
    co_return co_await wait_for([&](const DesktopSnapshot& desktop) {
        const std::optional<AccountContext>& now = parts_.account.get();
        return now && now->account == account && shows(desktop, parts_.fleet->view.get());
    });
}

Task<Answer> Controller::apply(effect::RenameDevice effect) {
    // The name is checked before the fleet is touched, so a bad one gets its own text and costs no
    // trip to the cloud.
    auto name = DeviceRecord::custom_name(effect.name);
    if (!name) co_return std::unexpected(std::string(name.error().text()));
    co_return co_await edit_fleet(fleet::fleet_edit::RenameDevice(effect.device, *std::move(name)));
}

Task<Answer> Controller::apply(effect::RenameAccessory effect) {
    auto name = DeviceRecord::custom_name(effect.name);
    if (!name) co_return std::unexpected(std::string(name.error().text()));
    co_return co_await edit_fleet(fleet::fleet_edit::RenameAccessory(effect.source, *std::move(name)));
}

// Another device is out at once, however slow the cloud is. Where that can't store it, it is in again.
Task<Answer> Controller::revoke(fleet::fleet_edit::RevokeDevice edit) {
    const std::optional<AccountContext>& account = parts_.account.get();
    // Holding this handle is what keeps the device refused. It lives until the coroutine ends,
    // which covers the edit and its wait, and is let go after success and failure alike. It stays
    // empty without a link, or when this device removes itself.
    std::shared_ptr<const void> refusal;
    if (account && account->link && account->local.id != edit.device) {
        refusal = account->link->refuse(edit.device);
    }
    Answer answer = co_await edit_fleet(edit);
    // Open questions of that device are withdrawn whatever the edit has answered.
    parts_.consent->withdraw_peer(edit.device);
    co_return answer;
}

Task<Answer> Controller::apply(effect::RevokeDevice effect) {
    // Used only before the first suspension. Whether it is this device, and what was shown, must
    // be settled now, because the account may be gone once the revocation is through.
    const std::optional<AccountContext>& account = parts_.account.get();
    const bool is_local = account && account->local.id == effect.device;
    const Answer before = current();
    Answer answer = co_await revoke({.device = effect.device});
    // Another device's answer is passed on as it is. For this device a failure counts only while a
    // desktop is still shown; if it has gone, the wait inside the edit failed just because the
    // revocation worked.
    if (!is_local || (!answer && parts_.document.get().desktop)) co_return answer;
    // With this device goes the account, and with that what could be shown.
    co_await wait_for([](const DesktopSnapshot&) { return false; });
    co_return before;
}

Task<Answer> Controller::apply(effect::DeleteAccessory effect) {
    if (effect.source.is_self()) {
        co_return std::unexpected("Invalid input: SELF sources cannot be removed as accessories");
    }
    co_return co_await edit_fleet(fleet::fleet_edit::DeleteAccessory(effect.source));
}

// The samples go into the returned snapshot only; the state document is left as it is.
Task<Answer> Controller::apply(ipc::desktop_command::BatteryHistory command) {
    if (!parts_.account.get()) co_return std::unexpected(kNoSession);
    // A copy, since the repository is used across the read and the account id is compared after
    // it.
    const AccountContext account = *parts_.account.get();
    const Answer before = current();
    if (!before) co_return before;
    if (!find(before->fleet.batteries, command.source)) {
        co_return std::unexpected("Pil kaydı artık kullanılamıyor.");
    }
    // Covers the day before the repository's present time.
    auto samples = co_await cloud::read_battery_history(account.repository, command.source,
                                                        account.repository.now() - std::chrono::days(1));
    if (!samples) co_return std::unexpected(words_for(samples.error()));

    // The read may have taken a while, so the samples are put into a fresh snapshot, and only if
    // the same account is still active. Otherwise one account's history could appear under
    // another.
    Answer answer = current();
    if (!answer) co_return answer;
    const std::optional<AccountContext>& now = parts_.account.get();
    if (!now || now->account != account.account) co_return std::unexpected(kNoSession);
    answer->host.battery_history.insert_or_assign(command.source,
                                                  ui_core::battery_history::Ready(*std::move(samples)));
    co_return answer;
}

// ---- Actions of the screens that the daemon describes ----

struct Controller::ScreenAction {
    // Powers of two, so that one action can stand in several places: Privacy | Settings is 6,
    // Privacy | Terminals is 10.
    enum Place : std::uint8_t { Diagnostics = 1, Privacy = 2, Settings = 4, Terminals = 8 };

    std::string_view id;  // ends with a colon where an argument follows
    int places;
    bool is_final;  // needs the typed word
    Task<Answer> (Controller::*run)(std::string argument);

    // An action is accepted only from a screen it belongs to. Of the feature pages only the
    // terminal's has any here.
    bool stands_on(const ActionScope& scope) const {
        const auto* feature = std::get_if<ipc::action_scope::Feature>(&scope);
        if (feature) return feature->page == FeaturePage::Terminal && (places & Terminals);
        return (std::holds_alternative<ipc::action_scope::Diagnostics>(scope) && (places & Diagnostics)) ||
               (std::holds_alternative<ipc::action_scope::Privacy>(scope) && (places & Privacy)) ||
               (std::holds_alternative<ipc::action_scope::Settings>(scope) && (places & Settings));
    }
    // An id "a:" matches "a:1", an id "a" matches nothing but "a".
    bool matches(std::string_view action) const {
        return id.ends_with(':') ? action.starts_with(id) : action == id;
    }
};

Task<Answer> Controller::apply(ipc::desktop_command::Feature command) {
    using Is = ScreenAction;
    namespace screen_action = ipc::screen_action;
    // The first entry that fits both the place and the action wins. A handler added here must take
    // its argument as a string, even if it has no use for one.
    static constexpr ScreenAction kActions[] = {
        {screen_action::kRefresh, Is::Diagnostics, false, &Controller::refresh_fleet},
        {screen_action::kStopTerminal, Is::Privacy | Is::Terminals, false, &Controller::stop_terminal},
        {screen_action::kRevokePeer, Is::Privacy | Is::Settings, true, &Controller::revoke_peer},
        {screen_action::kClearOfflineAccount, Is::Privacy | Is::Settings, true,
         &Controller::clear_offline_account},
        {screen_action::kPrivacyPolicy, Is::Settings, false, &Controller::open_privacy_policy},
        {screen_action::kSettingsSync, Is::Settings, false, &Controller::switch_settings_sync},
        {screen_action::kBatteryAlerts, Is::Settings, false, &Controller::switch_alerts},
        {screen_action::kSignOut, Is::Settings, true, &Controller::sign_out},
        {screen_action::kDeleteAccount, Is::Settings, true, &Controller::delete_account},
    };
    const auto* const action = std::ranges::find_if(kActions, [&](const ScreenAction& each) {
        return each.stands_on(command.scope) && each.matches(command.action);
    });
    // An unknown action and a known one from the wrong screen get the same answer.
    if (action == std::end(kActions)) co_return std::unexpected(kNotInstalled);
    // Final actions need exactly the confirming field, the others must come without any field.
    if (action->is_final) {
        auto confirmed = confirm(command.fields);
        if (!confirmed) co_return failure(confirmed);
    } else if (!command.fields.empty()) {
        co_return std::unexpected(kNotInstalled);
    }
    // What follows the id is the argument: "a:1" under the id "a:" passes "1", and an id that
    // matched as a whole passes an empty string.
    co_return co_await (this->*action->run)(command.action.substr(action->id.size()));
}

Task<Answer> Controller::refresh_fleet(std::string) {
    if (!parts_.fleet) co_return std::unexpected(kNoFleet);
    parts_.comeback.tell();
    const auto done = co_await parts_.fleet->sync_now(kRefreshLimit);
    if (!done) co_return std::unexpected(words_for(done.error()));
    co_return current();
}

// Waits twice: first until the terminal service no longer lists the session, then until the screen
// no longer offers to stop it. The first wait also tells a service that has stopped from a
// document that is merely behind.
Task<Answer> Controller::stop_terminal(std::string session) {
    if (!parts_.terminals) co_return std::unexpected("Terminal oturumları kullanılamıyor.");
    if (!parts_.terminals->admin.stop(session)) {
        co_return std::unexpected("Terminal oturumu artık açık değil.");
    }
    auto terminals = parts_.terminals->admin.observe();
    while (terminals.get_and_mark().contains(session)) {
        const bool changed = co_await terminals.changed();
        if (!changed) co_return std::unexpected("Terminal servisi durdu.");
    }
    co_return co_await wait_for([&](const DesktopSnapshot& desktop) {
        const auto screen = desktop.features.find(FeaturePage::Terminal);
        // A terminal page that has disappeared counts as done too. The text has to be the one
        // under which the screen offers the action, or the wait would end before the screen has
        // changed.
        return screen == desktop.features.end() || !offers(screen->second, "terminal-stop:" + session);
    });
}

// Closes the account to another device, whose records stay.
Task<Answer> Controller::revoke_peer(std::string device) {
    const auto id = DeviceId::parse(device);
    if (!id) co_return std::unexpected(std::string(id.error().text()));
    auto account = signed_in(parts_.account.get());
    if (!account) co_return failure(account);
    // This device can't be shut out this way, nor one that is unknown or already revoked, as may
    // happen when the person acts on an older screen.
    if (*id == account->local.id || !is_member(account->devices.get(), *id)) {
        co_return std::unexpected("Cihaz erişimi artık iptal edilemiyor.");
    }
    co_return co_await revoke({.device = *id, .keeps_batteries = true});
}

Task<Answer> Controller::open_privacy_policy(std::string) {
    if (!parts_.privacy_policy) {
        co_return std::unexpected("Yayımlanmış gizlilik bağlantısı yapılandırılmadı.");
    }
    const auto opened =
        co_await async::with_timeout(kBrowserLimit, platform::open_in_browser(*parts_.privacy_policy));
    // An empty result means the limit ran out with the browser call still going, which counts as
    // success. Only a failure that was really reported reaches the person.
    if (opened && !*opened) co_return std::unexpected("Gizlilik bağlantısı açılamadı.");
    co_return current();
}

Task<Answer> Controller::switch_settings_sync(std::string value) {
    // Only the exact words are taken: "TRUE" or an empty argument is refused instead of being read
    // as off.
    const bool enabled = value == "true";
    if (!enabled && value != "false") co_return std::unexpected(kNotInstalled);
    if (!parts_.account.get()) co_return std::unexpected(kNoSession);
    // Settings sync is a capability switch of this device, so it goes through the same checks as
    // other capabilities.
    auto changed = co_await set_capability(
        {parts_.account.get()->local.id, model::KnownCapability("settings.sync.v1"), enabled});
    if (!changed) co_return failure(changed);
    // The screen offers the opposite of the present state: once sync is on, it offers
    // "settings-sync:false".
    co_return co_await wait_for([&](const DesktopSnapshot& desktop) {
        return offers(desktop.settings, enabled ? "settings-sync:false" : "settings-sync:true");
    });
}

Task<Answer> Controller::switch_alerts(std::string value) {
    const bool shown = value == "true";
    if (!shown && value != "false") co_return std::unexpected(kNotInstalled);
    // Unlike settings sync this is saved through the settings directly, so no account is looked
    // up.
    auto saved = co_await parts_.settings->show_alerts(shown);
    if (!saved) co_return failure(saved);
    co_return co_await wait_for([&](const DesktopSnapshot& desktop) {
        return offers(desktop.settings, shown ? "battery-alerts:false" : "battery-alerts:true");
    });
}

// ---- The account. With it goes what could be shown, so these give what was there before ----

Task<Answer> Controller::sign_out(std::string) {
    if (!parts_.sign_in) co_return std::unexpected("Google istemcisi bu kurulumda yapılandırılmadı.");
    const Answer before = current();
    auto done = co_await parts_.sign_in->sign_out();
    if (!done) co_return failure(done);
    co_return before;
}

Task<Answer> Controller::delete_account(std::string) {
    // Shared with preference changes, so none of them is halfway through while the account is
    // deleted.
    const auto lock = co_await account_lock_.lock();
    if (!parts_.account.get()) co_return std::unexpected(kNoSession);
    const AccountContext account = *parts_.account.get();
    // An account that is open without its user being signed in can't be deleted, nor can one that
    // belongs to somebody other than the signed-in user.
    const auto& user = parts_.user.get();
    if (!user || user->user_id != account.account) {
        co_return std::unexpected("Hesabı silmek için çevrimiçi oturum açın.");
    }
    const Answer before = current();
    const auto deleted = co_await account.repository.firestore().session().delete_account(account.account);
    if (!deleted) {
        if (deleted.error() == cloud::CloudFailure::RecentSignInRequired) {
            co_return std::unexpected("Hesabı silmek için oturumu kapatıp yeniden açın.");
        }
        co_return std::unexpected(words_for(deleted.error()));
    }
    // The cloud account is deleted before anything local is cleared, so a failed deletion leaves
    // this device as it was. From here on failures are only logged, since an error would suggest
    // that the account still exists.
    const auto forgotten = co_await parts_.offline->forget();
    if (!forgotten) {
        log::warn(kTarget, "Could not clear the local account binding after deletion",
                  {{"error", forgotten.error().text()}});
    }
    if (!deleted->stored_sign_in_cleared) {
        log::warn(kTarget, "Could not clear the stored sign-in after account deletion");
    }
    co_return before;
}

Task<Answer> Controller::clear_offline_account(std::string) {
    if (!parts_.offline) co_return std::unexpected(kNoSession);
    const Answer before = current();
    const auto forgotten = co_await parts_.offline->forget();
    if (!forgotten) co_return std::unexpected(words_for(forgotten.error()));
    // With nobody signed in, no desktop may be left to wait for, so the earlier snapshot is the
    // answer. With a user the session can go on, and the command ends when the settings no longer
    // offer this action.
    if (!parts_.user.get()) co_return before;
    co_return co_await wait_for(
        [](const DesktopSnapshot& desktop) { return !offers(desktop.settings, "clear-offline-account"); });
}

}  // namespace pelisto::daemon
