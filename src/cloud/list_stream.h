#pragma once

#include "async/item_stream.h"
#include "cloud/failure.h"

#include <vector>

namespace pelisto::cloud {

// Whole lists, each time one differs from the last, and failures.
template <class T>
using ListStream = async::ItemStream<CloudResult<std::vector<T>>>;

}  // namespace pelisto::cloud
