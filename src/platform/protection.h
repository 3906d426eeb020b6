#pragma once

#include "base/bytes.h"
#include "base/random.h"
#include "base/result.h"

#include <optional>
#include <string>

// Bytes for a file that only the same person on the same machine can read back. Each time they are encrypted
// with a new key, which is kept where the person's other secrets are; the bytes only tell its name. So two
// programs that protect something at once never take each other's key away.
namespace pelisto::platform {

struct ProtectionError {
    std::string message;
    bool is_lasting = false;  // no later attempt will go better: what is kept is damaged or somebody else's
    const std::string& text() const { return message; }
    bool operator==(const ProtectionError&) const = default;
};

// Keeps secrets of the person, each under a name. Its calls may wait for the person: not on the thread of the
// loop.
class SecretKeeper {
public:
    virtual ~SecretKeeper() = default;
    virtual Result<std::optional<std::string>, ProtectionError> read(const std::string& name) = 0;
    virtual Result<void, ProtectionError> keep(const std::string& name, const std::string& secret) = 0;
    virtual Result<void, ProtectionError> remove(const std::string& name) = 0;
};

Result<Bytes, ProtectionError> protect(ByteView plain, SecretKeeper& keeper, const RandomSource& random);
Result<Bytes, ProtectionError> unprotect(ByteView bytes, SecretKeeper& keeper);

// For bytes that nobody will read back: throws their key away.
void give_up(ByteView bytes, SecretKeeper& keeper);

}  // namespace pelisto::platform
