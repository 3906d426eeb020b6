#pragma once

#include <expected>
#include <utility>

namespace pelisto::inline base {

// What an operation gives that can fail: its value, or the error of its subsystem. Expected failures travel
// this way; exceptions are faults.
template <class T, class E>
using Result = std::expected<T, E>;

// Hands a failure on to the caller, who may expect another value:
//
//     auto record = read_record(text);
//     if (!record) return failure(record);
template <class T, class E>
constexpr std::unexpected<E> failure(Result<T, E>& failed) {
    return std::unexpected<E>(std::move(failed.error()));
}

}  // namespace pelisto::inline base
