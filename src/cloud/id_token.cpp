/*
 * Decodes the claims in the middle part of an ID token and compares them with what the caller
 * expects. Whatever read_claims cannot read becomes InvalidData, while readable claims for another
 * client or sign-in become Unauthorized.
 */
#include "cloud/id_token.h"

#include "base/bytes.h"
#include "base/digest.h"
#include "base/json.h"

#include <string>

namespace pelisto::cloud {
namespace {

constexpr std::size_t kLongestToken = std::size_t{16} * 1024;

struct Claims {
    std::string aud;
    std::optional<std::string> nonce;
    static const json::Record json_table;
};
constinit const json::Record Claims::json_table{
    "Claims", {json::field<&Claims::aud>("aud"), json::field<&Claims::nonce>("nonce")}, json::only_object};

// The middle one of three parts between dots.
std::optional<Claims> read_claims(std::string_view token) {
    const std::size_t first = token.find('.');
    const std::size_t last = token.rfind('.');
    // Without a dot both searches give npos, so first == last covers that case too. The length is
    // tested before anything is decoded.
    if (token.size() > kLongestToken || first == 0 || first == last || last + 1 == token.size())
        return std::nullopt;
    // A further dot is no letter of the alphabet.
    const auto payload = from_base64url(token.substr(first + 1, last - first - 1));
    if (!payload) return std::nullopt;
    auto claims = json::read_text<Claims>(text_of(*payload));
    return claims ? std::optional(*std::move(claims)) : std::nullopt;
}

}  // namespace

CloudResult<void> verify_claims(std::string_view id_token, std::string_view client_id,
                                std::optional<std::string_view> expected_nonce) {
    const auto claims = read_claims(id_token);
    if (!claims) return std::unexpected(CloudFailure::InvalidData);
    if (claims->aud != client_id) return std::unexpected(CloudFailure::Unauthorized);
    // Without an expected nonce the claim is not looked at. A missing or null one is compared as
    // empty text, so it does not match "n1".
    if (expected_nonce && !equal_secrets(bytes_of(claims->nonce.value_or("")), bytes_of(*expected_nonce))) {
        return std::unexpected(CloudFailure::Unauthorized);
    }
    return {};
}

}  // namespace pelisto::cloud
