/*
 * Sends hand-made responses through checked() and then read_json(), and compares the value or the
 * failure that comes out.
 */
#include "cloud/http.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

using Texts = std::vector<std::string>;

CloudResult<Texts> read(HttpResponse response) {
    const auto good = checked(std::move(response), ErrorForm::DocumentStore);
    return good ? read_json<Texts>(*good) : std::unexpected(good.error());
}

TEST(Http, AnswersAreCheckedAndRead) {
    const std::string denied = R"({"error":{"status":"PERMISSION_DENIED"}})";
    EXPECT_EQ(read({200, "[\"a\"]\n"}), Texts{"a"});
    // Any status up to 299 passes as success here, so it is the body that fails: a number is not a
    // text.
    EXPECT_EQ(read({299, "[7]"}), std::unexpected(CloudFailure::InvalidData));
    EXPECT_EQ(read({200, "[] []"}), std::unexpected(CloudFailure::InvalidData));
    EXPECT_EQ(read({200, "[\"a\"", false}), std::unexpected(CloudFailure::NetworkUnavailable));
    // The status in the body makes this RuleDenied; the same body cut off is not believed and
    // gives Unexpected.
    EXPECT_EQ(read({400, denied}), std::unexpected(CloudFailure::RuleDenied));
    EXPECT_EQ(read({400, denied, false}), std::unexpected(CloudFailure::Unexpected));
    EXPECT_EQ(read({404, "<html>"}), std::unexpected(CloudFailure::NotFound));
    EXPECT_EQ(read({304, ""}), std::unexpected(CloudFailure::Unexpected));
}

}  // namespace
}  // namespace pelisto::cloud
