#pragma once

#include <cstdint>

namespace pelisto::color {

// A colour of the screen, in sRGB.
struct Rgb {
    std::uint8_t red = 0;
    std::uint8_t green = 0;
    std::uint8_t blue = 0;

    bool operator==(const Rgb&) const = default;
};

// A colour as an eye sees it: hue, chroma and tone, the colour space of Material Design 3. Hue and chroma are
// those of the colour appearance model CAM16 under ordinary room light, tone is the lightness L* of CIELAB.
// The difference of two tones alone tells the contrast between them, whatever the hues.
struct Hct {
    double hue = 0;     // degrees: 27 is red, 142 green, 283 blue
    double chroma = 0;  // 0 is without colour; how far it reaches depends on hue and tone
    double tone = 0;    // from 0, black, to 100, white
};

Hct to_hct(Rgb color);

// The colour of that hue and tone whose chroma comes closest to what is asked for: a screen can't show all.
Rgb from_hct(const Hct& color);

}  // namespace pelisto::color
