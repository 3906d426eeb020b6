/*
 * Serves allocations from the heap and keeps one running total of usable block sizes, reached
 * through the user pointer; a null block counts as 0.
 */
#include "quic/memory.h"

#include <cstdlib>

#include <malloc.h>

namespace pelisto::quic {
namespace {

std::size_t& used_by(void* user) {
    return *static_cast<std::size_t*>(user);
}

void* count(void* block, void* user) {
    used_by(user) += ::malloc_usable_size(block);
    return block;
}

void release(void* block, void* user) {
    used_by(user) -= ::malloc_usable_size(block);
    std::free(block);
}

void* resize(void* block, std::size_t size, void* user) {
    const std::size_t before = ::malloc_usable_size(block);
    void* resized = std::realloc(block, size);
    // When a block shrinks, the unsigned difference wraps and the sum wraps back: from 64 to 40 it
    // falls by 24. On failure the old block lives on, still counted.
    if (resized) used_by(user) += ::malloc_usable_size(resized) - before;
    return resized;
}

}  // namespace

Memory::Memory()
    : functions_{&used_, [](std::size_t size, void* user) { return count(std::malloc(size), user); }, release,
                 [](std::size_t count_of, std::size_t size, void* user) {
                     return count(std::calloc(count_of, size), user);
                 },
                 resize} {}

}  // namespace pelisto::quic
