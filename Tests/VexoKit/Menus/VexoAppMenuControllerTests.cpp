/*
 * Drives the application menus without a user: actions are triggered directly, and the signals of
 * opening and closing are sent by hand. A test window holds the state that the menu's functions
 * ask for, so a test changes a field and sees whether titles, availability and actions follow. The
 * Edit menu is tested with real text widgets, since focus decides whom its commands reach.
 */
#include "Platform/UI/Environment.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/Menus/VexoAppMenuController.h"
#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QShortcutEvent>
#include <gtest/gtest.h>

namespace {

// The functions given to the controller read and change these fields through this. Order matters:
// the desktop and the state come before the controller that uses them, and the controller before
// the bar it makes.
struct Window : QWidget {
    ScriptedDesktop desktop;
    int started = 0, quits = 0;
    bool canStart = true, shows = true;
    int items = 2;
    VexoAppMenuController menus{
        {.appName = QStringLiteral("Studio"),
         .editOverrides =
             VexoEditMenuOverrides{.undo = [this] { --started; }, .canUndo = [this] { return started > 0; }},
         .customMenus = {{[] { return QStringLiteral("Machine"); },
                          {VexoMenuElement::Item{[this] { return QStringLiteral("Start & stop %1").arg(started); },
                                                 [this] { ++started; }, Qt::CTRL | Qt::Key_B,
                                                 [this] { return canStart; }, [this] { return !shows; }},
                           VexoMenuElement::Submenu{[] { return QStringLiteral("More"); },
                                                    [this] {
                                                        return VexoMenuElement::Elements(
                                                            items, VexoMenuElement::Item{
                                                                       [] { return QStringLiteral("x"); }, [] {}});
                                                    }}}}},
         .closeWindowKey = Qt::CTRL | Qt::Key_W,
         .onQuit = [this] { ++quits; }},
        desktop};
    QMenuBar* bar = menus.makeMenuBar(this);

    // Finds a menu by the title it has now, and gives null when there is none, as after a change
    // of language.
    QMenu* menu(const QString& title) {
        for (auto* action : bar->actions())
            if (action->text() == title) return action->menu();
        return nullptr;
    }
    // Sends what Qt sends before a menu appears, without showing one that would take over the
    // keyboard.
    static void open(QMenu* menu) { Q_EMIT menu->aboutToShow(); }
    static void close(QMenu* menu) {
        Q_EMIT menu->aboutToHide();
        // Lets anything queued at closing happen before the test goes on.
        QCoreApplication::processEvents();
    }
};

TEST(VexoAppMenuController, ShortcutsAskWhetherTheItemMayAct) {
    Window window;
    QMenu* machine = window.menu("Machine");
    ASSERT_TRUE(machine);
    // Asks for the action each time, because opening the menu may replace it and a kept pointer
    // would dangle.
    const auto start = [&] { return machine->actions().first(); };
    start()->trigger();
    EXPECT_EQ(window.started, 1);
    window.canStart = false;
    start()->trigger();
    EXPECT_EQ(window.started, 1) << "not available any more, though no menu was opened meanwhile";
    window.open(machine);
    EXPECT_FALSE(start()->isEnabled());
    // Qt takes a single ampersand for a shortcut mark, so the one in the title has to be doubled.
    EXPECT_EQ(start()->text(), "Start && stop 1");
    window.shows = false;
    window.open(machine);
    EXPECT_FALSE(start()->isVisible());
    start()->trigger();
    EXPECT_EQ(window.started, 1);
    window.close(machine);
    window.canStart = window.shows = true;
    // A disabled QAction ignores trigger(). Closing must therefore take back what opening had
    // disabled, or the shortcut would stay dead until the menu was opened again.
    start()->trigger();
    EXPECT_EQ(window.started, 2) << "available again, though no menu was opened meanwhile";
}

TEST(VexoAppMenuController, QuitsOverASheetToo) {
    Window window;
    window.show();
    QDialog sheet(&window);
    // Sends the key to the sheet's native window, as the system would, so that it passes through
    // Qt's handling of shortcuts. The handle exists only once the sheet has been opened.
    const auto press = [&](QKeyCombination key) {
        QKeyEvent event(QEvent::KeyPress, key.key(), key.keyboardModifiers());
        QCoreApplication::sendEvent(sheet.windowHandle(), &event);
    };
    sheet.open();
    press(Qt::Key_Q);
    EXPECT_EQ(window.quits, 0);
    press(Qt::CTRL | Qt::Key_Q);
    EXPECT_EQ(window.quits, 1);
}

TEST(VexoAppMenuController, MenusAreMadeAnewAndTitlesFollowTheLanguage) {
    Window window;
    for (int i = 0; i < 3; ++i) {
        window.open(window.menu("Machine"));
        window.open(window.menu("Machine")->actions().last()->menu());
    }
    // Still two after three openings; entries that were added instead of replaced would make six.
    EXPECT_EQ(window.menu("Machine")->actions().last()->menu()->actions().size(), 2);
    EXPECT_EQ(window.menu("Machine")->findChildren<QMenu*>().size(), 1) << "earlier ones are gone";
    VexoLanguage::setCurrent(VexoLanguage::tr);
    // Both settings are changed: the kit's language and the locale of the user interface. Both go
    // back to English at the end, because other tests look menus up by their English titles.
    UI::language() = VexoLanguage(VexoLanguage::tr).locale();
    QCoreApplication::processEvents();
    QMenu* edit = window.menu("Düzen");
    ASSERT_TRUE(edit);
    window.open(edit);
    EXPECT_EQ(edit->actions().first()->text(), "Geri Al");
    VexoLanguage::setCurrent(VexoLanguage::en);
    UI::language() = VexoLanguage(VexoLanguage::en).locale();
}

// The Edit menu's items that can be chosen now.
QStringList offered(Window& window) {
    QMenu* edit = window.menu("Edit");
    // Opening brings the items up to date, so they are read before the menu is closed again.
    window.open(edit);
    QStringList titles;
    for (const QAction* action : edit->actions())
        if (action->isEnabled() && !action->isSeparator()) titles << action->text();
    window.close(edit);
    return titles;
}

TEST(VexoAppMenuController, EditCommandsReachTheTextInFocusFirst) {
    Window window;
    // Makes the window's own undo available from the start, so that the checks below can tell it
    // apart from the field's.
    window.started = 1;
    QLineEdit field(&window);
    QLabel label("selectable", &window);
    label.setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    window.show();
    window.activateWindow();
    field.setFocus();
    QCoreApplication::processEvents();
    // The empty field has nothing to undo, and while it has the focus the window's own undo is not
    // offered in its place.
    EXPECT_EQ(offered(window), QStringList());
    field.insert("typed");
    EXPECT_EQ(offered(window), QStringList({"Undo", "Select All"}));
    window.bar->setFocus(); // as the keyboard does when it opens a menu
    EXPECT_EQ(offered(window), QStringList({"Undo", "Select All"}));
    field.setFocus();
    // The index counts separators and disabled items too, unlike the list from offered: Copy is at
    // 4 though it is the first one offered for the label.
    const auto choose = [&](int index) { window.menu("Edit")->actions()[index]->trigger(); };
    choose(0);
    EXPECT_TRUE(field.text().isEmpty());
    // Undo took back the typing only; the window's count is untouched.
    EXPECT_EQ(window.started, 1);

    label.setFocus();
    label.setSelection(0, 6);
    // A label can be copied from but not edited, so Undo stays away although the window has
    // something to undo.
    EXPECT_EQ(offered(window), QStringList({"Copy", "Select All"}));
    choose(4);
    EXPECT_EQ(QApplication::clipboard()->text(), "select");

    label.clearFocus();
    // With no text in focus the window's own undo gets its turn and takes started from 1 to 0.
    EXPECT_EQ(offered(window), QStringList({"Undo"}));
    choose(0);
    EXPECT_EQ(window.started, 0);
    choose(0);
    EXPECT_EQ(window.started, 0) << "nothing left to undo";
}

} // namespace
