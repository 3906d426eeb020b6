/*
 * Gives a question to the person its JSON form, from which it can also be read back.
 */
#include "ipc/pending_question.h"

#include "base/json.h"

namespace pelisto::ipc {

using json::field;

// The keys peerName and expiresAt are in camel case, unlike the member names and the snake case of
// the desktop snapshot. None of the fields is marked defaulted, so each must be present.
constinit const json::Record PendingQuestion::json_table{"PendingQuestion",
                                                         {
                                                             field<&PendingQuestion::id>("id"),
                                                             field<&PendingQuestion::peer>("peer"),
                                                             field<&PendingQuestion::peer_name>("peerName"),
                                                             field<&PendingQuestion::feature>("feature"),
                                                             field<&PendingQuestion::subject>("subject"),
                                                             field<&PendingQuestion::expires_at>("expiresAt"),
                                                         }};

}  // namespace pelisto::ipc
