/*
 * Ties the members of the request structs to their JSON names, so that json::read_text turns a
 * body into typed data in one step. The tables lead to one another through the types of the
 * members: reading a Commit goes on to Write, and from there to NewFields, FieldMask, Transform
 * and Precondition. They are constinit, so they are ready before any dynamic initialisation runs.
 * A member added to a struct needs its entry here too, or requests that carry it are refused.
 */
#include "tests/cloud/document_requests.h"

namespace pelisto::small_cloud {
namespace {

// Shared by all the tables below, so a misspelt member fails deep inside a request just as it does
// at the top.
constexpr json::RecordRules kStrict = json::refuse_unknown | json::only_object;

}  // namespace

using json::defaulted, json::field;

constinit const json::Record BatchGet::json_table{
    "BatchGet",
    {field<&BatchGet::documents>("documents"), field<&BatchGet::transaction>("transaction")},
    kStrict};

constinit const json::Record Empty::json_table{"Empty", {}, kStrict};
constinit const json::Record TransactionOptions::json_table{
    "TransactionOptions", {field<&TransactionOptions::read_write>("readWrite")}, kStrict};
constinit const json::Record Begin::json_table{"Begin", {field<&Begin::options>("options")}, kStrict};
constinit const json::Record Rollback::json_table{
    "Rollback", {field<&Rollback::transaction>("transaction")}, kStrict};

// The fields may be left out, which is how a document without fields arrives.
constinit const json::Record NewFields::json_table{
    "NewFields", {field<&NewFields::name>("name"), field<&NewFields::fields>("fields", defaulted)}, kStrict};
constinit const json::Record FieldMask::json_table{
    "FieldMask", {field<&FieldMask::field_paths>("fieldPaths", defaulted)}, kStrict};
constinit const json::Record Transform::json_table{
    "Transform",
    {field<&Transform::field_path>("fieldPath"), field<&Transform::set_to_server_value>("setToServerValue")},
    kStrict};
constinit const json::Record Precondition::json_table{
    "Precondition",
    {field<&Precondition::exists>("exists"), field<&Precondition::update_time>("updateTime")},
    kStrict};
// The JSON name "delete" is a keyword in C++, hence the member's other name. The table lets
// update, delete and verify come together or not at all; Documents::write insists on exactly one.
constinit const json::Record Write::json_table{
    "Write",
    {field<&Write::update>("update"), field<&Write::removed>("delete"), field<&Write::verified>("verify"),
     field<&Write::update_mask>("updateMask"),
     field<&Write::update_transforms>("updateTransforms", defaulted),
     field<&Write::current_document>("currentDocument", defaulted)},
    kStrict};
constinit const json::Record Commit::json_table{
    "Commit",
    {field<&Commit::writes>("writes", defaulted), field<&Commit::transaction>("transaction")},
    kStrict};

constinit const json::Record Collection::json_table{
    "Collection", {field<&Collection::collection_id>("collectionId")}, kStrict};
constinit const json::Record FieldReference::json_table{
    "FieldReference", {field<&FieldReference::field_path>("fieldPath")}, kStrict};
// Here json::field is spelled out, since inside the initialiser of a static member the plain name
// would find the struct's own member called field. The same goes for Order.
constinit const json::Record FieldFilter::json_table{
    "FieldFilter",
    {json::field<&FieldFilter::field>("field"), json::field<&FieldFilter::op>("op"),
     json::field<&FieldFilter::value>("value")},
    kStrict};
constinit const json::Record Where::json_table{
    "Where", {field<&Where::field_filter>("fieldFilter")}, kStrict};
constinit const json::Record Order::json_table{
    "Order",
    {json::field<&Order::field>("field"), json::field<&Order::direction>("direction", defaulted)},
    kStrict};
constinit const json::Record StructuredQuery::json_table{
    "StructuredQuery",
    {field<&StructuredQuery::from>("from"), field<&StructuredQuery::where>("where"),
     field<&StructuredQuery::order_by>("orderBy", defaulted), field<&StructuredQuery::limit>("limit")},
    kStrict};
constinit const json::Record RunQuery::json_table{
    "RunQuery", {field<&RunQuery::structured_query>("structuredQuery")}, kStrict};

}  // namespace pelisto::small_cloud
