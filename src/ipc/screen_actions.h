#pragma once

#include <string_view>

// The actions that the daemon offers on its screens, by their ids. After one that ends with a colon comes
// what it is meant for: a device, a session, or the value that a switch shall have.
namespace pelisto::ipc::screen_action {

inline constexpr std::string_view kRefresh = "refresh";
inline constexpr std::string_view kStopTerminal = "terminal-stop:";
inline constexpr std::string_view kRevokePeer = "revoke-peer:";
inline constexpr std::string_view kClearOfflineAccount = "clear-offline-account";
inline constexpr std::string_view kPrivacyPolicy = "privacy-policy";
inline constexpr std::string_view kSettingsSync = "settings-sync:";
inline constexpr std::string_view kBatteryAlerts = "battery-alerts:";
inline constexpr std::string_view kSignOut = "sign-out";
inline constexpr std::string_view kDeleteAccount = "delete-account";

}  // namespace pelisto::ipc::screen_action
