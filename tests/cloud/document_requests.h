/*
 * Gives the JSON of the requests a typed shape: a body is read into BatchGet, Begin, Rollback,
 * Commit or RunQuery, and the other structs are parts of these. The structs only carry data; which
 * combinations make sense is checked where they are used. An optional tells a member that was left
 * out from one that was sent, while a defaulted vector is empty in both cases.
 */
#pragma once

#include "base/json.h"
#include "base/time.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

// What programs send to the document store, as far as ours do. An unknown member is an error, as it is there.
namespace pelisto::small_cloud {

// Values with their types: {"name": {"stringValue": "Desk"}}.
using Fields = std::map<std::string, json::Value>;

struct BatchGet {
    std::vector<std::string> documents;
    std::optional<std::string> transaction;
    static const json::Record json_table;
};

struct Empty {
    static const json::Record json_table;
};
// Only readWrite is known, so a request for another sort of transaction fails as it is read.
struct TransactionOptions {
    Empty read_write;
    static const json::Record json_table;
};
struct Begin {
    TransactionOptions options;
    static const json::Record json_table;
};
struct Rollback {
    std::string transaction;
    static const json::Record json_table;
};

struct NewFields {
    std::string name;
    Fields fields;
    static const json::Record json_table;
};
struct FieldMask {
    std::vector<std::string> field_paths;
    static const json::Record json_table;
};
enum class ServerValue : std::uint8_t { RequestTime };
constexpr auto json_names(ServerValue) {
    return json::names("REQUEST_TIME");
}
struct Transform {
    std::string field_path;
    ServerValue set_to_server_value{};
    static const json::Record json_table;
};
// What must hold before a write is done. With both members left out nothing is demanded; exists
// has three states, so false ("must be missing") differs from not given.
struct Precondition {
    std::optional<bool> exists;
    std::optional<Timestamp> update_time;
    static const json::Record json_table;
};
// One of update, removed and verified says what is done and to which document. The mask and the
// transforms matter only for an update, the precondition for all three.
struct Write {
    std::optional<NewFields> update;
    std::optional<std::string> removed;
    std::optional<std::string> verified;
    std::optional<FieldMask> update_mask;
    std::vector<Transform> update_transforms;
    Precondition current_document;
    static const json::Record json_table;
};
struct Commit {
    std::vector<Write> writes;
    std::optional<std::string> transaction;
    static const json::Record json_table;
};

struct Collection {
    std::string collection_id;
    static const json::Record json_table;
};
struct FieldReference {
    std::string field_path;
    static const json::Record json_table;
};
// The names in json_names stand in the order of the enumerators, so a new one has to go to the
// same place in both.
enum class Comparison : std::uint8_t { Equal, Less, LessOrEqual, Greater, GreaterOrEqual };
constexpr auto json_names(Comparison) {
    return json::names("EQUAL", "LESS_THAN", "LESS_THAN_OR_EQUAL", "GREATER_THAN", "GREATER_THAN_OR_EQUAL");
}
struct FieldFilter {
    FieldReference field;
    Comparison op{};
    json::Value value;
    static const json::Record json_table;
};
struct Where {
    FieldFilter field_filter;
    static const json::Record json_table;
};
// Ascending comes first and so is the value of Order's direction when a request leaves it out.
enum class Direction : std::uint8_t { Ascending, Descending };
constexpr auto json_names(Direction) {
    return json::names("ASCENDING", "DESCENDING");
}
struct Order {
    FieldReference field;
    Direction direction{};
    static const json::Record json_table;
};
struct StructuredQuery {
    std::vector<Collection> from;
    std::optional<Where> where;
    std::vector<Order> order_by;
    // Left out means no limit, which differs from a limit of 0: that one leaves no documents.
    std::optional<std::uint32_t> limit;
    static const json::Record json_table;
};
struct RunQuery {
    StructuredQuery structured_query;
    static const json::Record json_table;
};

}  // namespace pelisto::small_cloud
