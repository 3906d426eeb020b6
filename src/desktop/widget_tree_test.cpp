/*
 * Drives a real WidgetTree in an active window and checks what a user would meet: focus, scroll
 * places, clicks, screen reader names and painted pixels. Input goes in as Qt events, the tree's
 * callback puts the resulting messages into a list, and show_page hands them to the household and
 * presents the page that comes of it. A test that skips show_page therefore sees the moment before
 * the program has answered. Some tests also change the household directly, to bring about what no
 * click could. The toolkit is shared by the suite, while household, messages and tree are new for
 * each test.
 */
#include "desktop/widget_tree.h"

#include "desktop/testing.h"
#include "desktop/toolkit.h"

#include <QAccessible>
#include <QImage>
#include <QLineEdit>
#include <QMenu>
#include <QScrollBar>
#include <QTest>
#include <QWindow>
#include <random>
#include <ranges>

namespace pelisto::desktop {
namespace {

// A new QImage has undefined pixels. Two pictures can be compared because the tree paints its
// backdrop over the whole rect before anything else.
QImage picture(QWidget& widget) {
    QImage image(widget.size(), QImage::Format_RGBA8888);
    widget.render(&image);
    return image;
}

// The application in a window that nobody sees.
class Widgets : public ::testing::Test {
protected:
    // Made for the suite and not in SetUp, since the tree is a member of the fixture: it is
    // constructed before SetUp runs, and a QWidget needs the application by then.
    static void SetUpTestSuite() { toolkit = new Toolkit(Toolkit::Screen::None); }
    static void TearDownTestSuite() { delete toolkit; }  // Qt must be gone before the program ends

    // The first page is laid out at the final size before the window is shown. Showing it delivers
    // the resize event, so a WindowResized may wait in messages until the next show_page. Without
    // an active window no widget would get the focus.
    void SetUp() override {
        tree.resize(1360, 900);
        show_page();
        tree.show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&tree));
    }

    // Plays the part of the program between two events. The messages are moved out first, so one
    // that arrives meanwhile waits for the next call. If several ask for focus or reveal, the last
    // one wins. Both come after present, because they look among the widgets of the new page, and
    // reveal comes after focus, which may scroll too.
    void show_page() {
        std::string focus;
        std::string reveal;
        for (ui::Message& message : std::exchange(messages, {})) {
            const Todo todo = home.send(std::move(message));
            if (!todo.focus.empty()) focus = todo.focus;
            if (!todo.reveal.empty()) reveal = todo.reveal;
        }
        tree.present(home.page(), style::Palette().theme(home.desktop.appearance, home.desktop.system_mode));
        if (!focus.empty()) tree.focus(focus);
        if (!reveal.empty()) tree.reveal(reveal);
    }

    // By what a screen reader says.
    QWidget* find(const QString& name) const {
        // Leaves out widgets that can't take the focus, and returns the first match. A missing
        // name fails the test without ending it, so click, double_click and is_in_view check for
        // null.
        for (QWidget* widget : tree.findChildren<QWidget*>()) {
            if (widget->accessibleName() == name && widget->focusPolicy() != Qt::NoFocus) return widget;
        }
        ADD_FAILURE() << "nothing is called " << name.toStdString();
        return nullptr;
    }
    // Goes to the window and not to the widget, because the tree's event filter is installed on
    // the window handle and would otherwise miss the press.
    void click(QPoint place) {
        QTest::mouseClick(tree.windowHandle(), Qt::LeftButton, {}, place);
        show_page();
    }
    void click(const QString& name) {
        if (const QWidget* widget = find(name)) click(widget->mapTo(&tree, widget->rect().center()));
    }
    // What the first click does is to be seen before the second.
    void double_click(QPoint place) {
        // QTest moves its clock on by the double click interval after each click. Taking that off
        // again puts the second press close enough to the first for Qt to report a double click.
        for (int i = 0; i < 2; ++i) {
            QTest::mouseClick(tree.windowHandle(), Qt::LeftButton, {}, place);
            QTest::lastMouseTimestamp -= QTest::mouseDoubleClickInterval;  // which it leaves between two
            show_page();
        }
        // The loop took off both intervals, so one is put back. Otherwise the next click of the
        // test could count as a part of this double click.
        QTest::lastMouseTimestamp += QTest::mouseDoubleClickInterval;
    }
    void double_click(const QString& name) {
        if (const QWidget* widget = find(name)) double_click(widget->mapTo(&tree, widget->rect().center()));
    }
    // Also sent to the window, so that the tree can take Tab and the page keys before the focused
    // widget gets them.
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(tree.windowHandle(), key, modifiers);
        show_page();
    }
    // Sends each letter straight to the focused widget, past the tree's filter. The focus is
    // looked up anew each time, and a page follows each letter, as it would with real typing.
    void type(const QString& text) {
        for (const QChar letter : text) {
            QTest::sendKeyEvent(QTest::Click, QApplication::focusWidget(), Qt::Key_unknown, QString(letter),
                                {});
            show_page();
        }
    }
    // Tells the household the size directly, so the next page is made for it even if the tree's
    // own message hasn't come yet. If it has, show_page merely repeats the same size.
    void resize(QSize size) {
        tree.resize(size);
        home.send(ui::message::WindowResized{size.width(), size.height()});
        show_page();
    }
    // 120 is one notch of a wheel: positive goes towards the start, negative towards the end.
    // Nothing is presented afterwards, as the scroll areas move by themselves.
    void wheel(QPoint place, int way) {
        QWheelEvent event(place, tree.mapToGlobal(place), {}, {0, way}, {}, {}, Qt::NoScrollPhase, false);
        QSpontaneKeyEvent::setSpontaneous(&event);  // others aren't handed on to what is around
        qApp->notify(tree.windowHandle(), &event);
    }
    // The visible region lacks what scroll areas and the window cut off, so a widget that shows in
    // part doesn't count.
    bool is_in_view(const QString& name) const {
        const QWidget* widget = find(name);
        return widget && widget->visibleRegion() == widget->rect();
    }
    // The tree itself takes the focus when it is constructed. That reads as an empty name, the
    // same as no focus at all.
    QString focused() const {
        const QWidget* widget = QApplication::focusWidget();
        return widget && widget != &tree ? widget->accessibleName() : "";
    }

    static inline Toolkit* toolkit = nullptr;
    OpenHousehold home;
    std::vector<ui::Message> messages;
    // Declared after messages, so it is destroyed before the list that its callback writes to. The
    // callback just queues: presenting from there could delete the widget whose event is still
    // running.
    WidgetTree tree{[this](const ui::Message& message) { messages.push_back(message); }};
};

TEST_F(Widgets, KeepWhatIsTypedThroughNewPages) {
    click("Telefon, Çevrimiçi");
    click("Adı düzenle");
    EXPECT_EQ(focused(), "Cihaz adı");
    // The same pointer serves to the end of the test, which works because matching by key and kind
    // keeps this very widget from page to page.
    auto* field = qobject_cast<QLineEdit*>(QApplication::focusWidget());
    ASSERT_TRUE(field);
    // Lets the first letter replace the old name instead of being added to it.
    field->selectAll();
    type("Işıl");
    home.desktop.status = "Yeni";  // it moves the whole page down
    show_page();
    type("!");
    const auto typed = [this] { return std::get<Rename>(home.desktop.device_edit.value()).typed_name; };
    EXPECT_EQ(typed(), "Işıl!");
    // A field made anew would have no history. One step back from "Işıl!" gives "Telefon", so the
    // history has outlived a page for each letter.
    field->undo();
    show_page();
    EXPECT_EQ(typed(), "Telefon");

    // A letter that is still being composed.
    field->end(false);
    // Text that is being composed isn't part of the field's text yet. Setting the text again for
    // the next page would drop it, and the commit below has to add exactly one letter after
    // "Telefon".
    QInputMethodEvent composing("ğ", {});
    QApplication::sendEvent(field, &composing);
    home.desktop.status.reset();
    show_page();
    QInputMethodEvent composed;
    composed.setCommitString("ğ");
    QApplication::sendEvent(field, &composed);
    show_page();
    EXPECT_EQ(typed(), "Telefonğ");

    press(Qt::Key_Tab);
    EXPECT_EQ(focused(), "Kaydet");
}

TEST_F(Widgets, CanAllBeReachedAndUsedByKeyboard) {
    EXPECT_EQ(focused(), "");
    std::set<QString> reached;
    // Stops at the first name that comes up twice, so two controls with the same name would end
    // the round too early.
    for (press(Qt::Key_Tab); reached.insert(focused()).second; press(Qt::Key_Tab)) continue;
    // Tab passes over disabled widgets, so this also needs every control of this page to be
    // enabled.
    for (const QWidget* widget : tree.findChildren<QWidget*>()) {
        if (widget->focusPolicy() != Qt::NoFocus) EXPECT_TRUE(reached.contains(widget->accessibleName()));
    }
    EXPECT_EQ(focused(), *std::ranges::find(reached, focused())) << "and begins again";

    while (focused() != "Saat, Çevrimiçi") press(Qt::Key_Backtab, Qt::ShiftModifier);
    press(Qt::Key_Return, Qt::ControlModifier);
    EXPECT_TRUE(home.desktop.model()->ui.detail_node);
    // While a command runs, nothing takes the focus over, and then it is back.
    home.desktop.command = Executing();
    // The focused button is disabled by this page. The tree clears its focus first, as Qt would
    // pass it to a neighbour, and remembers the button in waiting_.
    show_page();
    EXPECT_EQ(focused(), "");
    home.desktop.command = Idle();
    // Enabling that same button gives it the focus back, which works because the widget was kept
    // through both pages.
    show_page();
    EXPECT_EQ(focused(), "Saat, Çevrimiçi");

    click("Ayarlar");
    EXPECT_EQ(focused(), "") << "a click takes the focus from buttons";
}

// Not all that is to be read can have the focus.
TEST_F(Widgets, TurnPagesByKeyboard) {
    click("Telefon, Çevrimiçi");
    // Resizes the tree alone. It lays out the present page again at once, and the household hears
    // of the size with the first key below.
    tree.resize(1360, 400);
    const auto scrolled = [this] {
        // One entry for each bar that has left its start: 1 if it is at its end, 0 if it is on the
        // way. So {1} means that a single area has moved, and all the way.
        std::vector<int> places;
        for (const QScrollBar* bar : tree.findChildren<QScrollBar*>())
            if (bar->value() > 0) places.push_back(bar->value() == bar->maximum());
        return places;
    };
    EXPECT_EQ(scrolled(), std::vector<int>());
    // More presses than are needed. Nothing has the focus after the click, so the tree picks the
    // last area on the page that has more than it shows.
    for (int i = 0; i < 20; ++i) press(Qt::Key_PageDown);
    EXPECT_EQ(scrolled(), std::vector{1}) << "the details, to their end, and not the list";
    for (int i = 0; i < 20; ++i) press(Qt::Key_PageUp);
    EXPECT_EQ(scrolled(), std::vector<int>());
}

TEST_F(Widgets, SpeakTheSameLanguageInTheMenuOfAField) {
    click("Telefon, Çevrimiçi");
    click("Adı düzenle");
    // The menu belongs to the caller, hence the unique_ptr.
    const std::unique_ptr<QMenu> menu(
        qobject_cast<QLineEdit*>(QApplication::focusWidget())->createStandardContextMenu());
    QStringList texts;
    // The text of an action may carry its shortcut after a tab, so just the part before that is
    // compared.
    for (const QAction* action : menu->actions())
        if (!action->isSeparator()) texts.push_back(action->text().section('\t', 0, 0));
    EXPECT_EQ(texts.join(", "), "Geri al, Yinele, Kes, Kopyala, Yapıştır, Sil, Tümünü seç");
}

// The next Enter would otherwise put another device out of the account.
TEST_F(Widgets, NeverHandTheFocusToTheSameActionOfAnother) {
    // The buttons share their label and differ by the row's title, which is why they are told
    // apart as "İptal et, Tablet" and so on.
    const auto row = [](const std::string& name) {
        const ipc::FeatureAction action{
            .id = "revoke " + name, .label = "İptal et", .inputs = {{.id = "word"}}};
        return ipc::FeatureRow{.title = name, .actions = {action}};
    };
    home.send(ui_core::intent::OpenPage(ui_core::page::Settings()));
    auto& settings = home.desktop.model()->snapshot.settings;
    settings = {.sections = {{.title = "Cihazlar", .rows = {row("Tablet"), row("Telefon"), row("Saat")}}}};
    show_page();
    while (focused() != "İptal et, Tablet") press(Qt::Key_Tab);
    press(Qt::Key_Tab);
    auto& rows = settings->sections.front().rows;
    // Telefon moves from second place to first. If widgets were matched by their place alone, the
    // focused one would now belong to Saat.
    rows.erase(rows.begin());
    show_page();
    press(Qt::Key_Return);
    EXPECT_TRUE(read(home.page()).contains("İptal et\nTelefon\n")) << read(home.page());
}

// Its second click isn't for what the first one has put there.
TEST_F(Widgets, TakeADoubleClickForOne) {
    const auto page = [this] { return home.desktop.model()->ui.page; };
    // The second click would send another message than the first, so the filter swallows the
    // double click event.
    double_click("Ayarlar");
    EXPECT_EQ(page(), ui_core::Page(ui_core::page::Settings())) << "where \"Geri\" is now";
    click("Geri");
    EXPECT_EQ(page(), ui_core::Page());

    double_click("Sync Manager");
    EXPECT_EQ(home.desktop.mode, ui::Mode::Popup);
    QWidget* phone = find("Telefon");
    const QPoint place = phone->mapTo(&tree, QPoint(40, 30));
    double_click(place);
    EXPECT_EQ(home.desktop.model()->ui.focus_node, model::GraphNodeId(home.phone));

    click("Cihazlar");
    click("Telefon, Çevrimiçi");
    // The first click starts a command and so disables the controls. The second then has nothing
    // to send.
    double_click("Pil durumu");
    EXPECT_TRUE(home.desktop.is_busy()) << "once";
    home.desktop.command = Idle();
    show_page();
    click("Adı düzenle");
    // Both clicks fall on the same field and mean the same, so the double click gets through and
    // selects the word.
    double_click("Cihaz adı");
    EXPECT_EQ(qobject_cast<QLineEdit*>(QApplication::focusWidget())->selectedText(), "Telefon");
}

// In some windows the question comes up until its button lies below the pointer.
TEST_F(Widgets, RemoveNothingByASecondClick) {
    home.desktop.model()->snapshot.fleet.alerts = {
        {.source_id = home.mouse, .expire_at = home.now + std::chrono::hours(1)}};
    home.send(ui_core::intent::ShowDetail(home.phone));
    // Tries 380, 385 and so on up to 455, since it depends on the height whether the confirming
    // button ends up below the pointer.
    for (int height = 380; height < 460; height += 5) {
        resize({340, height});
        // Back to the top, so that each round starts from the same place.
        for (int i = 0; i < 20; ++i) wheel({150, 340}, 120);
        const QPoint place = find("Kaldır")->mapTo(&tree, QPoint(20, 20));
        // Heights such as 380 use a double click, and those such as 385 two single ones. No double
        // click event comes for the latter, so is_hasty has to stop the second press: it compares
        // what lies there, what it sends, the time and the distance.
        if (height % 2 == 0) {
            double_click(place);
        } else {
            click(place);
            click(place);
        }
        // The question must still be open: the second click has neither confirmed it nor closed
        // it.
        EXPECT_TRUE(home.desktop.device_edit);
        EXPECT_FALSE(home.desktop.is_busy()) << height;
        home.desktop.command = Idle();
        home.send(ui::message::CancelEdit());
    }
}

// The question whether another device may come in lies on top, where something else was just now.
TEST_F(Widgets, LetNobodyInByAClickThatWasMeantForSomethingElse) {
    const auto ask = [this] {
        home.desktop = OpenHousehold(ui_core::ReleaseProfile::Full).desktop;
        home.send(ui::message::Frame());
        show_page();
    };
    ask();
    click("Bir kez izin ver");
    EXPECT_FALSE(home.desktop.is_busy());
    // Moves the household's own clock, so the test needn't wait. The Frame message lets it act on
    // the new time before the second attempt.
    home.now = home.now + std::chrono::milliseconds(500);
    home.send(ui::message::Frame());
    show_page();
    click("Bir kez izin ver");
    EXPECT_TRUE(home.desktop.is_busy());

    // Asks anew without moving the clock, so the key is accepted at a moment when a click was not.
    ask();
    while (focused() != "Bir kez izin ver") press(Qt::Key_Tab);
    press(Qt::Key_Return);
    EXPECT_TRUE(home.desktop.is_busy()) << "a key is meant for what has the focus";
}

// What opens below it may come into view without moving it.
TEST_F(Widgets, CloseAtOnceWhatWasOpened) {
    home.desktop.model()->ui.profile = ui_core::ReleaseProfile::Full;
    // Takes one module away, so that there is something left to add.
    home.desktop.model()->ui.preferences.modules.erase(model::SyncFeatureModule::AdvancedTools);
    home.send(ui_core::intent::ShowDetail(home.laptop));
    resize({500, 1600});
    const QPoint place = find("Modül ekle")->mapTo(&tree, QPoint(20, 20));
    click(place);
    EXPECT_TRUE(home.desktop.add_module);
    // The page may have scrolled to show what opened, but the button is the same widget at the
    // same corner. is_hasty takes that as lying still and lets the press through, even within a
    // second.
    click(place);
    EXPECT_FALSE(home.desktop.add_module);
}

TEST_F(Widgets, HeldKeysPressOnce) {
    while (focused() != "Sync Manager") press(Qt::Key_Tab);
    // The first event is a real press, and the other two are marked as repeats of a held key.
    for (const bool again : {false, true, true}) {
        QKeyEvent key(QEvent::KeyPress, Qt::Key_Space, Qt::ShiftModifier, " ", again);
        QApplication::sendEvent(QApplication::focusWidget(), &key);
    }
    // No page is shown after the events, so all that they sent is still here. What came before was
    // taken out by the last press.
    EXPECT_EQ(messages, std::vector<ui::Message>{ui::message::SwitchMode{ui::Mode::Popup}});
}

TEST_F(Widgets, TellScreenReadersNamesRolesAndActions) {
    click("Telefon, Çevrimiçi");
    const auto* button = QAccessible::queryAccessibleInterface(find("Ayarlar"));
    EXPECT_EQ(button->text(QAccessible::Name), "Ayarlar");
    EXPECT_EQ(button->role(), QAccessible::Button);
    const auto* chosen = QAccessible::queryAccessibleInterface(find("Telefon, Çevrimiçi"));
    EXPECT_EQ(chosen->role(), QAccessible::RadioButton);
    EXPECT_TRUE(chosen->state().checked);

    QWidget* widget = find("Pil durumu");
    auto* toggle = QAccessible::queryAccessibleInterface(widget);
    EXPECT_EQ(toggle->role(), QAccessible::CheckBox);
    EXPECT_TRUE(toggle->state().checked);
    // Goes the way a screen reader does, without mouse or key. The message stays in the list, so
    // the state checked below is still that of the old page.
    toggle->actionInterface()->doAction(QAccessibleActionInterface::toggleAction());
    EXPECT_EQ(messages.size(), 1);
    EXPECT_TRUE(toggle->state().checked) << "until the state says otherwise";
}

TEST_F(Widgets, KeepTheirScrollPlaceAndShowWhatHasTheFocus) {
    tree.resize(390, 400);
    home.send(ui::message::WindowResized{390, 400});
    show_page();
    // With no control focused, going backwards starts at the last one, which lies below the edge
    // of so small a window.
    press(Qt::Key_Backtab, Qt::ShiftModifier);
    const QWidget* last = QApplication::focusWidget();
    EXPECT_TRUE(tree.rect().contains(QRect(last->mapTo(&tree, QPoint()), last->size())));

    const auto bars = tree.findChildren<QScrollBar*>();
    const auto bar = std::ranges::find_if(bars, [](const QScrollBar* each) { return each->value() > 0; });
    ASSERT_NE(bar, bars.end());
    const int place = (*bar)->value();
    // The new line changes the layout but not the scroll area's instance, so its bar must keep the
    // value.
    home.desktop.status = "Yeni";
    show_page();
    EXPECT_EQ((*bar)->value(), place);
}

// Also where the list is scrolled together with all above it, or stands beside what is opened.
TEST_F(Widgets, OpenPagesAtTheirTopAndTheListWhereItWasLeft) {
    // Enough alerts to make the page longer than each of the windows below.
    for (int i = 0; i < 5; ++i) {
        home.desktop.model()->snapshot.fleet.alerts.push_back(
            {.source_id = home.mouse, .expire_at = home.now + std::chrono::hours(1)});
    }
    for (const QSize size : {QSize(600, 600), QSize(390, 400), QSize(800, 400)}) {
        resize(size);
        const auto scrolled = [this] {
            int most = 0;
            for (const QScrollBar* bar : tree.findChildren<QScrollBar*>())
                most = std::max(most, bar->value());
            return most;
        };
        const auto top_of = [this](const QString& name) { return find(name)->mapTo(&tree, QPoint()).y(); };
        // Points 60 above the lower edge, so that the wheel meets the list even where something
        // else stands above it.
        for (int i = 0; i < 20; ++i) wheel({150, size.height() - 60}, -120);
        const int place = scrolled();
        EXPECT_GT(place, 0);
        const int top = top_of("Saat, Çevrimiçi");
        click("Saat, Çevrimiçi");
        EXPECT_TRUE(tree.rect().contains(QPoint(0, top_of("Adı düzenle"))));
        // The two narrow sizes show the details in place of the list, with a button that leads
        // back. At 800 both stand side by side and there is no such button.
        if (size.width() < 720) {
            EXPECT_EQ(scrolled(), 0);
            click("← Cihazlarıma dön");
        }
        EXPECT_EQ(top_of("Saat, Çevrimiçi"), top);
        // Another page comes in between. The place is kept in places_ under the scroll area's key,
        // so it doesn't depend on the widget living on.
        home.send(ui_core::intent::OpenPage(ui_core::page::Settings()));
        show_page();
        home.send(ui_core::intent::Back());
        home.send(ui_core::intent::CloseDetail());
        show_page();
        EXPECT_EQ(top_of("Saat, Çevrimiçi"), top);
    }
}

TEST_F(Widgets, SayWhatWasOpenedBelowAllThatStandsAboveIt) {
    ipc::DesktopSnapshot& snapshot = home.desktop.model()->snapshot;
    snapshot.cloud_away_since = home.now - std::chrono::hours(1);
    // The same alert twice: 2 is the count, not an element.
    snapshot.fleet.alerts = {2, {.source_id = home.mouse, .expire_at = home.now + std::chrono::hours(1)}};
    resize({340, 380});
    for (int i = 0; i < 20; ++i) wheel({150, 340}, -120);
    click("Saat, Çevrimiçi");
    // The button's top must lie above 356, so more than 24 pixels remain between it and the lower
    // edge.
    EXPECT_LT(find("Adı düzenle")->mapTo(&tree, QPoint()).y(), 380 - 24) << "its name stands right above";
    wheel({150, 340}, -120);
    click("Kaldır");
    EXPECT_TRUE(is_in_view("Kaldırmayı onayla"));
    click("Adı düzenle");
    EXPECT_TRUE(is_in_view("İptal")) << "below the name";
}

TEST_F(Widgets, ShowAnErrorAlsoToWhoeverUsesTheKeyboard) {
    home.send(ui_core::intent::ShowDetail(home.phone));
    resize({340, 380});
    while (focused() != "Pil durumu") press(Qt::Key_Tab);
    press(Qt::Key_Space);
    const Todo failed = home.fail(job::Execute(), "Olmadı.");
    show_page();
    tree.reveal(failed.reveal);
    home.answer(failed.job);
    show_page();
    EXPECT_EQ(focused(), "Pil durumu");
    // The tree sets the focus while waiting_ still names the toggle, and for that widget it
    // doesn't scroll. Clearing waiting_ first would move the error out of sight.
    EXPECT_FALSE(is_in_view("Pil durumu")) << "but the error, far above";
    // A key with text scrolls to the focused widget before it is used.
    press(Qt::Key_Space);
    EXPECT_TRUE(is_in_view("Pil durumu")) << "as it is used again";
}

// Or a click with which somebody comes back meets something else.
TEST_F(Widgets, StayWhereTheyAreWhenTheWindowIsUsedAgain) {
    home.send(ui_core::intent::ShowDetail(home.phone));
    resize({340, 380});
    click("Adı düzenle");
    EXPECT_EQ(focused(), "Cihaz adı");
    // Scrolls away from the field, which keeps the focus. Any scrolling to it later would then
    // show in the position taken next.
    for (int i = 0; i < 20; ++i) wheel({150, 340}, -120);
    const int place = find("Pil durumu")->mapTo(&tree, QPoint()).y();
    QWidget other;
    other.show();
    other.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&other));
    tree.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&tree));
    EXPECT_EQ(focused(), "Cihaz adı");
    EXPECT_EQ(find("Pil durumu")->mapTo(&tree, QPoint()).y(), place);
    // The tree skips scrolling for just one change of focus after the window is active again. This
    // one has to scroll as usual.
    press(Qt::Key_Tab);
    EXPECT_TRUE(is_in_view("Kaydet"));
}

TEST_F(Widgets, GoOnInTheListWithTheKeyboard) {
    resize({600, 600});
    while (focused() != "Telefon, Çevrimiçi") press(Qt::Key_Tab);
    // The row leaves with the list's page, and its key is kept in gone_ until a button with that
    // key is there again.
    press(Qt::Key_Return);
    while (focused() != "← Cihazlarıma dön") press(Qt::Key_Tab);
    press(Qt::Key_Return);
    EXPECT_EQ(focused(), "Telefon, Çevrimiçi");
    press(Qt::Key_Return);
    // Pressing the mouse clears gone_, so the same way back gives no focus this time.
    click("← Cihazlarıma dön");
    EXPECT_EQ(focused(), "") << "the pointer is used now";
}

TEST_F(Widgets, ShowTheControlsOfWhatIsClickedInTheBatteryList) {
    home.send(ui::message::SwitchMode{ui::Mode::Widget});
    resize({340, 380});
    click("Fare, Ölçüm · Az önce, %40");
    EXPECT_TRUE(is_in_view("Kapat"));
}

// Below the board too, where it says that the device leaves the map.
TEST_F(Widgets, ShowADeviceWhereverItIsDragged) {
    click("Sync Manager");
    const QPoint start = find("Telefon")->mapTo(&tree, QPoint(40, 30));
    const QPoint below(500, tree.height() - 50);
    const auto around = [this, below] {
        return picture(tree).copy(QRect(below - QPoint(20, 20), QSize(40, 40)));
    };
    // Taken before the press, as a measure for the same 40 by 40 pixels during and after the drag.
    const QImage empty = around();
    QTest::mousePress(tree.windowHandle(), Qt::LeftButton, {}, start);
    QTest::mouseMove(tree.windowHandle(), below);
    // Checked before a new page is shown: the drag has to be painted at once, without waiting for
    // the program.
    EXPECT_FALSE(around() == empty);
    show_page();
    QTest::mouseRelease(tree.windowHandle(), Qt::LeftButton, {}, below);
    EXPECT_TRUE(around() == empty);
}

TEST_F(Widgets, HoldADeviceThroughNewPages) {
    click("Sync Manager");
    const QWidget* phone = find("Telefon");
    const QPoint start = phone->mapTo(&tree, QPoint(40, 30));
    QWindow* window = tree.windowHandle();
    QTest::mousePress(window, Qt::LeftButton, {}, start);
    QTest::mouseMove(window, start + QPoint(100, 0));
    // Makes the next page differ in the middle of the drag, so that present can't return early.
    home.desktop.model()->snapshot.fleet.devices[0].fields.name = "Başka";
    show_page();
    QTest::mouseRelease(window, Qt::LeftButton, {}, start + QPoint(100, 0));
    // The show_page above emptied the list, so this single message comes from the release.
    ASSERT_EQ(messages.size(), 1);
    const auto& place =
        std::get<ui_core::intent::PlaceAt>(std::get<ui::message::Intent>(messages.front()).intent);
    EXPECT_EQ(place.device, home.phone);
}

TEST_F(Widgets, ShowWhatOpensBelowTheEdge) {
    home.desktop = OpenHousehold(ui_core::ReleaseProfile::Full).desktop;
    home.desktop.model()->ui.preferences.modules.erase(model::SyncFeatureModule::AdvancedTools);
    home.send(ui_core::intent::ShowDetail(home.laptop));
    tree.resize(1360, 700);
    show_page();
    while (focused() != "Modül ekle") press(Qt::Key_Tab);
    press(Qt::Key_Return);
    EXPECT_EQ(find("Gelişmiş Araçlar")->visibleRegion().boundingRect(), find("Gelişmiş Araçlar")->rect());
    // The focus is still on the button that opened the list, so the same key closes it.
    press(Qt::Key_Return);
    EXPECT_FALSE(home.desktop.add_module);
}

// However a page came about, it looks like one that is made anew.
TEST_F(Widgets, LookLikeNewOnesAfterAnyChange) {
    // A fixed seed gives the same changes in each run, so the number in a failure can be found
    // again.
    std::mt19937 random(1);
    const auto pick = [&random](unsigned count) { return random() % count; };
    auto& devices = home.desktop.model()->snapshot.fleet.devices;
    // The changes add up, so later rounds start from combinations that no single change would
    // give.
    for (int i = 0; i < 60; ++i) {
        switch (pick(7)) {
            case 0:
                home.desktop.status = pick(2) ? std::optional<std::string>("Bağlantı yok") : std::nullopt;
                break;
            case 1: home.desktop.command = pick(2) ? Command(Executing()) : Idle(); break;
            case 2: std::swap(devices[pick(4)].fields.name, devices[pick(4)].fields.name); break;
            case 3: home.send(ui_core::intent::ShowDetail{devices[pick(4)].id}); break;
            case 4: home.send(ui_core::intent::CloseDetail()); break;
            case 5: home.desktop.device_edit = Rename{devices[pick(4)].id, "Ad"}; break;
            default:
                home.desktop.appearance.color = pick(2) ? ui::ColorMode::Dark : ui::ColorMode::Light;
                break;
        }
        show_page();
        // Made from the same page and theme but without any history, and with its messages
        // ignored. A difference can then come from what the other tree kept.
        WidgetTree fresh([](const ui::Message&) {});
        fresh.resize(tree.size());
        fresh.present(home.page(), style::Palette().theme(home.desktop.appearance, home.desktop.system_mode));
        EXPECT_TRUE(picture(tree) == picture(fresh)) << "after change " << i;
    }
}

}  // namespace
}  // namespace pelisto::desktop
