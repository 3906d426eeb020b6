#include "engine/error.h"

#include <gtest/gtest.h>

namespace pelisto::engine {
namespace {

TEST(EngineError, SaysWhatFailedAndWhetherWaitingHelps) {
    struct Case {
        EngineError error;
        std::string_view text;
        bool is_permanent;
    };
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
        EXPECT_EQ(error.is_permanent(), is_permanent) << text;
    }
}

TEST(RequestId, IsAnOpaqueIdOrAFailure) {
    EXPECT_TRUE(is_opaque_id(request_id().value()));
    EXPECT_NE(request_id(), request_id());
    EXPECT_EQ(request_id([](auto) { return false; }).error(),
              EngineError::Temporary("OS random source unavailable"));
    for (const std::string_view bad :
         {"0123456789abcdef0123456789abcde", "0123456789abcdef0123456789abcdef0",
          "0123456789ABCDEF0123456789ABCDEF", "0123456789abcdeg0123456789abcdef"})
        EXPECT_FALSE(is_opaque_id(bad)) << bad;
}

TEST(TruncateUtf8, SplitsNoCharacter) {
    const std::string text = "aş€😀";  // of 1, 2, 3 and 4 bytes
    const std::size_t lengths[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 10};
    for (std::size_t limit = 0; limit < std::size(lengths); ++limit)
        EXPECT_EQ(truncate_utf8(text, limit), text.substr(0, lengths[limit])) << limit;
}

}  // namespace
}  // namespace pelisto::engine
