#pragma once

#include "async/task.h"
#include "base/time.h"

#include <cstdint>
#include <functional>
#include <optional>

namespace pelisto::platform {

// What the person has chosen for the whole desktop, as far as it tells.
struct DesktopLook {
    enum class Brightness : std::uint8_t { Unknown, Dark, Light };
    Brightness brightness{};
    std::optional<std::uint32_t> accent;  // 0xFFRRGGBB

    bool operator==(const DesktopLook&) const = default;
};

// The look as it is now. None if nobody tells it within that time.
async::Task<std::optional<DesktopLook>> desktop_look(Duration limit);

// Tells the look once it is known, and again whenever it changes. Goes on for ever: where there is no desktop
// or no portal (org.freedesktop.portal) it waits for one, and tells nothing.
async::Task<> follow_desktop_look(std::function<void(const DesktopLook&)> tell);

}  // namespace pelisto::platform
