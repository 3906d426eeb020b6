#pragma once

#include "base/names.h"

#include <optional>
#include <string>
#include <vector>

// Screens that the daemon describes and the desktop application only draws: texts, and actions that come back
// as a command with their id.
namespace pelisto::ipc {

struct ActionInput {
    std::string id;
    std::string label;
    bool secret = false;  // not shown while it is typed
    bool required = false;

    bool operator==(const ActionInput&) const = default;
    static const json::Record json_table;
};

// A button. If it has inputs, they are asked for first.
struct FeatureAction {
    std::string id;
    std::string label;
    std::vector<ActionInput> inputs;

    bool operator==(const FeatureAction&) const = default;
    static const json::Record json_table;
};

struct FeatureRow {
    std::string title;
    std::optional<std::string> detail;
    std::vector<FeatureAction> actions;

    bool operator==(const FeatureRow&) const = default;
    static const json::Record json_table;
};

struct FeatureSection {
    std::string title;
    std::vector<FeatureRow> rows;
    std::vector<FeatureAction> actions;

    bool operator==(const FeatureSection&) const = default;
    static const json::Record json_table;
};

struct FeatureScreen {
    std::vector<FeatureSection> sections;
    std::optional<std::string> status;  // of the whole screen

    bool operator==(const FeatureScreen&) const = default;
    static const json::Record json_table;
};

// Tells the person that another device is using this one.
struct PrivacyNotice {
    std::string text;
    std::optional<FeatureAction> stop;

    bool operator==(const PrivacyNotice&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ipc
