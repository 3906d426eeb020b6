#pragma once

#include "base/time.h"

#include <optional>

namespace pelisto::desktop {

// How a page comes in: for 0.45 seconds the corners of its cards spring open. It goes by the wall clock, and
// ends when that jumps.
class Transition {
public:
    void start(Timestamp now);
    void advance(Timestamp now);

    bool is_running() const { return started_.has_value(); }

    // Of the corners' full radius: from three quarters, once a little beyond the whole, to 1.
    float radius_scale() const;

private:
    std::optional<Timestamp> started_;
    float elapsed_ = 0;  // seconds
};

}  // namespace pelisto::desktop
