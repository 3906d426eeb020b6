#pragma once

#include "async/task.h"
#include "cloud/document.h"
#include "cloud/firebase_auth_session.h"
#include "cloud/http.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::cloud {

// The way into the document store, for one person's documents. A small value whose copies share the session;
// it has to outlive its operations.
//
// An operation belongs to the epoch of the session in which its caller began, and nothing that arrives after
// the account has changed is handed out: that is Unauthorized. While the account is being changed nothing is
// sent: Conflict. Nothing is tried again here.
class Firestore {
public:
    // The identifier becomes part of paths as it is, so it has been checked (validate_id).
    Firestore(std::shared_ptr<FirebaseAuthSession> session, std::string user_id);

    const std::string& user_id() const { return user_id_; }
    FirebaseAuthSession& session() const { return *session_; }

    std::string account() const;                          // the path that all others begin with
    std::string collection(std::string_view name) const;  // the path of one of the person's collections
    std::string resource(std::string_view path) const;    // the full name of what is at a path

    // Nothing if there is no such document. In a transaction, what was read must not change until its commit.
    async::Task<CloudResult<std::optional<Document>>> get(std::uint64_t epoch, std::string path,
                                                          std::optional<std::string> transaction = {}) const;

    // Since the first request that found the store away, or talking nonsense. None while it makes sense.
    std::optional<async::Instant> away_since() const { return known_->away_since; }

    // All documents right in a collection, as they came.
    async::Task<CloudResult<json::Value::Array>> list(std::uint64_t epoch, std::string collection) const;

    // The documents below a path that a structured query finds.
    async::Task<CloudResult<json::Value::Array>> query(std::uint64_t epoch, std::string parent,
                                                       json::Value query) const;

    // Nothing where the store gives no transactions to people's programs, as the real one does: a commit then
    // has to name the version of every document that it rests on. Who has heard so once doesn't ask again.
    async::Task<CloudResult<std::optional<std::string>>> begin(std::uint64_t epoch) const;
    async::Task<CloudResult<void>> commit(std::uint64_t epoch, json::Value write,
                                          std::optional<std::string> transaction = {}) const;
    async::Task<CloudResult<void>> commit_writes(std::uint64_t epoch, json::Value::Array writes,
                                                 std::optional<std::string> transaction = {}) const;
    async::Task<> rollback(std::uint64_t epoch, std::string transaction) const;  // failures are logged

    // A write for a commit: these fields, if the precondition holds. With a mask the document's other fields
    // stay, without one they go.
    json::Value update(std::string_view path, const DocumentFields& fields, json::Value precondition,
                       bool mask) const;

    // A write that changes nothing: the commit fails unless the precondition holds.
    json::Value verify(std::string_view path, json::Value precondition) const;

private:
    HttpRequest request(std::string_view operation) const;
    HttpRequest request(std::string_view operation, const json::Value& body) const;

    // Adds the token, and another one if the store refuses that. A store that refuses both is as good as
    // away, as is one that denies a read to a good token: the fault is not the person's.
    async::Task<CloudResult<json::Value>> send(std::uint64_t epoch, HttpRequest request) const;
    async::Task<CloudResult<HttpResponse>> ask(std::uint64_t epoch, HttpRequest request) const;
    async::Task<CloudResult<HttpResponse>> ask_with(std::string id_token, HttpRequest request) const;
    async::Task<CloudResult<HttpResponse>> ask_once(HttpRequest request) const;
    async::Task<CloudResult<void>> probe(std::string id_token, int number_before) const;

    // Reads what a commit has written first. Some stores say no more to a commit than "{}", or nothing at
    // all. One in trouble says so, too, and has stored nothing: it is away.
    async::Task<CloudResult<void>> confirm(std::uint64_t epoch, const json::Value& write) const;

    void notice(const CloudResult<json::Value>& answer) const;
    CloudFailure trouble(const CloudFailure& failed) const;
    CloudFailure outage(const CloudFailure& failed) const;

    std::shared_ptr<FirebaseAuthSession> session_;
    std::string user_id_;
    std::string database_;

    struct Probe {
        int number = 0;
        std::string id_token{};  // once there is an answer
        CloudResult<void> answer{};
    };
    struct Known {
        bool has_transactions = true;  // as far as is known
        std::optional<async::Instant> away_since;
        std::map<CloudFailure::Kind, async::Instant> logged_until;  // what was wrong with its answers
        async::Mutex probing;
        Probe latest;
    };
    std::shared_ptr<Known> known_ = std::make_shared<Known>();
};

// For a query: the documents whose field compares so with a typed value.
json::Value where_field(std::string_view path, std::string_view comparison, json::Value value);

}  // namespace pelisto::cloud
