#pragma once

#include "ipc/feature_screen.h"
#include "ipc/state_document.h"

#include <map>
#include <string>

// The screens that the desktop application draws as they are told here. An action comes back as a command
// with its id, which desktop_commands.cpp knows.
namespace pelisto::daemon {

struct Facts;

// For an account that is there.
ipc::FeatureScreen settings_screen(const Facts& facts);

ipc::FeatureScreen diagnostics_screen(const std::map<std::string, ipc::FeatureStatus>& features);

}  // namespace pelisto::daemon
