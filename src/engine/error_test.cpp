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

TEST(EngineError, TakesAMissingRandomSourceForPassing) {
    EXPECT_EQ(EngineError(RandomError()), EngineError::Temporary("OS random source unavailable"));
}

}  // namespace
}  // namespace pelisto::engine
