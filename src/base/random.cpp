/*
 * Fills buffers from the kernel's random source and turns sixteen such bytes into the digits of an
 * identifier.
 */
#include "base/random.h"

#include "base/bytes.h"
#include "base/text.h"

#include <cerrno>

#include <sys/random.h>

namespace pelisto::inline base {

bool system_random(std::span<std::uint8_t> bytes) {
    while (!bytes.empty()) {
        // A call can be interrupted or fill only a part, so the loop goes on with the rest; an
        // empty span succeeds without a call.
        const ssize_t filled = ::getrandom(bytes.data(), bytes.size(), 0);
        if (filled < 0 && errno == EINTR) continue;
        if (filled <= 0) return false;
        bytes = bytes.subspan(static_cast<std::size_t>(filled));
    }
    return true;
}

Result<std::string, RandomError> request_id(const RandomSource& source) {
    auto bytes = random_bytes<16>(source);
    if (!bytes) return failure(bytes);
    return to_hex(*bytes);
}

bool is_opaque_id(std::string_view text) {
    return lower_hex(text, 32);
}

}  // namespace pelisto::inline base
