/*
 * Words each kind of error; only Invalid reads broken_rule_, which the constructor that sets this
 * kind fills.
 */
#include "ui-core/ui_error.h"

namespace pelisto::ui_core {

std::string UiError::text() const {
    switch (kind_) {
        case Unavailable: return "The requested control is unavailable";
        case Invalid: return "Invalid fleet or capability: " + broken_rule_->text();
        case Persist: return "Could not persist UI preferences";
    }
}

}  // namespace pelisto::ui_core
