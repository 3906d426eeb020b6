/*
 * Turns a link error into text for people: a fixed sentence, or the detail with or without a
 * prefix.
 */
#include "link/error.h"

namespace pelisto::link {

std::string LinkError::text() const {
    switch (kind) {
        case InvalidInput: return "Invalid input: " + detail;
        case Transport: return "Transport: " + detail;
        case Protocol: return "Protocol: " + detail;
        case Closed: return "Endpoint or link is closed";
        case Revoked: return "Peer is unknown or revoked";
        case Goodbye: return "Peer closed the link: " + detail;
        case TimedOut: return "Link operation timed out";
        case RouteOverflow: return "Feature subscription overflowed";
        case InvalidCache: return "Fleet cache authentication failed";
        // These show the detail alone, so whoever creates one must put the whole message there; an
        // empty detail gives an empty text.
        case LostKey:
        case ReplacedKey:
        case Io: break;
    }
    return detail;
}

}  // namespace pelisto::link
