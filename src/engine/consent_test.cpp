/*
 * Holds the JSON of a pending question to exact texts, with the question's fields and its expiry
 * side by side.
 */
#include "engine/consent.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::engine {
namespace {

TEST(PendingQuestion, StandsInTheStateDocumentWithItsExpiry) {
    // The first id is 2^64 - 1, which a double can't hold exactly; the second time has a fraction
    // of a second.
    for (
        const std::string_view text :
        {R"({"id":18446744073709551615,"peer":"0123456789abcdef0123456789abcdef","peerName":"Masa","feature":"terminal","subject":"Terminal aç","expiresAt":"2026-01-02T03:04:05Z"})",
         R"({"id":1,"peer":"0123456789abcdef0123456789abcdef","peerName":"","feature":"","subject":"","expiresAt":"2026-01-02T03:04:05.600Z"})"}) {
        json::text<PendingQuestion>(text, text);
    }
}

}  // namespace
}  // namespace pelisto::engine
