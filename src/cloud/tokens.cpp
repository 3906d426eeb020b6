/*
 * Checks what a sign-in brought and fixes its end as a point in time, so that later checks only
 * subtract the present from it.
 */
#include "cloud/tokens.h"

#include "base/number.h"
#include "base/text.h"

#include <optional>
#include <utility>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;

// One plus is dropped and no more: "++1" leaves "+1", which is refused.
std::optional<std::uint64_t> read_seconds(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    return read_number<std::uint64_t>(text);
}

}  // namespace

CloudResult<Tokens> Tokens::create(std::string id_token, std::string refresh_token, std::string_view lifetime,
                                   async::Instant start) {
    const auto seconds = read_seconds(lifetime);
    // Compared before adding, because the sum could overflow: from a start of 1 s, 9223372035 s
    // still fit into 64 bits of nanoseconds.
    const auto longest = std::chrono::floor<std::chrono::seconds>(async::Instant::max() - start).count();
    if (!seconds || *seconds == 0 || *seconds > static_cast<std::uint64_t>(longest) ||
        trim(id_token).empty() || trim(refresh_token).empty()) {
        return std::unexpected(CloudFailure::InvalidData);
    }
    return Tokens{std::move(id_token), std::move(refresh_token), start + std::chrono::seconds(*seconds)};
}

bool Tokens::needs_refresh() const {
    return expires_at - async::MonoClock::now() <= 60s;
}

}  // namespace pelisto::cloud
