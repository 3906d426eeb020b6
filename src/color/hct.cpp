/*
 * Converts screen colours to hue, chroma and tone and back, with hue and chroma from CAM16 and the
 * tone being L*. to_hct is a straight calculation from channels to linear light, to cones and to
 * their responses. The way back has to search, since a tone gives the luminance but CAM16 starts
 * from its own lightness J: find_light looks for J, and from_hct for the largest chroma a screen
 * can show. Both directions use the same Surroundings.
 */
#include "color/hct.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

// CAM16 after Li et al., "Comprehensive color solutions: CAM16, CAT16, and CAM16-UCS" (2017), whose names of
// quantities are kept here. Luminances are relative: white has 100.
namespace pelisto::color {

namespace {

using Vector = std::array<double, 3>;
using Matrix = std::array<Vector, 3>;

constexpr Vector operator*(const Matrix& matrix, const Vector& vector) {
    Vector product{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column)
            product[row] += matrix[row][column] * vector[column];
    }
    return product;
}

constexpr Matrix operator*(const Matrix& one, const Matrix& other) {
    Matrix product{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column) {
            for (std::size_t i = 0; i < 3; ++i) product[row][column] += one[row][i] * other[i][column];
        }
    }
    return product;
}

// Counting rows and columns in a circle gives the cofactors their signs: for (0, 1) it is m[1][2]
// * m[2][0] - m[1][0] * m[2][2]. The determinant must not be zero.
constexpr Matrix inverse(const Matrix& m) {
    const auto cofactor = [&m](std::size_t row, std::size_t column) {
        const std::size_t r1 = (row + 1) % 3;
        const std::size_t r2 = (row + 2) % 3;
        const std::size_t c1 = (column + 1) % 3;
        const std::size_t c2 = (column + 2) % 3;
        return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    };
    const double determinant = m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
    Matrix result{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column)
            result[row][column] = cofactor(column, row) / determinant;
    }
    return result;
}

// The second row adds up to 1, so equal channels have a luminance of just their own value, and
// white has 100.
constexpr Matrix kXyzFromLinear{
    {{0.41233895, 0.35762064, 0.18051042}, {0.2126, 0.7152, 0.0722}, {0.01932141, 0.11916382, 0.95034478}}};
constexpr Matrix kConesFromXyz{
    {{0.401288, 0.650173, -0.051461}, {-0.250268, 1.204414, 0.045854}, {-0.002079, 0.048952, 0.953127}}};
// The right matrix works first: linear light to XYZ, then to cones.
constexpr Matrix kConesFromLinear = kConesFromXyz * kXyzFromLinear;
constexpr Matrix kLinearFromCones = inverse(kConesFromLinear);
constexpr Vector kWhite{95.047, 100, 108.883};  // daylight, D65

// ---- sRGB's curve, and the lightness L* ----

double linear(std::uint8_t channel) {
    const double value = channel / 255.0;
    // Straight near black and a power above. The border is that of channel() seen from the other
    // side: 0.040449936 / 12.92 is 0.0031308.
    return 100 * (value <= 0.040449936 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4));
}

std::uint8_t channel(double linear) {
    // Keeps the result within 0 to 255, which the cast needs.
    const double part = std::clamp(linear / 100, 0.0, 1.0);
    const double value = part <= 0.0031308 ? part * 12.92 : 1.055 * std::pow(part, 1 / 2.4) - 0.055;
    return static_cast<std::uint8_t>(std::lround(value * 255));
}

constexpr double kKappa = 24389.0 / 27;  // the slope of L* near black

double luminance_of_tone(double tone) {
    // Both pieces meet at tone 8, where (24 / 116)^3 and 8 / kKappa are 216 / 24389, the border in
    // tone_of_luminance. Tone 50 gives about 18.4.
    return tone > 8 ? 100 * std::pow((tone + 16) / 116, 3) : 100 * tone / kKappa;
}

double tone_of_luminance(double luminance) {
    const double part = luminance / 100;
    return part > 216.0 / 24389 ? 116 * std::cbrt(part) - 16 : part * kKappa;
}

double luminance(const Vector& linear) {
    return kXyzFromLinear[1][0] * linear[0] + kXyzFromLinear[1][1] * linear[1] +
           kXyzFromLinear[1][2] * linear[2];
}

// ---- How the eye answers in ordinary room light ----

struct Surroundings {
    // The order matters: respond() reads strength and discount, so both must be set before white
    // is sent through it, and white_response needs the induction.
    Surroundings() {
        constexpr double kSurround = 0.69;  // average
        const double grey = luminance_of_tone(50);
        const double adapting = 200 / std::numbers::pi * grey / 100;
        const double degree = 1 - std::exp((-adapting - 42) / 92) / 3.6;
        const Vector white = kConesFromXyz * kWhite;
        const double k = 1 / (5 * adapting + 1);
        const double k4 = k * k * k * k;
        strength = k4 * adapting + 0.1 * (1 - k4) * (1 - k4) * std::cbrt(5 * adapting);
        const double n = grey / 100;
        induction = 0.725 / std::pow(n, 0.2);
        exponent = kSurround * (1.48 + std::sqrt(n));
        spread = std::pow(1.64 - std::pow(0.29, n), 0.73);
        // With a degree of 1, white would come out as 100 in each cone; with 0, nothing would be
        // adapted.
        for (std::size_t i = 0; i < 3; ++i) discount[i] = degree * 100 / white[i] + 1 - degree;
        const Vector answer = respond(white);
        white_response = (2 * answer[0] + answer[1] + 0.05 * answer[2]) * induction;
    }

    Vector respond(const Vector& cones) const {
        Vector answer{};
        for (std::size_t i = 0; i < 3; ++i) {
            const double light = cones[i] * discount[i];
            // The power is taken of the size and the sign put back after, since a negative number
            // to the power of 0.42 is NaN. The answer stays below 400, however strong the light.
            const double part = std::pow(strength * std::abs(light) / 100, 0.42);
            answer[i] = std::copysign(400 * part / (part + 27.13), light);
        }
        return answer;
    }

    // Undoes respond(). No light gives an answer beyond 400; there the quotient is negative, and
    // the 0 keeps it from becoming NaN in the power.
    Vector cones(const Vector& answer) const {
        Vector cones{};
        for (std::size_t i = 0; i < 3; ++i) {
            const double size = std::abs(answer[i]);
            const double part = std::max(0.0, 27.13 * size / (400 - size));
            cones[i] = std::copysign(100 / strength * std::pow(part, 1 / 0.42), answer[i]) / discount[i];
        }
        return cones;
    }

    Vector discount{};          // D_rgb: how far the eye gets used to the white
    double strength = 0;        // F_L
    double induction = 0;       // N_bb and N_cb
    double exponent = 0;        // c z
    double spread = 0;          // (1.64 - 0.29^n)^0.73
    double white_response = 0;  // A_w
};

// Worked out once, at the first call.
const Surroundings& surroundings() {
    static const Surroundings kRoom;
    return kRoom;
}

// Takes radians. Both directions use it, so that what to_hct multiplies by, light() can undo.
double eccentricity(double hue) {
    return 50000.0 / 13 * surroundings().induction * 0.25 * (std::cos(hue + 2) + 3.8);
}

// The light of a colour with CAM16's lightness J. Its channels may lie beyond what a screen can show.
Vector light(double lightness, double chroma, double hue) {
    const Surroundings& room = surroundings();
    // Solves the chroma of to_hct for t. J goes to 100 here but to 1 there, and must be above
    // zero.
    const double t = std::pow(chroma / std::sqrt(lightness / 100) / room.spread, 1 / 0.9);
    const double p2 = room.white_response * std::pow(lightness / 100, 1 / room.exponent) / room.induction;
    const double cosine = std::cos(hue);
    const double sine = std::sin(hue);
    // The length of (a, b) along the hue. Without chroma t is 0, and so are a and b, which leaves
    // grey.
    const double gamma = 23 * (p2 + 0.305) * t / (23 * eccentricity(hue) + 11 * t * cosine + 108 * t * sine);
    const double a = gamma * cosine;
    const double b = gamma * sine;
    return kLinearFromCones *
           room.cones({(460 * p2 + 451 * a + 288 * b) / 1403, (460 * p2 - 891 * a - 261 * b) / 1403,
                       (460 * p2 - 220 * a - 6300 * b) / 1403});
}

bool on_screen(const Vector& light) {
    // Lets through what only rounding has pushed over the edge; channel() clamps it later.
    constexpr double kRounding = 0.01;
    return std::ranges::all_of(light,
                               [](double part) { return part >= -kRounding && part <= 100 + kRounding; });
}

// The light of that luminance, hue and chroma; nothing where no screen can show it.
std::optional<Vector> find_light(double wanted, double chroma, double hue) {
    // Only a first guess, near enough for the steps below: for grey of luminance 18.4 it is about
    // 47.
    double lightness = 11 * std::sqrt(wanted);
    for (int step = 0; step < 50; ++step) {
        const Vector found = light(lightness, chroma, hue);
        const double now = luminance(found);
        // Written this way round to catch NaN too. With a wanted luminance of 0 the search ends
        // here, and from_hct keeps its black.
        if (!(now > 0)) return std::nullopt;
        if (std::abs(now - wanted) < 1e-6 * wanted) {
            if (!on_screen(found)) return std::nullopt;
            return found;
        }
        // If the luminance is a quarter of what is wanted, J is doubled.
        lightness *= std::sqrt(wanted / now);  // luminance grows nearly with the square of J
    }
    return std::nullopt;
}

Rgb shown(const Vector& light) {
    return {channel(light[0]), channel(light[1]), channel(light[2])};
}

}  // namespace

Hct to_hct(Rgb color) {
    const Surroundings& room = surroundings();
    const Vector light{linear(color.red), linear(color.green), linear(color.blue)};
    const auto [red, green, blue] = room.respond(kConesFromLinear * light);
    const double a = (11 * red - 12 * green + blue) / 11;
    const double b = (red + green - 2 * blue) / 9;
    const double hue = std::atan2(b, a);
    const double response = (2 * red + green + 0.05 * blue) * room.induction;
    const double lightness = std::pow(response / room.white_response, room.exponent);
    // The 0.305 keeps the divisor from being zero for black, whose chroma comes out as 0.
    const double t = eccentricity(hue) * std::hypot(a, b) / (red + green + 1.05 * blue + 0.305);
    const double degrees = hue * 180 / std::numbers::pi;
    // atan2 gives -180 to 180 degrees, so -30 becomes 330.
    return {.hue = degrees < 0 ? degrees + 360 : degrees,
            .chroma = std::pow(t, 0.9) * std::sqrt(lightness) * room.spread,
            .tone = tone_of_luminance(luminance(light))};
}

Rgb from_hct(const Hct& color) {
    // The hue needs no limits, as only its sine and cosine are used.
    const double wanted = luminance_of_tone(std::clamp(color.tone, 0.0, 100.0));
    const double hue = color.hue * std::numbers::pi / 180;
    if (const auto whole = find_light(wanted, color.chroma, hue)) return shown(*whole);

    // What can be shown reaches from no chroma to a border. Next to white and black there is only grey.
    Vector best{wanted, wanted, wanted};
    // The border stays between the two: what is inside can be shown, what is outside can't. From a
    // chroma of 100, 17 halvings bring them within 0.001. The result is the last light that could
    // be shown, or the grey if there was none.
    double inside = 0;
    double outside = color.chroma;
    while (outside - inside > 0.001) {
        const double middle = (inside + outside) / 2;
        if (const auto found = find_light(wanted, middle, hue)) {
            best = *found;
            inside = middle;
        } else {
            outside = middle;
        }
    }
    return shown(best);
}

}  // namespace pelisto::color
