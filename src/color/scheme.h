#pragma once

#include "color/hct.h"
#include "ui-core/tone.h"

#include <array>
#include <cstdint>

namespace pelisto::color {

inline constexpr std::size_t kRoleCount = static_cast<std::size_t>(ui_core::ColorRole::OnErrorContainer) + 1;

// A colour for each role, in one brightness.
class Scheme {
public:
    Rgb operator[](ui_core::ColorRole role) const { return colors_[static_cast<std::size_t>(role)]; }
    Rgb& operator[](ui_core::ColorRole role) { return colors_[static_cast<std::size_t>(role)]; }

    bool operator==(const Scheme&) const = default;

private:
    std::array<Rgb, kRoleCount> colors_{};
};

enum class Brightness : std::uint8_t { Light, Dark };

// The expressive scheme of Material Design 3 at standard contrast: its main colours lie far from the source,
// its surfaces near it. Whatever the source, text keeps a contrast of at least 4.5 to what it stands on.
Scheme expressive_scheme(Rgb source, Brightness brightness);

// The source of our own colours, for wherever the desktop has none for us.
inline constexpr Rgb kOwnSource{0xB0, 0x51, 0x36};

}  // namespace pelisto::color
