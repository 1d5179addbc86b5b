/*
 * Runs an emulated x86-64 machine through the studio's commands and checks the run state after
 * each step. The first test talks to the guest over the serial console, whose buffer in the studio
 * is both the record of what was typed and the place where answers are awaited. Its steps build on
 * each other, from the boot through a pause and a refused shutdown to the end of the studio. The
 * second needs a screen of its own, since it moves the focus to and from the machine's window.
 */
#include "Tests/Support/Command.h"
#include "Tests/Support/TinyDisc.h"
#include "Tests/Support/XServer.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

// An x86-64 machine that boots an installer's disc, from the studio's commands alone.
TEST(EmulatedMachine, StartsAnswersPausesAndEndsWithTheStudio) {
    TestStudio studio({"old"}, [](auto& state) {
        VMMachineSpec& machine = state.machines[0];
        machine.architecture = VMArchitecture::x86_64QEMU;
        machine.bootMode = VMBootMode::legacyBIOS;
        machine.memoryGB = 1;
        machine.headlessByDefault = true;
        machine.isoInstallerPath = tinyDisc();
    });
    const QUuid id = studio.id();
    const auto state = [&] { return studio->status(id).state; };
    const auto console = [&] { return studio->serialBuffers.value(id); };
    const auto answers = [&](const QString& line, const QString& answer) {
        // Cleared before the line is sent, so that an answer found afterwards can't stem from an
        // earlier command.
        studio->clearSerialOutput(id);
        studio->sendSerialLine(id, line);
        return eventually([&] { return console().contains(answer); });
    };

    studio.request(studio->action(VMMachineAction::start, id).run());
    ASSERT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
    EXPECT_EQ(*studio->selectedInspectorTab, VMInspectorTab::serialConsole);
    ASSERT_TRUE(eventually([&] { return console().contains("Ready at"); }, 240)) << qPrintable(console());
    // The console also shows the typed line, so the answer mustn't occur in it: "42" isn't in
    // "echo $((6 * 7))". The empty quotes in wa''iting do the same, as the shell drops them.
    EXPECT_TRUE(answers("echo $((6 * 7))", "42")) << qPrintable(console());
    EXPECT_TRUE(answers("echo wa''iting; cat", "waiting")) << qPrintable(console());
    studio->sendSerialCtrlC(id);
    EXPECT_TRUE(eventually([&] { return console().contains("^C"); })) << qPrintable(console());
    // Ends the input of the cat started above. If cat were still reading, it would repeat the next
    // line with its quotes, and "goes on" would never appear.
    studio->sendSerialLine(id, "\x04"); // this guest's programs go on until their input ends
    EXPECT_TRUE(answers("echo go''es on", "goes on")) << qPrintable(console());

    studio.request(studio->togglePause(id));
    EXPECT_EQ(state(), VMRunState::paused);
    studio.request(studio->startMachine(id)); // "Start / Resume"
    EXPECT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
    EXPECT_TRUE(answers("echo aw''ake", "awake")) << qPrintable(console());

    // This guest has no ear for its power button.
    studio.request(studio->gracefulShutdown(id));
    ASSERT_TRUE(eventually([&] { return state() == VMRunState::stopping; }));
    studio.request(studio->startMachine(id)); // keeps waiting
    EXPECT_EQ(state(), VMRunState::stopping);
    studio.desktop.buttons = {"Force Off"};
    studio.request(studio->startMachine(id));
    // A new start has to wait until the forced stop is through, since the old run holds the
    // machine's files until then.
    ASSERT_TRUE(eventually([&] { return !facts(state()).isActive; }));
    studio.request(studio->startMachine(id)); // its files are free again
    ASSERT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
    await(studio->shutdownAllForTermination(true));
    EXPECT_EQ(state(), VMRunState::stopped);
    EXPECT_EQ(studio->runningCount(), 0);
}

// Its window is QEMU's own. What it copies mustn't replace what somebody copies on the host meanwhile, and it could
// read all of that.
TEST(EmulatedMachine, SharesTheClipboardOnlyWithWhoWorksInItsWindow) {
    const XServer screen;
    TestStudio studio({"old"}, [](auto& state) {
        state.machines[0].architecture = VMArchitecture::x86_64QEMU;
        state.machines[0].bootMode = VMBootMode::legacyBIOS;
        state.machines[0].memoryGB = 1;
    });
    const QUuid id = studio.id();
    studio.request(studio->startMachine(id));
    ASSERT_EQ(studio->status(id).state, VMRunState::running) << qPrintable(studio.error());
    const auto& bridge = studio->guests().guestDropBridge;
    // Plays the guest's part: the text is passed on only if the bridge shares the clipboard at
    // that moment. What comes back is the host's clipboard, so a refused copy shows as the text
    // that was there before.
    const auto copyInGuest = [&](const QString& text) {
        QThread::msleep(300);
        if (bridge.sharesClipboard(id)) bridge.onGuestClipboardReceived(id, text);
        return studio.desktop.clipboardText();
    };
    // With --sync, xdotool waits for a matching window, and the command after the search is
    // applied to what it found.
    const auto window = [](const char* command) {
        return runCommand("xdotool", {"search", "--sync", "--onlyvisible", "--name", "QEMU", command}).ok;
    };
    EXPECT_TRUE(window("windowfocus"));
    EXPECT_TRUE(eventually([&] { return copyInGuest("wanted") == "wanted"; }));
    EXPECT_TRUE(window("windowunmap"));
    // The window is gone, but the clipboard still holds the guest's own text, so a late copy may
    // replace it. Once the host has copied something, the next one is turned away.
    EXPECT_EQ(copyInGuest("late"), "late");
    studio.desktop.setClipboardText("the host's", false);
    EXPECT_EQ(copyInGuest("rm -rf ~"), "the host's");
    await(studio->engine(id).forceStop(id));
    qunsetenv("DISPLAY");
}

} // namespace
