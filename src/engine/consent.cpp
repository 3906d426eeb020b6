/*
 * Lays down how questions of consent are written as JSON. PendingQuestion builds on
 * ConsentQuestion and adds the time at which the question expires.
 */
#include "engine/consent.h"

#include "base/json.h"

namespace pelisto::engine {

using json::field;
using json::flattened;

// The strings are the names in the document and differ from the members' where those have two
// words: peer_name is "peerName". Whoever reads the document depends on them.
constinit const json::Record ConsentQuestion::json_table{"ConsentQuestion",
                                                         {
                                                             field<&ConsentQuestion::id>("id"),
                                                             field<&ConsentQuestion::peer>("peer"),
                                                             field<&ConsentQuestion::peer_name>("peerName"),
                                                             field<&ConsentQuestion::feature>("feature"),
                                                             field<&ConsentQuestion::subject>("subject"),
                                                         }};

// The question's fields stand beside "expiresAt" in one object, not in an object of their own.
constinit const json::Record PendingQuestion::json_table{"PendingQuestion",
                                                         {
                                                             flattened<&PendingQuestion::question>(),
                                                             field<&PendingQuestion::expires_at>("expiresAt"),
                                                         }};

}  // namespace pelisto::engine
