/*
 * Maps the preferences to JSON, with each field marked as defaulted so that a file may leave it
 * out.
 */
#include "ui-core/preferences.h"

#include "base/json.h"

namespace pelisto::ui_core {

using json::field;

// Fields are written in this order, and an array is read in it.
constinit const json::Record Preferences::json_table{
    "Preferences",
    {
        field<&Preferences::modules>("modules", json::defaulted),
        field<&Preferences::toggles>("toggles", json::defaulted),
        field<&Preferences::setup_completed>("setup_completed", json::defaulted),
        field<&Preferences::setup_cursor>("setup_cursor", json::defaulted),
    }};

}  // namespace pelisto::ui_core
