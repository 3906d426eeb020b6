/*
 * Asks a cloud function to delete an account and turns its answer into a checked outcome. The
 * caller's ID token goes along as the bearer. The answer is looked through for an error entry
 * first, then its result is decoded and tested for contradictions, and what fails on the way comes
 * back as a failure instead of an outcome.
 */
#include "cloud/account_deletion.h"

#include "base/text.h"

#include <algorithm>
#include <utility>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;

constexpr Duration kLimit = 270s;  // the function goes through all documents of the account

bool makes_sense(const Outcome& outcome) {
    const auto is_blank = [](const std::string& name) { return trim(name).empty(); };
    // The sign-in has to be gone exactly when no other application is listed: true beside one
    // application fails, and so does false beside an empty list.
    return outcome.data_deleted && outcome.sign_in_deleted == outcome.other_apps.empty() &&
           std::ranges::none_of(outcome.other_apps, is_blank);
}

}  // namespace

constinit const json::Record Outcome::json_table{
    "Outcome",
    {json::field<&Outcome::data_deleted>("dataDeleted"),
     json::field<&Outcome::sign_in_deleted>("signInDeleted"), json::field<&Outcome::other_apps>("otherApps")},
    json::only_object};

async::Task<CloudResult<Outcome>> request_deletion(HttpTransport& http, Url function, std::string id_token) {
    json::Value body;
    body["data"] = json::Value::Object();
    HttpRequest request = post_json(std::move(function), body);
    request.bearer = std::move(id_token);
    request.limit = kLimit;
    auto answer = co_await fetch<json::Value>(http, std::move(request), ErrorForm::CloudFunction);
    if (!answer) co_return failure(answer);

    // A function reports its failures with a good status, too.
    if (answer->find("error")) co_return std::unexpected(classify(200, *answer, ErrorForm::CloudFunction));
    const json::Value* result = answer->find("result");
    // A missing result is decoded as a null value, so it takes the same path as a malformed one.
    auto outcome = json::read_tree<Outcome>(result ? *result : json::Value());
    if (!outcome || !makes_sense(*outcome)) co_return std::unexpected(CloudFailure::InvalidData);
    co_return *std::move(outcome);
}

}  // namespace pelisto::cloud
