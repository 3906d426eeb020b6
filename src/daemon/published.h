#pragma once

#include "async/watch.h"

namespace pelisto::daemon {

// Takes back what was published when its publisher ends, however that happens.
template <class T>
class Published {
public:
    explicit Published(async::Watch<T>& watch) : watch_(watch) {}
    Published(const Published&) = delete;
    Published& operator=(const Published&) = delete;
    ~Published() { watch_.set(T()); }

    void set(T value) { watch_.set(std::move(value)); }

private:
    async::Watch<T>& watch_;
};

}  // namespace pelisto::daemon
