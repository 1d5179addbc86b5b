#include "Tests/Support/SshGuest.h"
#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include <gtest/gtest.h>

TEST(RunningMachine, keepsWhatWasWrittenOverSSHWhenItShutsDown) {
    const SshGuest& guest = SshGuest::arm64();
    const QTemporaryDir folder;
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
    machine.bundlePath = folder.path();
    guest.installLight(machine);

    VMRuntimeController controller;
    QString address;
    VMRunState state = VMRunState::stopped;
    controller.onGuestAddress = [&](const QUuid&, const QString& found) { address = found; };
    controller.onStatusChange = [&](const QUuid&, const VMRuntimeStatus& status) { state = status.state; };
    await(controller.start(machine, {.headless = true}));
    ASSERT_TRUE(eventually([&] { return !address.isEmpty(); }, 240));
    ASSERT_TRUE(guest.answers(address));
    const CommandResult written = guest.run(address, "echo kept | sudo tee /note");
    EXPECT_TRUE(written.ok) << qPrintable(written.error);

    await(controller.requestGracefulShutdown(machine.id));
    ASSERT_TRUE(eventually([&] { return state == VMRunState::stopped; }));
    const QString root = machine.diskImagePath() + QStringLiteral("?offset=%1").arg(65 << 20);
    EXPECT_EQ(runCommand("/usr/sbin/debugfs", {"-c", "-R", "cat /note", root}).output, "kept");
}
