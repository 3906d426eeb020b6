#include "desktop/transition.h"

#include <chrono>
#include <cmath>

namespace pelisto::desktop {

void Transition::start(Timestamp now) {
    started_ = now;
    elapsed_ = 0;
}

void Transition::advance(Timestamp now) {
    if (!started_) return;
    elapsed_ = std::chrono::duration<float>(now - *started_).count();
    if (elapsed_ < 0 || elapsed_ >= 0.45F) started_.reset();
}

// A spring of the natural frequency √380 and the damping 0.8, let go a quarter below its rest.
float Transition::radius_scale() const {
    if (!started_) return 1;
    const float damping = std::exp(-15.5948715F * elapsed_);
    const float angle = 11.696154F * elapsed_;
    return 1 - 0.25F * damping * (std::cos(angle) + 1.3333334F * std::sin(angle));
}

}  // namespace pelisto::desktop
