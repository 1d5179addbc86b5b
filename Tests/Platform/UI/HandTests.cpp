/*
 * Checks how input is told apart from its echoes: keys that repeat, second clicks of a double
 * click, clicks and keys meant for a window that has gone or just come, and words still being
 * composed. The helpers send events the way the window system or an input method would, to a
 * window or to the focus, so that what lies between event and control takes part. Time is moved by
 * hand through Clock, and a pause of a second there counts as a hand at rest. Event time stamps
 * are a separate measure.
 */
#include "Platform/Foundation/Clock.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Controls/Stepper.h"
#include "Platform/UI/Controls/TextField.h"
#include "Platform/UI/Desktop/Activation.h"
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
using namespace std::chrono_literals;
using Platform::Clock;

namespace {

// Five presses without a release: the first is fresh, the other four are marked as repeats. Each
// is offered to the shortcuts first, as Qt does with real keys, and reaches the control only if no
// shortcut has taken it.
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

// One fresh press that goes to the window, which hands it to its focus widget. Key 0 with a text
// types a letter.
void press(QWindow* window, int key, const QString& text) {
    if (qt_sendShortcutOverrideEvent(window, 0, key, Qt::NoModifier, text, false, 1)) return;
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(window, &event);
}

// As an X server repeats a key, where Qt doesn't see that.
void repeatUnseen(QWindow* window, int key, const QString& text) {
    // Neither event is marked as a repeat. That both have the same time stamp is the one thing
    // that tells them from a real release and a new press.
    for (const auto type : {QEvent::KeyRelease, QEvent::KeyPress}) {
        QKeyEvent event(type, key, Qt::NoModifier, text);
        event.setTimestamp(4711);
        QCoreApplication::sendEvent(window, &event);
    }
}

// As one composes a word, which ends with a blank.
struct InputMethod : QPlatformInputContext {
    // Puts itself in the place of the platform's input method until it is destroyed, so there can
    // be only one at a time.
    InputMethod() { QInputMethodPrivate::get(QGuiApplication::inputMethod())->testContext = this; }
    ~InputMethod() override { QInputMethodPrivate::get(QGuiApplication::inputMethod())->testContext = nullptr; }
    void compose(const QString& letters) {
        word = letters;
        QInputMethodEvent event(letters, {});
        QCoreApplication::sendEvent(QGuiApplication::focusObject(), &event);
    }
    // Sends the word twice, at once and again from the event loop. The second one is dropped if
    // this object has gone by then.
    void commit() override { // as IBus does
        for (int i = 0; i < 2; ++i)
            QMetaObject::invokeMethod(
                this, [this] { send(); }, i ? Qt::QueuedConnection : Qt::DirectConnection);
    }
    // Goes to whatever has the focus at the moment of sending, which for a queued call may be
    // another widget than the one that composed.
    void send() const {
        QInputMethodEvent event;
        event.setCommitString(word);
        QCoreApplication::sendEvent(QGuiApplication::focusObject(), &event);
    }
    QString word;
};

// The other kind of input method: it ignores commit() and delivers its word on reset(). It forgets
// the word afterwards, so a second reset sends an empty one.
struct Fcitx : InputMethod {
    void commit() override {}
    void reset() override {
        send();
        word.clear();
    }
};

// Records what reaches it. isDown starts as true, as if a key were held already, so that a lone
// release shows up as false.
struct Guest : QWidget, HandsKeysOn {
    Guest() { setFocusPolicy(Qt::StrongFocus); }
    void keyPressEvent(QKeyEvent*) override { isDown = true; }
    void keyReleaseEvent(QKeyEvent*) override { isDown = false; }
    void mousePressEvent(QMouseEvent* event) override { clicked = event->scenePosition(); }
    bool isDown = true;
    QPointF clicked;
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
    // The same five presses of Return go to three controls: the button and the field act once,
    // while the notes get five line breaks.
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
    // A shortcut on an arrow key follows each repeat, unlike F5 above, which creates just once.
    EXPECT_EQ(moved, 5);

    screen.widget("+64 GB")->setFocus();
    // The stream of repeats goes on in a form that Qt takes for new presses, and the count must
    // stay at 1.
    repeatUnseen(screen.root.windowHandle(), Qt::Key_Return, "\r");
    EXPECT_EQ(pressed, 1);
}

TEST(Hand, AKeyThatIsHeldTurnsPagesAndStaysDownInAGuest) {
    QPlainTextEdit log(QString(999, u'\n'));
    log.setReadOnly(true);
    log.show();
    hold(&log, Qt::Key_Space, " ");
    const int scrolled = log.verticalScrollBar()->value();
    // Five presses of the space bar scroll by more than three pages; if repeats were swallowed, it
    // would be one.
    EXPECT_GT(scrolled, 3 * log.verticalScrollBar()->pageStep());

    Guest* guest = nullptr;
    Screen screen(Embedded([&] { return guest = new Guest; }));
    guest->setFocus();
    for (const int key : {Qt::Key_Return, Qt::Key_Space, Qt::Key_Escape}) {
        // The release and the press must arrive together or not at all. A release whose press was
        // held back would leave isDown false, and the guest would think the key is up.
        repeatUnseen(screen.root.windowHandle(), key, {});
        EXPECT_TRUE(guest->isDown) << key;
    }
}

TEST(Hand, KeysGoToTheSheetInFrontAlsoAfterAClickBesideIt) {
    Published<bool> isOpen{true};
    Screen screen(Component([&] { return Text("Studio").sheet(isOpen, [] { return Text("New machine"); }); }));
    // Puts the window behind the sheet in front, as a click beside the sheet would.
    screen.root.activateWindow();
    screen.settle();
    EXPECT_EQ(QApplication::activeWindow(), &screen.front());
}

// The key that pressed "Shut Down…" is still down when the question comes, and Escape when a file panel has gone.
TEST(Hand, AKeyThatIsStillHeldReachesNoOtherWindow) {
    Published<bool> isOpen{true};
    Screen screen(Component([&] { return Text("Studio").sheet(isOpen, [] { return Text("New machine"); }); }));
    // Sends a repeat with no fresh press before it, to the focus of the active window, as happens
    // when a window appears under a key that is already down.
    const auto repeat = [&](int key) {
        QWidget* window = QApplication::activeWindow();
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, {}, true);
        QCoreApplication::sendEvent(window->focusWidget() ? window->focusWidget() : window, &event);
        screen.settle();
    };
    ASSERT_TRUE(screen.shows("New machine"));
    repeat(Qt::Key_Escape);
    EXPECT_TRUE(*isOpen);

    Clock::advance(1s); // else it waits until nobody types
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
    // Neither Return nor Escape may answer, since both were pressed before the question was there
    // to be read.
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
    // Time stamps, apart from Clock: the first pair of clicks gets 5150 and 5300, the next 10450
    // and 10600. By its stamps a pair is 150 ms apart, though Clock moves on by 450 ms after each
    // click.
    quint64 now = 0;
    const auto clickTwice = [&](const QString& name) {
        screen.settle();
        Clock::advance(1s); // to see what there is
        auto* button = screen.widget(name);
        // Fixed on the screen before the first click, so the second meets whatever has moved there
        // since.
        const QPointF at = button->mapToGlobal(button->rect().center());
        now += 5000;
        for (int i = 0; i < 2; ++i) {
            click(screen.front().windowHandle(), screen.front().mapFromGlobal(at), now += 150);
            screen.settle();
            Clock::advance(450ms); // the program is busy
        }
    };
    clickTwice("Add");
    // The button is still the same after the first click, so a quick second one counts.
    EXPECT_EQ(added, 2);
    clickTwice("Delete Web");
    // "Delete SSH" has moved up to where "Delete Web" was, and must not get the second click.
    EXPECT_EQ(*rules, QStringList({"SSH", "Mail"}));

    isOpen = true;
    screen.settle();
    screen.root.move(screen.front().geometry().center() - QPoint(400, 15)); // "Add" lies behind "Cancel"
    clickTwice("Cancel");
    EXPECT_FALSE(*isOpen);
    // The first click closed the sheet and bared "Add" under the pointer; the count from before
    // has to stand.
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
        screen.settle();
        Clock::advance(1s); // the hand rests
        // The clock doesn't move between this and the click, so the click was aimed at the window
        // that has just gone, if that one was in front.
        other.hide();
        click(screen.root.windowHandle(), screen.root.rect().center(), 0);
        EXPECT_EQ(pressed, wasInFront ? 0 : 1);
    }
}

// At 200 %, the last pixels of a screen have halves for their places.
TEST(Hand, AClickAtTheEdgeOfTheScreenMeetsWhatIsThere) {
    Guest* guest = nullptr;
    Screen screen(Embedded([&] { return guest = new Guest; }).fillBoth());
    Clock::advance(1s);
    // The corner of a QRectF is its width and height, so a window of 800 by 600 is clicked at
    // (799.5, 599.5). Rounded to (800, 600), the point would lie outside.
    const QPointF corner = QRectF(screen.root.rect()).bottomRight() - QPointF(0.5, 0.5);
    click(screen.root.windowHandle(), corner, 0);
    EXPECT_EQ(guest->clicked, corner);
}

// As a list of machines while one is deleted, and another made.
TEST(Hand, AMenuChoosesTheLineThatWasClickedOrNone) {
    // Pairs of the line that is clicked and the target expected after it. "Alpha" has left the
    // list by then, so the target stays at "Delta".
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
        // Changes the list while the menu is open: one line comes at the top and another goes.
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
    // A press without its release, so the stepper goes on stepping until something stops it. The
    // press itself takes the value from 4 to 5.
    QMouseEvent press(QEvent::MouseButtonPress, {5, 3}, stepper->mapToGlobal(QPointF(5, 3)), Qt::LeftButton,
                      Qt::LeftButton, {});
    QCoreApplication::sendEvent(stepper, &press);
    EXPECT_EQ(*memory, 5);
    runs = true;
    // A condition that never holds: this only lets the event loop run for a while, so that a
    // repeat could come.
    eventually([] { return false; }, 1);
    EXPECT_EQ(*memory, 5) << "of a machine that runs";
}

// As the console of a machine that has started meanwhile, and the question of another.
TEST(Hand, WhatComesByItselfWaitsUntilNobodyTypes) {
    Published<QString> notes;
    Screen studio(Component([&] { return TextArea("Notes", notes, {2, 5}); }));
    studio.widget("Notes")->setFocus();
    Guest console;
    WidgetDesktop desktop;
    const QString text = "back up the mail server";
    for (const QChar letter : text) {
        // Types into whichever window has the focus, so a window that came to the front too early
        // would take the letters that follow.
        press(QGuiApplication::focusWindow(), 0, letter);
        if (*notes == "back ") {
            bringToFront(&console);
            Platform::spawn([](WidgetDesktop& desktop) -> QCoro::Task<> {
                co_await desktop.ask({.message = "Lose its memory?", .buttons = {{"Lose"}, {"Cancel"}}});
            }(desktop));
        }
        // Letters 300 ms apart still count as typing; the pause of a second after the loop ends
        // it.
        Clock::advance(300ms);
        QThread::msleep(20);
        studio.settle();
    }
    EXPECT_EQ(*notes, text);
    EXPECT_FALSE(console.isVisible());

    Clock::advance(1s);
    const auto isAsked = [] { return QApplication::activeWindow()->accessibleName() == "Lose its memory?"; };
    EXPECT_TRUE(eventually([&] { return console.isVisible() && isAsked(); }));
    QApplication::activeWindow()->close();
}

TEST(Hand, WhatAKeyOrClickLeadsToComesAtOnce) {
    Published<QString> name;
    // Each ends the typing of the "a" in its own way; 0 stands for a click instead of a key.
    for (const int key : {0, int(Qt::Key_Return), int(Qt::Key_F5), int(Qt::Key_Control)}) {
        Screen studio(Component([&] { return TextField("Name", name); }));
        studio.widget("Name")->setFocus();
        press(studio.root.windowHandle(), Qt::Key_A, "a");
        key ? press(studio.root.windowHandle(), key, {}) : click(studio.root.windowHandle(), {1, 1}, 0);
        Guest console;
        bringToFront(&console);
        // Checked without a wait: the window has to be there when bringToFront() returns.
        EXPECT_TRUE(console.isVisible()) << key;
    }

    // A global shortcut, of which only the first keys reach the guest, and a key pressed early for a boot menu.
    Screen studio(Button("Boot", [] {}));
    Guest guest;
    guest.show();
    // Keys that go to a guest or to a button aren't the typing of a text, so they hold nothing
    // back.
    for (const auto& [typed, key, text] : {std::tuple<QWidget*, int, const char*>{&guest, Qt::Key_Control, ""},
                                           {studio.widget("Boot"), Qt::Key_A, "a"}}) {
        typed->window()->activateWindow();
        typed->setFocus();
        // Activation and focus may come late, and a key sent before them would go to the wrong
        // widget.
        ASSERT_TRUE(studio.waitFor([&] { return typed->hasFocus(); }));
        press(typed->window()->windowHandle(), key, text);
        Guest console;
        bringToFront(&console);
        EXPECT_TRUE(console.isVisible()) << key;
    }
}

template<typename Method> void clickWhileComposing() {
    Published<QString> command{"rm -r /srv/"};
    QString run;
    Screen screen(Component([&] {
        return Column(8, {TextField("Command", command), Button("Execute", [&] { run = *command; })});
    }));
    // Declared after the screen and so destroyed before it, which takes the input method out of Qt
    // while the field still exists.
    Method method;
    screen.widget("Command")->setFocus();
    method.compose("old");
    Clock::advance(1s); // the hand rests
    auto* button = screen.widget("Execute");
    click(screen.root.windowHandle(), button->mapTo(&screen.root, button->rect().center()), 0);
    // The button's action reads the command, so "old" must have got into it before the click takes
    // effect.
    EXPECT_EQ(run, "rm -r /srv/old");
    // Gives a queued second word its chance to arrive; the command must not become "rm -r
    // /srv/oldold".
    screen.settle();
    EXPECT_EQ(*command, run) << "though IBus sends the word twice";
}

TEST(Hand, AClickActsOnTheWordThatIsStillBeingComposed) {
    // The first delivers its word on commit(), the second on reset(), so a click has to see to
    // both.
    clickWhileComposing<InputMethod>();
    clickWhileComposing<Fcitx>();
}
