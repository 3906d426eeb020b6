#include "ipc/request.h"

namespace pelisto::ipc {

using json::field;

namespace request {

constinit const json::Record ViewerFrame::json_table{"ViewerFrame",
                                                     {
                                                         field<&ViewerFrame::id>("id"),
                                                         field<&ViewerFrame::after>("after"),
                                                     }};
constinit const json::Record ViewerInput::json_table{"ViewerInput",
                                                     {
                                                         field<&ViewerInput::id>("id"),
                                                         field<&ViewerInput::events>("events"),
                                                     }};
constinit const json::Record ViewerRelease::json_table{"ViewerRelease", {field<&ViewerRelease::id>("id")}};
constinit const json::Record DesktopCommand::json_table{"DesktopCommand",
                                                        {field<&DesktopCommand::command>("command")}};
constinit const json::Record DeviceAction::json_table{"DeviceAction",
                                                      {
                                                          field<&DeviceAction::device>("device"),
                                                          field<&DeviceAction::action>("action"),
                                                      }};
constinit const json::Record SshProxy::json_table{"SshProxy", {field<&SshProxy::peer>("peer")}};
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

namespace {

struct Named {
    std::string op;
    static const json::Record json_table;
};
constinit const json::Record Named::json_table{"Named", {field<&Named::op>("op")}};

}  // namespace

json::Result<Request> read_request(std::string_view line) {
    auto request = json::read_text<Request>(line);
    if (request) return request;
    const auto named = json::read_text<Named>(line);
    if (named && named->op == "watch") return request::Subscribe();  // its other name
    return request;
}

}  // namespace pelisto::ipc
