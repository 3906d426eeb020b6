#pragma once

#include "base/random.h"
#include "base/result.h"
#include "link/error.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>
#include <variant>

namespace pelisto::v1 {
enum FolderError : int;  // <pelisto/v1/folder.pb.h>
}

// What terminals and folders of other devices have in common.
namespace pelisto::engine::files {

// Why one of them failed. Whoever asked for it sees the text.
struct EngineError {
    struct Configuration {
        consteval explicit Configuration(const char* its_text) : text(its_text) {}
        std::string_view text;  // of the program, so that nothing from outside gets in; so below
        bool operator==(const Configuration&) const = default;
    };
    // A rule was broken, by the peer or on this side.
    struct Protocol {
        consteval explicit Protocol(const char* its_text) : text(its_text) {}
        std::string_view text;
        bool operator==(const Protocol&) const = default;
    };
    struct Denied {
        bool operator==(const Denied&) const = default;
    };
    struct Timeout {
        bool operator==(const Timeout&) const = default;
    };
    struct Random {
        bool operator==(const Random&) const = default;
    };
    using Link = link::LinkError;
    using Io = std::error_code;
    using Cause = std::variant<Configuration, Protocol, Denied, Timeout, Random, Link, Io>;

    template <class T>
        requires std::constructible_from<Cause, T>
    EngineError(T its_cause) : cause(std::move(its_cause)) {}
    EngineError(RandomError) : EngineError(Random()) {}

    std::string text() const;

    bool operator==(const EngineError&) const = default;

    Cause cause;
};

template <class T>
using EngineResult = Result<T, EngineError>;

// Names a terminal session or a mounted folder. What a peer sends is checked with is_opaque_id.
EngineResult<std::string> random_id(const RandomSource& source = system_random);

// What a peer's answer says of a folder: a code that nobody knows is a ProtocolError. Cancelled is an
// IoError: here it means that whoever asked has gone, and needs no answer.
Result<void, v1::FolderError> checked(std::int32_t code);

}  // namespace pelisto::engine::files
