#include "ui-core/arrangement_status.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

TEST(ArrangementStatus, ReadsAndWrites) {
    json::text<ArrangementSyncState>(R"({"ops":3,"state":"pending"})", R"({"state":"pending","ops":3})");
    json::text<ArrangementSyncState>(R"({"state":"offline","ops":0})", R"({"state":"offline","ops":0})");
    json::text<ArrangementSyncState>(R"({"state":"read_only","ops":-1})", R"({"state":"read_only"})");
    json::text<ArrangementSyncState>(R"({"state":"pending"})", "missing field `ops`");
}

}  // namespace
}  // namespace pelisto::ui_core
