/*
 * Pins down how the small cloud's document store answers, in the JSON of the store's REST
 * interface and without a socket. Program builds each request, adds Ada's token and runs it to its
 * end on a loop with virtual time. Answers are mostly reduced to their status and error word,
 * where an empty text means that nothing was refused. Beside these requests, tests reach into the
 * store directly, to play another writer or to see exactly what was kept.
 */
#include "tests/cloud/small_cloud.h"

#include <gmock/gmock.h>

namespace pelisto::small_cloud {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;

constexpr std::string_view kDatabase = "projects/small-cloud/databases/(default)/";
const std::string kMine = "apps/pelisto/users/ada/";

// The full resource name in its JSON quotes: "devices/a" becomes
// "projects/small-cloud/databases/(default)/documents/apps/pelisto/users/ada/devices/a", with the
// quotes around it.
std::string name(std::string_view path) {
    return '"' + std::string(kDatabase) + "documents/" + kMine + std::string(path) + '"';
}

// A program of Ada's.
class Program {
public:
    Response get(std::string_view path) { return ask({.target = "documents/" + kMine + std::string(path)}); }
    Response post(std::string_view operation, std::string body) {
        return ask({.method = "POST",
                    .target = std::string(operation),
                    .content_type = "application/json",
                    .body = std::move(body)});
    }
    // Takes one write or several joined with commas; they go out as a single commit. A transaction
    // is named only if one is given.
    Response write(const std::string& write, const std::string& transaction = {}) {
        const std::string member = transaction.empty() ? "" : R"(,"transaction":")" + transaction + '"';
        return post("documents:commit", R"({"writes":[)" + write + "]" + member + "}");
    }
    // The new transaction's id, or an empty text if it was refused.
    std::string begin() {
        return text(post("documents:beginTransaction", R"({"options":{"readWrite":{}}})"), "transaction");
    }

    // Looks at the outermost members only. A member that is missing or isn't a text gives an empty
    // text, which the paging test relies on after its last page. The body itself has to be JSON.
    static std::string text(const Response& response, std::string_view key) {
        const auto body = json::read_text<json::Value>(response.body).value();
        const json::Value* value = body.find(key);
        return value && value->as<std::string>() ? *value->as<std::string>() : "";
    }

    // Declared first, so it exists before the cloud and outlives it. Tests move its time
    // themselves.
    async::Loop loop{async::Loop::Time::Virtual};
    SmallCloud cloud;
    // Made by the cloud above, so it has to come after it. A test may replace it to speak as
    // somebody else.
    std::string token = cloud.tokens.issue(Use::Id, kAda);

private:
    Response ask(Request request) {
        request.target = "/v1/" + std::string(kDatabase) + request.target;
        request.authorization = "Bearer " + token;
        // Runs until the answer is there, so the requests of a test never overlap.
        return loop.run(cloud.ask(std::move(request))).value();
    }
};

// The word of a refusal, or nothing.
std::string refused(const Response& response) {
    static constexpr std::string_view kStatus = R"("status":")";
    const std::size_t start = response.body.find(kStatus);
    if (start == std::string::npos) return "";
    const std::size_t word = start + kStatus.size();
    return std::to_string(response.status) + ' ' +
           response.body.substr(word, response.body.find('"', word) - word);
}

// One write that sets a document. What is in "more" goes beside the "update" member and not into
// it, so it has to begin with a comma, as in ,"currentDocument":{"exists":true}.
std::string update(std::string_view path, std::string_view fields, std::string_view more = {}) {
    return R"({"update":{"name":)" + name(path) + R"(,"fields":)" + std::string(fields) + "}" +
           std::string(more) + "}";
}

TEST(Documents, KeepValuesAsTheRealStoreDoes) {
    Program program;
    // Times are turned into UTC and cut to microseconds: 04:05:06.123456789+01:00 is kept as
    // 03:05:06.123456Z. Members come back sorted by name, an empty list loses its "values", and
    // 41.0 is written as 41 but remains a double.
    const auto written =
        program.write(update("devices/a", R"({"at":{"timestampValue":"2026-02-03T04:05:06.123456789+01:00"},
                                "whole":{"doubleValue":41.0},"count":{"integerValue":"-7"},
                                "none":{"arrayValue":{"values":[]}},
                                "deep":{"mapValue":{"fields":{"x":{"nullValue":null}}}}})"));
    EXPECT_EQ(written.status, 200) << written.body;
    EXPECT_EQ(program.cloud.documents.fields(kMine + "devices/a"),
              R"({"at":{"timestampValue":"2026-02-03T03:05:06.123456Z"},"count":{"integerValue":"-7"},)"
              R"("deep":{"mapValue":{"fields":{"x":{"nullValue":null}}}},"none":{"arrayValue":{}},)"
              R"("whole":{"doubleValue":41}})");

    // In turn: an integer with a fraction, a time that isn't one, a value without its type, a
    // value with two types, and a list whose element has no type.
    for (const std::string_view wrong :
         {R"({"f":{"integerValue":"1.5"}})", R"({"f":{"timestampValue":"today"}})", R"({"f":"bare"})",
          R"({"f":{"stringValue":"a","nullValue":null}})", R"({"f":{"arrayValue":{"values":["bare"]}}})"}) {
        EXPECT_EQ(refused(program.write(update("devices/b", wrong))), "400 INVALID_ARGUMENT") << wrong;
    }
    // The member's name lacks its last letter, compare "updateTransforms" below: an unknown member
    // is refused, not passed over.
    EXPECT_EQ(refused(program.write(update("devices/b", "{}", R"(,"updateTransform":[])"))),
              "400 INVALID_ARGUMENT");
    // None of the refused writes has left a document behind.
    EXPECT_EQ(refused(program.get("devices/b")), "404 NOT_FOUND");
}

TEST(Documents, ChangeOnlyAsExpected) {
    Program program;
    const std::string one = R"({"a":{"stringValue":"1"},"b":{"stringValue":"1"}})";
    const std::string two = R"({"a":{"stringValue":"2"}})";
    // Makes a write a pure creation: the first succeeds, the same one again finds the document
    // there.
    const std::string missing = R"(,"currentDocument":{"exists":false})";
    EXPECT_EQ(refused(program.write(update("batteries/a", one, missing))), "");
    EXPECT_EQ(refused(program.write(update("batteries/a", one, missing))), "409 ALREADY_EXISTS");
    EXPECT_EQ(refused(program.write(update("batteries/b", one, R"(,"currentDocument":{"exists":true})"))),
              "404 NOT_FOUND");

    // A mask names what changes: "b" is named and has no value, so it goes.
    const std::string version = Program::text(program.get("batteries/a"), "updateTime");
    const std::string expected = R"(,"currentDocument":{"updateTime":")" + version + R"("})";
    // Only "a" is named, so "b" keeps its value although the written fields don't have it.
    EXPECT_EQ(refused(program.write(
                  update("batteries/a", two, R"(,"updateMask":{"fieldPaths":["a"]})" + expected))),
              "");
    EXPECT_EQ(program.cloud.documents.fields(kMine + "batteries/a"),
              R"({"a":{"stringValue":"2"},"b":{"stringValue":"1"}})");
    // The write before has given the document a new version, so the same expectation no longer
    // holds.
    EXPECT_EQ(refused(program.write(update("batteries/a", one, expected))), "400 FAILED_PRECONDITION");
    program.write(update("batteries/a", "{}", R"(,"updateMask":{"fieldPaths":["b"]})"));
    EXPECT_EQ(program.cloud.documents.fields(kMine + "batteries/a"), R"({"a":{"stringValue":"2"}})");

    // The store's own time, and all or nothing.
    program.loop.set_utc(Timestamp::parse("2026-05-01T10:00:00.123456Z").value());
    const std::string timed =
        update("commands/c", "{}",
               R"(,"updateTransforms":[{"fieldPath":"createdAt","setToServerValue":"REQUEST_TIME"}])");
    const std::string removed = R"({"delete":)" + name("batteries/a") + "}";
    // The writes of a commit see those before them: the third misses the document that the second
    // has deleted. Its version is outdated too, but that would be FAILED_PRECONDITION and not
    // NOT_FOUND.
    EXPECT_EQ(refused(program.write(timed + ',' + removed + ',' + update("batteries/a", one, expected))),
              "404 NOT_FOUND");
    // The deletion was undone together with the rest. Without the third write, the same two pass
    // below.
    EXPECT_EQ(program.get("batteries/a").status, 200);
    EXPECT_EQ(refused(program.write(timed + ',' + removed)), "");
    EXPECT_EQ(program.cloud.documents.fields(kMine + "commands/c"),
              R"({"createdAt":{"timestampValue":"2026-05-01T10:00:00.123Z"}})");
    EXPECT_EQ(program.get("batteries/a").status, 404);
}

TEST(Documents, ACommitFailsWhenSomebodyChangedWhatItRestsOn) {
    Program program;
    program.cloud.documents.put(kMine + "devices/a", "{}");
    const std::string version = Program::text(program.get("devices/a"), "updateTime");
    // A write that changes nothing and only sets a condition for the whole commit.
    const auto verify = [](std::string_view path, const std::string& expected) {
        return R"({"verify":)" + name(path) + R"(,"currentDocument":{)" + expected + "}}";
    };
    const std::string is_missing = verify("devices/b", R"("exists":false)");
    const std::string is_old = verify("devices/a", R"("updateTime":")" + version + '"');
    EXPECT_EQ(refused(program.write(update("alerts/x", "{}") + ',' + is_missing + ',' + is_old)), "");
    // The same empty fields again, yet the document gets a new version, and that is what the
    // condition looks at.
    program.cloud.documents.put(kMine + "devices/a", "{}");
    EXPECT_EQ(refused(program.write(update("alerts/y", "{}") + ',' + is_old)), "400 FAILED_PRECONDITION");
    // An empty text stands for no document, whereas one without fields would be "{}".
    EXPECT_EQ(program.cloud.documents.fields(kMine + "alerts/y"), "");
}

TEST(Documents, ATransactionFailsWhenSomebodyChangedWhatItRead) {
    Program program;
    // The small cloud refuses transactions until a test turns them on.
    EXPECT_EQ(refused(program.post("documents:beginTransaction", R"({"options":{"readWrite":{}}})")),
              "403 PERMISSION_DENIED");
    program.cloud.documents.has_transactions = true;
    const std::string fields = R"({"a":{"stringValue":"1"}})";
    program.cloud.documents.put(kMine + "devices/a", fields);
    // The first was read and found, the second was read and found missing, the third was not read
    // at all. Only the first two may stop the commit.
    for (const std::string_view changed : {"devices/a", "devices/missing", "devices/other"}) {
        const std::string transaction = program.begin();
        // Reading under the transaction's id is what ties both documents to it, the missing one
        // included.
        const auto read = program.post(
            "documents:batchGet", R"({"documents":[)" + name("devices/a") + ',' + name("devices/missing") +
                                      R"(],"transaction":")" + transaction + R"("})");
        EXPECT_THAT(read.body, AllOf(HasSubstr(R"("found":{"name":)" + name("devices/a")),
                                     HasSubstr(R"({"missing":)" + name("devices/missing"))));
        // Put directly into the store, as if another program had written during the transaction.
        program.cloud.documents.put(kMine + std::string(changed), R"({"a":{"stringValue":"2"}})");
        const bool conflict = changed != "devices/other";
        EXPECT_EQ(refused(program.write(update("alerts/x", fields), transaction)),
                  conflict ? "409 ABORTED" : "");
        // After a conflict the transaction can still be rolled back. After a successful commit it
        // is gone, so its id is no longer valid.
        const auto ended = program.post("documents:rollback", R"({"transaction":")" + transaction + R"("})");
        EXPECT_EQ(refused(ended), conflict ? "" : "400 INVALID_ARGUMENT");
        // The second round creates this document; the next one has to find it missing again.
        program.cloud.documents.remove(kMine + "devices/missing");
    }
}

TEST(Documents, AreListedInPagesAndFoundByQueries) {
    Program program;
    for (int hour = 10; hour < 15; ++hour) {
        const std::string time = "2026-01-01T" + std::to_string(hour) + ":00:00Z";
        program.cloud.documents.put(kMine + "batteries/s/history/" + std::to_string(hour),
                                    R"({"observedAt":{"timestampValue":")" + time + R"("}})");
    }
    // The history below it was stored first: a document's collections don't need the document
    // itself.
    program.cloud.documents.put(kMine + "batteries/s", "{}");
    EXPECT_THAT(program.get("batteries").body,
                AllOf(HasSubstr(R"(/batteries/s","createTime")"), testing::Not(HasSubstr("history"))));
    EXPECT_EQ(program.get("alerts").body, "{}");

    std::string ids;
    std::string query = "?pageSize=2";
    // Takes the two characters after each "/history/", which is enough for the ids 10 to 14.
    // Moving on by one keeps it from finding the same place again.
    const auto add_ids = [&](const std::string& body) {
        static constexpr std::string_view kPath = "/history/";
        for (std::size_t at = 0; (at = body.find(kPath, at)) != std::string::npos; ++at) {
            ids += body.substr(at + kPath.size(), 2) + ' ';
        }
    };
    // Five documents in pages of two: 10 and 11, 12 and 13, then 14 alone. The token is encoded,
    // as it travels in the address.
    for (int page = 0; page < 3; ++page) {
        const auto response = program.get("batteries/s/history" + query);
        add_ids(response.body);
        query = "?pageSize=2&pageToken=" + encode_value(Program::text(response, "nextPageToken"));
        ids += "| ";
    }
    EXPECT_EQ(ids, "10 11 | 12 13 | 14 | ");

    // Two closing braces are left off, so that a limit can still be added before them.
    const std::string since_noon =
        R"({"structuredQuery":{"from":[{"collectionId":"history"}],"where":{"fieldFilter":{"field":)"
        R"({"fieldPath":"observedAt"},"op":"GREATER_THAN_OR_EQUAL","value":)"
        R"({"timestampValue":"2026-01-01T12:00:00.000000Z"}}},"orderBy":[{"field":{"fieldPath":"observedAt"},)"
        R"("direction":"DESCENDING"}])";
    const std::string query_of_source = "documents/" + kMine + "batteries/s:runQuery";
    ids.clear();
    // Noon itself counts and the latest comes first, so this adds 14 13 12. With the limit of one,
    // the second query adds just 14.
    add_ids(program.post(query_of_source, since_noon + "}}").body);
    add_ids(program.post(query_of_source, since_noon + R"(,"limit":1}})").body);
    EXPECT_EQ(ids, "14 13 12 14 ");
    // A query that finds nothing still answers with a list, whose one element has only the time of
    // reading. That can be compared as a fixed text because the loop's time is virtual.
    EXPECT_EQ(program
                  .post("documents/apps/pelisto/users/ada:runQuery",
                        R"({"structuredQuery":{"from":[{"collectionId":"commands"}],"where":{"fieldFilter":)"
                        R"({"field":{"fieldPath":"to"},"op":"EQUAL","value":{"stringValue":"x"}}}}})")
                  .body,
              R"([{"readTime":"2026-01-01T00:00:00Z"}])");
}

TEST(Documents, AreForTheirOwnerOnly) {
    Program program;
    program.cloud.documents.put(kMine + "devices/a", "{}");
    // Only the token changes; the paths remain Ada's.
    program.token = program.cloud.tokens.issue(Use::Id, kDeniz);
    EXPECT_EQ(refused(program.get("devices/a")), "403 PERMISSION_DENIED");
    EXPECT_EQ(refused(program.write(update("devices/a", "{}"))), "403 PERMISSION_DENIED");
    const auto read = program.post("documents:batchGet", R"({"documents":[)" + name("devices/a") + "]}");
    EXPECT_EQ(read.body.front(), '[');  // operations that answer with a list refuse with one, too
    EXPECT_EQ(refused(read), "403 PERMISSION_DENIED");
    // Passes at once, as the time is virtual, but outlasts the token. The answer is then 401 and
    // no longer 403, so the token's validity is looked at before whose document it is.
    program.loop.run([]() -> async::Task<> { co_await async::sleep(1h); }());
    EXPECT_EQ(refused(program.get("devices/a")), "401 UNAUTHENTICATED");
}

TEST(Documents, ADeviceStaysRevoked) {
    Program program;
    const std::string revoked = R"({"revoked":{"booleanValue":true}})";
    const auto deletion = R"({"delete":)" + name("devices/a") + "}";
    EXPECT_EQ(refused(program.write(update("devices/a", "{}"))), "");
    // Refused even before the revocation: a device's document can't be deleted at all here, which
    // would be a way to shed the mark.
    EXPECT_EQ(refused(program.write(deletion)), "403 PERMISSION_DENIED");
    EXPECT_EQ(refused(program.write(update("devices/a", revoked))), "");
    EXPECT_EQ(refused(program.write(deletion)), "403 PERMISSION_DENIED");
    // Without a mask an update replaces the whole document, so "{}" would drop the mark just as
    // false would overturn it.
    for (const std::string_view back : {R"({"revoked":{"booleanValue":false}})", "{}"}) {
        EXPECT_EQ(refused(program.write(update("devices/a", back))), "403 PERMISSION_DENIED");
    }
    // The mask leaves "revoked" out of the change, so renaming is still possible.
    EXPECT_EQ(refused(program.write(update("devices/a", R"({"name":{"stringValue":"Desk"}})",
                                           R"(,"updateMask":{"fieldPaths":["name"]})"))),
              "");
}

TEST(Documents, ADeviceKeepsItsKey) {
    Program program;
    // The mask names the key alone. With fields of "{}" it therefore asks for the key to be
    // removed.
    const auto set = [&](std::string_view fields) {
        return refused(
            program.write(update("devices/a", fields, R"(,"updateMask":{"fieldPaths":["nodeId"]})")));
    };
    const std::string none = R"({"nodeId":{"nullValue":null}})";
    // No key may be followed by a first one, and either may be repeated. Afterwards neither null,
    // another key nor removal is accepted.
    for (const std::string& first : {none, std::string(R"({"nodeId":{"stringValue":"key"}})")}) {
        EXPECT_EQ(set(first), "");
        EXPECT_EQ(set(first), "");
    }
    for (const std::string& other :
         {none, std::string(R"({"nodeId":{"stringValue":"x"}})"), std::string("{}")}) {
        EXPECT_EQ(set(other), "403 PERMISSION_DENIED") << other;
    }
}

}  // namespace
}  // namespace pelisto::small_cloud
