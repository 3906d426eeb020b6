#include "pelisto/menu_icon.h"

#include "color/scheme.h"
#include "ui/sign.h"

#include <cstdio>
#include <string_view>
#include <variant>

namespace pelisto::program {
namespace {

constexpr float kSize = 64;

std::string attribute(std::string_view name, const std::string& value) {
    return ' ' + std::string(name) + "=\"" + value + '"';
}
std::string attribute(std::string_view name, float value) {
    return attribute(name, std::to_string(value));
}

// Writes the shapes that the sign is made of: lines, areas and whole circles.
struct Writer {
    color::Scheme scheme;

    std::string operator()(const ui::shape::Path& path) const {
        std::string route;
        for (const auto& line : path.lines) {
            char step = 'M';
            for (const auto& [x, y] : line) {
                route += step + std::to_string(x) + ' ' + std::to_string(y);
                step = 'L';
            }
        }
        return "<path" + attribute("d", route) + outline(path.pen) + "/>";
    }
    std::string operator()(const ui::shape::Disc& disc) const {
        return "<circle" + circle(disc) + ink("fill", disc.ink) + "/>";
    }
    std::string operator()(const ui::shape::Arc& arc) const {
        return "<circle" + circle(arc) + outline(arc.pen) + "/>";
    }
    std::string operator()(const auto&) const { return {}; }  // texts

private:
    static std::string circle(const auto& shape) {
        return attribute("cx", shape.center.x) + attribute("cy", shape.center.y) +
               attribute("r", shape.radius);
    }
    std::string ink(const std::string& use, const ui::Ink& ink) const {
        const auto [red, green, blue] = scheme[ink.role];
        char color[8];
        std::snprintf(color, sizeof color, "#%02x%02x%02x", red, green, blue);
        return attribute(use, color) + attribute(use + "-opacity", ink.alpha);
    }
    std::string outline(const ui::Pen& pen) const {
        const std::string round = pen.round ? attribute("stroke-linecap", "round") : "";
        return attribute("fill", "none") + ink("stroke", pen.ink) + attribute("stroke-width", pen.width) +
               attribute("stroke-linejoin", "round") + round;
    }
};

}  // namespace

std::string menu_icon() {
    const Writer writer{color::expressive_scheme(color::kOwnSource, color::Brightness::Light)};
    const std::string size = std::to_string(kSize);
    std::string picture = "<svg" + attribute("xmlns", "http://www.w3.org/2000/svg") +
                          attribute("viewBox", "0 0 " + size + ' ' + size) + '>';
    for (const ui::Shape& shape : ui::draw_sign({kSize / 2, kSize / 2}, kSize / 2 - 2))
        picture += std::visit(writer, shape);
    return picture + "</svg>\n";
}

}  // namespace pelisto::program
