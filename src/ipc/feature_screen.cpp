/*
 * Gives the screens their JSON form, from a whole screen through its sections and rows down to
 * actions and their inputs. Lists and flags may be missing when read and then count as empty or
 * false, so a sender can leave out what a screen does not use. Ids, labels and titles have no such
 * fallback: without one of them the reading fails.
 */
#include "ipc/feature_screen.h"

#include "base/json.h"

namespace pelisto::ipc {

using json::defaulted;
using json::field;

// With neither flag given, an input is read as not secret and not required.
constinit const json::Record ActionInput::json_table{"ActionInput",
                                                     {
                                                         field<&ActionInput::id>("id"),
                                                         field<&ActionInput::label>("label"),
                                                         field<&ActionInput::secret>("secret", defaulted),
                                                         field<&ActionInput::required>("required", defaulted),
                                                     }};
constinit const json::Record FeatureAction::json_table{"FeatureAction",
                                                       {
                                                           field<&FeatureAction::id>("id"),
                                                           field<&FeatureAction::label>("label"),
                                                           field<&FeatureAction::inputs>("inputs", defaulted),
                                                       }};
// The detail needs no mark, since it is optional by its type: it may be missing, and an empty one
// is written as null.
constinit const json::Record FeatureRow::json_table{"FeatureRow",
                                                    {
                                                        field<&FeatureRow::title>("title"),
                                                        field<&FeatureRow::detail>("detail"),
                                                        field<&FeatureRow::actions>("actions", defaulted),
                                                    }};
// A section has actions of its own beside those of its rows, so a search for an action id has to
// cover both.
constinit const json::Record FeatureSection::json_table{
    "FeatureSection",
    {
        field<&FeatureSection::title>("title"),
        field<&FeatureSection::rows>("rows", defaulted),
        field<&FeatureSection::actions>("actions", defaulted),
    }};
// Even {} is a valid screen, with no sections and no status.
constinit const json::Record FeatureScreen::json_table{
    "FeatureScreen",
    {
        field<&FeatureScreen::sections>("sections", defaulted),
        field<&FeatureScreen::status>("status"),
    }};
// A notice without stop is valid and offers no action; the text must be there.
constinit const json::Record PrivacyNotice::json_table{"PrivacyNotice",
                                                       {
                                                           field<&PrivacyNotice::text>("text"),
                                                           field<&PrivacyNotice::stop>("stop"),
                                                       }};

}  // namespace pelisto::ipc
