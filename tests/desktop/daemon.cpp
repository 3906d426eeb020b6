/*
 * Plays the daemon for one snapshot held in memory. Commands from the desktop are parsed, their
 * effect is carried out on snapshot_, and the result goes both to the caller and, through publish,
 * to the readers of state_.
 */
#include "tests/desktop/daemon.h"

#include <algorithm>
#include <utility>

namespace pelisto::made_up {

Daemon::Daemon(ipc::DesktopSnapshot snapshot) : snapshot_(std::move(snapshot)) {
    publish();
}

void Daemon::publish() {
    state_.set({.status = ipc::FleetStatus::Ready, .desktop = snapshot_});
}

async::Task<ipc::CommandResult<void>> Daemon::execute(ipc::Request) {
    co_return std::unexpected("Bu cihaz filosu uydurmadır.");
}

async::Task<ipc::CommandResult<ipc::DesktopSnapshot>> Daemon::desktop_command(json::Value command) {
    const auto wanted = json::read_tree<ipc::DesktopCommand>(command);
    if (!wanted) co_return std::unexpected(wanted.error().text());
    const auto* apply = std::get_if<ipc::desktop_command::Apply>(&*wanted);
    // Effects other than renaming and arranging land in the empty overload and change nothing, yet
    // the snapshot is still published and returned.
    if (apply && apply->effect)
        std::visit([this](const auto& effect) { this->carry_out(effect); }, *apply->effect);
    publish();
    co_return snapshot_;
}

void Daemon::carry_out(const ui_core::effect::RenameDevice& rename) {
    const auto found = std::ranges::find(snapshot_.fleet.devices, rename.device, &model::DeviceRecord::id);
    // A device that is not in the fleet is passed over without an error.
    if (found != snapshot_.fleet.devices.end()) found->fields.custom_name = rename.name;
}

void Daemon::carry_out(const ui_core::effect::ChangeArrangement& change) {
    for (const model::ArrangementOp& op : change.ops) {
        // Stops at the first operation that does not apply; those before it stay in force.
        if (!snapshot_.fleet.arrangement.apply(op)) return;
    }
}

async::Task<ipc::CommandResult<std::unique_ptr<ipc::SshStream>>> Daemon::open_ssh(model::DeviceId) {
    co_return std::unexpected("No active account");
}

}  // namespace pelisto::made_up
