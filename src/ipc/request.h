#pragma once

#include "base/json.h"
#include "model/capability.h"
#include "model/ids.h"
#include "model/modules.h"
#include "ui-core/device_action.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

// What other programs on this machine ask of the daemon: one JSON object on one line, then its answer, then
// the connection ends.
namespace pelisto::ipc {

namespace request {

// The state document, once.
struct Snapshot {};

// The state document now and after each change, until the client leaves.
struct Subscribe {};

// The picture of a viewer that came after the one with this number.
struct ViewerFrame {
    std::string id;
    std::uint64_t after = 0;
    static const json::Record json_table;
};
struct ViewerInput {
    std::string id;
    json::Value events;
    static const json::Record json_table;
};
struct ViewerRelease {
    std::string id;
    static const json::Record json_table;
};

// The desktop application's main window, and its small one.
struct Show {};
struct ToggleSyncManager {};

struct GoogleSignIn {};

// Holds a DesktopCommand, which whoever answers reads: to them a malformed one is a refusal like others.
struct DesktopCommand {
    json::Value command;
    static const json::Record json_table;
};

struct LockAll {};

struct DeviceAction {
    model::DeviceId device;
    ui_core::DeviceAction action{};
    static const json::Record json_table;
};

// After the answer, the connection carries the bytes of a secure shell.
struct SshProxy {
    model::DeviceId peer;
    static const json::Record json_table;
};

struct AnswerConsent {
    std::uint64_t id = 0;
    bool allow = false;
    bool remember = false;
    static const json::Record json_table;
};

struct SetModule {
    model::SyncFeatureModule module{};
    bool enabled = false;
    static const json::Record json_table;
};

struct SetCapability {
    model::GraphNodeId node;
    model::Capability capability;
    bool enabled = false;
    static const json::Record json_table;
};

}  // namespace request

using Request =
    std::variant<request::Snapshot, request::ViewerFrame, request::ViewerInput, request::ViewerRelease,
                 request::Subscribe, request::Show, request::GoogleSignIn, request::ToggleSyncManager,
                 request::DesktopCommand, request::LockAll, request::DeviceAction, request::SshProxy,
                 request::AnswerConsent, request::SetModule, request::SetCapability>;

namespace request {
constexpr auto json_union(const Request*) {
    return json::tagged("Request", "op", "snapshot", "viewer_frame", "viewer_input", "viewer_release",
                        "subscribe", "show", "google_sign_in", "toggle_sync_manager", "desktop_command",
                        "lock_all", "device_action", "ssh_proxy", "answer_consent", "set_module",
                        "set_capability");
}
}  // namespace request

// One line as a client has sent it.
json::Result<Request> read_request(std::string_view line);

}  // namespace pelisto::ipc
