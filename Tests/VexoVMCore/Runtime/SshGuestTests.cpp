#include "Platform/Virtualization/GuestGround.h"
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/SmallDrive.h"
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
    ASSERT_TRUE(guest.answers(machine.id));
    const CommandResult written = guest.run(machine.id, "echo kept | sudo tee /note");
    EXPECT_TRUE(written.ok) << qPrintable(written.error);

    await(controller.requestGracefulShutdown(machine.id));
    ASSERT_TRUE(eventually([&] { return state == VMRunState::stopped; }));
    const QString root = machine.diskImagePath() + QStringLiteral("?offset=%1").arg(65 << 20);
    EXPECT_EQ(runCommand("/usr/sbin/debugfs", {"-c", "-R", "cat /note", root}).output, "kept");
}

TEST(RunningMachine, getsItsFirstFolderLiveAndIsNotHibernatedAwayFromOpenFiles) {
    const SshGuest& guest = SshGuest::amd64();
    const QTemporaryDir folder;
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
    machine.bundlePath = folder.path();
    guest.installLight(machine);
    ASSERT_TRUE(QDir(folder.path()).mkdir("Letters"));
    machine.sharedFolders = {{.hostPath = "/usr/share/doc"}};

    VMRuntimeController controller;
    QString address;
    int timesLost = 0;
    controller.onGuestAddress = [&](const QUuid&, const QString& found) { address = found; };
    controller.onMountsLost = [&](const QUuid&) { ++timesLost; };
    const auto share = [&](const QList<VMSharedFolder>& folders) {
        machine.sharedFolders = folders;
        await(controller.hotSyncSharedFolders(machine));
    };
    const QString mount = "sudo modprobe virtiofs; sudo mkdir -p /mnt; for i in $(seq 60); do "
                          "sudo mount -t virtiofs VexoShare /mnt && break; sleep 1; done; ls /mnt";
    auto starting = controller.start(machine, {.headless = true});
    share({}); // while it starts
    await(std::move(starting));
    ASSERT_TRUE(eventually([&] { return !address.isEmpty(); }, 240) && guest.answers(machine.id));
    EXPECT_EQ(guest.run(machine.id, mount + "; sudo umount /mnt").output, "");

    await(controller.hibernate(machine.id));
    await(controller.start(machine, {.headless = true}));
    EXPECT_EQ(timesLost, 0);
    share({{.hostPath = folder.filePath("Letters")}});
    EXPECT_EQ(guest.run(machine.id, mount).output, "Letters");
    guest.run(machine.id, "sudo sh -c 'exec 3>/mnt/Letters/open; sleep 1000 >/dev/null 2>&1 </dev/null &'");
    EXPECT_THROW(await(controller.hibernate(machine.id)), VMSharedFilesOpen);

    EXPECT_EQ(controller.openSharedFiles().size(), 1);

    // The memory is worth more, but the loss is told.
    EXPECT_TRUE(await(controller.stopAllForTermination(true)).value(machine.id).hadSharedFilesOpen);
    await(controller.start(machine, {.headless = true}));
    EXPECT_EQ(timesLost, 1);
    EXPECT_EQ(guest.run(machine.id, "sudo umount -l /mnt; " + mount).output, "Letters");

    // What is moved to another shared folder can be used there at once.
    ASSERT_TRUE(QDir(folder.path()).mkdir("Sent"));
    share({{.hostPath = folder.filePath("Letters")}, {.hostPath = folder.filePath("Sent")}});
    const QString move =
        "cd /mnt; mkdir Letters/a; echo text > Letters/a/b; mv Letters/a Sent; truncate -s 2 Sent/a/b; cat Sent/a/b";
    EXPECT_EQ(guest.run(machine.id, "sudo sh -ec '" + move + "'").output, "te");

    // A guest can put a link in the place of a folder that is shared below another one. Others go all the same.
    const QString letters = folder.filePath("Letters");
    Platform::GuestGround::set({folder.path()});
    ASSERT_TRUE(QDir(letters).removeRecursively() && QFile::link("/etc", letters));
    EXPECT_THROW(share({{.hostPath = letters}}), Platform::Error); // it tells of the link
    EXPECT_EQ(guest.run(machine.id, "ls /mnt/Sent; ls /mnt/Letters").output, "");
    Platform::GuestGround::set({});
}

// As when its drive is pulled. Told of the error, a guest would give up its file system.
TEST(RunningMachine, isPausedWhenItsDiskFails) {
    const SshGuest& guest = SshGuest::amd64();
    const QTemporaryDir folder;
    std::optional<NetworkDisk> remote(std::in_place);
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
    machine.bundlePath = folder.path();
    guest.installLight(machine);
    machine.nbdDisks = {{.nbdURL = remote->url}};

    VMRuntimeController controller;
    QString address;
    VMRuntimeStatus last;
    controller.onGuestAddress = [&](const QUuid&, const QString& found) { address = found; };
    controller.onStatusChange = [&](const QUuid&, const VMRuntimeStatus& status) { last = status; };
    await(controller.start(machine, {.headless = true}));
    ASSERT_TRUE(eventually([&] { return !address.isEmpty(); }, 240) && guest.answers(machine.id));
    remote.reset();
    guest.run(machine.id, "sudo setsid -f dd if=/dev/zero of=/dev/vdb bs=64k count=1 conv=fsync >/dev/null 2>&1");
    EXPECT_TRUE(eventually([&] { return last.state == VMRunState::paused; }));
    EXPECT_TRUE(last.lastErrorMessage.value_or(QString()).contains(u"takes nothing more"));
    await(controller.forceStop(machine.id));
}

// QEMU itself does that for no disk of this kind.
TEST(RunningMachine, isPausedBeforeTheDriveOfAnNVMeDiskIsFull) {
    using namespace Platform;
    const SshGuest& guest = SshGuest::amd64();
    const SmallDrive drive(200);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const QTemporaryDir folder;
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::linux);
    machine.bundlePath = folder.path();
    guest.installLight(machine);
    const QString full = drive.path() + "/disk.img";
    ASSERT_TRUE(QFile(full).open(QFile::WriteOnly) && QFile::resize(full, qint64(1) << 30));

    VirtualMachine running(
        {.architecture = GuestArchitecture::x86_64,
         .identifier = machine.id,
         .kernel = LinuxKernel{*machine.linuxKernelPath, *machine.linuxInitrdPath, machine.linuxKernelCmdline},
         .disks = {{.source = machine.diskImagePath()}, {.source = full, .bus = MachineDisk::Bus::nvme}},
         .network = NetworkCard{.machine = machine.id}});
    bool hasAddress = false;
    running.onAddress = [&](const QString&) { hasAddress = true; };
    await(running.start());
    ASSERT_TRUE(eventually([&] { return hasAddress; }, 240) && guest.answers(machine.id));
    guest.run(machine.id,
              "sudo modprobe nvme; until [ -e /dev/nvme0n1 ]; do sleep 1; done; sudo setsid -f sh -c 'dd "
              "if=/dev/urandom of=/dev/nvme0n1 bs=1M count=300 oflag=direct; echo $? >/result' >/dev/null 2>&1");
    ASSERT_TRUE(eventually([&] { return running.canResume(); }));
    EXPECT_TRUE(running.driveError().has_value());
    ASSERT_EQ(::mount("small", qPrintable(drive.path()), nullptr, MS_REMOUNT, "size=900m"), 0); // somebody makes room
    await(running.resume());
    EXPECT_EQ(guest.run(machine.id, "until [ -s /result ]; do sleep 1; done; cat /result").output, "0");
    EXPECT_EQ(running.state(), VirtualMachine::State::running);
}
