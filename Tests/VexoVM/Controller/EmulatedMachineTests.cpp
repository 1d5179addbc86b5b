#include "Tests/Support/TinyDisc.h"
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
        studio->clearSerialOutput(id);
        studio->sendSerialLine(id, line);
        return eventually([&] { return console().contains(answer); }, 60);
    };

    studio.request(studio->action(VMMachineAction::start, id).run());
    ASSERT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
    EXPECT_EQ(*studio->selectedInspectorTab, VMInspectorTab::serialConsole);
    ASSERT_TRUE(eventually([&] { return console().contains("Ready at"); }, 240)) << qPrintable(console());
    EXPECT_TRUE(answers("echo $((6 * 7))", "42")) << qPrintable(console());
    EXPECT_TRUE(answers("echo wa''iting; cat", "waiting")) << qPrintable(console());
    studio->sendSerialCtrlC(id);
    EXPECT_TRUE(eventually([&] { return console().contains("^C"); }, 60)) << qPrintable(console());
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
    ASSERT_TRUE(eventually([&] { return !facts(state()).isActive; }));
    studio.request(studio->startMachine(id)); // its files are free again
    ASSERT_EQ(state(), VMRunState::running) << qPrintable(studio.error());
    await(studio->shutdownAllForTermination(true));
    EXPECT_EQ(state(), VMRunState::stopped);
    EXPECT_EQ(studio->runningCount(), 0);
}

} // namespace
