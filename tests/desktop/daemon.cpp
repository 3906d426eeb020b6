#include "tests/desktop/daemon.h"

#include <algorithm>
#include <utility>

namespace pelisto::made_up {

Daemon::Daemon(ipc::DesktopSnapshot snapshot) : snapshot_(std::move(snapshot)) {
    publish();
}

void Daemon::publish() {
    json::Value document;
    document["desktop"] = json::write_tree(snapshot_).value();
    state_.set(std::move(document));
}

async::Task<ipc::CommandResult<void>> Daemon::execute(ipc::Request) {
    co_return std::unexpected("Bu cihaz filosu uydurmadır.");
}

async::Task<ipc::CommandResult<json::Value>> Daemon::desktop_command(json::Value command) {
    const auto wanted = json::read_tree<ipc::DesktopCommand>(command);
    if (!wanted) co_return std::unexpected(wanted.error().text());
    const auto* apply = std::get_if<ipc::desktop_command::Apply>(&*wanted);
    const auto* rename =
        apply && apply->effect ? std::get_if<ui_core::effect::RenameDevice>(&*apply->effect) : nullptr;
    if (rename) {
        auto& devices = snapshot_.fleet.devices;
        const auto found = std::ranges::find(devices, rename->device, &model::DeviceRecord::id);
        if (found != devices.end()) found->fields.custom_name = rename->name;
        publish();
    }
    co_return *state_.get().find("desktop");
}

async::Task<ipc::CommandResult<std::unique_ptr<ipc::SshStream>>> Daemon::open_ssh(model::DeviceId) {
    co_return std::unexpected("No active account");
}

}  // namespace pelisto::made_up
