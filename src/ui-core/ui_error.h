#pragma once

#include "model/validation_error.h"

#include <cstdint>
#include <optional>
#include <string>

namespace pelisto::ui_core {

// Why a screen cannot be built, or why what a person asked for is not done. Its text may be shown.
class UiError {
public:
    enum Kind : std::uint8_t {
        Unavailable,  // it is not on offer now
        Invalid,      // it breaks a rule of the model, or the fleet does
        Persist       // the changed preferences could not be saved, which is up to the caller
    };

    constexpr UiError(model::ValidationError broken_rule) : kind_(Invalid), broken_rule_(broken_rule) {}
    static constexpr UiError unavailable() { return UiError(Unavailable); }
    static constexpr UiError persist() { return UiError(Persist); }

    constexpr Kind kind() const { return kind_; }
    std::string text() const;

    friend constexpr bool operator==(const UiError&, const UiError&) = default;

private:
    constexpr explicit UiError(Kind kind) : kind_(kind) {}

    Kind kind_;
    std::optional<model::ValidationError> broken_rule_;  // of Invalid
};

}  // namespace pelisto::ui_core
