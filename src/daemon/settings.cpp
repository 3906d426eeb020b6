/*
 * Loads the two settings files at the start and writes each change to disk before anybody here
 * sees it. A change takes the one mutex, works out the new value and gives the lock to a Pending,
 * which travels with the blocking write. When the write is over and the Pending goes, it sets the
 * watch if the file was saved, and lets the next change in. Both files share that mutex, so their
 * changes also wait for each other.
 */
#include "daemon/settings.h"

#include "async/blocking.h"
#include "base/file.h"
#include "base/json.h"
#include "base/log.h"

#include <optional>
#include <string_view>
#include <utility>

namespace pelisto::daemon {

using async::Task;
using ui_core::Preferences;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon";
// The limit given to read_file for either file: 1 << 20 is 1,048,576.
constexpr std::size_t kLargestFile = 1 << 20;

struct Alerts {
    bool shown = true;
    static const json::Record json_table;
};
constinit const json::Record Alerts::json_table{"Alerts", {json::field<&Alerts::shown>("shown")}};

// A missing file gives the defaults without a word, while one that can't be read or parsed gives
// them with a warning. The file itself is not touched in either case.
Preferences load_preferences(const std::filesystem::path& file, ui_core::ReleaseProfile profile) {
    const auto use_defaults = [&](const std::string& error) {
        log::warn(kTarget, "Could not load desktop preferences", {{"error", error}});
        return ui_core::default_preferences(profile);
    };
    const auto text = read_file(file, kLargestFile);
    if (!text && text.error() == std::errc::no_such_file_or_directory) {
        return ui_core::default_preferences(profile);
    }
    if (!text) return use_defaults(text.error().message());
    auto preferences = json::read_text<Preferences>(*text);
    if (!preferences) return use_defaults(preferences.error().text());
    // What the release doesn't offer is adjusted here and not refused, unlike in
    // change_preferences, so a file from a fuller release still loads.
    ui_core::constrain(profile, *preferences);
    return *std::move(preferences);
}

// Shown, unless the person has said otherwise.
bool load_alerts_shown(const std::filesystem::path& file) {
    const auto text = read_file(file, kLargestFile);
    // Any read error ends here without a warning, not just a missing file; only text that doesn't
    // parse is logged below.
    if (!text) return true;
    const auto alerts = json::read_text<Alerts>(*text);
    if (alerts) return alerts->shown;
    log::warn(kTarget, "Could not read desktop alert setting", {{"error", alerts.error().text()}});
    return true;
}

// A change on its way to the disk. Work that was begun there goes on without whoever asked, and holds this.
struct Pending {
    Pending(async::Mutex::Guard its_lock, std::function<void()> its_publish)
        : lock(std::move(its_lock)),
          publish(std::move(its_publish)) {}
    Pending(const Pending&) = delete;
    Pending& operator=(const Pending&) = delete;
    // The body runs before the members are destroyed, so the watch is set while the lock is still
    // held. The next change therefore starts from the new value. If the write failed or never ran,
    // saved is still false and nothing is published.
    ~Pending() {
        if (saved) publish();
    }
    async::Mutex::Guard lock;
    std::function<void()> publish;
    bool saved = false;
};

// The Pending is moved into the blocking work, so the lock and the publishing depend on that work
// and not on this coroutine, which may be stopped while it waits.
Task<FileResult> save(std::filesystem::path file, std::string text, std::shared_ptr<Pending> pending) {
    co_return co_await async::run_blocking(
        [file = std::move(file), text = std::move(text), pending = std::move(pending)] {
            FileResult saved = make_folder(file.parent_path());
            if (saved) saved = replace_file(file, text);
            pending->saved = saved.has_value();
            return saved;
        });
}

}  // namespace

// The order of the members matters: alerts_file is made from the member preferences_file, since
// the parameter has been moved from, and the two loads need the paths and the profile to be there.
Settings::State::State(std::filesystem::path its_preferences_file, ui_core::ReleaseProfile its_profile)
    : preferences_file(std::move(its_preferences_file)),
      alerts_file(preferences_file.parent_path() / "alerts.json"),
      profile(its_profile),
      preferences(load_preferences(preferences_file, profile)),
      alerts_shown(load_alerts_shown(alerts_file)) {}

Settings::Settings(std::filesystem::path preferences_file, ui_core::ReleaseProfile profile)
    : state_(std::make_shared<State>(std::move(preferences_file), profile)) {}

Task<Settings::Changed> Settings::change_preferences(Change change) {
    // Its own share of the state, so that the state outlives a Settings that goes while this
    // waits.
    const std::shared_ptr<State> state = state_;
    async::Mutex::Guard lock = co_await state->changing.lock();
    auto next = change(state->preferences.get());
    if (!next) co_return failure(next);
    Preferences allowed = *next;
    // Tried on a copy: if constrain reports that it had to change something, the whole change is
    // refused and not quietly trimmed.
    if (ui_core::constrain(state->profile, allowed)) {
        co_return std::unexpected("Bu sürümde yalnız pil ve cihaz ayarları değiştirilebilir.");
    }
    // Nothing is written or set, so watchers don't wake for a change that changes nothing.
    if (*next == state->preferences.get()) co_return Changed();

    // From here on the lock belongs to the Pending. It is moved on into save, because a share kept
    // here would delay the publishing until this function ends.
    auto pending = std::make_shared<Pending>(
        std::move(lock), [state, preferences = *next] { state->preferences.set(preferences); });
    const FileResult saved =
        co_await save(state->preferences_file, json::write_text(*next).value(), std::move(pending));
    if (saved) co_return Changed();
    log::warn(kTarget, "Could not save desktop preferences", {{"error", saved.error().message()}});
    co_return std::unexpected("Could not persist UI preferences");
}

Task<Settings::Changed> Settings::show_alerts(bool shown) {
    const std::shared_ptr<State> state = state_;
    async::Mutex::Guard lock = co_await state->changing.lock();
    // Unlike preferences, the switch is written and set even if it already has this value.
    auto pending =
        std::make_shared<Pending>(std::move(lock), [state, shown] { state->alerts_shown.set(shown); });
    const FileResult saved =
        co_await save(state->alerts_file, json::write_text(Alerts(shown)).value(), std::move(pending));
    if (saved) co_return Changed();
    log::warn(kTarget, "Could not save desktop alert setting", {{"error", saved.error().message()}});
    co_return std::unexpected("Uyarı ayarı kaydedilemedi.");
}

}  // namespace pelisto::daemon
