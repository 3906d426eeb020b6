/*
 * Answers the requests to a document store that lives in memory, as one sorted map from path to
 * document. answer() finds the person by the token and then the operation; reading takes documents
 * from the map and counts them in reads. Writing has two stages: write() checks a single write and
 * gathers its outcome in Changes, and commit() moves these into the map once all have passed.
 * Transactions lock nothing: batch_get notes when each document last changed, and commit()
 * compares. That rests on next_time(), which never gives the same time twice.
 */
#include "tests/cloud/documents.h"

#include "async/loop.h"
#include "base/number.h"
#include "tests/cloud/document_value.h"

#include <algorithm>
#include <compare>

namespace pelisto::small_cloud {
namespace {

using json::Value;

// The project in here has to agree with kProject. The slash at the end belongs to it, so what
// follows in a full name is the path used as key in the map.
constexpr std::string_view kRoot = "projects/small-cloud/databases/(default)/documents/";
constexpr std::size_t kMostWrites = 500;
constexpr std::size_t kLongestPage = 300;

// Behind each page token, so that it is as awkward in an address as real ones may be.
constexpr std::string_view kTokenEnd = "+/=";

std::unexpected<Refusal> invalid(std::string text) {
    return refusal(400, "INVALID_ARGUMENT", std::move(text));
}

std::string name_of(const std::string& path) {
    return std::string(kRoot) + path;
}

// The slash added to both sides makes whole segments count: the person "u1" owns
// "apps/pelisto/users/u1" and all below it, but nothing of "u10".
bool owns(const Person& person, const std::string& path) {
    return (path + '/').starts_with("apps/pelisto/users/" + std::string(person.user_id) + '/');
}

// The path of a document that a request names in full.
Result<std::string, Refusal> own_path(const Person& person, std::string_view name) {
    // The name is checked before the owner, so a name outside this database gets 400 and a path of
    // somebody else 403.
    if (!name.starts_with(kRoot)) return invalid("no document: " + std::string(name));
    std::string path(name.substr(kRoot.size()));
    if (!owns(person, path)) return refusal(403, "PERMISSION_DENIED");
    return path;
}

// A document as the answers show it. Without fields the member is left out, just as stored_value
// does it for an empty map.
Value written(const std::string& path, const Document& document) {
    Value value;
    value["name"] = name_of(path);
    if (!document.fields.empty()) value["fields"] = json::write_tree(document.fields).value();
    value["createTime"] = document.created.text();
    value["updateTime"] = document.updated.text();
    return value;
}

// Null where the field is missing, or of another kind.
const Value* find(const Fields& fields, const std::string& name, std::string_view kind) {
    const auto field = fields.find(name);
    return field == fields.end() ? nullptr : field->second.find(kind);
}

// A "revoked" that is missing or not a boolean counts as not revoked.
bool is_revoked(const Fields& fields) {
    const Value* revoked = find(fields, "revoked", "booleanValue");
    return revoked && *revoked == Value(true);
}

bool keeps_key(const Fields& before, const Fields& after) {
    const Value* key = find(before, "nodeId", "stringValue");
    const Value* next = find(after, "nodeId", "stringValue");
    // A device that has no key yet may be given one; once it is there, a write that changes it or
    // leaves it out fails.
    return !key || (next && *next == *key);
}

// Nobody deletes a device, takes back that it was revoked, or gives it another key.
bool may_change(const std::string& path, const std::optional<Document>& before, const Fields* after) {
    if (!path.contains("/devices/")) return true;
    // Without a state before, creating is allowed; without one after, it is a deletion and
    // refused, even where no document exists. Past this line both are there to be compared.
    if (!before || !after) return after;
    return (!is_revoked(before->fields) || is_revoked(*after)) && keeps_key(before->fields, *after);
}

bool matches(Comparison comparison, std::partial_ordering order) {
    switch (comparison) {
        case Comparison::Equal: return order == 0;
        case Comparison::Less: return order < 0;
        case Comparison::LessOrEqual: return order <= 0;
        case Comparison::Greater: return order > 0;
        case Comparison::GreaterOrEqual: return order >= 0;
    }
    return false;
}

bool matches(const FieldFilter& filter, const Fields& fields) {
    const auto field = fields.find(filter.field.field_path);
    // A document without the field matches no filter, whatever the comparison.
    if (field == fields.end()) return false;
    const SortKey wanted = sort_key(filter.value);
    const SortKey stored = sort_key(field->second);
    // The kinds must be equal first, since the order between keys of two kinds only follows their
    // names: otherwise "less than" a text would find numbers too.
    return stored.kind == wanted.kind && matches(filter.op, stored <=> wanted);
}

}  // namespace

Answer Documents::answer(std::string_view operation, const Request& request) {
    // The address of this person also marks who owns a transaction, so it is passed on by
    // reference and not copied.
    const Person* person = tokens_.bearer(request.authorization);
    if (!person) return refusal(401, "UNAUTHENTICATED");
    if (request.method == "POST") {
        if (request.content_type != "application/json") return invalid("no JSON");
        if (operation == "documents:batchGet") return batch_get(*person, request.body);
        if (operation == "documents:beginTransaction") return begin(*person, request.body);
        if (operation == "documents:commit") return commit(*person, request.body);
        if (operation == "documents:rollback") return roll_back(*person, request.body);
    }

    static constexpr std::string_view kDocuments = "documents/";
    static constexpr std::string_view kQuery = ":runQuery";
    if (!operation.starts_with(kDocuments)) return refusal(404, "NOT_FOUND");
    std::string path(operation.substr(kDocuments.size()));
    // A query names its parent document before the suffix, as in
    // "documents/apps/pelisto/users/u1:runQuery". The suffix is cut off before the owner is
    // checked, which then sees the bare path.
    const bool query = request.method == "POST" && path.ends_with(kQuery);
    if (query) path.resize(path.size() - kQuery.size());
    if (!owns(*person, path)) return refusal(403, "PERMISSION_DENIED");
    if (query) return run_query(path, request.body);
    if (request.method != "GET") return refusal(404, "NOT_FOUND");
    // Collections and documents alternate along a path, beginning with a collection:
    // "apps/pelisto/users" has two slashes and is a collection, "apps/pelisto/users/u1" has three
    // and is a document.
    const bool is_collection = std::ranges::count(path, '/') % 2 == 0;
    return is_collection ? list(path, query_of(request)) : get(path);
}

// ---- Reading ----

Answer Documents::get(const std::string& path) {
    // Counted before the search, because a document that is missing costs a read too.
    ++reads;
    const auto document = documents_.find(path);
    if (document == documents_.end()) return refusal(404, "NOT_FOUND");
    return written(path, document->second);
}

std::vector<std::pair<std::string, const Document*>> Documents::inside(const std::string& collection) const {
    // The map is sorted, so everything below the collection lies in one run that begins at this
    // prefix. For "a/b/c" the run may hold "a/b/c/d" and "a/b/c/d/e/f"; the second has a further
    // slash and is left out. The pointers go into the map and hold as long as their documents are
    // not removed.
    const std::string start = collection + '/';
    std::vector<std::pair<std::string, const Document*>> documents;
    for (auto at = documents_.lower_bound(start); at != documents_.end() && at->first.starts_with(start);
         ++at) {
        if (at->first.find('/', start.size()) == std::string::npos)
            documents.emplace_back(at->first, &at->second);
    }
    return documents;
}

Answer Documents::list(const std::string& collection, const Form& query) {
    std::size_t size = kLongestPage;
    std::string last;
    for (const auto& [name, text] : query) {
        if (name == "pageSize") {
            // A text that is no number leaves the size as it was. At least 1 is needed below: with
            // 0 the page would be full before last had a path, and cutting the collection off an
            // empty text would throw.
            size = std::clamp<std::size_t>(read_number<std::size_t>(text).value_or(size), 1, kLongestPage);
        } else if (name == "pageToken" && text.ends_with(kTokenEnd)) {
            // The token is the id of the last document given out, followed by kTokenEnd. Going on
            // after a path, not at a position, works even when that document has been removed
            // meanwhile.
            last = collection + '/' + text.substr(0, text.size() - kTokenEnd.size());
        } else {
            return invalid("the query's " + name);
        }
    }

    Value answer{Value::Object()};
    Value::Array page;
    for (const auto& [path, document] : inside(collection)) {
        if (path <= last) continue;
        // Tested only when a further document is at hand, so a page that ends exactly with the
        // collection carries no token. With a size of 2 and three documents a, b and c, the first
        // page ends with the token "b+/=".
        if (page.size() == size) {
            answer["nextPageToken"] = last.substr(collection.size() + 1).append(kTokenEnd);
            break;
        }
        page.push_back(written(path, *document));
        last = path;
    }
    reads += std::max<std::size_t>(1, page.size());
    if (!page.empty()) answer["documents"] = std::move(page);
    return answer;
}

Answer Documents::batch_get(const Person& person, std::string_view body) {
    const auto request = json::read_text<BatchGet>(body);
    if (!request) return invalid(request.error().text());
    Transaction* reader = nullptr;
    if (request->transaction) {
        const auto open = transaction(person, *request->transaction);
        if (!open) return std::unexpected(open.error());
        reader = *open;
    }

    // Missing documents count as well, and so do those of a request that fails further down.
    reads += request->documents.size();
    // Taken from next_time() so that whatever is committed afterwards has a later time than this
    // reading.
    const Timestamp now = next_time();
    Value::Array answer;
    for (const std::string& name : request->documents) {
        const auto path = own_path(person, name);
        if (!path) return std::unexpected(path.error());
        const auto document = documents_.find(*path);
        Value& element = answer.emplace_back();
        if (document == documents_.end()) {
            element["missing"] = name;
        } else {
            element["found"] = written(*path, document->second);
        }
        element["readTime"] = now.text();
        // A missing document is noted with an empty optional, so that its creation is seen as a
        // change. emplace keeps the first entry: reading a path again does not hide a change since
        // the first reading.
        if (reader) reader->read.emplace(*path, updated(*path));
    }
    return answer;
}

Answer Documents::run_query(const std::string& parent, std::string_view body) {
    const auto request = json::read_text<RunQuery>(body);
    if (!request) return invalid(request.error().text());
    const StructuredQuery& query = request->structured_query;
    // The single collection is what makes front() valid below.
    if (query.from.size() != 1 || query.order_by.size() > 1)
        return invalid("more than the small cloud can do");

    auto found = inside(parent + '/' + query.from.front().collection_id);
    // A document that lacks the field to sort by drops out of the result. The at() in the sort
    // relies on this.
    std::erase_if(found, [&](const auto& item) {
        const Fields& fields = item.second->fields;
        return (query.where && !matches(query.where->field_filter, fields)) ||
               (!query.order_by.empty() && !fields.contains(query.order_by.front().field.field_path));
    });
    if (!query.order_by.empty()) {
        const Order& order = query.order_by.front();
        // The documents come sorted by path and the sort is stable, so equal keys stay in the
        // order of their paths. Reversing for a descending order turns that round as well.
        std::ranges::stable_sort(found, {}, [&](const auto& item) {
            return sort_key(item.second->fields.at(order.field.field_path));
        });
        if (order.direction == Direction::Descending) std::ranges::reverse(found);
    }
    // The limit comes after filter and order, so it keeps the first of the sorted matches, and
    // only these are counted as read.
    if (query.limit && found.size() > *query.limit) found.resize(*query.limit);

    reads += std::max<std::size_t>(1, found.size());
    const std::string read_at = now().text();
    Value::Array answer;
    for (const auto& [path, document] : found) {
        Value& element = answer.emplace_back();
        element["document"] = written(path, *document);
        element["readTime"] = read_at;
    }
    // An empty result still has one element, with the time but no document.
    if (answer.empty()) answer.emplace_back()["readTime"] = read_at;
    return answer;
}

// ---- Writing ----

Answer Documents::begin(const Person& person, std::string_view body) {
    if (!has_transactions) return refusal(403, "PERMISSION_DENIED", "no transactions for persons");
    const auto request = json::read_text<Begin>(body);
    if (!request) return invalid(request.error().text());
    // The counter only rises, so an id is never used again after its transaction has ended:
    // "transaction/1=", then "transaction/2=".
    const std::string id = "transaction/" + std::to_string(++begun_) + '=';
    transactions_.emplace(id, Transaction{&person, {}});
    Value answer;
    answer["transaction"] = id;
    return answer;
}

Result<Documents::Transaction*, Refusal> Documents::transaction(const Person& person, const std::string& id) {
    const auto open = transactions_.find(id);
    // Compares addresses, not user ids. An id that belongs to another person gets the same answer
    // as one that does not exist.
    if (open == transactions_.end() || open->second.person != &person) return invalid("no open transaction");
    return &open->second;
}

Answer Documents::roll_back(const Person& person, std::string_view body) {
    const auto request = json::read_text<Rollback>(body);
    if (!request) return invalid(request.error().text());
    // Checks that the transaction is open and the person's own before it is erased; a second
    // rollback with the same id is therefore refused.
    const auto open = transaction(person, request->transaction);
    if (!open) return std::unexpected(open.error());
    transactions_.erase(request->transaction);
    return Value(Value::Object());
}

Answer Documents::commit(const Person& person, std::string_view body) {
    const auto request = json::read_text<Commit>(body);
    if (!request) return invalid(request.error().text());
    if (request->writes.size() > kMostWrites) return invalid("too many writes");
    if (request->transaction) {
        const auto open = transaction(person, *request->transaction);
        if (!open) return std::unexpected(open.error());
        for (const auto& [path, read] : (*open)->read) {
            // Optionals are compared, so a document that was created or removed since the reading
            // differs too. The transaction stays open after this refusal and can still be rolled
            // back.
            if (updated(path) != read) return refusal(409, "ABORTED", "somebody changed what was read");
        }
    }

    // One time for the whole commit: all documents it changes get the same update time.
    Changes changes{.time = next_time()};
    Value::Array results;
    for (const Write& each : request->writes) {
        auto result = write(person, each, changes);
        // Leaving here discards the changes gathered so far, and the map is untouched.
        if (!result) return result;
        results.push_back(std::move(*result));
    }
    // From here on nothing is refused. An empty optional stands for a document to be removed.
    for (auto& [path, document] : changes.documents) {
        if (document) {
            documents_.insert_or_assign(path, std::move(*document));
        } else {
            documents_.erase(path);
        }
    }
    if (request->transaction) transactions_.erase(*request->transaction);
    Value answer;
    if (!results.empty()) answer["writeResults"] = std::move(results);
    answer["commitTime"] = changes.time.text();
    return answer;
}

Answer Documents::write(const Person& person, const Write& write, Changes& changes) const {
    // The three truth values are added as numbers, so the sum is 1 only when exactly one is given.
    if (write.update.has_value() + write.removed.has_value() + write.verified.has_value() != 1) {
        return invalid("neither update nor delete nor verify");
    }
    const auto path = own_path(person, write.update    ? write.update->name
                                       : write.removed ? *write.removed
                                                       : *write.verified);
    if (!path) return std::unexpected(path.error());

    std::optional<Document> before;
    // Earlier writes of the same commit come first. If one of them removed the document, the entry
    // is there but empty, and the document counts as missing although the map still holds it.
    if (const auto changed = changes.documents.find(*path); changed != changes.documents.end()) {
        before = changed->second;
    } else if (const auto stored = documents_.find(*path); stored != documents_.end()) {
        before = stored->second;
    }
    const Precondition& expected = write.current_document;
    if (expected.exists == false && before) return refusal(409, "ALREADY_EXISTS");
    // A demanded update time implies that the document exists. The next check reads before without
    // testing it and needs this one ahead of it.
    if ((expected.exists == true || expected.update_time) && !before) return refusal(404, "NOT_FOUND");
    if (expected.update_time && *expected.update_time != before->updated) {
        return refusal(400, "FAILED_PRECONDITION", "the stored version is another one");
    }
    // To verify is only to check the precondition, so nothing is entered in the changes.
    if (write.verified) return Value(Value::Object());
    if (write.removed) {
        if (!may_change(*path, before, nullptr)) return refusal(403, "PERMISSION_DENIED");
        changes.documents.insert_or_assign(*path, std::nullopt);
        return Value(Value::Object());
    }

    // Stored form is needed here for the comparison with the old fields further down, where 2.0
    // and 2 must count as equal.
    auto fields = stored_form(write.update->fields);
    if (!fields) return invalid(fields.error());
    Document after{.created = before ? before->created : changes.time, .updated = changes.time};
    if (!write.update_mask) {
        after.fields = std::move(*fields);
    } else {
        if (before) after.fields = before->fields;
        // A name in the mask that the update does not bring is deleted; a field that the mask does
        // not name keeps its old value. With a=0, b=2, c=3 before, the mask a, b and the update
        // a=1, the result is a=1, c=3.
        for (const std::string& name : write.update_mask->field_paths) {
            after.fields.erase(name);
            if (auto field = fields->extract(name)) after.fields.insert(std::move(field));
        }
    }

    Value result;
    Value::Array transformed;
    for (const Transform& transform : write.update_transforms) {
        // The store's request time has milliseconds.
        const auto now = Timestamp::from_unix_milliseconds(changes.time.unix_milliseconds());
        Value& value = transformed.emplace_back();
        value["timestampValue"] = now->text();
        after.fields.insert_or_assign(transform.field_path, value);
    }
    // Asked last, when mask and transforms have been applied, so the rule for devices sees the
    // fields as they would be stored.
    if (!may_change(*path, before, &after.fields)) return refusal(403, "PERMISSION_DENIED");
    // Keeping the old time means that a transaction which has read this document is not aborted by
    // a write without effect.
    if (before && before->fields == after.fields) after.updated = before->updated;  // nothing has changed
    result["updateTime"] = after.updated.text();
    if (!transformed.empty()) result["transformResults"] = std::move(transformed);
    changes.documents.insert_or_assign(*path, std::move(after));
    return result;
}

std::optional<Timestamp> Documents::updated(const std::string& path) const {
    const auto document = documents_.find(path);
    return document == documents_.end() ? std::nullopt : std::optional(document->second.updated);
}

// Each later than the one before, if only by a nanosecond: who gives such a time back cut to microseconds
// means another version.
Timestamp Documents::next_time() {
    // If the clock stands still or goes back, as when a test lowers ahead, the times still rise,
    // one step after the last.
    latest_ = std::max(now(), latest_ + Duration(1));
    return latest_;
}

// ---- For tests ----

void Documents::put(const std::string& path, std::string_view fields) {
    const Timestamp now = next_time();
    const auto before = documents_.find(path);
    documents_.insert_or_assign(path,
                                Document{json::read_text<Fields>(fields).value(),
                                         before == documents_.end() ? now : before->second.created, now});
}

// Devices can be removed this way too, which a person's commit cannot do.
void Documents::remove(const std::string& path) {
    documents_.erase(path);
}

std::string Documents::fields(const std::string& path) const {
    const auto document = documents_.find(path);
    return document == documents_.end() ? "" : json::write_text(document->second.fields).value();
}

// Uses the same test as the requests, so it takes the person's own document together with all that
// lies below it.
void Documents::remove_all(const Person& person) {
    std::erase_if(documents_, [&](const auto& item) { return owns(person, item.first); });
}

}  // namespace pelisto::small_cloud
