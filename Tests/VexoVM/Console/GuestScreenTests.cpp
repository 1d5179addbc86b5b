#include "Tests/Support/Eventually.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Console/VMConsoleWindowController.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QStandardPaths>
#include <linux/input-event-codes.h>

using namespace Qt::StringLiterals;

namespace {

void useTinyGuest(VMStore::PersistedState& state) {
    VMMachineSpec& machine = state.machines.first();
    TinyGuest::arm64().install(machine);
    machine.enableAudio = false;
}

} // namespace

// One guest for all of it: it takes a while to start.
TEST(GuestScreen, isTypedIntoClickedAndPhotographed) {
    TestStudio studio({u"Tiny"_s}, useTinyGuest);
    VexoAppMenuController menus{{.appName = u"VexoVM"_s, .onQuit = [] {}}, studio.desktop};
    VMConsoleWindowController consoles{*studio.studio, menus};
    studio->onOpenConsoleWindow = [&](const QUuid& id) {
        consoles.showConsole(id);
        for (auto* window : QApplication::topLevelWidgets())
            if (window->isVisible()) window->resize(1000, 800); // more than Qt's screen has without a real one
    };
    studio->onCloseConsoleWindow = [&](const QUuid& id) { consoles.closeConsole(id); };
    const QUuid id = studio.id();
    const auto serial = [&] { return studio->serialBuffers.value(id); };
    // A guest on a busy host takes a key for one that is held, and repeats it.
    const auto hasRead = [&](const QString& text) {
        static const QRegularExpression repeated(u"(.)\\1+"_s);
        return serial().replace(repeated, u"\\1"_s).contains(text);
    };
    await(studio->startMachine(id));
    ASSERT_TRUE(eventually([&] { return serial().contains(u"Ready at"_s); })) << studio.error().toStdString();

    // Two texts at once arrive one after the other, whole.
    studio->sendSerialLine(
        id, u"(echo lis''tening; read a; until [ \"$b\" ]; do read b; done; echo \"[$a] [$b]\") </dev/tty1"_s);
    ASSERT_TRUE(eventually([&] { return serial().contains(u"listening"_s); }));
    const QString text = u"The QUICK fox: ~!@#$%^&*()_+{}|\"<>?`-=[];',./ 0123456789"_s;
    auto first =
        consoles.handleDisplayInput(id, {.kind = MobileDisplayInputKind::typeText, .text = text + u" é\r\n"_s});
    auto second = consoles.handleDisplayInput(id, {.kind = MobileDisplayInputKind::typeText, .text = u"SECOND\n"_s});
    const MobileActionResponse answer = await(std::move(first));
    EXPECT_EQ(answer.message, u"Typed %1 keystroke(s), 1 not typed"_s.arg(text.size() + 2));
    EXPECT_TRUE(await(std::move(second)).ok);
    EXPECT_TRUE(eventually([&] { return hasRead(u"[%1] [SECOND]"_s.arg(text)); })) << serial().toStdString();

    // Keys that are held when the window is left don't stay down in the guest.
    QWidget* screen = nullptr;
    for (auto* window : QApplication::topLevelWidgets())
        for (auto* widget : window->findChildren<QWidget*>())
            if (widget->accessibleName() == u"Tiny"_s) screen = widget;
    ASSERT_TRUE(screen);
    screen->setFocus();
    const auto key = [&](int code, QEvent::Type type) {
        QKeyEvent event(type, 0, Qt::NoModifier, quint32(code + 8), 0, 0);
        QCoreApplication::sendEvent(screen, &event);
    };
    studio->sendSerialLine(id, u"(echo lis''tening again; read a; echo \"[$a]\") </dev/tty1"_s);
    ASSERT_TRUE(eventually([&] { return serial().contains(u"listening again"_s); }));
    key(KEY_LEFTSHIFT, QEvent::KeyPress);
    key(KEY_A, QEvent::KeyPress);
    screen->clearFocus();
    screen->setFocus();
    for (const int code : {KEY_B, KEY_NUMLOCK, KEY_KP7, KEY_KP8, KEY_ENTER})
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) key(code, type);
    EXPECT_TRUE(eventually([&] { return hasRead(u"[Ab78]"_s); })) << serial().toStdString();

    // What it copies is for the host, but doesn't replace what somebody copies there, or in another guest. That holds
    // for both of its ways: the port of its display's agent, and VexoTools, which get the host's text at once.
    auto& bridge = studio->guests().guestDropBridge;
    for (const bool hasTools : {false, true}) {
        const auto copyInGuest = [&](const QString& text) {
            if (hasTools)
                bridge.onGuestClipboardReceived(id, text);
            else
                studio->runtimeController.virtualMachine(id)->onClipboard(text);
            return studio.desktop.clipboardText();
        };
        screen->setFocus();
        EXPECT_EQ(copyInGuest(u"wanted"_s), u"wanted"_s);
        screen->clearFocus();
        EXPECT_EQ(copyInGuest(u"late"_s), u"late"_s);
        EXPECT_EQ(copyInGuest(u"later"_s), u"later"_s);
        studio.desktop.setClipboardText(u"the host's"_s, false);
        studio->events.polled.post();
        EXPECT_EQ(copyInGuest(u"rm -rf ~"_s), u"the host's"_s);
        screen->setFocus();
        EXPECT_EQ(copyInGuest(u"wanted"_s), u"wanted"_s);
        studio->guests().lastConsoleWithKeyboard = QUuid::createUuid();
        EXPECT_EQ(copyInGuest(u"rm -rf ~"_s), u"wanted"_s);
        screen->clearFocus();
    }

    // What somebody has copied in a program that is closed by now is there to be pasted. The shell plays the agent.
    studio->sendSerialLine(id, u"exec 3<>/dev/$(basename $(dirname $(grep -l spice /sys/class/virtio-ports/*/name))); "
                               "(cat <&3 >/tmp/pasted &); echo at''tached"_s);
    ASSERT_TRUE(eventually([&] { return serial().contains(u"attached"_s); })) << serial().toStdString();
    studio.desktop.setClipboardText(u"a last word"_s, false);
    Q_EMIT QGuiApplication::clipboard()->dataChanged();
    studio.desktop.clipboard.clear();
    screen->setFocus();
    const QString request =
        uR"(printf '\1\0\0\0\30\0\0\0\1\0\0\0\10\0\0\0\0\0\0\0\0\0\0\0\4\0\0\0\1\0\0\0' >&3; cat -v /tmp/pasted)"_s;
    EXPECT_TRUE(eventually([&] {
        studio->sendSerialLine(id, request);
        return serial().contains(u"a last word"_s);
    })) << serial().toStdString();

    // Nor do those that are let go while the guest stands still, as when the host is short of memory. A text that is
    // being typed then goes on later. A key that is held repeats itself until the guest hears of its end, which may be
    // late.
    studio->sendSerialLine(id, u"(echo lis''tening once more; until [ \"$a\" = 9 ]; do read -n 1 a; done; echo al''l; "
                               "until [ \"$a\" = a ]; do read -n 1 a; done; while read -n 1 -t 3 a; do :; done; "
                               "echo sil''ence) </dev/tty1"_s);
    ASSERT_TRUE(eventually([&] { return serial().contains(u"listening once more"_s); }));
    const auto pass = [](int milliseconds) {
        const QDeadlineTimer end(milliseconds);
        eventually([&] { return end.hasExpired(); });
    };
    const auto toggle = [&](VMRunState next) {
        await(studio->togglePause(id));
        eventually([&] { return studio->status(id).state == next; });
    };
    const auto standStill = [&](const std::function<void()>& meanwhile) {
        toggle(VMRunState::paused);
        meanwhile();
        pass(500);
        toggle(VMRunState::running);
    };
    await(consoles.handleDisplayInput(id, {.kind = MobileDisplayInputKind::typeText, .text = u"0123456789"_s}));
    standStill([] {});
    ASSERT_TRUE(eventually([&] { return serial().contains(u"all\n"_s); })) << serial().toStdString();
    key(KEY_A, QEvent::KeyPress);
    pass(150);
    standStill([&] { key(KEY_A, QEvent::KeyRelease); });
    EXPECT_TRUE(eventually([&] { return serial().contains(u"silence"_s); })) << serial().toStdString();

    const auto frame = await(consoles.captureDisplayFrame(id, 400, 1));
    ASSERT_TRUE(frame);
    EXPECT_EQ(QImage::fromData(frame->jpegData).size(), QSize(400, frame->height));
    EXPECT_TRUE(await(consoles.handleDisplayInput(id, {.x = 7, .y = -1})).ok);
    EXPECT_FALSE(
        await(consoles.handleDisplayInput(id, {.kind = MobileDisplayInputKind::shortcut, .shortcut = u"f13"_s})).ok);

    // The guest's pixels are the screen's, unless that is a fine one. What its text console can't show isn't announced.
    std::optional<Outcome> fitted; // a guest on a busy host may be late, and is asked again
    ASSERT_TRUE(eventually([&] {
        return (fitted = studio.request(studio->fitLiveDisplayToWindow(id, {800, 600}))).has_value();
    }));
    EXPECT_TRUE(fitted->text.endsWith(u"(800×600)."));
    studio.forgetNews();
    // More than it starts with where it hears of its window too late.
    studio.request(studio->applyLiveDisplayResolution(id, {.width = 2560, .height = 1600}));
    EXPECT_EQ(studio.error(), u"The guest can't show 2560 × 1600."_s);
    EXPECT_EQ(studio.status(), QString());

    const auto brightest = [&] {
        const QImage picture = screen->grab().toImage();
        int lightness = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                lightness = std::max(lightness, picture.pixelColor(x, y).lightness());
        return lightness;
    };
    const int running = brightest();
    await(studio->togglePause(id));
    EXPECT_TRUE(eventually([&] { return brightest() < running / 2; })) << "a paused guest is told from one that hangs";
    await(studio->gracefulShutdown(id));
    EXPECT_EQ(studio->status(id).state, VMRunState::stopping) << "a paused guest goes on, to hear the request";

    await(studio->forceStop(id));
    EXPECT_FALSE(await(consoles.captureDisplayFrame(id, 400, 1))); // its window is gone
}
