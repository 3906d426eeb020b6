#pragma once

#include "async/async.h"
#include "ui-core/preferences.h"
#include "ui-core/release_profile.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

namespace pelisto::daemon {

// What the person has chosen on this machine: "preferences.json", and beside it "alerts.json" with the switch
// for battery alerts. What holds here is what the files say: a change counts once the disk has it, also if
// whoever asked for it has gone meanwhile.
class Settings {
public:
    using Changed = Result<void, std::string>;  // or a text for people

    // Those of a new installation where there is no such file, or none that can be read.
    Settings(std::filesystem::path preferences_file, ui_core::ReleaseProfile profile);

    async::WatchReader<ui_core::Preferences> preferences() const { return state_->preferences.subscribe(); }
    async::WatchReader<bool> alerts_shown() const { return state_->alerts_shown.subscribe(); }

    // Makes the next preferences out of those that hold, or says why not. One change follows the other, so
    // the function sees what the one before has left. Preferences that the release doesn't offer are refused.
    using Change = std::function<Result<ui_core::Preferences, std::string>(const ui_core::Preferences& now)>;
    async::Task<Changed> change_preferences(Change change);

    async::Task<Changed> show_alerts(bool shown);

private:
    struct State {
        State(std::filesystem::path its_preferences_file, ui_core::ReleaseProfile its_profile);

        std::filesystem::path preferences_file;
        std::filesystem::path alerts_file;
        ui_core::ReleaseProfile profile;
        async::Watch<ui_core::Preferences> preferences;
        async::Watch<bool> alerts_shown;
        async::Mutex changing;
    };

    std::shared_ptr<State> state_;
};

}  // namespace pelisto::daemon
