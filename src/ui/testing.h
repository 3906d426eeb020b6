#pragma once

#include "base/text.h"
#include "ui/layout.h"

// Fonts whose letters are all eight pixels wide, in lines as high as the text is large.
namespace pelisto::ui {

class EvenLetters final : public TextMeasure {
public:
    Size measure(const Text& text, int width) override {
        const int length = 8 * static_cast<int>(utf16_length(text.text));
        const int lines = width > 0 && length > width ? (length + width - 1) / width : 1;
        return {lines > 1 ? width : length, lines * text.size};
    }
};

}  // namespace pelisto::ui
