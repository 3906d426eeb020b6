/*
 * Turns the causes of an engine error into text for people. EngineError::text() visits the cause
 * with TextOf, which puts a prefix before most texts and lets a link error speak for itself. A
 * VideoFault goes on to text_of(), which finds its sentence in a table by number. new_session_id()
 * hands its random source to request_id() and returns what that gives.
 */
#include "engine/media_error.h"

#include <array>

namespace pelisto::engine::media {
namespace {

// The index is the enumerator's number: StreamId is 9 and finds the tenth text. A new fault needs
// its text at the same place here.
constexpr std::array<std::string_view, 23> kVideoFaults{
    "video format exceeds protocol bounds",
    "proposal contains a revision or decoder configuration",
    "invalid H.264 sequence or picture parameter sets",
    "H.264 profile is not Baseline",
    "unsupported H.264 picture parameters",
    "SPS dimensions differ from the format",
    "video revision went backwards",
    "video format changed without a new revision",
    "first format revision must be one",
    "invalid video stream identifier",
    "video session identifier does not match",
    "video frame identifier does not match",
    "video frame revision does not match",
    "video frame header exceeds the limit",
    "malformed video frame header",
    "video frame payload size is invalid",
    "video frame payload is truncated",
    "unexpected bytes after video frame",
    "video frame is not Annex B",
    "key frame flag does not match IDR slices",
    "parameter sets differ from the active decoder configuration",
    "video stream reset",
    "video feedback exceeds the format bounds",
};
// Ties the size to the last enumerator, 22 + 1 = 23. Two texts that have changed places go
// unnoticed.
static_assert(kVideoFaults.size() == static_cast<std::size_t>(VideoFault::FeedbackRange) + 1);

// std::visit needs an overload for each alternative of Cause, or it doesn't compile.
struct TextOf {
    std::string operator()(const EngineError::Unsupported& it) const {
        return "feature is unavailable: " + std::string(it.text);
    }
    std::string operator()(const EngineError::Configuration& it) const {
        return "configuration error: " + std::string(it.text);
    }
    std::string operator()(const EngineError::Protocol& it) const {
        return "protocol error: " + std::string(it.text);
    }
    std::string operator()(const EngineError::Platform& it) const { return "platform error: " + it.text; }
    std::string operator()(const EngineError::Timeout&) const { return "operation timed out"; }
    std::string operator()(const EngineError::Link& it) const { return it.text(); }
    std::string operator()(VideoFault it) const { return std::string(text_of(it)); }
};

}  // namespace

std::string_view text_of(VideoFault fault) {
    // at() throws std::out_of_range for a number past the table, where [] would read beyond it.
    return kVideoFaults.at(static_cast<std::size_t>(fault));
}

std::string EngineError::text() const {
    return std::visit(TextOf(), cause);
}

EngineResult<std::string> new_session_id(const RandomSource& source) {
    return request_id(source);
}

}  // namespace pelisto::engine::media
