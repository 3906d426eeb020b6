/*
 * Turns one line from a client into a typed Request. The line is first parsed into a JSON tree,
 * the older spelling of one operation is replaced there, and the tree is then read as the variant
 * whose tag is `op`. The tables list the keys of those requests that carry data; the others are
 * empty structs and need no table. No field here is defaulted, so a request that lacks one is
 * refused.
 */
#include "ipc/request.h"

namespace pelisto::ipc {

using json::field;

namespace request {

constinit const json::Record ViewerFrame::json_table{"ViewerFrame",
                                                     {
                                                         field<&ViewerFrame::id>("id"),
                                                         field<&ViewerFrame::after>("after"),
                                                     }};
// The events stay plain JSON here: an array such as [1] is accepted, and whoever handles them has
// to check their content.
constinit const json::Record ViewerInput::json_table{"ViewerInput",
                                                     {
                                                         field<&ViewerInput::id>("id"),
                                                         field<&ViewerInput::events>("events"),
                                                     }};
constinit const json::Record ViewerRelease::json_table{"ViewerRelease", {field<&ViewerRelease::id>("id")}};
// Only the presence of `command` is checked at this point. A malformed command still gives a valid
// Request and fails later, when it is read as an ipc::DesktopCommand.
constinit const json::Record DesktopCommand::json_table{"DesktopCommand",
                                                        {field<&DesktopCommand::command>("command")}};
constinit const json::Record DeviceAction::json_table{"DeviceAction",
                                                      {
                                                          field<&DeviceAction::device>("device"),
                                                          field<&DeviceAction::action>("action"),
                                                      }};
constinit const json::Record SshProxy::json_table{"SshProxy", {field<&SshProxy::peer>("peer")}};
// `remember` has to be sent even when it is false, since the default in the struct does not stand
// in for a missing key.
constinit const json::Record AnswerConsent::json_table{"AnswerConsent",
                                                       {
                                                           field<&AnswerConsent::id>("id"),
                                                           field<&AnswerConsent::allow>("allow"),
                                                           field<&AnswerConsent::remember>("remember"),
                                                       }};
constinit const json::Record SetModule::json_table{"SetModule",
                                                   {
                                                       field<&SetModule::module>("module"),
                                                       field<&SetModule::enabled>("enabled"),
                                                   }};
constinit const json::Record SetCapability::json_table{"SetCapability",
                                                       {
                                                           field<&SetCapability::node>("node"),
                                                           field<&SetCapability::capability>("capability"),
                                                           field<&SetCapability::enabled>("enabled"),
                                                       }};

}  // namespace request

json::Result<Request> read_request(std::string_view line) {
    auto tree = json::read_text<json::Value>(line);
    // Text that is not valid JSON ends here, with the position of the syntax error.
    if (!tree) return failure(tree);
    // Anything but an object skips the renaming and goes on to read_tree, which names the type it
    // found, as for the bare string "show".
    if (auto* members = tree->as<json::Value::Object>()) {
        for (json::Value::Member& member : *members) {
            // Only members of the outermost object are looked at, so an `op` inside a command or
            // an event keeps its value. The change has to come before read_tree, because the union
            // knows "subscribe" but not "watch". Written again, such a request says "subscribe".
            if (member.key == "op" && member.value == "watch") member.value = "subscribe";  // its other name
        }
    }
    return json::read_tree<Request>(*tree);
}

}  // namespace pelisto::ipc
