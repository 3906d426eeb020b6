/*
 * Reads listed documents one by one, so that a bad one costs a warning and not the whole list.
 * What couldn't be read is remembered in the repository per collection, which keeps repeated polls
 * from repeating their warnings.
 */
#include "cloud/repository_watch.h"

#include "base/log.h"

#include <set>
#include <string>
#include <utility>

namespace pelisto::cloud {
namespace {

constexpr std::string_view kTarget = "pelisto_cloud::repository";

}  // namespace

void decode_each(const FirestoreFleetRepository& repository, const json::Value::Array& listed,
                 std::string_view collection,
                 const std::function<CloudResult<void>(const Document&, std::string_view id)>& read) {
    const std::string prefix = repository.firestore().resource(collection) + "/";
    // "a/b/batteries" gives "batteries". Without a slash, rfind() gives npos, and npos + 1 is 0,
    // so the whole name stays.
    const std::string_view label = collection.substr(collection.rfind('/') + 1);
    std::set<std::string>& known = repository.unreadable(collection);
    std::set<std::string> unreadable;
    for (const json::Value& value : listed) {
        const auto document = json::read_tree<Document>(value);
        if (!document) {
            unreadable.emplace();
            if (known.contains("")) continue;
            log::warn(kTarget, "Skipped malformed Firestore document envelope", {{"collection", label}});
            continue;
        }
        // A name outside the collection leaves an empty identifier, which validate_id refuses, so
        // `read` isn't called for it.
        const std::string_view id =
            std::string_view(document->name)
                .substr(document->name.starts_with(prefix) ? prefix.size() : document->name.size());
        CloudResult<void> done = std::unexpected(CloudFailure::InvalidData);
        if (validate_id(id)) done = read(*document, id);
        if (done) continue;
        unreadable.insert(document->name);
        if (known.contains(document->name)) continue;
        log::warn(kTarget, "Skipped invalid Firestore document",
                  {{"collection", label},
                   {"error", done.error().debug_text()},
                   {"document", document->name.substr(document->name.rfind('/') + 1)}});
    }
    // Replacing the set forgets documents that have become readable or are gone; should one fail
    // again later, it is warned about anew.
    known = std::move(unreadable);
}

bool is_current_user(const FirestoreFleetRepository& repository) {
    const auto user = repository.firestore().session().user();
    return user.get() && user.get()->user_id == repository.firestore().user_id();
}

}  // namespace pelisto::cloud
