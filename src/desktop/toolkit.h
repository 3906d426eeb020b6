#pragma once

#include <QApplication>
#include <QTranslator>
#include <cstdint>
#include <memory>

namespace pelisto::desktop {

// What Qt itself writes: the menu of a text field.
class FieldMenuTexts final : public QTranslator {
public:
    bool isEmpty() const override { return false; }
    QString translate(const char* context, const char* source, const char* note, int count) const override;
};

// Qt needs one of these before the first widget and until after the last.
class Toolkit {
public:
    enum class Screen : std::uint8_t {
        Person,  // that of whoever started the program
        None     // for pictures
    };
    explicit Toolkit(Screen screen);
    Toolkit(const Toolkit&) = delete;
    Toolkit& operator=(const Toolkit&) = delete;

    // Where there is none, windows can be made all the same, but nobody sees them.
    bool has_screen() const { return has_screen_; }

private:
    char name_[16] = "pelisto-desktop";
    char* arguments_[2] = {name_, nullptr};
    int count_ = 1;
    FieldMenuTexts texts_;
    std::unique_ptr<QApplication> application_;
    bool has_screen_ = false;
};

}  // namespace pelisto::desktop
