#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Controls/Stepper.h"
#include "Platform/UI/Controls/TextField.h"
#include "Platform/UI/Desktop/WidgetDesktop.h"
#include "Platform/UI/Hand.h"
#include "Tests/Platform/UI/Screen.h"
#include <QComboBox>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QWindow>
#include <private/qinputmethod_p.h>
#include <qpa/qplatforminputcontext.h>

using namespace UI;

namespace {

void hold(QWidget* control, int key, const QString& text = {}) {
    for (int i = 0; i < 5; ++i) {
        if (qt_sendShortcutOverrideEvent(control, 0, key, Qt::NoModifier, text, i > 0, 1)) continue;
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text, i > 0);
        QCoreApplication::sendEvent(control, &event);
        QCoreApplication::processEvents();
    }
}

// As the window system does it: the window decides whom a click meets.
void click(QWindow* window, QPointF at, quint64 time) {
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        const auto held = type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
        QMouseEvent event(type, at, window->mapToGlobal(at), Qt::LeftButton, held, Qt::NoModifier);
        event.setTimestamp(time);
        QCoreApplication::sendEvent(window, &event);
    }
}

void press(QWindow* window, int key, const QString& text) {
    if (qt_sendShortcutOverrideEvent(window, 0, key, Qt::NoModifier, text, false, 1)) return;
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(window, &event);
}

// As an X server repeats a key, where Qt doesn't see that.
void repeatUnseen(QWindow* window, int key, const QString& text) {
    for (const auto type : {QEvent::KeyRelease, QEvent::KeyPress}) {
        QKeyEvent event(type, key, Qt::NoModifier, text);
        event.setTimestamp(4711);
        QCoreApplication::sendEvent(window, &event);
    }
}

// As one composes a word, which ends with a blank.
struct InputMethod : QPlatformInputContext {
    InputMethod() { QInputMethodPrivate::get(QGuiApplication::inputMethod())->testContext = this; }
    ~InputMethod() override { QInputMethodPrivate::get(QGuiApplication::inputMethod())->testContext = nullptr; }
    void compose(const QString& letters) {
        word = letters;
        QInputMethodEvent event(letters, {});
        QCoreApplication::sendEvent(QGuiApplication::focusObject(), &event);
    }
    void commit() override { // as IBus does
        for (int i = 0; i < 2; ++i)
            QMetaObject::invokeMethod(
                this, [this] { send(); }, i ? Qt::QueuedConnection : Qt::DirectConnection);
    }
    void send() const {
        QInputMethodEvent event;
        event.setCommitString(word);
        QCoreApplication::sendEvent(QGuiApplication::focusObject(), &event);
    }
    QString word;
};

struct Fcitx : InputMethod {
    void commit() override {}
    void reset() override {
        send();
        word.clear();
    }
};

struct Guest : QWidget, HandsKeysOn {
    Guest() { setFocusPolicy(Qt::StrongFocus); }
    void keyPressEvent(QKeyEvent*) override { isDown = true; }
    void keyReleaseEvent(QKeyEvent*) override { isDown = false; }
    bool isDown = true;
};

} // namespace

// Return that is held for a second comes some ten times.
TEST(Hand, AKeyThatIsHeldActsOnceButMovesAndTypesOn) {
    int pressed = 0, sent = 0, created = 0, moved = 0;
    Published<QString> command{"reboot"}, notes;
    Screen screen(Component([&] {
        return Column(8,
                      {Button("+64 GB", [&] { ++pressed; }),
                       TextField("Command", command, {.onSubmit = [&] { ++sent; }}), TextArea("Notes", notes, {2, 9}),
                       Button("Create", [&] { ++created; }, {.shortcut = Qt::Key_F5})})
            .shortcut(Qt::Key_Down, [&] { ++moved; });
    }));
    for (const QString& name : {"+64 GB", "Command", "Notes"}) {
        screen.widget(name)->setFocus();
        hold(screen.widget(name), Qt::Key_Return, "\r");
    }
    EXPECT_EQ(pressed, 1);
    EXPECT_EQ(sent, 1);
    EXPECT_EQ(*notes, QString(5, u'\n'));
    hold(&screen.root, Qt::Key_F5);
    EXPECT_EQ(created, 1);
    hold(&screen.root, Qt::Key_Down);
    EXPECT_EQ(moved, 5);

    screen.widget("+64 GB")->setFocus();
    repeatUnseen(screen.root.windowHandle(), Qt::Key_Return, "\r");
    EXPECT_EQ(pressed, 1);
}

TEST(Hand, AKeyThatIsHeldTurnsPagesAndStaysDownInAGuest) {
    QPlainTextEdit log(QString(999, u'\n'));
    log.setReadOnly(true);
    log.show();
    hold(&log, Qt::Key_Space, " ");
    const int scrolled = log.verticalScrollBar()->value();
    EXPECT_GT(scrolled, 3 * log.verticalScrollBar()->pageStep());

    Guest* guest = nullptr;
    Screen screen(Embedded([&] { return guest = new Guest; }));
    guest->setFocus();
    for (const int key : {Qt::Key_Return, Qt::Key_Space, Qt::Key_Escape}) {
        repeatUnseen(screen.root.windowHandle(), key, {});
        EXPECT_TRUE(guest->isDown) << key;
    }
}

TEST(Hand, KeysGoToTheSheetInFrontAlsoAfterAClickBesideIt) {
    Published<bool> isOpen{true};
    Screen screen(Component([&] { return Text("Studio").sheet(isOpen, [] { return Text("New machine"); }); }));
    screen.root.activateWindow();
    screen.settle();
    EXPECT_EQ(QApplication::activeWindow(), &screen.front());
}

// The key that pressed "Shut Down…" is still down when the question comes, and Escape when a file panel has gone.
TEST(Hand, AKeyThatIsStillHeldReachesNoOtherWindow) {
    Published<bool> isOpen{true};
    Screen screen(Component([&] { return Text("Studio").sheet(isOpen, [] { return Text("New machine"); }); }));
    const auto repeat = [&](int key) {
        QWidget* window = QApplication::activeWindow();
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, {}, true);
        QCoreApplication::sendEvent(window->focusWidget() ? window->focusWidget() : window, &event);
        screen.settle();
    };
    ASSERT_TRUE(screen.shows("New machine"));
    repeat(Qt::Key_Escape);
    EXPECT_TRUE(*isOpen);

    WidgetDesktop desktop;
    std::optional<Platform::AlertAnswer> answer;
    const auto ask = [](WidgetDesktop& desktop, std::optional<Platform::AlertAnswer>& answer) -> QCoro::Task<> {
        answer = co_await desktop.ask({.message = "Hibernate 'Web'?", .buttons = {{"Hibernate"}, {"Shut Down"}}});
    };
    Platform::spawn(ask(desktop, answer));
    screen.settle();
    QWidget* question = QApplication::activeWindow();
    ASSERT_EQ(question->accessibleName(), "Hibernate 'Web'?");
    for (const int key : {Qt::Key_Return, Qt::Key_Escape}) repeat(key);
    EXPECT_FALSE(answer);
    question->close();
    EXPECT_TRUE(screen.waitFor([&] { return answer.has_value(); }));
}

TEST(Hand, TheSecondClickOfADoubleClickMeetsNothingElse) {
    Published<QStringList> rules{{"Web", "SSH", "Mail"}};
    Published<bool> isOpen;
    int added = 0;
    Screen screen(Component([&] {
        const auto row = [&](const QString& rule) {
            return Button("Delete " + rule,
                          [&, rule] { rules.change([&](QStringList& list) { list.removeOne(rule); }); });
        };
        return Column(8, {Button("Add", [&] { ++added; }), each(rules.get(), std::identity(), row)})
            .fillBoth(Top)
            .sheet(isOpen, [&] { return Button("Cancel", [&] { isOpen = false; }).size(400, 300); });
    }));
    quint64 now = 0;
    const auto clickTwice = [&](const QString& name) {
        eventually([] { return false; }, 1); // to see what there is
        auto* button = screen.widget(name);
        const QPointF at = button->mapToGlobal(button->rect().center());
        now += 5000;
        for (int i = 0; i < 2; ++i) {
            click(screen.front().windowHandle(), screen.front().mapFromGlobal(at), now += 150);
            screen.settle();
            QThread::msleep(450); // the program is busy
        }
    };
    clickTwice("Add");
    EXPECT_EQ(added, 2);
    clickTwice("Delete Web");
    EXPECT_EQ(*rules, QStringList({"SSH", "Mail"}));

    isOpen = true;
    screen.settle();
    screen.root.move(screen.front().geometry().center() - QPoint(400, 15)); // "Add" lies behind "Cancel"
    clickTwice("Cancel");
    EXPECT_FALSE(*isOpen);
    EXPECT_EQ(added, 2);
}

// As the console of a machine that ends behind the one in which somebody works, or over it.
TEST(Hand, AClickIsLostOnlyWhereAWindowThatWentHadTheFocus) {
    for (const bool wasInFront : {false, true}) {
        int pressed = 0;
        Screen screen(Button("Save", [&] { ++pressed; }));
        QWidget other;
        other.setGeometry(screen.root.geometry());
        other.show();
        (wasInFront ? other : screen.root).activateWindow();
        eventually([] { return false; }, 1); // the hand rests
        other.hide();
        click(screen.root.windowHandle(), screen.root.rect().center(), 0);
        EXPECT_EQ(pressed, wasInFront ? 0 : 1);
    }
}

// As a list of machines while one is deleted, and another made.
TEST(Hand, AMenuChoosesTheLineThatWasClickedOrNone) {
    for (const auto& [clicked, chosen] : {std::pair{"Beta", "Beta"}, {"Gamma", "Gamma"}, {"Alpha", "Delta"}}) {
        Published<QStringList> machines{{"Delta", "Alpha", "Beta", "Gamma"}};
        Published<QString> target{"Delta"};
        Screen screen(Component([&] {
            QList<Choice<QString>> choices;
            for (const auto& name : machines.get()) choices.append({name, name});
            return PopUp("Machine", target, choices);
        }));
        auto* box = screen.widget<QComboBox>("Machine");
        screen.click(QPointF(box->mapTo(&screen.root, QPoint(10, 10))));
        machines = QStringList{"New", "Delta", "Beta", "Gamma"};
        screen.settle();
        screen.click(clicked);
        EXPECT_EQ(*target, chosen);
    }
}

// Qt tells a control that can't be used of no release, nor one behind a question.
TEST(Hand, AStepperStopsWhereItCantBeUsedAnyMore) {
    Published<qint64> memory{4};
    Published<bool> runs{false};
    Screen screen(Component([&] { return Stepper("RAM", memory, {1, 64}).disabled(runs.get()); }));
    auto* stepper = screen.widget("RAM");
    QMouseEvent press(QEvent::MouseButtonPress, {5, 3}, stepper->mapToGlobal(QPointF(5, 3)), Qt::LeftButton,
                      Qt::LeftButton, {});
    QCoreApplication::sendEvent(stepper, &press);
    EXPECT_EQ(*memory, 5);
    runs = true;
    eventually([] { return false; }, 1);
    EXPECT_EQ(*memory, 5) << "of a machine that runs";
}

// As the console of a machine that has started meanwhile.
TEST(Hand, WhatIsTypedGoesOnInNoGuestThatComesToTheFront) {
    Published<QString> notes;
    Screen studio(Component([&] { return TextField("Notes", notes); }));
    enum { typed, entered, composedAndClicked, wentThere };
    for (const auto before : {typed, entered, composedAndClicked, wentThere}) {
        Guest guest;
        guest.isDown = false;
        if (before == wentThere) {
            guest.show();
            QThread::msleep(3100);
        }
        studio.root.activateWindow();
        studio.widget("Notes")->setFocus();
        studio.settle();
        if (before == composedAndClicked) {
            InputMethod method;
            method.compose("old");
            click(studio.root.windowHandle(), {1, 1}, 0);
            studio.settle();
        } else {
            press(studio.root.windowHandle(), before == entered ? Qt::Key_Return : Qt::Key_A, "a");
        }
        guest.show();
        if (before == typed || before == entered) // it isn't there yet
            press(studio.root.windowHandle(), Qt::Key_A, "a");
        guest.activateWindow();
        guest.setFocus();
        studio.settle();
        press(guest.windowHandle(), Qt::Key_B, "b");
        EXPECT_EQ(guest.isDown, before != typed) << before;
        if (before == typed) QThread::msleep(1100);
        press(guest.windowHandle(), Qt::Key_B, "b");
        EXPECT_TRUE(guest.isDown) << "after a pause";
        click(guest.windowHandle(), {1, 1}, 0);
    }
}

// As the next console of a stack, which takes the keyboard from another program, too.
TEST(Hand, WhatIsTypedOnAfterAPauseReachesNoGuestThatComesByItself) {
    for (const bool isInStudio : {true, false}) {
        QPlainTextEdit studio;
        if (isInStudio) {
            studio.show();
            studio.activateWindow();
            studio.setFocus();
            ASSERT_TRUE(eventually([&] { return studio.hasFocus(); }));
            press(studio.windowHandle(), Qt::Key_A, "a");
        }
        QThread::msleep(1100);
        ASSERT_EQ(QGuiApplication::focusWindow() != nullptr, isInStudio);
        Guest guest;
        guest.isDown = false;
        guest.show();
        guest.activateWindow();
        guest.setFocus();
        ASSERT_TRUE(eventually([&] { return guest.hasFocus(); }));
        press(guest.windowHandle(), Qt::Key_F2, {});
        EXPECT_TRUE(std::exchange(guest.isDown, false)) << "its boot menu";
        for (const int key : {Qt::Key_B, Qt::Key_Return}) press(guest.windowHandle(), key, "b");
        EXPECT_FALSE(guest.isDown) << isInStudio;
        click(guest.windowHandle(), {1, 1}, 0);
        press(guest.windowHandle(), Qt::Key_B, "b");
        EXPECT_TRUE(guest.isDown) << "after a click";
    }
}

// As in a shell, of which another guest's question knows nothing, or that is gone.
TEST(Hand, WhatIsTypedAnswersNoQuestionAndGoesOnInNoOtherGuest) {
    WidgetDesktop desktop;
    Guest other;
    other.isDown = false;
    other.show();
    auto guest = std::make_unique<Guest>();
    guest->show();
    guest->setFocus();
    const auto type = [&] {
        guest->activateWindow();
        EXPECT_TRUE(eventually([&] { return guest->hasFocus(); }));
        press(guest->windowHandle(), Qt::Key_C, "c");
    };
    type();

    const auto answer = desktop.ask(
        {.message = "Lose its memory?", .buttons = {{.title = "Lose"}, {.title = "Cancel", .cancels = true}}});
    const auto isInFront = [&](const QWidget* window) { return window && window != guest.get(); };
    ASSERT_TRUE(eventually([&] { return isInFront(QApplication::activeWindow()); }));
    const QPointer<QWidget> question = QApplication::activeWindow();
    for (int i = 0; i < 5; ++i) {
        QThread::msleep(300);
        press(question->windowHandle(), Qt::Key_D, "d");
        for (const int key : {Qt::Key_Space, Qt::Key_Return, Qt::Key_Escape}) press(question->windowHandle(), key, " ");
    }
    EXPECT_TRUE(question->isVisible());
    QThread::msleep(1100);
    press(question->windowHandle(), Qt::Key_Escape, {});
    EXPECT_TRUE(eventually([&] { return answer.isReady(); }));

    type();
    guest = nullptr;
    other.activateWindow();
    other.setFocus();
    press(other.windowHandle(), Qt::Key_D, "d");
    EXPECT_FALSE(other.isDown);
}

template<typename Method> void clickWhileComposing() {
    Published<QString> command{"rm -r /srv/"};
    QString run;
    Screen screen(Component([&] {
        return Column(8, {TextField("Command", command), Button("Execute", [&] { run = *command; })});
    }));
    Method method;
    screen.widget("Command")->setFocus();
    method.compose("old");
    eventually([] { return false; }, 1); // the hand rests
    auto* button = screen.widget("Execute");
    click(screen.root.windowHandle(), button->mapTo(&screen.root, button->rect().center()), 0);
    EXPECT_EQ(run, "rm -r /srv/old");
    screen.settle();
    EXPECT_EQ(*command, run) << "though IBus sends the word twice";
}

TEST(Hand, AClickActsOnTheWordThatIsStillBeingComposed) {
    clickWhileComposing<InputMethod>();
    clickWhileComposing<Fcitx>();
}
