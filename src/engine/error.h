#pragma once

#include "base/random.h"
#include "base/result.h"
#include "cloud/failure.h"
#include "link/error.h"

#include <string>
#include <string_view>
#include <variant>

namespace pelisto::engine {

// Why an engine or a feature ended. Its kind decides what becomes of a feature: two kinds don't pass by
// waiting and end it, the others start it again. People see the text.
//
//     return std::unexpected(EngineError::Temporary("desktop IPC unavailable"));
struct EngineError {
    // What this installation can't do: something is missing, or set up wrongly.
    struct LocalSetup {
        consteval explicit LocalSetup(const char* its_text) : text(its_text) {}
        std::string_view text;  // of the program, so that nothing from outside gets in; so below
        bool operator==(const LocalSetup&) const = default;
    };
    // This device was thrown out of the fleet.
    struct LocalIdentityRevoked {
        bool operator==(const LocalIdentityRevoked&) const = default;
    };
    struct Temporary {
        consteval explicit Temporary(const char* its_text) : text(its_text) {}
        std::string_view text;
        bool operator==(const Temporary&) const = default;
    };
    using Cloud = cloud::CloudFailure;
    using Link = link::LinkError;
    using Cause = std::variant<LocalSetup, LocalIdentityRevoked, Temporary, Cloud, Link>;

    template <class T>
        requires std::constructible_from<Cause, T>
    EngineError(T its_cause) : cause(std::move(its_cause)) {}
    EngineError(RandomError) : EngineError(Temporary("OS random source unavailable")) {}

    bool is_permanent() const;
    std::string text() const;

    bool operator==(const EngineError&) const = default;

    Cause cause;
};

template <class T>
using EngineResult = Result<T, EngineError>;

}  // namespace pelisto::engine
