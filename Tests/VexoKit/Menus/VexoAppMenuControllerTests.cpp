#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/Menus/VexoAppMenuController.h"
#include <QLineEdit>
#include <QMenuBar>
#include <QShortcutEvent>
#include <gtest/gtest.h>

namespace {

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

    QMenu* menu(const QString& title) {
        for (auto* action : bar->actions())
            if (action->text() == title) return action->menu();
        return nullptr;
    }
    static void open(QMenu* menu) { Q_EMIT menu->aboutToShow(); }
    static void close(QMenu* menu) {
        Q_EMIT menu->aboutToHide();
        QCoreApplication::processEvents();
    }
};

TEST(VexoAppMenuController, ShortcutsAskWhetherTheItemMayAct) {
    Window window;
    QMenu* machine = window.menu(QStringLiteral("Machine"));
    ASSERT_TRUE(machine);
    QAction* start = machine->actions().first();
    start->trigger();
    EXPECT_EQ(window.started, 1);
    window.canStart = false;
    start->trigger();
    EXPECT_EQ(window.started, 1) << "not available any more, though no menu was opened meanwhile";
    window.open(machine);
    EXPECT_FALSE(start->isEnabled());
    EXPECT_EQ(start->text(), QStringLiteral("Start && stop 1"));
    window.close(machine);
    window.canStart = true;
    start->trigger();
    EXPECT_EQ(window.started, 2) << "available again, though no menu was opened meanwhile";
    window.shows = false;
    window.open(machine);
    EXPECT_FALSE(start->isVisible());
    start->trigger();
    EXPECT_EQ(window.started, 2);
}

TEST(VexoAppMenuController, SubmenusAreMadeAnewAndTitlesFollowTheLanguage) {
    Window window;
    QMenu* more = window.menu(QStringLiteral("Machine"))->actions().last()->menu();
    for (int i = 0; i < 3; ++i) window.open(more);
    EXPECT_EQ(more->actions().size(), 2);
    VexoLanguage::setCurrent(VexoLanguage::tr);
    QCoreApplication::processEvents();
    QMenu* edit = window.menu(QStringLiteral("Düzen"));
    ASSERT_TRUE(edit);
    window.open(edit);
    EXPECT_EQ(edit->actions().first()->text(), QStringLiteral("Geri Al"));
    VexoLanguage::setCurrent(VexoLanguage::en);
}

TEST(VexoAppMenuController, EditCommandsReachTheTextBeingEditedFirst) {
    Window window;
    window.started = 1;
    QLineEdit field(&window);
    window.show();
    window.activateWindow();
    field.setFocus();
    QCoreApplication::processEvents();
    field.insert(QStringLiteral("typed"));
    QMenu* edit = window.menu(QStringLiteral("Edit"));
    edit->actions().first()->trigger();
    EXPECT_TRUE(field.text().isEmpty());
    EXPECT_EQ(window.started, 1);
    field.clearFocus();
    edit->actions().first()->trigger();
    EXPECT_EQ(window.started, 0);
    edit->actions().first()->trigger();
    EXPECT_EQ(window.started, 0) << "nothing left to undo";
}

} // namespace
