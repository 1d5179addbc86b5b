#include "Platform/Virtualization/GuestHost.h"
#include "Tests/Support/SshGuest.h"
#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include <gmock/gmock.h>

using Platform::Acceleration;

// The road that people's machines take, on the host's own processor. Where this computer has no KVM, the test runs once
// more on an emulated one that has.
TEST(KVM, RunsAMachineThatIsCopiedHibernatedResumedAndShutDown) {
    const bool isInside = qEnvironmentVariableIsSet("VEXO_WITH_KVM");
    const auto acceleration = Platform::MachineLimits::acceleration(Platform::GuestArchitecture::x86_64);
    if (acceleration != Acceleration::available && !isInside) {
        for (int locksUp = 0; locksUp < 2; ++locksUp) {
            const CommandResult inside = runCommand(inCheckout("Tests/Support/with-kvm"),
                                                    {QCoreApplication::applicationFilePath(), "--gtest_filter=KVM.*"});
            if (inside.error.contains("has locked up")) continue;
            EXPECT_TRUE(inside.ok) << qPrintable(inside.output + '\n' + inside.error);
            return;
        }
        GTEST_SKIP() << "The emulated computer has locked up twice.";
    }
    ASSERT_EQ(acceleration, Acceleration::available);

    const QTemporaryDir folder;
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
    machine.bundlePath = folder.path();
    SshGuest::amd64().installLight(machine);
    ASSERT_TRUE(QDir(folder.path()).mkdir("Letters"));
    machine.sharedFolders = {{.hostPath = folder.filePath("Letters")}};

    VMRuntimeController controller;
    VMRunState state = VMRunState::stopped;
    controller.onStatusChange = [&](const QUuid&, const VMRuntimeStatus& status) { state = status.state; };
    const auto shows = [&](const QString& text) {
        const bool shown = eventually([&] { return controller.serialOutput(machine.id).contains(text); }, 400);
        if (!shown) ADD_FAILURE() << qPrintable(controller.serialOutput(machine.id));
        return shown;
    };
    EXPECT_EQ(await(controller.start(machine, {})).acceleration, Acceleration::available);
    ASSERT_TRUE(shows("Ready at 10.0.2."));
    controller.sendSerialLine(machine.id, "kept=$((6 * 7)); echo nested=$(grep -cE ' (svm|vmx) ' /proc/cpuinfo)");
    EXPECT_TRUE(shows("nested=0")) << "virtualization that nobody asked for";

    const VMSnapshot snapshot = await(controller.snapshotRunning(machine, "Live", {}));
    EXPECT_EQ(QFileInfo(machine.snapshotFilePath(snapshot.diskCloneFilename)).size(), machine.diskSizeBytes());

    await(controller.hibernate(machine.id));
    EXPECT_EQ(state, VMRunState::hibernated);
    // As if it came from a computer with another maker's processor.
    const QByteArray maker = Platform::HostProcessor::current().maker.toUtf8(), another(maker.size(), 'x');
    const auto rename = [&](const QByteArray& from, const QByteArray& to) {
        QFile memory(machine.savedStatePath());
        ASSERT_TRUE(memory.open(QFile::ReadWrite));
        const qint64 at = memory.read(1 << 19).indexOf(from);
        ASSERT_TRUE(at > 0 && memory.seek(at) && memory.write(to) == to.size());
    };
    rename(maker, another);
    EXPECT_THROW(await(controller.start(machine, {})), VMMemoryNotRestored);
    rename(another, maker);
    const VMStartOutcome resumed = await(controller.start(machine, {}));
    EXPECT_TRUE(resumed.hasResumed);
    EXPECT_EQ(resumed.acceleration, Acceleration::available);
    controller.sendSerialLine(machine.id, "echo still=$kept");
    ASSERT_TRUE(shows("still=42"));

    await(controller.requestGracefulShutdown(machine.id));
    EXPECT_TRUE(eventually([&] { return state == VMRunState::stopped; }, 400));

    // Windows has clocks and timers that it needs no QEMU for, also after a hibernation. Its BIOS stands in for it.
    const QTemporaryDir other;
    VMMachineSpec windows = VMMachineSpec::forGuest(VMGuestOS::windows);
    windows.architecture = VMArchitecture::x86_64QEMU;
    windows.bootMode = VMBootMode::studioBIOS;
    windows.memoryGB = 1;
    windows.bundlePath = other.path();
    Platform::Files::replace(windows.diskImagePath(), QByteArray(1 << 20, '\0'));
    EXPECT_EQ(await(controller.start(windows, {})).acceleration, Acceleration::available);
    await(controller.hibernate(windows.id));
    QFile memory(windows.savedStatePath());
    ASSERT_TRUE(memory.open(QFile::ReadOnly));
    EXPECT_THAT(memory.read(1 << 19).toStdString(), testing::HasSubstr(",hv-stimer,"));
    EXPECT_TRUE(await(controller.start(windows, {})).hasResumed);
    await(controller.forceStop(windows.id));
}
