/*
 * Owns one descriptor, with negative numbers for none, and passes it on by moves so that it has a
 * single owner.
 */
#pragma once

#include <utility>

#include <unistd.h>

namespace pelisto::platform {

// Closes a descriptor at its end.
class Descriptor {
public:
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        // The former descriptor goes to the other object and is closed when that ends.
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() { close(); }

    explicit operator bool() const { return number_ >= 0; }
    int number() const { return number_; }
    int release() { return std::exchange(number_, -1); }
    void close() {
        // The number is forgotten before the call, so closing again does nothing.
        if (number_ >= 0) ::close(release());
    }

private:
    int number_;
};

}  // namespace pelisto::platform
