#pragma once

#include "desktop/appearance.h"
#include "ipc/client.h"
#include "ipc/desktop_command.h"
#include "ipc/desktop_snapshot.h"
#include "model/ids.h"

#include <cstdint>
#include <variant>

// What takes its time and so is not done on the window's thread. The state of the application says what is to
// be done (Desktop::update), the host does it (host.h), and the state gets the answer.
namespace pelisto::desktop {

namespace job {

// The generations tell an answer that has been overtaken from the one that is waited for.
struct LoadSnapshot {
    std::uint64_t generation = 0;
    bool starts_daemon = false;  // if none runs

    bool operator==(const LoadSnapshot&) const = default;
};
struct Execute {
    ipc::DesktopCommand command;

    bool operator==(const Execute&) const = default;
};
struct SignIn {
    bool operator==(const SignIn&) const = default;
};
struct LoadHistory {
    model::SourceId source;
    std::uint64_t generation = 0;

    bool operator==(const LoadHistory&) const = default;
};
struct SaveAppearance {
    Appearance appearance;

    bool operator==(const SaveAppearance&) const = default;
};

}  // namespace job

using Job = std::variant<job::LoadSnapshot, job::Execute, job::SignIn, job::LoadHistory, job::SaveAppearance>;

struct Answer {
    Job job;
    ipc::HostResult<ipc::DesktopSnapshot> result;  // an empty snapshot where the job brings none
};

}  // namespace pelisto::desktop
