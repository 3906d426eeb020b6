#pragma once

#include "desktop/window.h"

#include <QTest>
#include <string>

#include <gtest/gtest.h>

namespace pelisto::desktop {

// A person at the window, who finds things by what a screen reader says of them.
class Person {
public:
    explicit Person(Window& window) : window_(window) {}

    ::testing::AssertionResult sees(const QString& text) {
        if (QTest::qWaitFor([&] { return find(text) != nullptr; }, 10'000))
            return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure() << "nothing says " << text.toStdString();
    }
    void click(const QString& text) {
        ASSERT_TRUE(sees(text));
        QTest::mouseClick(find(text), Qt::LeftButton);
    }

    // Gives the device that is shown another name.
    void rename(const QString& name) {
        click("Adı düzenle");
        ASSERT_TRUE(QTest::qWaitFor([] {
            const QWidget* focused = QApplication::focusWidget();
            return focused && focused->objectName() == kDeviceNameField;
        }));
        QTest::keySequence(QApplication::focusWidget(), QKeySequence::SelectAll);
        QTest::keyClicks(QApplication::focusWidget(), name);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }

private:
    // What can be used and says that among other things, or something that says just that.
    QWidget* find(const QString& text) {
        for (QWidget* widget : window_.widgets().findChildren<QWidget*>()) {
            const QString name = widget->accessibleName();
            const bool is_control = widget->focusPolicy() != Qt::NoFocus;
            if (widget->isEnabled() && (name == text || (is_control && name.contains(text)))) return widget;
        }
        return nullptr;
    }

    Window& window_;
};

}  // namespace pelisto::desktop
