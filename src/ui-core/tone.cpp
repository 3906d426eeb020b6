/*
 * Lists the members of Tone that go into JSON, with the key of each. A member added to Tone is
 * written only once it has a field here, though operator== compares it at once.
 */
#include "ui-core/tone.h"

#include "base/json.h"

namespace pelisto::ui_core {

using json::field;

constinit const json::Record Tone::json_table{"Tone",
                                              {
                                                  field<&Tone::container>("container"),
                                                  field<&Tone::tint>("tint"),
                                                  field<&Tone::tint_alpha>("tint_alpha"),
                                                  field<&Tone::content>("content"),
                                                  field<&Tone::accent>("accent"),
                                              }};

}  // namespace pelisto::ui_core
