#pragma once

#include "desktop/window.h"

#include <QTest>
#include <QWindow>
#include <string>

#include <gtest/gtest.h>

namespace pelisto::desktop {

// A person at the window, who finds things by what a screen reader says of them.
class Person {
public:
    explicit Person(Window& window) : window_(window) {}

    ::testing::AssertionResult sees(const QString& text) {
        QCoreApplication::sendPostedEvents();  // or it is still the page before the last click
        if (QTest::qWaitFor([&] { return find(text) != nullptr; }, kPatience))
            return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure() << "nothing says " << text.toStdString();
    }
    ::testing::AssertionResult misses(const QString& text) {
        if (QTest::qWaitFor([&] { return find(text, true) == nullptr; }, kPatience))
            return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure() << "something still says " << text.toStdString();
    }
    void click(const QString& text) {
        ASSERT_TRUE(sees(text));
        QTest::mouseClick(find(text), Qt::LeftButton);
    }

    // Goes there with the keyboard and presses it.
    void press(const QString& text) {
        ASSERT_TRUE(sees(text));
        QWindow* screen = window_.widgets().windowHandle();
        const QWidget* wanted = find(text);
        for (int i = 0; i < 100 && QApplication::focusWidget() != wanted; ++i)
            QTest::keyClick(screen, Qt::Key_Tab);
        ASSERT_EQ(QApplication::focusWidget(), wanted);
        QTest::keyClick(screen, Qt::Key_Return);
    }

    void drag(const QString& text, QPoint way) {
        ASSERT_TRUE(sees(text));
        const QPoint start = find(text)->mapTo(&window_.widgets(), QPoint(40, 30));
        QWindow* screen = window_.widgets().windowHandle();
        QTest::mousePress(screen, Qt::LeftButton, {}, start);
        QTest::mouseMove(screen, start + way);
        QTest::mouseRelease(screen, Qt::LeftButton, {}, start + way);
    }

    // Gives the device that is shown another name.
    void rename(const QString& name) {
        click("Adı düzenle");
        ASSERT_TRUE(QTest::qWaitFor(
            [] {
                const QWidget* focused = QApplication::focusWidget();
                return focused && focused->objectName() == kDeviceNameField;
            },
            kPatience));
        QTest::keySequence(QApplication::focusWidget(), QKeySequence::SelectAll);
        QTest::keyClicks(QApplication::focusWidget(), name);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }

private:
    static constexpr int kPatience = 60'000;  // milliseconds, for a machine that has much else to do

    // What says just that, or begins with it, or says it among other things.
    QWidget* find(const QString& text, bool also_disabled = false) {
        QWidget* found = nullptr;
        for (QWidget* widget : window_.widgets().findChildren<QWidget*>()) {
            const QString name = widget->accessibleName();
            if (!(widget->isEnabled() || also_disabled) || !name.contains(text)) continue;
            if (name == text && widget->focusPolicy() != Qt::NoFocus) return widget;
            if (!found || name == text) found = widget;
        }
        return found;
    }

    Window& window_;
};

}  // namespace pelisto::desktop
