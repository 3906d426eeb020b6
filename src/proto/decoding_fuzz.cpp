/*
 * Hands the fuzzer's bytes to decoding_fault and aborts when it reports a fault, which the fuzzer
 * records as a crash.
 */
#include "proto/testing.h"

#include <cstdio>
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string fault = pelisto::proto::testing::decoding_fault({data, size});
    if (!fault.empty()) {
        std::fprintf(stderr, "%s\n", fault.c_str());
        std::abort();
    }
    return 0;
}
