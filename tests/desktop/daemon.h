#pragma once

#include "async/watch.h"
#include "ipc/commands.h"
#include "ipc/state_document.h"

namespace pelisto::made_up {

// Answers as the daemon does, for a fleet that exists nowhere. People may rename its devices and
// arrange them.
class Daemon final : public ipc::Commands {
public:
    explicit Daemon(ipc::DesktopSnapshot snapshot);

    async::WatchReader<ipc::StateDocument> state() const { return state_.subscribe(); }

    async::Task<ipc::CommandResult<void>> execute(ipc::Request request) override;
    async::Task<ipc::CommandResult<ipc::DesktopSnapshot>> desktop_command(json::Value command) override;
    async::Task<ipc::CommandResult<std::unique_ptr<ipc::SshStream>>> open_ssh(model::DeviceId peer) override;

private:
    void publish();
    void carry_out(const ui_core::effect::RenameDevice& rename);
    void carry_out(const ui_core::effect::ChangeArrangement& change);
    static void carry_out(const auto&) {}

    ipc::DesktopSnapshot snapshot_;
    async::Watch<ipc::StateDocument> state_;
};

}  // namespace pelisto::made_up
