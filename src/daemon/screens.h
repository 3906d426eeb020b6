#pragma once

#include "ipc/feature_screen.h"
#include "ipc/state_document.h"
#include "terminal/terminal_admin.h"

#include <map>
#include <string>
#include <vector>

// The screens that the desktop application draws as they are told here. An action comes back as a command
// with its id, which desktop_commands.cpp knows.
namespace pelisto::daemon {

struct Facts;

// For an account that is there.
ipc::FeatureScreen settings_screen(const Facts& facts);

// The terminals that others have here, and those of them that are in use, which people are to notice wherever
// they are.
ipc::FeatureScreen terminal_screen(const terminal::LocalTerminals& terminals);
std::vector<ipc::PrivacyNotice> privacy_notices(const terminal::LocalTerminals& terminals);

ipc::FeatureScreen diagnostics_screen(const std::map<std::string, ipc::FeatureStatus>& features);

}  // namespace pelisto::daemon
