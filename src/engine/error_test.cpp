/*
 * Checks the errors of the fleet engine and, beside them, those of the files and media engines:
 * their texts, which of them are permanent, and what becomes of a failed random source or an
 * unknown code. The texts are compared word for word because people see them.
 */
#include "engine/error.h"

#include "engine/files_error.h"
#include "engine/media_error.h"

#include <gtest/gtest.h>
#include <pelisto/v1/folder.pb.h>

namespace pelisto::engine {
namespace {

TEST(EngineError, SaysWhatFailedAndWhetherWaitingHelps) {
    struct Case {
        EngineError error;
        std::string_view text;
        bool is_permanent;
    };
    // A braced list has one element type, so each entry is spelled out as a Case.
    for (const auto& [error, text, is_permanent] : {
             Case{EngineError::LocalSetup("desktop.json is invalid"), "Local setup: desktop.json is invalid",
                  true},
             Case{EngineError::LocalIdentityRevoked(), "Local identity was revoked", true},
             Case{EngineError::Temporary("desktop IPC unavailable"),
                  "Temporary failure: desktop IPC unavailable", false},
             Case{cloud::CloudFailure(cloud::CloudFailure::CredentialStorage), "Credential storage failed",
                  false},
             Case{EngineError::Link(EngineError::Link::Closed), "Link: Endpoint or link is closed", false},
         }) {
        EXPECT_EQ(error.text(), text);
        // The cases share this line, so the text tells which one failed.
        EXPECT_EQ(error.is_permanent(), is_permanent) << text;
    }
}

TEST(EngineError, TakesAMissingRandomSourceForPassing) {
    // The conversion makes it a Temporary, so that a feature is started again and not ended.
    EXPECT_EQ(EngineError(RandomError()), EngineError::Temporary("OS random source unavailable"));
}

// Those who asked for a terminal, a folder or a picture see these as they are.
TEST(EngineError, OfOtherEnginesHasTextsOfItsOwn) {
    using Files = files::EngineError;
    // Unlike in the fleet engine's errors, a link's text has no "Link: " before it, and a
    // RandomError becomes a kind of its own with other words.
    for (const auto& [error, text] : {
             // Only the first pair names its type. The list takes it from there and the others
             // convert to it, which also tries the implicit constructors for RandomError and
             // std::error_code.
             std::pair<Files, std::string_view>{Files::Protocol("Terminal route closed"),
                                                "Terminal route closed"},
             {Files::Denied(), "Request denied"},
             {Files::Timeout(), "Operation timed out"},
             {RandomError(), "Secure randomness unavailable"},
             {Files::Link(Files::Link::Closed), "Endpoint or link is closed"},
             {std::make_error_code(std::errc::broken_pipe), "Broken pipe"},
         }) {
        EXPECT_EQ(error.text(), text);
    }
    using Media = media::EngineError;
    for (const auto& [error, text] : {
             std::pair<Media, std::string_view>{Media::Unsupported("camera"),
                                                "feature is unavailable: camera"},
             {Media::Platform("no device"), "platform error: no device"},
             {media::VideoFault::StreamId, "invalid video stream identifier"},
             {media::VideoFault::FeedbackRange, "video feedback exceeds the format bounds"},
         }) {
        EXPECT_EQ(error.text(), text);
    }
}

TEST(EngineError, KeepsIdentifiersFromBeingGuessed) {
    // Reports failure and leaves the buffer as it was. Both engines must then give an error, not
    // an identifier made of bytes that nobody filled.
    const RandomSource silent = [](std::span<std::uint8_t>) { return false; };
    EXPECT_EQ(files::random_id(silent).error(), files::EngineError::Random());
    EXPECT_FALSE(media::new_session_id(silent));
    // Without an argument the system's source is used, and the result has to pass the check that
    // is meant for identifiers from peers.
    EXPECT_TRUE(is_opaque_id(files::random_id().value()));
    EXPECT_TRUE(is_opaque_id(media::new_session_id().value()));
}

TEST(EngineError, TakesUnknownFolderCodesForAFaultOfThePeer) {
    EXPECT_TRUE(files::checked(0));
    // One of the two is IoError itself, the other Cancelled, which checked() turns into it.
    for (const int code : {19, 22}) EXPECT_EQ(files::checked(code).error(), v1::FolderError::IoError);
    // The code comes as a signed number, so a negative one must be caught as well.
    for (const int code : {23, -1}) EXPECT_EQ(files::checked(code).error(), v1::FolderError::ProtocolError);
}

}  // namespace
}  // namespace pelisto::engine
