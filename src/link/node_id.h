#pragma once

#include "base/digest.h"
#include "base/result.h"

#include <compare>
#include <string>
#include <string_view>

namespace pelisto::link {

struct InvalidNodeId {
    std::string_view text() const { return "Invalid node id"; }
};

// The public key by which a device is known to its peers, as text: hexadecimal digits, or base 32 without
// padding, in either case. We write lower-case digits only, because the cloud compares texts.
class NodeId {
public:
    NodeId() = default;
    explicit NodeId(const Ed25519PublicKey& key) : key_(key) {}
    static Result<NodeId, InvalidNodeId> parse(std::string_view text);

    std::string text() const;
    const Ed25519PublicKey& key() const { return key_; }

    friend auto operator<=>(const NodeId&, const NodeId&) = default;

private:
    Ed25519PublicKey key_{};
};

}  // namespace pelisto::link
