#pragma once

#include "desktop/state.h"
#include "desktop/view.h"
#include "ui-core/household_testing.h"
#include "ui/element.h"

#include <optional>
#include <string_view>
#include <utility>

#include <gtest/gtest.h>

// The application as it shows a small household, for tests of what a person sees and does.
namespace pelisto::desktop {

// A page as a person reads it, from top to bottom: [a button], {a field}, a switch as "on: " or "off: " and
// its label. What is disabled stands in round brackets.
inline std::string read(const ui::Element& element) {
    const std::string name = ui::name(element);
    const auto in = [](const char* brackets, const std::string& text) {
        return std::string(1, brackets[0]) + text + brackets[1] + "\n";
    };
    if (const auto* button = std::get_if<ui::Button>(&element.node))
        return in(button->press ? "[]" : "()", name);
    if (const auto* field = std::get_if<ui::Field>(&element.node)) {
        return in(field->typed ? "{}" : "()", name + ": " + (field->secret ? "***" : field->text));
    }
    if (const auto* toggle = std::get_if<ui::Toggle>(&element.node)) {
        const std::string line = (toggle->on ? "on: " : "off: ") + name;
        return toggle->press ? line + "\n" : in("()", line);
    }
    if (std::holds_alternative<ui::Text>(element.node)) return name + "\n";
    std::string lines;
    for (const ui::Element& child : element.children) lines += read(child);
    return lines;
}

inline ipc::DesktopSnapshot snapshot_of(const ui_core::Household& home) {
    ipc::DesktopSnapshot snapshot{.local_device = home.desk,
                                  .fleet = home.fleet,
                                  .host = home.host,
                                  .preferences = home.state.preferences};
    for (const auto& consent : home.host.pending_consents) {
        snapshot.consent_deadlines[consent.id] = home.now + std::chrono::minutes(1);
    }
    return snapshot;
}

// The first element of that key, or null.
inline const ui::Element* find(const ui::Element& element, std::string_view key) {
    if (element.key == key) return &element;
    for (const ui::Element& child : element.children) {
        if (const ui::Element* found = find(child, key)) return found;
    }
    return nullptr;
}

// What the daemon is asked to change; none if it isn't.
inline std::optional<ipc::DesktopEffect> effect_of(const Todo& todo) {
    const auto* execute = todo.job ? std::get_if<job::Execute>(&*todo.job) : nullptr;
    const auto* apply = execute ? std::get_if<ipc::desktop_command::Apply>(&execute->command) : nullptr;
    return apply ? apply->effect : std::nullopt;
}

struct OpenHousehold : ui_core::Household {
    using enum ui_core::ReleaseProfile;

    Desktop desktop;

    explicit OpenHousehold(ui_core::ReleaseProfile profile = BatteryV1)
        : Household(profile),
          desktop(Desktop::open(ui::Mode::Desktop, profile, {})) {
        desktop.fleet = Model::make(snapshot_of(*this), profile);
    }

    Todo send(ui::Message message) { return desktop.update(std::move(message), now); }
    Todo send(ui_core::Intent intent) { return send(ui::message::Intent(std::move(intent))); }

    ui::Element page() const { return pelisto::desktop::view(desktop, now); }

    // Presses the button or the switch of that name.
    Todo press(std::string_view name) {
        const ui::Element shown = page();
        const ui::Element* found = ui::by_name(shown, name);
        std::optional<ui::Message> message;
        if (found) {
            if (const auto* button = std::get_if<ui::Button>(&found->node)) message = button->press;
            if (const auto* toggle = std::get_if<ui::Toggle>(&found->node)) message = toggle->press;
        }
        if (message) return send(*message);
        ADD_FAILURE() << "nothing to press: " << name << "\n" << read(shown);
        return {};
    }

    // The daemon has done the job.
    Todo answer(const std::optional<Job>& job, ipc::HostResult<ipc::DesktopSnapshot> result) {
        if (job) return desktop.update(Answer(*job, std::move(result)), now);
        ADD_FAILURE() << "there was nothing to be done";
        return {};
    }
    Todo answer(const std::optional<Job>& job) { return answer(job, snapshot_of(*this)); }
    Todo fail(const std::optional<Job>& job, std::string why) {
        return answer(job, std::unexpected(ipc::HostError(ipc::HostError::Service, std::move(why))));
    }
};

}  // namespace pelisto::desktop
