#include "desktop/toolkit.h"

#include "desktop/controls.h"

#include <QAccessible>
#include <QByteArray>
#include <string_view>
#include <utility>

namespace pelisto::desktop {

QString FieldMenuTexts::translate(const char* context, const char* source, const char*, int) const {
    static constexpr std::pair<std::string_view, const char*> texts[] = {
        {"&Undo", "Geri al"},        {"&Redo", "Yinele"},    {"Cu&t", "Kes"},
        {"&Copy", "Kopyala"},        {"&Paste", "Yapıştır"}, {"Delete", "Sil"},
        {"Select All", "Tümünü seç"}};
    if (std::string_view(context) != "QLineEdit") return {};
    for (const auto& [english, turkish] : texts) {
        if (source == english) return QString::fromUtf8(turkish);
    }
    return {};
}

Toolkit::Toolkit(Screen screen) {
    constexpr const char* variable = "QT_QPA_PLATFORM";
    const QByteArray nowhere = "offscreen";
    const QByteArray wanted = screen == Screen::None ? nowhere : qgetenv(variable);
    // Qt ends the program where it finds no screen, so the last that it tries is one that always works. X
    // comes before Wayland, where no window can keep itself above the others as the small one has to.
    if (wanted == nowhere) {
        qputenv(variable, nowhere);
    } else {
        qputenv(variable, wanted + (wanted.isEmpty() ? "" : ";") + "xcb;wayland;offscreen");
    }
    qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
    application_ = std::make_unique<QApplication>(count_, arguments_);
    qInstallMessageHandler(nullptr);
    has_screen_ = wanted == nowhere || QApplication::platformName() != nowhere;

    QApplication::setStyle("Fusion");
    QApplication::setDesktopFileName("pelisto-desktop");
    QApplication::installTranslator(&texts_);
    QAccessible::installFactory(accessible_button);
}

}  // namespace pelisto::desktop
