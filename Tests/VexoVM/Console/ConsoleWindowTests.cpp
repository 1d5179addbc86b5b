/*
 * Tests the console windows of a virtual machine, from their opening and closing to what passes
 * between a person and the guest. Most tests drive a studio made for tests: they report a state or
 * change a setting, then look at the visible windows, the recorded alerts and the desktop
 * notifications. Others build a VMConsole of their own to read its notice, or show it in a Screen
 * with a ScreenPeer as the guest's end. Much of this happens later, in the event loop, so results
 * are awaited with eventually() or waitFor(); a negated eventually() sits out its whole time to
 * show that something does not happen.
 */
#include "Platform/Virtualization/Screen/ScreenConnection.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/ScreenPeer.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVM/Console/VMConsoleWindowController.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QAbstractButton>
#include <QKeyEvent>
#include <QMenuBar>
#include <QPaintEvent>
#include <QPushButton>
#include <linux/input-event-codes.h>

using namespace Qt::StringLiterals;

namespace {

// Each test begins with one open console of the running machine 'Web'. The order of the members
// matters: the menus refer to the studio's desktop, and the controller to both the studio and the
// menus, so they are built after these and destroyed before them.
struct Consoles : testing::Test {
    TestStudio studio{{u"Web"_s}};
    VexoAppMenuController menus{{.appName = u"VexoVM"_s, .onQuit = [] {}}, studio.desktop};
    VMConsoleWindowController consoles{*studio.studio, menus};

    void SetUp() override {
        // Lets the studio close a console by itself, as it does when the machine stops. A test
        // that needs the window to outlive its machine takes this away.
        studio->onCloseConsoleWindow = [this](const QUuid& id) { consoles.closeConsole(id); };
        studio.report(VMRunState::running);
        consoles.showConsole(studio.id());
    }
    void TearDown() override { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); } // closed ones
    // Finds the consoles by their title. Closed windows may live on until their deferred deletion,
    // so only visible ones count. Callers of first() must know that there is one.
    static QList<QWidget*> windows() {
        QList<QWidget*> found;
        for (auto* window : QApplication::topLevelWidgets())
            if (window->isVisible() && window->windowTitle().contains(u"Console")) found << window;
        return found;
    }
    // Closes the first console as a person would, under the given setting. Without an answer, the
    // desktop's prepared buttons stay as they are.
    void close(VMConsoleCloseBehavior behavior, const QString& answer = {}) {
        studio->updateSettings([&](VexoVMSettings& settings) { settings.consoleCloseBehavior = behavior; });
        if (!answer.isEmpty()) studio.desktop.buttons = {answer};
        windows().first()->close();
        QCoreApplication::processEvents();
    }
};

} // namespace

// A second showConsole() for the same machine must not open a second window. The title takes the
// burner mark from the status and the name from the spec, and shows markup in that name as plain
// characters.
TEST_F(Consoles, areOneAMachineAndFollowItsName) {
    consoles.showConsole(studio.id());
    ASSERT_EQ(windows().size(), 1);
    studio->runtimeController.onStatusChange(studio.id(), {.state = VMRunState::running, .isBurnerSession = true});
    VMMachineSpec renamed = studio.machine();
    renamed.name = u"<b>Shop</b>"_s;
    consoles.updateWindowTitle(renamed);
    EXPECT_EQ(windows().first()->windowTitle(), u"🔥 Burner · <b>Shop</b> — VexoVM Pro Console"_s);
}

TEST_F(Consoles, sendAllThatIsDroppedOnThem) {
    const QTemporaryDir share;
    // The dropped files are expected in a folder of this share, so the machine must have one
    // before the drop.
    studio->updateMachine(studio.id(),
                          [&](VMMachineSpec& machine) { machine.sharedFolders = {{.hostPath = share.path()}}; });
    QMimeData data;
    // Only the two local files can be sent; the web address between them must neither count nor
    // stop the second file.
    data.setUrls(
        {QUrl::fromLocalFile(u"/etc/passwd"_s), QUrl(u"https://example.org"_s), QUrl::fromLocalFile(u"/etc/group"_s)});
    QCoreApplication::processEvents();
    // Events sent by hand reach just the widget they are sent to, so the one that accepts drops is
    // looked for upwards from the place.
    QWidget* target = windows().first()->childAt(300, 300);
    while (target && !target->acceptDrops()) target = target->parentWidget();
    ASSERT_TRUE(target);
    QDragEnterEvent enter({300, 300}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(target, &enter);
    QDropEvent drop({300, 300}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(target, &drop);
    ASSERT_TRUE(eventually([&] { return studio.status().startsWith(u"Dropped 2 item(s)"); }));
    EXPECT_TRUE(eventually([&] { // in the console too, which covers the studio
        return std::ranges::any_of(UI::Root::all(), [&](UI::Root* part) {
            return windows().first()->isAncestorOf(part) &&
                   UI::textWithin(part->element()).contains(u"Dropped 2 item(s)");
        });
    }));
    // QDir sorts by name, so group comes before passwd although it was dropped after it.
    EXPECT_EQ(QDir(share.filePath(u"VexoVM-Inbox"_s)).entryList(QDir::Files), (QStringList{u"group"_s, u"passwd"_s}));
}

// Else Qt would give it to the first menu of the toolbar, and Enter would open that.
TEST_F(Consoles, giveTheGuestItsKeysBackWhenOneReturns) {
    QWidget *window = windows().first(), *screen = nullptr;
    for (auto* widget : window->findChildren<QWidget*>())
        if (widget->accessibleName() == u"Web"_s && widget->focusPolicy() == Qt::StrongFocus) screen = widget;
    ASSERT_TRUE(screen);
    QWidget other;
    other.show();
    screen->setFocus();
    // The first round leaves the window with the focus on the guest's screen, the second without.
    // In both, the screen must have it once the window is active again.
    for (const bool isReleased : {false, true}) {
        if (isReleased) screen->clearFocus();
        // The other window has to become active first, or the console would have nothing to return
        // from.
        for (QWidget* next : {&other, window}) {
            next->activateWindow();
            ASSERT_TRUE(eventually([&] { return next->isActiveWindow(); }));
        }
        EXPECT_TRUE(eventually([&] { return screen->hasFocus(); }));
    }
    // With the guest's screen released, Shift+Tab must lead to some other widget of the window.
    screen->clearFocus();
    QKeyEvent back(QEvent::KeyPress, Qt::Key_Backtab, Qt::ShiftModifier);
    QCoreApplication::sendEvent(window, &back);
    EXPECT_TRUE(window->focusWidget() && window->focusWidget() != screen) << "released, and back without a word";
}

TEST_F(Consoles, closeAndLeaveTheGuestRunning) {
    close(VMConsoleCloseBehavior::keepRunning);
    EXPECT_TRUE(windows().isEmpty());
    EXPECT_EQ(studio->status(studio.id()).state, VMRunState::running);
    EXPECT_EQ(studio.status(), u"'Web' continues running in the background — click Display anytime to reconnect."_s);
    // The machine still runs, so its console can be opened again after it was closed.
    consoles.showConsole(studio.id());
    EXPECT_EQ(windows().size(), 1);
}

TEST_F(Consoles, closeAtOnceWhenNothingRuns) {
    // Otherwise the report below would close the window at once, and close() would find none.
    studio->onCloseConsoleWindow = {};
    studio.report(VMRunState::stopped);
    close(VMConsoleCloseBehavior::ask);
    EXPECT_TRUE(windows().isEmpty());
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());
}

TEST_F(Consoles, askBeforeTheyCloseAndRememberTheChoice) {
    // The person also ticks that they don't want to be asked again. That must not make Cancel a
    // lasting choice, while a real answer is stored as the new setting.
    studio.desktop.suppresses = true;
    close(VMConsoleCloseBehavior::ask, u"Cancel"_s);
    EXPECT_EQ(windows().size(), 1);
    EXPECT_EQ(studio->settings->consoleCloseBehavior, VMConsoleCloseBehavior::ask);
    close(VMConsoleCloseBehavior::ask, u"Keep Running in Background"_s);
    EXPECT_TRUE(windows().isEmpty());
    EXPECT_EQ(studio->settings->consoleCloseBehavior, VMConsoleCloseBehavior::keepRunning);
}

// The others would be shut down, too, and never hibernate.
TEST_F(Consoles, rememberNoAnswerToAQuestionThatLacksOne) {
    // For a machine of this kind the alert must offer no box for remembering, which the missing
    // suppression shows.
    studio->updateMachine(studio.id(), [](VMMachineSpec& machine) {
        machine.architecture = VMArchitecture::arm64Native;
        machine.storageBus = VMStorageBusType::nvme;
    });
    close(VMConsoleCloseBehavior::ask, u"Cancel"_s);
    ASSERT_EQ(studio.desktop.alerts.size(), 1);
    EXPECT_EQ(studio.desktop.alerts[0].message, u"Close 'Web'?"_s);
    EXPECT_FALSE(studio.desktop.alerts[0].suppression);
}

TEST_F(Consoles, neverHibernateWhatIsThrownAway) {
    studio->runtimeController.onStatusChange(studio.id(), {.state = VMRunState::running, .isBurnerSession = true});
    // The setting says hibernate, but a burner session must bring up a question instead. No answer
    // is prepared, and the window stays open.
    close(VMConsoleCloseBehavior::hibernate);
    ASSERT_EQ(studio.desktop.alerts.size(), 1);
    EXPECT_EQ(studio.desktop.alerts[0].message, u"Close Burner Sandbox 'Web'?"_s);
    EXPECT_EQ(windows().size(), 1);
}

// Somebody comes back from lunch to a screen that stands still.
TEST_F(Consoles, sayWhyTheirGuestStandsStillForAsLongAsItDoes) {
    // The console counts as being in front and the studio doesn't, so reasons belong into the
    // console's notice and not into a desktop notification.
    studio->isStudioWindowInFront = [] { return false; };
    studio->isConsoleInFront = [this](const QUuid& id) { return id == studio.id(); };
    VMConsole console(studio.machine(), *studio.studio);
    const QString why = u"'Web' was paused because its drive takes nothing more."_s;
    studio->runtimeController.onStatusChange(studio.id(), {.state = VMRunState::paused, .lastErrorMessage = why});
    // Without a notice this gives an empty text, so the waits below can compare in either case.
    const auto shown = [&] { return console.ui.notice->value_or(VMConsoleUIState::Notice()).text; };
    ASSERT_TRUE(eventually([&] { return shown() == why; }));
    // Waits the full ten seconds: the reason must not fade while the guest is paused.
    EXPECT_FALSE(eventually([&] { return shown().isEmpty(); }, 10));
    // This report has no message of its own and must not wipe out the earlier one.
    studio->runtimeController.onStatusChange(studio.id(), {.state = VMRunState::paused}); // it resized its display
    EXPECT_TRUE(console.refusesInput());
    EXPECT_EQ(shown(), why);
    console.run(VMMachineAction::hibernate); // which fails, and is answered here
    EXPECT_TRUE(eventually([&] { return shown() != why; }));
    // The failure was already told in the notice, so for two seconds no desktop notification may
    // follow.
    EXPECT_FALSE(eventually([&] { return !studio.desktop.notifications.isEmpty(); }, 2))
        << qPrintable(studio.desktop.notifications.join(u'\n'));
    studio.report(VMRunState::running);
    EXPECT_TRUE(eventually([&] { return shown().isEmpty(); }));
}

// One that is missed leads into the firmware's shell. An installed Windows starts without its disc.
TEST_F(Consoles, sayThatWindowsDiscAsksForAKeyWhileTheDiskIsEmpty) {
    VMMachineSpec machine = studio.machine();
    machine.guestOS = VMGuestOS::windows;
    machine.bootMode = VMBootMode::efi;
    machine.isoInstallerPath = "Win11.iso"_L1;
    // The notice is there as soon as the console is built, so each check builds a new one.
    EXPECT_TRUE(VMConsole(machine, *studio.studio).ui.notice->value().text.startsWith(u"Press a key"));
    // 9 GiB on the disk stand for an installed system. The ll is needed: 9 << 30 is 9663676416,
    // more than a 32-bit int holds.
    studio->cachedPrimaryDiskBytes.setAll({{machine.id, 9ll << 30}});
    EXPECT_FALSE(VMConsole(machine, *studio.studio).ui.notice->has_value());
}

TEST_F(Consoles, tellAllThatGoesWrongAndEachOnlyOnce) {
    VMConsole console(studio.machine(), *studio.studio);
    const auto shown = [&] { return console.ui.notice->value_or(VMConsoleUIState::Notice()).text; };
    studio->warn("A folder is missing.", studio.id());
    studio->warn("A disk is missing.", studio.id());
    ASSERT_TRUE(eventually([&] { return shown() == "A folder is missing.\nA disk is missing."; }));
    // With one of the two closed, the other must not be told again on its own.
    studio->news.close(studio->news.all().last().id);
    EXPECT_FALSE(eventually([&] { return shown() == "A folder is missing."; }, 1));
}

// It closes in the same instant, and nothing else is open: a guest whose host has no memory left would just vanish.
TEST_F(Consoles, takeNoReasonAlongWhenTheirGuestDies) {
    studio->isStudioWindowInFront = [] { return false; };
    // The answer changes as the window closes: the console is in front only as long as it is
    // visible. The reason must therefore reach the desktop's notifications.
    studio->isConsoleInFront = [](const QUuid&) { return !windows().isEmpty(); };
    studio->runtimeController.onStatusChange(studio.id(), {.state = VMRunState::error, .lastErrorMessage = u"OOM"_s});
    ASSERT_TRUE(windows().isEmpty());
    EXPECT_TRUE(eventually([&] { return !studio.desktop.notifications.isEmpty(); }));
}

TEST_F(Consoles, tellWhatIsAddedToAnEarlierProblem) {
    VMConsole console(studio.machine(), *studio.studio);
    const auto shown = [&] { return console.ui.notice->value_or(VMConsoleUIState::Notice()).text; };
    const auto& bridge = studio->guests().guestDropBridge;
    // The first failure comes without a reason, the second with one. The second must show although
    // the notice already holds the first.
    bridge.onUploadFailed(studio.id(), u"film"_s, {});
    ASSERT_TRUE(eventually([&] { return shown().contains(u"'film' stays"); }));
    bridge.onUploadFailed(studio.id(), u"diary"_s, u"No space left on device"_s);
    EXPECT_TRUE(eventually([&] { return shown().contains(u"'diary' stays"); })) << qPrintable(shown());
}

// The second click of a double click would press the button that moved below the pointer.
TEST_F(Consoles, keepEachButtonInItsPlaceWhileTheMemoryIsSaved) {
    // Looks the button up anew each time, as the window may replace its buttons when the state
    // changes; a kept pointer could then dangle.
    const auto button = [](const QString& name) -> QAbstractButton* {
        for (auto* button : windows().first()->findChildren<QAbstractButton*>())
            if (button->accessibleName() == name) return button;
        return nullptr;
    };
    const QString hibernate = u"Hibernate (Save RAM state to disk)"_s;
    ASSERT_TRUE(eventually([&] { return button(hibernate) && button(hibernate)->isEnabled(); }));
    // The place on the screen, not within the parent, so a shift of any widget around the button
    // shows too.
    const QPoint place = button(hibernate)->mapToGlobal(QPoint());
    studio.report(VMRunState::savingState);
    // First waits until the window has followed the new state, else the old layout would be
    // compared with itself. A button that vanished ends the wait too, and fails in the next line.
    ASSERT_TRUE(eventually([&] { return !button(hibernate) || !button(hibernate)->isEnabled(); }));
    ASSERT_TRUE(button(hibernate));
    EXPECT_EQ(button(hibernate)->mapToGlobal(QPoint()), place);
}

TEST_F(Consoles, pullThePlugOnlyAfterAsking) {
    for (auto* button : windows().first()->findChildren<QAbstractButton*>())
        if (button->accessibleName() == u"Force Power Off"_s) button->click();
    ASSERT_TRUE(eventually([&] { return !studio.desktop.alerts.isEmpty(); }));
    EXPECT_EQ(studio.desktop.alerts[0].message, u"Force 'Web' off?"_s);
    // The default button is the last one, so pressing Return by habit doesn't cut the power.
    EXPECT_TRUE(studio.desktop.alerts[0].buttons.last().isDefault) << "Return cancels";
}

// The second click on "Force Power Off" would reach the next console's.
TEST_F(Consoles, keepLateClicksFromWhatStandsBehindThem) {
    QPushButton behind;
    int clicks = 0;
    QObject::connect(&behind, &QPushButton::clicked, [&] { ++clicks; });
    // A button as large as the console lies at the same place, so a click meant for the console
    // would hit it once that has gone.
    behind.setGeometry(windows().first()->geometry());
    behind.show();
    const auto click = [&] {
        const QPointF place = behind.rect().center(), onScreen = behind.mapToGlobal(place);
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, place, onScreen, Qt::LeftButton, Qt::LeftButton, {});
            // Goes to the native window's handle, so Qt delivers the click as it does a real one.
            // Sent to the button itself, it would pass by whatever holds late clicks back.
            QCoreApplication::sendEvent(behind.windowHandle(), &event);
        }
    };
    // Brings the console in front of the button that has just been shown.
    consoles.showConsole(studio.id());
    QCursor::setPos(windows().first()->geometry().center());
    // The console must know that the pointer is over it before it closes.
    ASSERT_TRUE(eventually([] { return windows().first()->underMouse(); }));

    studio.report(VMRunState::stopped);
    ASSERT_TRUE(windows().isEmpty());
    click();
    EXPECT_EQ(clicks, 0);
    // The clicks are held back only for a while: repeated ones must get through in the end.
    EXPECT_TRUE(eventually([&] { return click(), clicks > 0; }));
}

TEST_F(Consoles, giveTheGuestTheWholeScreen) {
    QWidget* window = windows().first();
    const auto* bar = window->findChild<QMenuBar*>();
    ASSERT_GT(bar->height(), 0);
    window->setWindowState(Qt::WindowFullScreen);
    EXPECT_TRUE(eventually([&] { return bar->height() == 0; }));
    // The bar shrinks to a height of 0 and isn't hidden, as the shortcuts of a hidden menu bar
    // would stop.
    EXPECT_TRUE(bar->isVisible()) << "its shortcuts go on working";
    window->setWindowState(Qt::WindowNoState);
    EXPECT_TRUE(eventually([&] { return bar->height() > 0; }));
}

// An X server ends whoever sends it a pointer of 16 MB, and all guests would end with the studio.
TEST_F(Consoles, keepAGuestsPointerSmallHoweverTinyItsScreen) {
    VMConsole console(studio.machine(), *studio.studio);
    console.ui.autoResizeDisplay = false;
    Screen window([&console] { return VMConsoleWindowView(console); }, {1280, 820});
    ScreenPeer guest;
    console.bridge.show(
        std::make_unique<Platform::GuestDisplay>(Platform::ScreenConnection::open(guest.takeSocket(), false)));
    // A screen of 16 by 16 pixels with 4 bytes each: 64 bytes a row, 16 rows.
    guest.tell("Scanout", "uuuuay", {16, 16, 64, 0x20020888}, QByteArray(16 * 64, '\0'));
    // A pointer of 64 by 64 pixels with its hot spot at (63, 0), in 64 rows of 64 * 4 = 256 bytes.
    guest.tell("CursorDefine", "iiiiay", {64, 64, 63, 0}, QByteArray(64 * 256, '\xff'));
    const auto pointer = [&] { return console.bridge.view->cursor(); };
    ASSERT_TRUE(window.waitFor([&] { return !pointer().pixmap().isNull(); }));
    // So small a screen is enlarged far more than four times in this window, but the pointer stops
    // at 256 pixels, which is 64 * 4. Its hot spot must grow by the same factor: 63 * 4 = 252.
    EXPECT_EQ(pointer().pixmap().size(), QSize(256, 256));
    EXPECT_EQ(pointer().hotSpot(), QPoint(252, 0));
}

// The steps build on each other: the locks, held keys and focus that one leaves behind are where
// the next begins. Key numbers in the expected lists are Linux input codes, such as 30 for A, 58
// for Caps Lock and 69 for Num Lock.
TEST_F(Consoles, handOnWhatAPersonDoesAsTheyMeantIt) {
    VMConsole console(studio.machine(), *studio.studio);
    console.ui.autoResizeDisplay = false;
    Screen window([&console] { return VMConsoleWindowView(console); }, {1280, 820});
    ScreenPeer guest;
    guest.locks = 2;
    console.bridge.show(
        std::make_unique<Platform::GuestDisplay>(Platform::ScreenConnection::open(guest.takeSocket(), false)));
    guest.tell("Scanout", "uuuuay", {16, 16, 64, 0x20020888}, QByteArray(16 * 64, '\0'));
    ASSERT_TRUE(window.waitFor([&] { return console.bridge.display()->size() == QSize(16, 16); }));
    const auto pass = [&](int milliseconds) {
        const QDeadlineTimer end(milliseconds);
        window.waitFor([&] { return end.hasExpired(); });
    };
    QStringList heard;
    // Waits for as many events as expected and then listens for another 100 ms, so that one too
    // many fails the comparison as well.
    const auto hears = [&](const QStringList& expected) {
        heard.clear();
        window.waitFor([&] { return (heard += guest.hear()).size() >= expected.size(); });
        pass(100);
        EXPECT_EQ(heard += guest.hear(), expected);
    };
    // X11 keycodes lie 8 above Linux input codes, so KEY_A, 30, goes in as 38. The timestamp
    // matters, as it tells a held key's repeat from a new stroke.
    const auto key = [&](int code, QEvent::Type type, quint64 time, int printed = 0) {
        QKeyEvent event(type, printed, Qt::NoModifier, quint32(code + 8), 0, 0);
        event.setTimestamp(time);
        QCoreApplication::sendEvent(console.bridge.view, &event);
    };

    // The guest has just booted, with Num Lock otherwise than here.
    ASSERT_TRUE(window.waitFor([&] {
        // Reads and drops what comes in until the guest's lock state has arrived; without it, the
        // first key would bring no correction.
        guest.hear();
        return !console.bridge.display()->locksOtherThan(false, false).isEmpty();
    }));
    key(KEY_A, QEvent::KeyPress, 0);
    // Num Lock is tapped first, so that the guest's locks are right before the A gets there.
    hears({u"Press 69"_s, u"Release 69"_s, u"Press 30"_s});
    key(KEY_A, QEvent::KeyRelease, 0);
    hears({u"Release 30"_s});

    // Caps Lock was switched off in another window. A held key's repeat looks like its end and a new beginning.
    key(KEY_CAPSLOCK, QEvent::KeyPress, 1);
    hears({u"Press 58"_s});
    // The guest now reports Caps Lock on and Num Lock off.
    guest.light(4);
    key(KEY_CAPSLOCK, QEvent::KeyRelease, 2);
    hears({u"Release 58"_s});
    console.bridge.view->clearFocus();
    console.bridge.view->setFocus();
    key(KEY_A, QEvent::KeyPress, 3);
    // On its return the view finds Caps Lock off here but on in the guest, so it taps the key
    // before the A.
    hears({u"Press 58"_s, u"Release 58"_s, u"Press 30"_s});
    key(KEY_A, QEvent::KeyRelease, 4);
    key(KEY_A, QEvent::KeyPress, 4);
    // The release and the press both bear time 4, which marks a repeat. Only the press goes on; a
    // release in between would make it a new stroke for the guest.
    hears({u"Press 30"_s});
    key(KEY_A, QEvent::KeyRelease, 5);
    hears({u"Release 30"_s});

    // While the studio is busy, a guest would repeat what it types.
    GuestTyping& hand = console.bridge.hand();
    hand.type(u"a"_s);
    heard.clear();
    // Sleeps instead of calling window.waitFor(), as a busy studio wouldn't handle its events
    // either. The release must follow the press all the same, or the guest would take the key for
    // held.
    for (const QDeadlineTimer end(20'000); heard.size() < 2 && !end.hasExpired(); QThread::msleep(5))
        heard += guest.hear();
    EXPECT_EQ(heard, (QStringList{u"Press 30"_s, u"Release 30"_s}));

    // A guest's mouse that has slept tells of a click's both ends at once, and the next one would be its bouncing.
    QElapsedTimer clock;
    clock.start();
    for (const Qt::MouseButton button : {Qt::LeftButton, Qt::NoButton}) hand.point({}, button);
    hears({u"0,0"_s, u"Press 0"_s, u"0,0"_s, u"Release 0"_s});
    // Less those 100 ms, at least 140 remain, so the press and the release weren't sent in one go.
    EXPECT_GE(clock.elapsed(), 240); // 100 of them are for listening

    // Two clicks while QEMU stands still: a guest would take buttons that move at once for bouncing ones.
    for (const QPoint place : {QPoint(1, 1), QPoint(9, 9)})
        for (const Qt::MouseButton button : {Qt::LeftButton, Qt::NoButton}) hand.point(place, button);
    // Nobody reads on the guest's side meanwhile, so the four steps have to wait in line.
    pass(300);
    clock.restart();
    heard.clear();
    // Each of the four steps gives a place and a button, so 8 events.
    window.waitFor([&] { return (heard += guest.hear()).size() >= 8; });
    // The clock runs only since the guest listens again: what had piled up must still come spaced
    // out and not in one burst.
    EXPECT_GE(clock.elapsed(), 100);
    EXPECT_EQ(heard, (QStringList{u"1,1"_s, u"Press 0"_s, u"1,1"_s, u"Release 0"_s, u"9,9"_s, u"Press 0"_s, u"9,9"_s,
                                  u"Release 0"_s}));

    // On a screen with fine pixels, a place may lie between two of Qt's.
    QWidget& view = *console.bridge.view;
    // The guest's 16 pixels now lie on 8 of the view's, so 3.5 becomes 7. The event's own rounded
    // position, 3, would give 6.
    view.resize(8, 8);
    QMouseEvent move(QEvent::MouseMove, {3, 3}, view.mapTo(view.window(), QPointF(3.5, 3.5)), {}, Qt::NoButton,
                     Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(&view, &move);
    hears({u"7,7"_s});

    // More keys than a PC's keyboard keeps.
    for (int i = 0; i < 40; ++i) hand.move(KEY_A, i % 2 == 0);
    pass(600);
    // Only 8 events are sent ahead to a guest that doesn't read; the other 32 are kept back.
    EXPECT_EQ(guest.hear().size(), 8);
    hand.repeat(KEY_A); // it would go on after its end
    QStringList late;
    window.waitFor([&] { return (late += guest.hear()).size() >= 32; });
    pass(100);
    // 8 and 32 make the 40 again: nothing got lost, and the repeat asked for in between was
    // dropped.
    EXPECT_EQ((late + guest.hear()).size(), 32);

    // The way out is on the key that says G, wherever that is, or in its place where none does.
    for (const auto& [code, printed, releases] :
         {std::tuple(KEY_G, 0xdc, false), {KEY_W, 'G', true}, {KEY_G, 0x41f, true}}) {
        console.bridge.view->setFocus();
        for (const int one : {KEY_LEFTCTRL, KEY_LEFTALT}) key(one, QEvent::KeyPress, 6);
        key(code, QEvent::KeyPress, 6, printed);
        // The key in G's place doesn't count when it prints 0xdc, W's key does when it prints G,
        // and with 0x41f the place decides again.
        EXPECT_EQ(console.bridge.view->hasFocus(), !releases) << printed;
        console.bridge.view->clearFocus();
    }
}

// A Wayland compositor ends whoever tells it of too many at once, and all guests would end with the studio.
TEST_F(Consoles, paintFewPartsHoweverOftenTheirGuestDraws) {
    // Notes of how many rectangles the latest paint consists of, and returns false so that the
    // view paints as usual.
    struct Painting : QObject {
        int parts = 0;
        bool eventFilter(QObject*, QEvent* event) override {
            if (event->type() == QEvent::Paint) parts = static_cast<QPaintEvent*>(event)->region().rectCount();
            return false;
        }
    } painting;
    VMConsole console(studio.machine(), *studio.studio);
    Screen window([&console] { return VMConsoleWindowView(console); }, {1280, 820});
    console.bridge.view->installEventFilter(&painting);
    // Reports 60 rows of 100 single dots, 6000 separate parts in all, before the event loop gets
    // to paint.
    for (int y = 0; y < 600; y += 10) {
        QRegion dots;
        for (int x = 0; x < 1000; x += 10) dots += QRect(x, y, 1, 1);
        console.bridge.onDamage(dots);
    }
    ASSERT_TRUE(window.waitFor([&] { return painting.parts > 0; }));
    // Damage this scattered has to be merged into larger areas, even if more than the dots is
    // painted.
    EXPECT_LE(painting.parts, 200);
}

TEST_F(Consoles, askNothingOfAMachineThatEndedMeanwhile) {
    // The machine stops while the question is still open. The answer then has nothing left to shut
    // down, and must not end in an error.
    studio.desktop.whileAsking = [this] { studio.report(VMRunState::stopped); };
    close(VMConsoleCloseBehavior::ask, u"Shut Down VM"_s);
    EXPECT_EQ(studio.error(), QString());
}

TEST_F(Consoles, speakAPacksLanguageInEveryMenu) {
    installVexoLook(VexoProductPalette::deepCobalt); // which makes open windows follow the language
    VexoLanguage::setCurrent(VexoLanguage::ja);
    // Set back even if an assertion leaves the test early, as the language holds for the tests
    // after this one too.
    const auto restore = qScopeGuard([] { VexoLanguage::setCurrent(VexoLanguage::en); });
    // An entry passes if it holds a Japanese character, or is of a kind that needs no translation:
    // a key chord, F11, a size with ×, an amount of RAM, or no text at all, as with a separator.
    const QRegularExpression japaneseKeysOrSize(uR"([\p{Hiragana}\p{Katakana}\p{Han}]| \+ |^F11| × |^RAM \d|^$)"_s);
    QWidget* window = windows().first();
    for (const char* name :
         {"Live Display Resolution, Fit-to-Window & Fullscreen", "Live Memory Ballooning (Reclaim RAM to Host)",
          "Keyboard Chords, Type Clipboard & System Keys (Captured)",
          "Tor Privacy Gateway — Route VM OS Through Tor IP", "Host ↔ VM File Transfer"}) {
        // Searches by the translated name, so a button that kept its English one isn't found. It
        // is looked up at each call, as the window may still be changing its language.
        const auto button = [&]() -> QAbstractButton* {
            for (auto* button : window->findChildren<QAbstractButton*>())
                if (button->accessibleName() == vexoText(name, {})) return button;
            return nullptr;
        };
        ASSERT_TRUE(eventually([&] { return button() != nullptr; })) << name;
        button()->click();
        ASSERT_TRUE(eventually([] { return QApplication::activePopupWidget() != nullptr; }));
        for (const QAction* entry : QApplication::activePopupWidget()->actions())
            EXPECT_TRUE(entry->text().contains(japaneseKeysOrSize)) << qPrintable(entry->text());
        // An open popup would otherwise still be the active one when the next button is clicked.
        QApplication::activePopupWidget()->close();
    }
}
