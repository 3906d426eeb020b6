/*
 * Turns the daemon's current facts into screens that another program can draw: titles, rows and
 * actions with text for the person. Nothing is carried out here. An action is only an ID, often
 * with its target or new value at the end, so whoever handles it needs no other state to know what
 * is meant. The functions keep nothing between calls, so a screen is right only for the moment it
 * was made.
 */
#include "daemon/screens.h"

#include "daemon/consent.h"
#include "daemon/facts.h"
#include "ipc/screen_actions.h"
#include "model/device.h"

#include <optional>
#include <string_view>
#include <utility>
#include <vector>

namespace pelisto::daemon {

using engine::AccountContext;
using ipc::FeatureAction;
using ipc::FeatureScreen;
using ipc::FeatureSection;
using model::DeviceRecord;
using model::KnownCapability;

namespace screen_action = ipc::screen_action;

namespace {

constexpr KnownCapability kSettingsSync = "settings.sync.v1";

// One that can't be taken back: the person has to type a word.
FeatureAction confirmed_action(std::string_view id, std::string label, std::string_view target = "") {
    // The target follows the ID directly, as with the device in kRevokePeer; without one the ID
    // stays bare.
    return {.id = std::string(id).append(target),
            .label = std::move(label),
            .inputs = {{.id = "confirm", .label = "Onaylamak için EVET yazın", .required = true}}};
}

// A switch is an action that tells the value it will set.
FeatureAction switch_action(std::string_view id, bool on, std::string_view turn_off,
                            std::string_view turn_on) {
    // The ID carries the value to set, not "toggle", so pressing twice on an old screen does no
    // harm: while the switch is on, the ID ends in "false" and the label offers to turn it off.
    return {.id = std::string(id) + (on ? "false" : "true"), .label = std::string(on ? turn_off : turn_on)};
}

// Not as somebody who can't be asked while the cloud is away.
bool is_signed_in(const Facts& facts, const AccountContext& account) {
    const auto& user = facts.user.get();
    // The IDs are compared as well, because the session's user and the account on the screen are
    // separate facts and may name different people.
    return user && user->user_id == account.account;
}

void add_settings_sync(const Facts& facts, const AccountContext& account, FeatureScreen& screen) {
    const ui_core::Preferences& preferences = facts.preferences.get();
    const bool enabled = preferences.toggles.is_enabled(account.local.id, kSettingsSync);
    screen.status = enabled ? "Sistem ayarı eşitlemesi açık." : "Sistem ayarı eşitlemesi kapalı.";
    // Replaces the status from above, since the modules switch matters more than this one. The
    // action stays, so the setting can still be changed meanwhile.
    if (!preferences.modules.contains(model::SyncFeatureModule::AdvancedTools)) {
        screen.status = "Gelişmiş araçlar kapalı.";
    }
    screen.sections.push_back({.title = "Sistem ayarı eşitlemesi",
                               .actions = {switch_action(screen_action::kSettingsSync, enabled,
                                                         "Eşitlemeyi kapat", "Eşitlemeyi aç")}});
}

FeatureSection privacy_section(const Facts& facts, const AccountContext& account) {
    FeatureSection section{.title = "Gizlilik ve cihaz erişimi"};
    // The other devices are listed only for somebody who is signed in; the rest of the section
    // needs no cloud and is there for everybody.
    if (is_signed_in(facts, account)) {
        for (const DeviceRecord& device : account.devices.get()) {
            // This computer can't revoke itself here, and a device already revoked has nothing
            // left to take away.
            if (device.id == account.local.id || device.fields.revoked) continue;
            section.rows.push_back(
                {.title = device.display_name(),
                 .actions = {confirmed_action(screen_action::kRevokePeer, "Cihaz erişimini iptal et",
                                              device.id.text())}});
        }
    }
    if (!facts.has_privacy_policy) section.rows.push_back({.title = "Gizlilik bağlantısı yapılandırılmadı."});
    // Depends on the record alone, whomever it holds for, so it can be removed while nobody is
    // signed in.
    if (facts.offline_record.get()) {
        section.actions.push_back(confirmed_action(screen_action::kClearOfflineAccount,
                                                   "Bu bilgisayarın çevrimdışı oturum kaydını sil"));
    }
    if (facts.has_privacy_policy) {
        section.actions.push_back(
            {.id = std::string(screen_action::kPrivacyPolicy), .label = "Gizlilik politikasını aç"});
    }
    return section;
}

FeatureSection alerts_section(bool shown) {
    return {
        .title = "Pil uyarıları",
        .rows = {{.title = shown ? "Düşük, kritik ve dolu pil uyarıları gösteriliyor."
                                 : "Pil uyarıları bu bilgisayarda gizleniyor."}},
        .actions = {switch_action(screen_action::kBatteryAlerts, shown, "Uyarıları kapat", "Uyarıları aç")}};
}

FeatureSection account_section(const Facts& facts) {
    FeatureSection section{.title = "Hesap"};
    // Without a way to sign in again, signing out isn't offered. Deleting the account is offered
    // in either case.
    if (!std::holds_alternative<SignIn::Unavailable>(facts.sign_in.get())) {
        section.actions.push_back(confirmed_action(screen_action::kSignOut, "Oturumu kapat"));
    }
    section.actions.push_back(confirmed_action(screen_action::kDeleteAccount, "Hesabı sil"));
    return section;
}

// Shared by the terminal screen and the privacy notices, so both stop a session by the same ID. It
// asks for no confirmation.
FeatureAction stop_action(const std::string& session) {
    return {.id = std::string(screen_action::kStopTerminal) + session, .label = "Oturumu durdur"};
}

}  // namespace

FeatureScreen settings_screen(const Facts& facts) {
    // There has to be an account by now: the pointer is followed without a check.
    const AccountContext& account = *facts.account.get();
    FeatureScreen screen;
    // Depends on what this device can do, not on whether the setting is on.
    if (account.local.has(kSettingsSync)) add_settings_sync(facts, account, screen);
    screen.sections.push_back(privacy_section(facts, account));
    screen.sections.push_back(alerts_section(facts.alerts_shown.get()));
    // Somebody known only from the offline record doesn't get these actions.
    if (is_signed_in(facts, account)) screen.sections.push_back(account_section(facts));
    return screen;
}

FeatureScreen terminal_screen(const terminal::LocalTerminals& terminals) {
    FeatureSection section{.title = "Bu bilgisayardaki oturumlar"};
    // Sessions that still wait for their connection are listed too, so that they can be stopped;
    // privacy_notices() leaves them out.
    for (const auto& [id, session] : terminals) {
        section.rows.push_back({.title = in_one_line(session.label),
                                .detail = session.data_connected ? "Bağlı" : "Bağlantı bekleniyor",
                                .actions = {stop_action(id)}});
    }
    FeatureScreen screen{.sections = {std::move(section)}};
    // The section is there even without rows, and the status says why it is empty.
    if (terminals.empty()) screen.status = "Açık terminal oturumu yok.";
    return screen;
}

std::vector<ipc::PrivacyNotice> privacy_notices(const terminal::LocalTerminals& terminals) {
    std::vector<ipc::PrivacyNotice> notices;
    for (const auto& [id, session] : terminals) {
        // Until its data is connected nobody is using the terminal, so there is nothing to tell
        // the person yet.
        if (!session.data_connected) continue;
        notices.push_back({.text = in_one_line(session.label) + " bu bilgisayarda terminal kullanıyor",
                           .stop = stop_action(id)});
    }
    return notices;
}

FeatureScreen diagnostics_screen(const std::map<std::string, ipc::FeatureStatus>& features) {
    FeatureSection section{
        .title = "Arka plan servisleri",
        .actions = {{.id = std::string(screen_action::kRefresh), .label = "Filoyu yeniden denetle"}}};
    for (const auto& [name, feature] : features) {
        // The value of the state is the index into its names, so these have to stand in the order
        // of the enum, without gaps.
        const auto state = json_names(feature.state)[static_cast<std::size_t>(feature.state)];
        // An error says more than the state, so it takes its place; the name of the state is for
        // features without one.
        section.rows.push_back({.title = name, .detail = feature.error.value_or(std::string(state))});
    }
    return {.sections = {std::move(section)}};
}

}  // namespace pelisto::daemon
