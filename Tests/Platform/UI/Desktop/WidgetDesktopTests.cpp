/*
 * Drives the desktop layer through real widgets: questions, file panels, notifications, the
 * clipboard, openers and the placing of windows. Most tests about questions start one in a
 * coroutine, find its window among the active roots, send keys or a close to it, and wait for the
 * answer that the coroutine stores. Tests of file panels pick up the active modal widget instead
 * and wait for the task they were given. Answers arrive through the event loop, so a check on them
 * comes after a wait.
 */
#include "Platform/Desktop/Openers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/WidgetDesktop.h"
#include "Platform/UI/Root.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"
#include <QApplication>
#include <QClipboard>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QTreeView>
#include <QWindow>
#include <gtest/gtest.h>

using namespace Platform;

namespace {

// Asks on construction and keeps what the coroutine writes to. The coroutine refers to desktop and
// answer, so a test has to see the question answered before this object goes. The window stays
// null if no root is active after the first turn of the event loop.
struct Question {
    explicit Question(Alert alert) {
        // Without captures on purpose: the coroutine outlives this lambda, and only its parameters
        // are kept in its frame. The alert is therefore taken by value.
        const auto ask = [](UI::WidgetDesktop& desktop, Alert alert, auto& answer) -> QCoro::Task<> {
            answer = co_await desktop.ask(std::move(alert));
        };
        spawn(ask(desktop, std::move(alert), answer));
        QCoreApplication::processEvents();
        for (auto* root : UI::Root::all())
            if (root->isActiveWindow()) window = root;
    }
    // Sends the press straight to the widget, whichever window is active, and sends no release.
    // With key 0 the event carries nothing but its text.
    void type(QWidget* into, const QString& text, int key = 0) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
        QCoreApplication::sendEvent(into, &event);
    }
    UI::WidgetDesktop desktop;
    std::optional<AlertAnswer> answer;
    UI::Root* window = nullptr;
};

const Alert rename{
    .message = QStringLiteral("Rename \"a & b\""),
    .information = QStringLiteral("Names are shown as they are: <b>"),
    .buttons = {{.title = QStringLiteral("Rename")}, {.title = QStringLiteral("Cancel"), .cancels = true}},
    .suppression = QStringLiteral("Remember my choice"),
    .field = Alert::Field{.text = QStringLiteral("old")}};

TEST(WidgetDesktop, QuestionsAreAnsweredByKeyboard) {
    Question question(rename);
    ASSERT_TRUE(question.window);
    if (qEnvironmentVariableIsSet("PICTURES"))
        question.window->grab().save(qEnvironmentVariable("PICTURES") + "/alert.png");
    auto* field = question.window->findChild<QLineEdit*>();
    ASSERT_TRUE(field);
    EXPECT_TRUE(field->hasFocus());
    // The field starts with "old" and the answer is to be "new", not "oldnew", so the old text
    // must be selected when the question appears.
    question.type(field, QStringLiteral("new"));
    question.type(field, {}, Qt::Key_Return);
    ASSERT_TRUE(eventually([&] { return question.answer.has_value(); }));
    EXPECT_EQ(question.answer->button, 0);
    EXPECT_EQ(question.answer->text, QStringLiteral("new"));
}

TEST(WidgetDesktop, APanelOutlastsTheQuestionBeforeItAndAnswersWhenItIsTakenAway) {
    Question question(rename);
    question.type(question.window->findChild<QLineEdit*>(), {}, Qt::Key_Return);
    // Opened before the first answer has been waited for, so the question's window is still on its
    // way out when the panel appears.
    auto chosen = question.desktop.chooseTarget({.name = "vault.enc"});
    ASSERT_TRUE(eventually([&] { return question.answer.has_value(); }));
    // Carries out pending deletions now. A panel that belonged to the question's window would go
    // with it and not be found below.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto panel = std::ranges::find_if(windows, [](QWidget* w) { return qobject_cast<QFileDialog*>(w); });
    ASSERT_NE(panel, windows.end());
    // Nobody has chosen or cancelled anything here; the task must still end, with nullopt, or
    // whoever awaits it would wait for good.
    delete *panel;
    EXPECT_EQ(await(std::move(chosen)), std::nullopt);
}

TEST(WidgetDesktop, AQuestionClosesWhenItHasLostItsSense) {
    Published<bool> runs{true};
    Alert alert = rename;
    // The condition reads a published value, so a change of that value is what has it checked
    // again.
    alert.stands = [&] { return *runs; };
    Question question(alert);
    ASSERT_TRUE(question.window && question.window->isVisible());
    runs = false;
    ASSERT_TRUE(eventually([&] { return question.answer.has_value(); }));
    // Button 1 is "Cancel", the one marked with cancels: a question that is withdrawn answers as
    // if it had been cancelled.
    EXPECT_EQ(question.answer->button, 1);
    EXPECT_EQ(QGuiApplication::modalWindow(), nullptr);
}

TEST(WidgetDesktop, ALongTextLeavesTheButtonsInSight) {
    Alert alert = rename;
    // 3000 letters without a blank can't be wrapped between words, while the 900 words below make
    // 4500 characters that can. Both kinds must leave the window lower than 720.
    alert.message += QString(3000, u'a');
    alert.information = QStringLiteral("safe ").repeated(900);
    Question question(alert);
    ASSERT_TRUE(question.window);
    if (qEnvironmentVariableIsSet("PICTURES"))
        question.window->grab().save(qEnvironmentVariable("PICTURES") + "/long-alert.png");
    EXPECT_LT(question.window->height(), 720);
    question.window->close();
    EXPECT_TRUE(eventually([&] { return question.answer.has_value(); }));
}

TEST(WidgetDesktop, ClosingAQuestionCancelsIt) {
    Question question(rename);
    ASSERT_TRUE(question.window);
    question.window->close();
    ASSERT_TRUE(eventually([&] { return question.answer.has_value(); }));
    EXPECT_EQ(question.answer->button, 1);
}

TEST(WidgetDesktop, AQuestionLocksOnlyTheWindowThatItStandsOver) {
    // Notes whether a modal window locks it, from the events that Qt sends to a window when it
    // becomes blocked or free. The constructor waits for the window to be exposed, so that it
    // really is on the screen before a question comes.
    struct Window : QWidget {
        Window() {
            show();
            eventually([&] { return windowHandle()->isExposed(); });
        }
        bool event(QEvent* event) override {
            if (event->type() == QEvent::WindowBlocked) isBlocked = true;
            if (event->type() == QEvent::WindowUnblocked) isBlocked = false;
            return QWidget::event(event);
        }
        bool isBlocked = false;
    } studio, console;
    console.activateWindow();
    ASSERT_TRUE(eventually([&] { return console.isActiveWindow(); }));
    const auto locked = [&] { return std::pair(studio.isBlocked, console.isBlocked); };
    {
        // The console is active, so the question stands over it and leaves the studio free.
        Question first({.buttons = {{.title = "Shut Down"}}});
        EXPECT_EQ(locked(), std::pair(false, true));
        studio.activateWindow();
        ASSERT_TRUE(eventually([&] { return studio.isActiveWindow(); }));
        // The studio is active by now and gets locked too. When this second question closes, only
        // the studio may become free, as the first still stands over the console.
        Question second({.buttons = {{.title = "Delete"}}});
        EXPECT_EQ(locked(), std::pair(true, true));
        second.window->close();
        ASSERT_TRUE(eventually([&] { return second.answer.has_value(); }));
        EXPECT_EQ(locked(), std::pair(false, true));
        first.window->close();
        ASSERT_TRUE(eventually([&] { return first.answer.has_value(); }));
    }
    // The studio was the last to be activated, so without isForAllWindows one would expect the
    // console to stay free.
    Question quitting({.buttons = {{.title = "Quit"}}, .isForAllWindows = true});
    EXPECT_EQ(locked(), std::pair(true, true));
    quitting.window->close();
    ASSERT_TRUE(eventually([&] { return quitting.answer.has_value(); }));
}

// Collects the bodies of notifications: argument 4 of Notify, after the program's name, the
// replaced id, the icon and the summary. It claims each message as handled but sends no reply, so
// a caller that waited for one would be held up.
struct NotificationServer : QDBusVirtualObject {
    QStringList texts;
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection&) override {
        texts << message.arguments().value(4).toString();
        return true;
    }
};

TEST(WidgetDesktop, NoNameInANotificationHoldsTheDesktopUp) {
    const PrivateBus daemon;
    auto bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, QStringLiteral("server"));
    NotificationServer server;
    ASSERT_TRUE(bus.registerVirtualObject(QStringLiteral("/org/freedesktop/Notifications"), &server));
    ASSERT_TRUE(bus.registerService(QStringLiteral("org.freedesktop.Notifications")));
    UI::WidgetDesktop desktop;
    // With the dot before them and the quote after them, the 40 marks of the first name are 42
    // signs of punctuation in a row, of which eight arrive. The second name has only short runs,
    // such as "?!).", and arrives whole.
    for (const QString& name : {"www." + QString(40, u'!'), QString("Wait... (really?!).txt")})
        desktop.notify("VexoVM", "Received '" + name + "' into ~/Downloads/");
    desktop.notify("VexoVM", "Unknown catalog plugin ID '" + QString(100'000, u'a'));
    EXPECT_TRUE(eventually([&] { return server.texts.size() == 3; }));
    // Takes the long text out of the list as well, so that the comparison below sees just the two
    // names.
    EXPECT_LT(server.texts.takeLast().size(), 3000);
    EXPECT_EQ(server.texts, QStringList({"Received 'www.!!!!!!! into ~/Downloads/",
                                         "Received 'Wait... (really?!).txt' into ~/Downloads/"}));
}

TEST(WidgetDesktop, ConcealedTextsAreMarked) {
    UI::WidgetDesktop desktop;
    // The clipboard belongs to the whole process and other tests may have used it, so counts are
    // only compared with earlier ones.
    const int before = desktop.clipboardChangeCount();
    desktop.setClipboardText(QStringLiteral("token"), true);
    EXPECT_GT(desktop.clipboardChangeCount(), before);
    EXPECT_TRUE(desktop.clipboardIsConcealed());
    EXPECT_EQ(desktop.clipboardText(), QStringLiteral("token"));
    desktop.setClipboardText(QStringLiteral("open"), false);
    EXPECT_FALSE(desktop.clipboardIsConcealed());
    const int latest = desktop.clipboardChangeCount();
    QGuiApplication::clipboard()->clear(); // as when the program closes that has copied
    EXPECT_EQ(desktop.clipboardChangeCount(), latest);
}

TEST(WidgetDesktop, ReturnPressesTheButtonThatHasTheFocus) {
    Alert alert{.buttons = {{.title = "Hibernate"}, {.title = "Shut Down"}, {.title = "Cancel", .cancels = true}}};
    // Opens a question, presses Tab so many times, then Return, and gives the title of the button
    // that had the focus. The answer's index must lead to the same title.
    const auto answerAfter = [&](int tabs) {
        Question question(alert);
        EXPECT_TRUE(eventually([&] { return question.window->isActiveWindow(); }));
        // Asks for the focus anew each time, as every Tab may have moved it.
        for (int i = 0; i < tabs; ++i) question.type(QApplication::focusWidget(), {}, Qt::Key_Tab);
        const QString focused = QApplication::focusWidget()->accessibleName();
        question.type(QApplication::focusWidget(), {}, Qt::Key_Return);
        // Also waits until no modal window is left, so that the next question doesn't meet the one
        // before it.
        EXPECT_TRUE(eventually([&] { return question.answer && !QApplication::activeModalWidget(); }));
        EXPECT_EQ(alert.buttons[question.answer->button].title, focused);
        return focused;
    };
    EXPECT_EQ(answerAfter(0), "Hibernate");
    // A set, because the order in which Tab reaches the other two buttons isn't laid down, only
    // that it reaches both.
    EXPECT_EQ((QSet{answerAfter(1), answerAfter(2)}), (QSet<QString>{"Shut Down", "Cancel"}));
    alert.buttons[1].isDefault = true;
    EXPECT_EQ(answerAfter(0), "Shut Down");
}

TEST(WidgetDesktop, FilePanelsSpeakTheLanguageAndStartAtHome) {
    UI::WidgetDesktop desktop;
    UI::language() = QLocale(QLocale::Turkish); // no turn of the event loop: a view may be the next to ask
    const auto chosen = desktop.chooseFiles({});
    auto* panel = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(panel);
    EXPECT_EQ(panel->directory(), QDir::home());
    // The label may hold an ampersand that marks its access key, which is no part of the word.
    EXPECT_EQ(panel->labelText(QFileDialog::Reject).remove(u'&'), "İptal");
    panel->reject();
    EXPECT_TRUE(eventually([&] { return chosen.isReady(); }));
    // The language is shared by the whole process and would otherwise stay Turkish for the tests
    // that follow.
    UI::language() = QLocale(QLocale::English);
}

TEST(WidgetDesktop, FilePanelsShowSizesAndDatesWhole) {
    // A file of 1.1 million bytes gives the size column a text of some length to make room for.
    Files::replace(QDir::homePath() + "/system.img", QByteArray(1'100'000, 'x'));
    UI::WidgetDesktop desktop;
    const auto chosen = desktop.chooseFiles({});
    auto* panel = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(panel);
    const auto* list = panel->findChild<QTreeView*>();
    ASSERT_TRUE(list);
    // Gives the file's cell in a column, or an invalid index as long as the panel hasn't listed
    // the file; the folder is read in the background, hence the wait below.
    const auto image = [&](int column) {
        const QModelIndex file = list->model()->index(0, 0, list->rootIndex());
        return list->model()->match(file, Qt::DisplayRole, "system.img").value(0).siblingAtColumn(column);
    };
    ASSERT_TRUE(eventually([&] { return image(0).isValid(); }));
    QCoreApplication::processEvents();
    int width = 0;
    for (int column = 0; column < 4; ++column) {
        EXPECT_GE(list->columnWidth(column), list->sizeHintForIndex(image(column)).width()) << column;
        width += list->columnWidth(column);
    }
    // Both conditions pull against each other: each column is wide enough for its text, yet all
    // four together fit without scrolling sideways.
    EXPECT_LE(width, list->viewport()->width());
    panel->reject();
    EXPECT_TRUE(eventually([&] { return chosen.isReady(); }));
}

// As on a busy computer, where the panel learns late that it has the keyboard.
TEST(WidgetDesktop, ATypedPathIsChosenWithoutTheFoldersOnItsWay) {
    const QString file = QDir::homePath() + "/Documents/report.txt";
    Files::makeFolder(QDir::homePath() + "/Documents");
    Files::replace(file, "numbers");
    UI::WidgetDesktop desktop;
    auto chosen = desktop.chooseFiles({.files = true, .folders = true, .multiple = true});
    // A guarded pointer, since the panel may delete itself once it has answered; the delete at the
    // end then does nothing.
    const QPointer panel = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(panel);
    auto* field = panel->findChild<QLineEdit*>();
    // Takes the active state from the panel before the first letter; the letters go straight to
    // the field all the same.
    QApplication::setActiveWindow(nullptr);
    for (const QChar letter : file) {
        QKeyEvent press(QEvent::KeyPress, 0, Qt::NoModifier, letter);
        QCoreApplication::sendEvent(field, &press);
    }
    // Goes through QDialog because QFileDialog makes accept() protected; the call is virtual and
    // still reaches the panel.
    static_cast<QDialog*>(panel)->accept();
    EXPECT_EQ(await(std::move(chosen)), QStringList{file});
    delete panel; // with its suggestions, which would keep the keyboard
}

TEST(WidgetDesktop, APanelThatClosesBelowItsSuggestionsGivesTheKeyboardBack) {
    QWidget owner;
    owner.show();
    owner.activateWindow();
    ASSERT_TRUE(eventually([&] { return owner.isActiveWindow(); }));
    UI::WidgetDesktop desktop;
    const auto chosen = desktop.chooseFiles({});
    auto* panel = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(panel);
    panel->activateWindow();
    ASSERT_TRUE(eventually([&] { return panel->isActiveWindow(); }));
    // Stands for the list of suggestions. It is still open when the panel closes, and the owner
    // must become active in spite of it.
    QWidget suggestions(nullptr, Qt::Popup);
    suggestions.show();
    panel->reject();
    owner.activateWindow(); // as window managers do
    EXPECT_TRUE(eventually([&] { return chosen.isReady() && owner.isActiveWindow(); }));
}

TEST(WidgetDesktop, OpensOnlyWhatAProgramIsRegisteredFor) {
    const QString applications = Files::applicationSupport() + "/applications";
    Files::makeFolder(applications);
    Files::replace(applications + "/client.desktop", "[Desktop Entry]\nType=Application\nName=C\nExec=true %u\n");
    // Ties the scheme "known" to the program above, which would merely run "true". Nothing names a
    // program for "unknown", so opening that must report failure.
    Files::replace(applications + "/mimeapps.list", "[Default Applications]\nx-scheme-handler/known=client.desktop\n");
    UI::WidgetDesktop desktop;
    EXPECT_TRUE(hasOpener(QUrl("known://host")));
    EXPECT_FALSE(desktop.open(QUrl("unknown://host")));
    EXPECT_FALSE(hasOpener(QUrl("unknown://host")));
}

TEST(WidgetDesktop, AWindowThatWasLeftAtTheEndOfALargerScreenComesIntoSight) {
    const QRect screen = QGuiApplication::primaryScreen()->availableGeometry();
    QWidget window;
    UI::keepWithinScreen(&window, {200, 100});
    window.resize(400, 300);
    // Leaves a strip of about 50 pixels in sight at the right and at the bottom, of a window of
    // 400 by 300.
    window.move(screen.right() - 50, screen.bottom() - 50);
    window.show();
    EXPECT_TRUE(screen.contains(window.frameGeometry()));
    // A place that lies within the screen is to be kept when the window is shown again; only one
    // that sticks out is corrected.
    const QPoint place = window.pos() - QPoint(30, 20);
    window.move(place);
    window.hide();
    window.show();
    EXPECT_EQ(window.pos(), place);
    window.hide();
    window.resize(400, screen.height() - 50);
    window.show();
    EXPECT_GT(window.geometry().top(), screen.top() + 30) << "its title bar needs room too";
}

// GNOME maximises one that hardly fits, and later gives it a size that is too large.
TEST(WidgetDesktop, AWindowThatWasMaximisedReturnsToASizeThatFits) {
    const int room = QGuiApplication::primaryScreen()->availableGeometry().height();
    QWidget window;
    UI::keepWithinScreen(&window, {200, 100});
    window.showMaximized();
    QCoreApplication::processEvents();
    window.showNormal();
    // 20 pixels more than there is room for. The height must shrink below the room, while the
    // width, which fits, stays at 400.
    window.resize(400, room + 20);
    EXPECT_TRUE(eventually([&] { return window.width() == 400 && window.height() < room; }))
        << window.width() << " x " << window.height();
}

} // namespace
