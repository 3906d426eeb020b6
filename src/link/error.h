#pragma once

#include "base/result.h"

#include <cstdint>
#include <string>

namespace pelisto::link {

// Why something between two devices failed. People see the text.
struct LinkError {
    enum Kind : std::uint8_t {
        InvalidInput,  // a caller on this device asked for what the link refuses
        Transport,     // the connection below, in its own words
        Protocol,      // the peer broke the rules
        Closed,        // the endpoint or the link was shut down, or nobody used it
        Revoked,       // the peer is not, or no longer, in the fleet
        Goodbye,       // the peer ended the link
        TimedOut,
        RouteOverflow,  // a feature did not take new peers fast enough
        InvalidCache,   // the file of known peers is damaged, or was signed by another key
        LostKey,        // that of this device is damaged, or opens for nobody any more
        ReplacedKey,    // that of this device isn't the one by which its account knows it
        Io              // the disk, in the system's words
    };

    LinkError(Kind its_kind, std::string its_detail = {}) : kind(its_kind), detail(std::move(its_detail)) {}

    std::string text() const;
    bool operator==(const LinkError&) const = default;

    Kind kind;

    // Of InvalidInput, Transport, Protocol, LostKey, ReplacedKey and Io; for Goodbye the reason's name.
    std::string detail;
};

template <class T>
using LinkResult = Result<T, LinkError>;

}  // namespace pelisto::link
