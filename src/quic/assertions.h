#pragma once

#include <ngtcp2/ngtcp2.h>

// What strangers send has led the transport's library into failing assertions again and again, each time into
// another one, and each would end the program.
namespace pelisto::quic {

ngtcp2_ssize outlive_call(ngtcp2_ssize (*call)(const void* context), const void* context);

// Calls what acts on a peer's words. An assertion that fails in there ends the connection alone: the answer
// is NGTCP2_ERR_DROP_CONN then, and the library may do nothing more with that connection but tell of it and
// delete it. Everywhere else a failed assertion ends the program, which could only go on in a worse way.
template <class Call>
auto outlive(const Call& call) {
    const auto unpacked = [](const void* context) -> ngtcp2_ssize {
        return (*static_cast<const Call*>(context))();
    };
    return static_cast<decltype(call())>(outlive_call(unpacked, &call));
}

}  // namespace pelisto::quic
