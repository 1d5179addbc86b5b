/*
 * Opens the gallery in a Screen and checks its words and mirroring in three languages, its reach
 * by keyboard and its menu. The look is installed before a page is built. VexoLanguage::setCurrent
 * acts on the whole process, so a test that depends on a language sets it itself. The variable
 * PICTURES adds images to these checks.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/VexoKit/Views/Gallery.h"
#include "VexoKit/Log/VexoAppLogger.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoLanguage.h"

// With PICTURES=FOLDER the pictures are kept there, to be looked at; with PICTURES=window (and a display) it is
// shown to be used.
TEST(Gallery, ShowsEveryComponentInBothDirectionsWideAndNarrow) {
    installVexoLook(VexoProductPalette::deepCobalt);
    ScriptedDesktop desktop;
    const QString target = qEnvironmentVariable("PICTURES");
    // In this mode nothing is checked: the log gets 200 lines with the levels taking turns through
    // i % 4, and the loop handles events until the window is closed.
    if (target == "window") {
        auto& logger = VexoAppLogger::shared("VexoVM");
        for (int i = 1; i <= 200; ++i)
            logger.log(VexoLogLevel(i % 4), "general", QString("Line %1 of a log to try the filter on").arg(i));
        UI::Root window(gallery(desktop));
        window.resize(1000, 800);
        window.show();
        while (window.isVisible()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        return;
    }
    // Arabic expects the English "Buttons", since the gallery passes English and Turkish words and
    // this one has no Arabic. Its title must be in the right half, as the left column changes
    // sides: its centre lies beyond 530 of 1060.
    struct {
        VexoLanguage language;
        QSize size;
        QString reads;
        bool mirrored;
    } const cases[] = {{VexoLanguage::en, {1060, 1900}, "Buttons", false},
                       {VexoLanguage::tr, {480, 3200}, "Düğmeler", false},
                       {VexoLanguage::ar, {1060, 1400}, "Buttons", true}};
    Screen screen(gallery(desktop)); // an open window follows the language
    for (const auto& [language, size, reads, mirrored] : cases) {
        VexoLanguage::setCurrent(language);
        screen.root.resize(size);
        screen.settle();
        // Has to stop the test on failure, because the next line uses what find returns.
        ASSERT_TRUE(screen.shows(reads));
        EXPECT_EQ(screen.find(reads)->frameInWindow().center().x() > size.width() / 2.0, mirrored);
        if (target.isEmpty()) continue;
        QElapsedTimer timer; // what moves comes to rest
        for (timer.start(); timer.elapsed() < 300;) screen.settle();
        screen.picture(QString("%1/%2.png").arg(target, language.rawValue()));
    }
}

TEST(Gallery, TheKeyboardReachesEverythingAndEverythingHasAName) {
    installVexoLook(VexoProductPalette::deepCobalt);
    ScriptedDesktop desktop;
    Screen screen(gallery(desktop), {960, 900});
    QSet<QWidget*> reachable, reached;
    for (auto* widget : screen.root.findChildren<QWidget*>())
        if (widget->isVisible() && widget->isEnabled() && widget->focusPolicy() & Qt::TabFocus)
            reachable.insert(widget);
    // Guards against an empty pass: with hardly any widgets collected, the loop below would have
    // little to check.
    EXPECT_GT(reachable.size(), 30);
    // From the chosen segment the arrow keys go on to the others.
    reachable.removeIf([](QWidget* widget) {
        auto* segment = qobject_cast<QRadioButton*>(widget);
        return segment && !segment->isChecked();
    });
    // Twice as many tabs as widgets, so 40 widgets get 80. This leaves room for stops that were
    // not collected or that come up again.
    for (int i = 0; i < 2 * reachable.size(); ++i) {
        screen.key(Qt::Key_Tab);
        auto* widget = screen.root.focusWidget();
        if (reached.contains(widget)) continue;
        reached.insert(widget);
        EXPECT_FALSE(widget->accessibleName().isEmpty()) << widget->metaObject()->className();
        // Numbers have two digits, as in focus-07.png, so that the files sort in the order of the
        // focus.
        if (const QString folder = qEnvironmentVariable("PICTURES"); !folder.isEmpty())
            screen.picture(QString("%1/focus-%2.png").arg(folder).arg(reached.size(), 2, 10, QChar('0')));
    }
    for (auto* widget : reachable - reached)
        ADD_FAILURE() << "not reached: " << widget->accessibleName().toStdString() << " "
                      << widget->metaObject()->className();
}

TEST(Gallery, AMenuInBothDirections) {
    installVexoLook(VexoProductPalette::deepCobalt);
    ScriptedDesktop desktop;
    const QString folder = qEnvironmentVariable("PICTURES");
    for (const VexoLanguage language : {VexoLanguage::en, VexoLanguage::ar}) {
        VexoLanguage::setCurrent(language);
        QCoreApplication::processEvents();
        Screen screen(gallery(desktop), {960, 900});
        screen.click("Options");
        auto* menu = QApplication::activePopupWidget();
        ASSERT_TRUE(menu);
        // Moves the highlight onto an entry, so the picture shows that look too.
        QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
        QCoreApplication::sendEvent(menu, &down);
        if (!folder.isEmpty()) menu->grab().save(QString("%1/menu-%2.png").arg(folder, language.rawValue()));
        menu->close();
    }
}
