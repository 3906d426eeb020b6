#include "quic/assertions.h"

#include "base/log.h"

#include <set>
#include <string_view>
#include <utility>

namespace pelisto::quic {
namespace {

struct Failure {
    const char* condition;
    const char* file;
    unsigned line;
};

thread_local bool is_outlived = false;

struct Outlived {
    Outlived() { is_outlived = true; }
    ~Outlived() { is_outlived = false; }
};

// Thrown right through the library, and through that of TLS where it stands between: both are C.
void fail(const Failure& failure) {
    if (is_outlived) throw failure;
}

// Once each: strangers can repeat whatever led there.
void tell(const Failure& failure) {
    thread_local std::set<std::pair<std::string_view, unsigned>> known;
    if (!known.emplace(failure.file, failure.line).second) return;
    log::warn("pelisto::quic", "What a peer sent was too much for ngtcp2; its connection is over",
              {{"assertion", failure.condition}, {"file", failure.file}, {"line", failure.line}});
}

}  // namespace

ngtcp2_ssize outlive_call(ngtcp2_ssize (*call)(const void* context), const void* context) {
    const Outlived outlived;
    try {
        return call(context);
    } catch (const Failure& failure) {
        tell(failure);
        return NGTCP2_ERR_DROP_CONN;
    }
}

}  // namespace pelisto::quic

// The linker leads here whatever calls the two functions that end a program so, and names them like this.
// NOLINTBEGIN(bugprone-reserved-identifier)
extern "C" {

[[noreturn]] void __real___assert_fail(const char* condition, const char* file, unsigned line,
                                       const char* function);
[[noreturn]] void __real_ngtcp2_unreachable_fail(const char* file, int line, const char* function);

[[noreturn]] void __wrap___assert_fail(const char* condition, const char* file, unsigned line,
                                       const char* function) {
    pelisto::quic::fail({condition, file, line});
    __real___assert_fail(condition, file, line, function);
}

[[noreturn]] void __wrap_ngtcp2_unreachable_fail(const char* file, int line, const char* function) {
    pelisto::quic::fail({"unreachable", file, static_cast<unsigned>(line)});
    __real_ngtcp2_unreachable_fail(file, line, function);
}
}
// NOLINTEND(bugprone-reserved-identifier)
