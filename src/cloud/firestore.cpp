#include "cloud/firestore.h"

#include "base/log.h"
#include "base/text.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <set>
#include <utility>

namespace pelisto::cloud {
namespace {

constexpr std::string_view kTarget = "pelisto_cloud::repository";
constexpr Duration kOutage = std::chrono::seconds(10);
constexpr Duration kProbeLimit = std::chrono::seconds(10);  // others wait for it, too

// From one odd answer to the next. Some come only with a new token, which there is every five minutes.
constexpr Duration kSameTrouble = std::chrono::minutes(10);

void append_path(Url& url, std::string_view path) {
    while (true) {
        const std::size_t end = std::min(path.find('/'), path.size());
        url.append_segment(path.substr(0, end));
        if (end == path.size()) return;
        path.remove_prefix(end + 1);
    }
}

// The member of an object, to take it over.
json::Value* member(json::Value& object, std::string_view key) {
    return object.find(key) ? &object[key] : nullptr;
}

// A list can end in an error after its answer has begun as a success. One that is denied then is an outage,
// too.
std::optional<CloudFailure> failure_in(const json::Value& element) {
    const json::Value* error = element.find("error");
    if (!error) return std::nullopt;
    const json::Value* code = error->find("code");
    const auto* status = code ? code->as<std::int64_t>() : nullptr;
    const CloudFailure failed =
        classify(status ? static_cast<int>(*status) : 0, element, ErrorForm::DocumentStore);
    return failed == CloudFailure::RuleDenied ? CloudFailure::NetworkUnavailable : failed;
}

// By the rules, every good token may read all of its own account.
bool is_read(const HttpRequest& request) {
    const std::string url = request.url.text();
    return request.method == HttpRequest::Method::Get || url.ends_with(":batchGet") ||
           url.ends_with(":runQuery");
}

// With its success all has been said of such a request, and not every store adds a word.
bool may_be_answered_by_nothing(const HttpRequest& request) {
    const std::string url = request.url.text();
    return url.ends_with(":commit") || url.ends_with(":rollback");
}

bool is_success_without_words(const HttpResponse& answer) {
    return answer.complete && answer.status >= 200 && answer.status <= 299 && trim(answer.body).empty();
}

// Whether a document is as a write leaves it, as far as the write tells.
bool shows(const std::optional<Document>& found, const json::Value& write) {
    const json::Value* update = write.find("update");
    if (!update || !found) return !update && !found;
    const auto written = json::read_tree<Document>(*update);
    if (!written) return false;
    DocumentFields fields = found->fields;
    if (write.find("updateMask")) {
        std::erase_if(fields, [&](const auto& field) { return !written->fields.contains(field.first); });
    }
    const json::Value* transforms = write.find("updateTransforms");
    if (transforms) {
        for (const json::Value& transform : *transforms->as<json::Value::Array>()) {
            fields.erase(*transform.find("fieldPath")->as<std::string>());
        }
    }
    return documents::say_the_same(fields, written->fields);
}

// Whether a document isn't the version any more on which a write rests.
bool has_changed(const Document& found, const json::Value& write) {
    const json::Value* expected = write.find("currentDocument");
    const json::Value* version = expected ? expected->find("updateTime") : nullptr;
    return version && found.updated && *version != json::Value(*found.updated);
}

// The one answer to a read in a transaction.
CloudResult<std::optional<Document>> read_batch(const json::Value& answer, const std::string& resource) {
    const auto* answers = answer.as<json::Value::Array>();
    if (!answers || answers->size() != 1) return std::unexpected(CloudFailure::InvalidData);
    if (const auto failed = failure_in(answers->front())) return std::unexpected(*failed);
    const json::Value* missing = answers->front().find("missing");
    if (missing && *missing == json::Value(resource)) return std::nullopt;
    const json::Value* found = answers->front().find("found");
    auto document = json::read_tree<Document>(found ? *found : json::Value());
    if (!document || document->name != resource) return std::unexpected(CloudFailure::InvalidData);
    return *std::move(document);
}

// Where people have to sign in to a network first, that answers everything itself: with a redirect, or with a
// page for the browser. So do proxies, in a few words or none. The store always says something in JSON.
bool is_of_a_stranger(const HttpResponse& answer) {
    if (answer.status >= 300 && answer.status < 400) return true;
    const std::size_t start = answer.body.find_first_not_of(" \t\r\n");
    const bool is_json =
        start != std::string::npos && (answer.body[start] == '{' || answer.body[start] == '[');
    return !is_json && answer.status != 401 && answer.status != 403;  // which a new token may end
}

// Without a token nobody can ask, whatever the identity service, or a stranger, has said in its place.
CloudFailure without_token(const CloudFailure& failure, bool is_signed_in) {
    switch (failure.kind) {
        case CloudFailure::Unauthorized:
            return is_signed_in ? CloudFailure(CloudFailure::NetworkUnavailable) : failure;
        case CloudFailure::InvalidRefreshToken:
        case CloudFailure::Conflict:
        case CloudFailure::CredentialStorage: return failure;
        default: return CloudFailure::NetworkUnavailable;
    }
}

}  // namespace

Firestore::Firestore(std::shared_ptr<FirebaseAuthSession> session, std::string user_id)
    : session_(std::move(session)),
      user_id_(std::move(user_id)),
      database_("projects/" + session_->config().project_id + "/databases/(default)") {}

// ---- Names ----

std::string Firestore::account() const {
    return "apps/pelisto/users/" + user_id_;
}

std::string Firestore::collection(std::string_view name) const {
    return account().append("/").append(name);
}

std::string Firestore::resource(std::string_view path) const {
    return (database_ + "/documents/").append(path);
}

// ---- Requests ----

// A page has up to 300 documents, and the answer to a query any number.
HttpRequest for_a_list(HttpRequest request) {
    request.longest_answer = 64 << 20;
    return request;
}

HttpRequest Firestore::request(std::string_view operation) const {
    Url url = session_->config().firestore;
    append_path(url, database_);
    append_path(url, operation);
    return cloud::get(std::move(url));
}

HttpRequest Firestore::request(std::string_view operation, const json::Value& body) const {
    return post_json(request(operation).url, json::write_tree(body).value());
}

async::Task<CloudResult<json::Value>> Firestore::send(std::uint64_t epoch, HttpRequest request) const {
    if (session_->is_changing()) co_return std::unexpected(CloudFailure::Conflict);
    const auto response = co_await ask(epoch, std::move(request));
    CloudResult<json::Value> answer =
        response ? read_json<json::Value>(*response) : std::unexpected(response.error());
    if (!answer && answer.error() == CloudFailure::InvalidData) {
        answer = std::unexpected(trouble(answer.error()));  // it broke on its way
    }
    notice(answer);
    co_return answer;
}

async::Task<CloudResult<HttpResponse>> Firestore::ask(std::uint64_t epoch, HttpRequest request) const {
    const auto is_signed_in = [&] {
        const auto user = session_->user();
        return session_->epoch() == epoch && user.get() && user.get()->user_id == user_id_;
    };
    // In tasks of their own: whoever follows a list may not be asked for a while, since its owner waits for
    // another request, and must not keep the session from that one.
    auto token = co_await async::start(session_->token(epoch, user_id_));
    if (!token) co_return std::unexpected(without_token(token.error(), is_signed_in()));
    auto answer = co_await ask_with(*token, request);
    if (!answer && answer.error() == CloudFailure::Unauthorized && session_->epoch() == epoch) {
        token = co_await async::start(session_->replace_token(epoch, *std::move(token)));
        if (!token) co_return std::unexpected(without_token(token.error(), is_signed_in()));
        answer = co_await ask_with(*std::move(token), std::move(request));
        if (!answer && answer.error() == CloudFailure::Unauthorized) {
            answer = std::unexpected(trouble(CloudFailure::RuleDenied));
        }
    }
    if (session_->epoch() != epoch) co_return std::unexpected(CloudFailure::Unauthorized);
    co_return answer;
}

// The store denies a request both for what it asks and for a token that it doesn't take any more, which here
// is Unauthorized. In trouble it denies everything: a refusal counts if it takes the token and still refuses.
async::Task<CloudResult<HttpResponse>> Firestore::ask_with(std::string id_token, HttpRequest request) const {
    request.bearer = id_token;
    auto answer = co_await ask_once(request);
    if (answer || answer.error() != CloudFailure::RuleDenied) co_return answer;
    const auto probed = co_await async::start(probe(std::move(id_token), known_->latest.number));
    if (!probed) co_return std::unexpected(probed.error());
    auto again = co_await ask_once(request);
    const bool counts = again || again.error() == CloudFailure::NetworkUnavailable ||
                        again.error() == CloudFailure::NotFound;  // as good an answer as any
    if (counts) co_return again;
    if (is_read(request)) co_return std::unexpected(trouble(CloudFailure::RuleDenied));
    co_return answer;
}

async::Task<CloudResult<HttpResponse>> Firestore::ask_once(HttpRequest request) const {
    const async::Instant asked = async::MonoClock::now();
    const bool may_be_nothing = may_be_answered_by_nothing(request);
    auto answer = co_await session_->http().send(std::move(request));
    // Perhaps of a stranger all the same, whose clock is none of ours.
    if (answer && may_be_nothing && is_success_without_words(*answer)) co_return HttpResponse{200, "{}"};
    if (answer && is_of_a_stranger(*answer)) co_return std::unexpected(CloudFailure::NetworkUnavailable);
    answer = checked(std::move(answer), ErrorForm::DocumentStore);
    if (answer && answer->date) session_->clock().hear(*answer->date, asked);
    co_return answer;
}

// One request may fail while the others work. The store was away if nothing has worked for longer than it
// takes to read the lists again. In trouble it may also find nothing, or say "{}", whatever it is asked: that
// tells nothing.
void Firestore::notice(const CloudResult<json::Value>& answer) const {
    const async::Instant now = async::MonoClock::now();
    if (!answer && answer.error() == CloudFailure::NetworkUnavailable && !known_->away_since) {
        known_->away_since = now;
    }
    if (!answer || *answer == json::Value(json::Value::Object())) return;
    const auto since = std::exchange(known_->away_since, std::nullopt);
    if (!since || now - *since <= kOutage) return;
    known_->logged_until.clear();
    session_->comeback().tell();
}

// What an answer comes to that no store in order gives. Whoever made the cloud may have forgotten something,
// and finds that in the log: once for each outage, also of a single collection while the others work.
CloudFailure Firestore::trouble(const CloudFailure& failed) const {
    const async::Instant now = async::MonoClock::now();
    const async::Instant began = known_->away_since.value_or(now);
    const bool is_logged = began < std::exchange(known_->logged_until[failed.kind], now + kSameTrouble);
    if (is_logged) return CloudFailure::NetworkUnavailable;
    if (failed == CloudFailure::RuleDenied) {
        log::warn(kTarget, "The document store denies reads to a good token. Are its rules deployed?");
    } else {
        log::warn(kTarget, "The document store makes no sense", {{"error", failed.debug_text()}});
    }
    return CloudFailure::NetworkUnavailable;
}

// What a failed read comes to. Whoever is signed in may read all of their own, and lists are there even if
// they are empty. So a store that says anything else is away, for as long as it does.
CloudFailure Firestore::outage(const CloudFailure& failed) const {
    const bool is_nonsense = failed == CloudFailure::NotFound || failed == CloudFailure::InvalidData ||
                             failed == CloudFailure::Unexpected;
    if (!is_nonsense) return failed;
    const CloudFailure away = trouble(failed);
    notice(std::unexpected(away));
    return away;
}

// Asks for a document that may be read with every good token, whether it exists or not. One answer is for all
// who were refused before it was asked for.
async::Task<CloudResult<void>> Firestore::probe(std::string id_token, int number_before) const {
    const auto turn = co_await known_->probing.lock();
    Probe& latest = known_->latest;
    if (latest.number > number_before && latest.id_token == id_token) co_return latest.answer;
    latest = {.number = latest.number + 1};
    HttpRequest session = request("documents/" + collection("devices") + "/session");
    session.bearer = id_token;
    session.limit = kProbeLimit;
    const auto answer = co_await ask_once(std::move(session));
    if (!answer && answer.error() != CloudFailure::NotFound) {
        const CloudFailure& failed = answer.error();
        const bool is_refused = failed == CloudFailure::Unauthorized || failed == CloudFailure::RuleDenied;
        latest.answer =
            std::unexpected(is_refused ? CloudFailure::Unauthorized : CloudFailure::NetworkUnavailable);
    }
    latest.id_token = std::move(id_token);
    co_return latest.answer;
}

// ---- Reading ----

async::Task<CloudResult<std::optional<Document>>> Firestore::get(
    std::uint64_t epoch, std::string path, std::optional<std::string> transaction) const {
    const std::string name = resource(path);
    if (transaction) {
        json::Value body;
        body["documents"] = json::Value::Array{name};
        body["transaction"] = *std::move(transaction);
        const auto batch = co_await send(epoch, request("documents:batchGet", body));
        if (!batch) co_return std::unexpected(batch.error());
        co_return read_batch(*batch, name);
    }

    const auto answer = co_await send(epoch, request("documents/" + path));
    if (!answer && answer.error() == CloudFailure::NotFound) co_return std::nullopt;
    if (!answer) co_return std::unexpected(outage(answer.error()));
    auto document = json::read_tree<Document>(*answer);
    if (!document || document->name != name) co_return std::unexpected(outage(CloudFailure::InvalidData));
    co_return *std::move(document);
}

async::Task<CloudResult<json::Value::Array>> Firestore::list(std::uint64_t epoch,
                                                             std::string collection) const {
    json::Value::Array documents;
    std::set<std::string> seen;
    std::string token;
    do {
        HttpRequest page_request = for_a_list(request("documents/" + collection));
        page_request.url.append_query("pageSize", "300");
        if (!token.empty()) page_request.url.append_query("pageToken", token);
        auto page = co_await send(epoch, std::move(page_request));
        if (!page) co_return std::unexpected(outage(page.error()));
        if (!page->as<json::Value::Object>()) co_return std::unexpected(outage(CloudFailure::InvalidData));

        if (json::Value* listed = member(*page, "documents")) {
            auto* values = listed->as<json::Value::Array>();
            if (!values) co_return std::unexpected(outage(CloudFailure::InvalidData));
            std::ranges::move(*values, std::back_inserter(documents));
        }
        token.clear();
        if (json::Value* next = member(*page, "nextPageToken")) {
            auto* text = next->as<std::string>();
            if (!text) co_return std::unexpected(outage(CloudFailure::InvalidData));
            token = std::move(*text);
        }
        if (!token.empty() && !seen.insert(token).second)
            co_return std::unexpected(outage(CloudFailure::InvalidData));
    } while (!token.empty());
    co_return documents;
}

async::Task<CloudResult<json::Value::Array>> Firestore::query(std::uint64_t epoch, std::string parent,
                                                              json::Value query) const {
    json::Value body;
    body["structuredQuery"] = std::move(query);
    auto answer = co_await send(epoch, for_a_list(request("documents/" + parent + ":runQuery", body)));
    if (!answer) co_return std::unexpected(outage(answer.error()));
    auto* results = answer->as<json::Value::Array>();
    if (!results) co_return std::unexpected(outage(CloudFailure::InvalidData));
    json::Value::Array documents;
    for (json::Value& result : *results) {
        if (const auto failed = failure_in(result)) co_return std::unexpected(outage(*failed));
        if (json::Value* document = member(result, "document")) documents.push_back(std::move(*document));
    }
    co_return documents;
}

json::Value where_field(std::string_view path, std::string_view comparison, json::Value value) {
    json::Value filter;
    json::Value& field_filter = filter["fieldFilter"];
    field_filter["field"]["fieldPath"] = path;
    field_filter["op"] = comparison;
    field_filter["value"] = std::move(value);
    return filter;
}

// ---- Writing ----

async::Task<CloudResult<std::optional<std::string>>> Firestore::begin(std::uint64_t epoch) const {
    if (!known_->has_transactions) co_return std::nullopt;
    json::Value body;
    body["options"]["readWrite"] = json::Value::Object();
    const auto begun = co_await send(epoch, request("documents:beginTransaction", body));
    if (!begun && begun.error() == CloudFailure::RuleDenied) {
        known_->has_transactions = false;
        co_return std::nullopt;
    }
    if (!begun) co_return std::unexpected(begun.error());
    const json::Value* transaction = begun->find("transaction");
    const auto* text = transaction ? transaction->as<std::string>() : nullptr;
    if (!text || text->empty()) co_return std::unexpected(CloudFailure::InvalidData);
    co_return *text;
}

async::Task<CloudResult<void>> Firestore::commit(std::uint64_t epoch, json::Value write,
                                                 std::optional<std::string> transaction) const {
    json::Value::Array writes;
    writes.push_back(std::move(write));
    return commit_writes(epoch, std::move(writes), std::move(transaction));
}

async::Task<CloudResult<void>> Firestore::commit_writes(std::uint64_t epoch, json::Value::Array writes,
                                                        std::optional<std::string> transaction) const {
    json::Value body;
    if (transaction) body["transaction"] = *std::move(transaction);
    body["writes"] = std::move(writes);
    const auto done = co_await send(epoch, request("documents:commit", body));
    // One that is away finds nothing, whether it is there or not.
    if (!done && done.error() == CloudFailure::NotFound && known_->away_since) {
        co_return std::unexpected(CloudFailure::NetworkUnavailable);
    }
    if (!done) co_return std::unexpected(done.error());
    if (done->find("commitTime")) co_return CloudResult<void>();
    co_return co_await confirm(epoch, body.find("writes")->as<json::Value::Array>()->front());
}

async::Task<CloudResult<void>> Firestore::confirm(std::uint64_t epoch, const json::Value& write) const {
    const json::Value* update = write.find("update");
    const json::Value* name = update ? update->find("name") : write.find("delete");
    const auto* resource_name = name ? name->as<std::string>() : nullptr;
    if (!resource_name) co_return std::unexpected(CloudFailure::Unexpected);
    const auto found = co_await get(epoch, resource_name->substr(resource("").size()));
    if (!found) co_return std::unexpected(found.error());
    bool is_stored = shows(*found, write);
    if (is_stored && !*found) {
        // One in trouble finds nothing at all, but whoever deletes something has a device.
        const auto devices = co_await list(epoch, collection("devices"));
        if (!devices) co_return std::unexpected(devices.error());
        is_stored = !devices->empty();
    }
    if (is_stored) co_return CloudResult<void>();
    // Perhaps it was stored, and somebody else has been there since.
    if (*found && has_changed(**found, write)) co_return std::unexpected(CloudFailure::Conflict);
    co_return std::unexpected(trouble(CloudFailure::InvalidData));
}

async::Task<> Firestore::rollback(std::uint64_t epoch, std::string transaction) const {
    json::Value body;
    body["transaction"] = std::move(transaction);
    const auto answer = co_await send(epoch, request("documents:rollback", body));
    if (answer || answer.error() == CloudFailure::Unauthorized) co_return;
    log::debug(kTarget, "Firestore transaction rollback failed", {{"error", answer.error().debug_text()}});
}

json::Value Firestore::update(std::string_view path, const DocumentFields& fields, json::Value precondition,
                              bool mask) const {
    json::Value::Object values;
    json::Value::Array names;
    for (const auto& [name, value] : fields) {
        values.push_back({name, value});
        if (mask) names.emplace_back(name);
    }
    json::Value write;
    write["currentDocument"] = std::move(precondition);
    write["update"]["fields"] = std::move(values);
    write["update"]["name"] = resource(path);
    if (mask) write["updateMask"]["fieldPaths"] = std::move(names);
    return write;
}

json::Value Firestore::verify(std::string_view path, json::Value precondition) const {
    json::Value write;
    write["currentDocument"] = std::move(precondition);
    write["verify"] = resource(path);
    return write;
}

}  // namespace pelisto::cloud
