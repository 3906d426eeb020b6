#pragma once

#include "async/loop.h"
#include "base/time.h"
#include "tests/cloud/document_requests.h"
#include "tests/cloud/message.h"
#include "tests/cloud/tokens.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelisto::small_cloud {

struct Document {
    Fields fields;
    Timestamp created;
    Timestamp updated;
};

// The document store. Everybody reads and writes below "apps/pelisto/users/" and their own user id, and
// nothing else. A transaction holds nobody up: it fails when it is committed, if somebody has changed what it
// read.
class Documents {
public:
    explicit Documents(const Tokens& tokens) : tokens_(tokens) {}

    // The real store refuses transactions to whoever comes with a person's token.
    bool has_transactions = false;

    // What the real store would put on the bill: the documents that were read, and one for each request that
    // found none.
    std::uint64_t reads = 0;

    // The store's own clock, and how far it is ahead of that of this machine.
    Timestamp now() const { return async::utc_now() + ahead; }
    Duration ahead{};

    Answer answer(std::string_view operation, const Request& request);

    // For tests, which play the other devices. Fields are a JSON object of typed values, taken and given as
    // it is: {"name":{"stringValue":"Desk"}}. A missing document has an empty text.
    void put(const std::string& path, std::string_view fields);
    void remove(const std::string& path);
    std::string fields(const std::string& path) const;

    void remove_all(const Person& person);

private:
    struct Transaction {
        const Person* person;
        std::map<std::string, std::optional<Timestamp>> read;  // when each document had changed last
    };

    // One commit: what it changes shows only when all of it has succeeded.
    struct Changes {
        Timestamp time;
        std::map<std::string, std::optional<Document>> documents;
    };

    Answer get(const std::string& path);
    Answer list(const std::string& collection, const Form& query);
    Answer batch_get(const Person& person, std::string_view body);
    Answer run_query(const std::string& parent, std::string_view body);
    Answer begin(const Person& person, std::string_view body);
    Answer commit(const Person& person, std::string_view body);
    Answer roll_back(const Person& person, std::string_view body);

    // The documents right in a collection, sorted by their ids.
    std::vector<std::pair<std::string, const Document*>> inside(const std::string& collection) const;

    Result<Transaction*, Refusal> transaction(const Person& person, const std::string& id);
    Answer write(const Person& person, const Write& write, Changes& changes) const;
    std::optional<Timestamp> updated(const std::string& path) const;
    Timestamp next_time();

    const Tokens& tokens_;
    std::map<std::string, Document> documents_;  // by path
    std::map<std::string, Transaction> transactions_;
    int begun_ = 0;
    Timestamp latest_;
};

}  // namespace pelisto::small_cloud
