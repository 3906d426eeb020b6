/*
 * Wraps an account feature so that it stops, starts and restarts as the preferences change, while
 * the feature itself sees an ordinary account. A table ties feature names to a module and to the
 * capability prefixes that matter to them. run() goes back and forth between waiting with the
 * module off and run_once(), which hands the feature filtered copies of this device and of the
 * device list. What changes on other devices only updates that list. The wrapper ends with the
 * feature's own result, or with success once a watched value has no more changes to come.
 */
#include "daemon/live_preferences.h"

#include "async/async.h"
#include "async/first_of.h"
#include "model/device.h"
#include "model/modules.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

namespace pelisto::daemon {

using async::on;
using async::Task;
using engine::AccountContext;
using engine::EngineResult;
using model::DeviceRecord;
using model::SyncFeatureModule;
using ui_core::Preferences;

namespace {

using Prefixes = std::vector<std::string_view>;

struct Rule {
    std::string_view feature;
    SyncFeatureModule module;
    Prefixes relevant;       // capabilities of this device whose change starts it again
    bool is_needed = false;  // it can't run without one of them
};

// Looked up by feature name, and static because wrapped features keep references to its rows.
// Prefixes decide what restarts a feature: switching off a "clipboard." capability of this device
// restarts "everyday" but leaves "file-set" alone. An empty list, as for "lock-proximity", means
// that only the module matters.
const std::vector<Rule>& rules() {
    using Module = SyncFeatureModule;
    static const std::vector<Rule> kRules{
        {"screen", Module::ScreenControl, {"screen."}, true},
        {"input", Module::ScreenControl, {"input."}, true},
        {"everyday",
         Module::EverydaySharing,
         {"clipboard.", "files.", "media.", "find.", "continue.", "tabs.", "drag."}},
        {"file-set", Module::EverydaySharing, {"files.receive"}, true},
        {"communication",
         Module::Communication,
         {"notification.", "notifications.", "telephony.", "sms.", "otp.", "presence.", "mms."}},
        {"folder", Module::SharedFolder, {"folder."}},
        {"desktop-fuse", Module::SharedFolder, {"folder."}},
        {"desktop-webdav", Module::SharedFolder, {"folder."}},
        {"camera", Module::Camera, {"camera."}, true},
        {"audio", Module::Audio, {"audio."}, true},
        {"terminal", Module::Terminal, {"terminal."}, true},
        {"lock", Module::ProximityHid, {"lock."}},
        {"lock-proximity", Module::ProximityHid, {}},
        {"system", Module::AdvancedTools, {"system."}},
        {"settings", Module::AdvancedTools, {"settings."}, true},
    };
    return kRules;
}

// Works on a copy, so the account keeps the full record and a capability can come back when it is
// switched on again.
DeviceRecord filtered(DeviceRecord device, const Preferences& preferences) {
    std::erase_if(device.fields.capabilities, [&](const model::Capability& each) {
        return !preferences.toggles.is_enabled(device.id, each);
    });
    return device;
}

std::vector<DeviceRecord> filtered(std::vector<DeviceRecord> devices, const Preferences& preferences) {
    for (DeviceRecord& device : devices) device = filtered(std::move(device), preferences);
    return devices;
}

// Keeps the order of the device's capabilities, so two results can be compared with == to see
// whether anything relevant has changed. The dot that ends most prefixes keeps "notification."
// from matching "notifications.".
std::vector<model::Capability> relevant_capabilities(const Rule& rule, const DeviceRecord& device) {
    std::vector<model::Capability> relevant;
    std::ranges::copy_if(device.fields.capabilities, std::back_inserter(relevant),
                         [&](const auto& capability) {
                             return std::ranges::any_of(rule.relevant, [&](std::string_view prefix) {
                                 return capability.text().starts_with(prefix);
                             });
                         });
    return relevant;
}

// One run of the feature with the preferences as they are; nothing when it has to start again with others.
Task<std::optional<EngineResult<void>>> run_once(const Rule& rule, engine::AccountFeature& feature,
                                                 AccountContext& account,
                                                 async::WatchReader<Preferences>& preferences) {
    // Marks the preferences as seen, so that only later changes wake the loop below.
    const DeviceRecord local = filtered(account.local, preferences.get_and_mark());
    async::Watch<std::vector<DeviceRecord>> devices(
        filtered(account.devices.get_and_mark(), preferences.get()));
    const auto relevant = relevant_capabilities(rule, local);
    // Declared after the device list, so it is destroyed first, while the list that the feature
    // reads still exists. Returning from here destroys the task, which is what stops a feature
    // that no longer fits.
    Task<EngineResult<void>> running;  // never ready where it can't run
    if (!rule.is_needed || !relevant.empty()) {
        AccountContext seen = account;
        seen.local = local;
        seen.devices = devices.subscribe();
        running = feature.run(std::move(seen));
    }
    std::optional<EngineResult<void>> ended;
    bool fits = true;
    while (!ended && fits) {
        // Runs after each wake-up, since a new device list and new toggles both alter what the
        // feature may see. An equal list isn't set again, so unrelated preferences don't disturb
        // the feature.
        devices.set_if_changed(filtered(account.devices.get(), preferences.get()));
        const auto go_on = [&](bool there_is_more) {
            // No more changes can come, so the run ends; an empty emplace stands for success.
            if (!there_is_more) ended.emplace();
        };
        // The task lives outside the loop, so waking for a new device list or an unrelated
        // preference lets the feature go on.
        co_await async::first_of_fair(on(running, [&](auto result) { ended = std::move(result); }),
                                      on(preferences.changed(),
                                         [&](bool there_is_more) {
                                             go_on(there_is_more);
                                             const Preferences& now = preferences.get();
                                             // Compares with what the run was started with. For
                                             // "screen" with source and sink on, switching off the
                                             // source leaves one of two, so it restarts; switching
                                             // off the sink too leaves none, and the next round
                                             // only waits.
                                             fits = now.modules.contains(rule.module) &&
                                                    relevant_capabilities(
                                                        rule, filtered(account.local, now)) == relevant;
                                         }),
                                      on(account.devices.changed(), go_on));
    }
    co_return ended;
}

// Takes its arguments by value, since the coroutine outlives the call; the rule may be a reference
// because the table is static.
Task<EngineResult<void>> run(const Rule& rule, engine::AccountFeature feature, AccountContext account,
                             async::WatchReader<Preferences> preferences) {
    for (;;) {
        if (!preferences.get_and_mark().modules.contains(rule.module)) {
            Task<EngineResult<void>> off;  // never ready where nothing is to be done
            // The substitute gets the account unfiltered. Leaving this block ends it, so it is
            // gone before the feature starts, and any change of preferences starts it anew while
            // the module stays off.
            if (feature.run_switched_off) off = feature.run_switched_off(account);
            auto event = co_await async::select_fair(off, preferences.changed());
            // A substitute that ends by itself ends the whole feature with its result.
            if (event.index() == 0) co_return std::get<0>(std::move(event));
            if (!std::get<1>(event)) co_return EngineResult<void>();
            continue;
        }
        auto ended = co_await run_once(rule, feature, account, preferences);
        // Without a result the run no longer fitted, so the loop looks at the module again before
        // the next start.
        if (ended) co_return *std::move(ended);
    }
}

}  // namespace

engine::AccountFeature follow_preferences(engine::AccountFeature feature,
                                          const async::WatchReader<Preferences>& preferences) {
    const auto rule = std::ranges::find(rules(), feature.name, &Rule::feature);
    if (rule == rules().end()) return feature;
    // Holds its own copies of the feature and the reader, so the result doesn't depend on the
    // caller's. The wrapper has no run_switched_off of its own, since run() already takes care of
    // that.
    return {.name = feature.name, .run = [&rule = *rule, feature, preferences](AccountContext account) {
                return run(rule, feature, std::move(account), preferences);
            }};
}

}  // namespace pelisto::daemon
