#pragma once

#include "base/random.h"
#include "base/result.h"
#include "link/error.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

// What camera, sound and screen have in common.
namespace pelisto::engine::media {

// Which rule a video stream broke. It is H.264 in Annex B form, Baseline profile. A format has a revision,
// which begins with one and grows with each change; each frame names its session, stream and revision.
enum class VideoFault : std::uint8_t {
    FormatRange,
    FormatProposal,
    ConfigInvalid,
    ProfileUnsupported,
    PpsUnsupported,
    SizeMismatch,
    RevisionBackwards,
    RevisionChanged,
    RevisionFirst,
    StreamId,
    SessionMismatch,
    FrameIdMismatch,
    RevisionMismatch,
    HeaderTooLarge,
    HeaderMalformed,
    PayloadSize,
    PayloadTruncated,
    PayloadExtra,
    NotAnnexB,
    KeyFrameMismatch,
    ParameterSetsChanged,
    StreamReset,
    FeedbackRange
};

std::string_view text_of(VideoFault fault);

// Why one of them failed, as people see it.
struct EngineError {
    struct Unsupported {
        consteval explicit Unsupported(const char* its_text) : text(its_text) {}
        std::string_view text;  // of the program, so that nothing from outside gets in; so below
        bool operator==(const Unsupported&) const = default;
    };
    struct Configuration {
        consteval explicit Configuration(const char* its_text) : text(its_text) {}
        std::string_view text;
        bool operator==(const Configuration&) const = default;
    };
    struct Protocol {
        consteval explicit Protocol(const char* its_text) : text(its_text) {}
        std::string_view text;
        bool operator==(const Protocol&) const = default;
    };
    struct Platform {
        std::string text;  // in the system's words
        bool operator==(const Platform&) const = default;
    };
    struct Timeout {
        bool operator==(const Timeout&) const = default;
    };
    using Link = link::LinkError;
    using Cause = std::variant<Unsupported, Configuration, Protocol, Platform, Timeout, Link, VideoFault>;

    template <class T>
        requires std::constructible_from<Cause, T>
    EngineError(T its_cause) : cause(std::move(its_cause)) {}
    EngineError(RandomError error) : EngineError(Platform(std::string(error.text()))) {}

    std::string text() const;

    bool operator==(const EngineError&) const = default;

    Cause cause;
};

template <class T>
using EngineResult = Result<T, EngineError>;

// Fails rather than give a name that somebody could guess.
EngineResult<std::string> new_session_id(const RandomSource& source = system_random);

}  // namespace pelisto::engine::media
