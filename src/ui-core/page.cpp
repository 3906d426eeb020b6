/*
 * Describes to the JSON layer the one field of a feature page.
 */
#include "ui-core/page.h"

#include "base/json.h"

namespace pelisto::ui_core::page {

constinit const json::Record Feature::json_table{"Feature", {json::field<&Feature::feature>("feature")}};

}  // namespace pelisto::ui_core::page
