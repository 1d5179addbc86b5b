#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/BusyDrive.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/FirmwareShell.h"
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/SignalQEMU.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVMCore/Runtime/Machine.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include "VexoVMCore/Runtime/VZConfigError.h"
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/input-event-codes.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>

// A drive that takes its time with a guest's memory.
static std::atomic<bool> isDriveSlow, isMemoryWaiting, isMemoryRead;

// In place of the C library's.
extern "C" ssize_t pread(int descriptor, void* bytes, size_t size, off_t at) {
    if (isDriveSlow && size == 4 << 20) {
        isMemoryRead = true;
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    return ::syscall(SYS_pread64, descriptor, bytes, size, at);
}
extern "C" int fsync(int descriptor) {
    struct stat file {};
    while (isDriveSlow && ::fstat(descriptor, &file) == 0 && file.st_size > 1 << 30) {
        isMemoryWaiting = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    isMemoryWaiting = false;
    return int(::syscall(SYS_fsync, descriptor));
}

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using State = VMRunState;

namespace {

QByteArray contents(const QString& path) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// A controller, and what it has told of its machine.
struct Runtime {
    VMRuntimeController controller;
    QList<VMRuntimeStatus> reports;
    QUuid id;

    explicit Runtime(const Machine& machine) : id(machine.spec.id) {
        controller.onStatusChange = [this](const QUuid&, const VMRuntimeStatus& status) { reports.append(status); };
    }
    // Those that it went through: a report that only brings another message or address adds none.
    QList<State> states() {
        QList<State> states;
        for (const auto& report : std::exchange(reports, {}))
            if (!states.endsWith(report.state)) states.append(report.state);
        return states;
    }
    bool shows(const QString& text) {
        const bool shown = eventually([&] { return controller.serialOutput(id).contains(text); });
        if (!shown) ADD_FAILURE() << controller.serialOutput(id).toStdString();
        return shown;
    }
    // Runs a command in the guest and returns what it wrote.
    QString run(const QString& command) {
        controller.clearSerialOutput(id);
        controller.sendSerialLine(id, u"echo BE''GIN; "_s + command + u"; echo EN''DED"_s);
        if (!shows(u"ENDED"_s)) return {};
        const QString text = controller.serialOutput(id);
        return text.section(u"BEGIN"_s, 1).section(u"ENDED"_s, 0, 0).trimmed();
    }
};

struct Hibernated {
    const Machine machine;
    Runtime runtime{machine};
    VMRuntimeController& controller = runtime.controller;

    Hibernated() {
        await(controller.start(machine.spec, {}));
        await(controller.hibernate(runtime.id));
    }
};

struct EitherArchitecture : testing::TestWithParam<VMArchitecture> {};
INSTANTIATE_TEST_SUITE_P(RunningMachine, EitherArchitecture,
                         testing::Values(VMArchitecture::arm64Native, VMArchitecture::x86_64QEMU));

} // namespace

TEST_P(EitherArchitecture, servesItsPortsAndGoesOnAfterHibernation) {
    Machine machine(GetParam());
    const auto port = freePort();
    VMPortForwardRule web;
    web.id = QUuid::createUuid();
    web.hostPort = port;
    web.guestPort = 80;
    web.enabled = true;
    QString address;
    int count = 0;
    {
        Runtime runtime(machine);
        auto& controller = runtime.controller;
        QString taken;
        controller.onGuestAddress = [&](const QUuid&, const QString& address) { taken = address; };
        auto first = controller.start(machine.spec, {}), second = controller.start(machine.spec, {});
        EXPECT_THROW(await(controller.start(machine.spec, {.burner = true})), VMMachineBusy);
        machine.spec.portForwards = {web}; // while it starts
        controller.syncPortForwards(machine.spec);
        await(std::move(first));
        await(std::move(second));
        EXPECT_EQ(runtime.states(), (QList{State::starting, State::running}));
        EXPECT_THROW(VMMachineClaim::take(machine.spec.bundlePath, VMMachineClaim::Use::compacting), VMMachineBusy);

        ASSERT_TRUE(runtime.shows(u"Ready at"_s));
        address = runtime.run(u"cat /address"_s);
        EXPECT_EQ(taken, address); // its port is open by then, though nobody has looked for it
        EXPECT_TRUE(page(port).contains(u"Tiny guest at "_s + address));
        EXPECT_TRUE(eventually(
            [&] { return await(controller.refreshGuestIPAddresses({machine.spec})).value(runtime.id) == address; }));

        // One image at a time, and none that can't be opened takes its place. Ours take only our oldest one's.
        const auto plugged = [&] { return runtime.reports.last().hotPluggedISOName; };
        const auto image = [&](const QString& name) {
            Platform::Files::replace(machine.folder.filePath(name), name.toLatin1().leftJustified(4096));
            return machine.folder.filePath(name);
        };
        await(controller.attachHotPlugISO(runtime.id, image(u"first.iso"_s)));
        await(controller.attachHotPlugISO(runtime.id, image(u"second.iso"_s)));
        EXPECT_THROW(await(controller.attachHotPlugISO(runtime.id, u"/nowhere.iso"_s)), Platform::Error);
        EXPECT_EQ(plugged(), u"second.iso"_s);
        // The kernel of a PC talks on the same console.
        EXPECT_TRUE(runtime.run(u"until head -qc 10 /dev/sd* 2>/dev/null | grep second; do sleep 1; done"_s)
                        .endsWith(u"second.iso"_s));
        await(controller.attachHotPlugISO(runtime.id, image(u"drop.iso"_s), VMEngine::Disc::ours));
        EXPECT_TRUE(runtime
                        .run(u"until head -qc 10 /dev/sd* 2>/dev/null | grep -q drop; do sleep 1; done;"
                             u"head -qc 10 /dev/sd* | grep -o second.iso"_s)
                        .endsWith(u"second.iso"_s));
        for (int i = 0; i < 2; ++i)
            await(controller.attachHotPlugISO(runtime.id, image(u"later.iso"_s), VMEngine::Disc::ours));
        EXPECT_TRUE(
            runtime
                .run(
                    u"until [ $(head -qc 10 /dev/sd* 2>/dev/null | grep -oE 'drop|later' | tr -d '\\n') = laterlater ];"
                    u"do sleep 1; done; head -qc 10 /dev/sd* | grep -o second.iso"_s)
                .endsWith(u"second.iso"_s));
        for (int i = 0; i < 2; ++i) await(controller.detachHotPlugISO(runtime.id));
        EXPECT_EQ(plugged(), u"second.iso"_s);
        await(controller.detachHotPlugISO(runtime.id));
        EXPECT_EQ(plugged(), std::nullopt);
        for (const auto name : {"first.iso", "second.iso", "drop.iso", "later.iso"})
            QFile::remove(machine.folder.filePath(name));
        machine.spec.sharedFolders = {{.hostPath = u"/nowhere"_s}, {.hostPath = machine.folder.path()}};
        EXPECT_EQ(await(controller.hotSyncSharedFolders(machine.spec)), 1);
        machine.spec.sharedFolders = {};
        runtime.states();

        await(controller.pause(runtime.id));
        EXPECT_EQ(runtime.states(), QList{State::paused});
        EXPECT_EQ(await(controller.setLiveMemoryBalloon(runtime.id, 100)), 512);
        EXPECT_EQ(runtime.states(), QList{State::paused});
        machine.spec.portForwards = {};
        controller.syncPortForwards(machine.spec);
        EXPECT_EQ(page(port), QString());
        await(controller.resume(runtime.id));
        EXPECT_EQ(runtime.reports.last().balloonTargetMB, 512);
        EXPECT_EQ(runtime.states(), QList{State::running});

        runtime.run(u"(while true; do echo; done >>/tmp/lines) & true"_s);
        count = runtime.run(u"sleep 1; wc -l </tmp/lines"_s).toInt();
        EXPECT_GT(count, 0);
        await(controller.hibernate(runtime.id));
        EXPECT_EQ(runtime.states(), (QList{State::savingState, State::hibernated}));
        EXPECT_TRUE(machine.spec.hasHibernatedState());
        EXPECT_FALSE(controller.isRunning(runtime.id));
    }
    // As a branch or an imported machine, which has an identity of its own.
    machine.spec.macAddress = VMMachineSpec::generateLocalMACAddress();
    QFile::remove(machine.spec.machineIdentifierPath());
    Runtime runtime(machine);
    std::optional<State> whenAddressed;
    runtime.controller.onGuestAddress = [&](const QUuid&, const QString&) {
        whenAddressed = runtime.reports.last().state;
    };
    EXPECT_TRUE(await(runtime.controller.start(machine.spec, {})).hasResumed);
    EXPECT_EQ(whenAddressed, State::running);
    EXPECT_EQ(runtime.reports.first().consoleStatusMessage, u"Restoring saved RAM state…"_s);
    EXPECT_FALSE(machine.spec.hasHibernatedState());
    EXPECT_GT(runtime.run(u"wc -l </tmp/lines"_s).toInt(), count);

    // Quitting leaves it the time to end by itself, even when it was paused.
    QString lastWords;
    runtime.controller.onSerialOutput = [&](const QUuid&, const QString& text) { lastWords = text; };
    await(runtime.controller.pause(runtime.id));
    runtime.controller.sendSerialLine(runtime.id, u"sleep 1; echo flu''shed; sleep 1; poweroff -f"_s);
    runtime.states();
    runtime.controller.shutdownGrace = 2min;
    await(runtime.controller.stopAllForTermination(false));
    EXPECT_TRUE(lastWords.contains(u"flushed"_s));
    EXPECT_TRUE(runtime.states().contains(State::stopping));
    EXPECT_EQ(machine.files(), (QStringList{u"disk.img"_s, u"machine-id.bin"_s}));
}

// What is away for a while costs no memory, and what a resumed guest doesn't need isn't asked for.
TEST_P(EitherArchitecture, goesOnOnceItsDiskIsBackAndWithoutItsKernel) {
    Machine machine(GetParam());
    const QString kernel = machine.folder.filePath(u"vmlinuz"_s), away = machine.folder.filePath(u"away"_s);
    ASSERT_TRUE(QFile::copy(*machine.spec.linuxKernelPath, kernel));
    machine.spec.linuxKernelPath = kernel;
    machine.spec.extraDisks = {{.name = u"Data"_s, .filename = u"data.img"_s}};
    const QString disk = machine.spec.extraDiskPath(machine.spec.extraDisks[0]);
    Platform::Files::makeFolder(machine.spec.extraDisksDirectory());
    Platform::Files::replace(disk, QByteArray(1 << 20, 'd'));
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    await(controller.start(machine.spec, {}));
    ASSERT_TRUE(runtime.shows(u"Ready at"_s));
    EXPECT_EQ(runtime.run(u"kept=$((6 * 7))"_s), QString());
    await(controller.hibernate(runtime.id));

    const auto refusal = [&](bool mayPass) -> QString {
        try {
            await(controller.start(machine.spec, {}));
        } catch (const VMMemoryNotRestored& error) {
            EXPECT_TRUE(machine.spec.hasHibernatedState());
            EXPECT_EQ(error.reason == VMMemoryNotRestored::Because::passing, mayPass);
            return error.text().section(u"kept. "_s, 1);
        }
        return u"it resumed"_s;
    };
    ASSERT_TRUE(QFile::remove(kernel) && QFile::rename(disk, away));
    EXPECT_TRUE(refusal(true).endsWith(u"These disks can't be reached: Data"_s));
    // A backup of the disk is no better, though its times came with it.
    const auto copy = [](const QString& from, const QString& to) {
        return QProcess::execute(u"cp"_s, {u"-p"_s, from, to}) == 0;
    };
    ASSERT_TRUE(copy(away, disk) && QProcess::execute(u"touch"_s, {u"-d"_s, u"1 hour ago"_s, disk}) == 0);
    machine.spec.isoInstallerPath = away + u".iso"_s; // its disc is away too, which it doesn't need
    EXPECT_EQ(refusal(false), u"These disks have changed since it was saved: data.img"_s);
    ASSERT_TRUE(copy(away, disk));
    EXPECT_TRUE(await(controller.start(machine.spec, {})).hasResumed);
    EXPECT_EQ(runtime.run(u"echo still=$kept"_s), u"still=42"_s);
    // Its kernel would be needed now.
    controller.sendSerialLine(runtime.id, u"reboot -f"_s);
    EXPECT_TRUE(eventually([&] { return !controller.isRunning(runtime.id); }));
}

// Two things are asked of a machine in the same instant. Either may be refused, but no memory is lost.
TEST(OverlappingOperations, leaveAMemoryThatComesBack) {
    using Controller = VMRuntimeController;
    struct Request {
        const char* name;
        QCoro::Task<> (*begin)(Controller&, VMMachineSpec);
    };
    static const auto image = [](const VMMachineSpec& machine) { return machine.bundlePath + u"/image.iso"_s; };
    const Request hibernation{"hibernate", [](Controller& c, VMMachineSpec m) { return c.hibernate(m.id); }};
    const Request others[] = {
        {"attach", [](Controller& c, VMMachineSpec m) { return c.attachHotPlugISO(m.id, image(m)); }},
        {"eject", [](Controller& c, VMMachineSpec m) { return c.detachHotPlugISO(m.id); }},
        {"share",
         [](Controller& c, VMMachineSpec m) -> QCoro::Task<> {
             m.sharedFolders = {{.hostPath = m.bundlePath}};
             co_await c.hotSyncSharedFolders(m);
         }},
        {"give memory back",
         [](Controller& c, VMMachineSpec m) -> QCoro::Task<> { co_await c.setLiveMemoryBalloon(m.id, 512); }},
        {"copy the disk",
         [](Controller& c, VMMachineSpec m) -> QCoro::Task<> { co_await c.snapshotRunning(m, u"Live"_s, {}); }},
        {"pause", [](Controller& c, VMMachineSpec m) { return c.pause(m.id); }},
        {"resume", [](Controller& c, VMMachineSpec m) { return c.resume(m.id); }},
        hibernation,
    };
    const Machine machine;
    Platform::Files::replace(image(machine.spec), QByteArray(4096, 'i'));
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    await(controller.start(machine.spec, {}));
    ASSERT_TRUE(runtime.shows(u"Ready at"_s));
    runtime.run(u"kept=$((6 * 7))"_s);
    for (const Request& other : others) {
        for (const auto& [first, second] : {std::pair(other, hibernation), std::pair(hibernation, other)}) {
            SCOPED_TRACE(std::string(first.name) + ", " + second.name);
            if (other.name == std::string_view("eject"))
                await(controller.attachHotPlugISO(runtime.id, image(machine.spec)));
            auto one = Platform::Failure::of(first.begin(controller, machine.spec));
            auto two = Platform::Failure::of(second.begin(controller, machine.spec));
            const Platform::Failure failures[] = {await(std::move(one)), await(std::move(two))};
            if (controller.isRunning(runtime.id)) { // only because hibernating was refused
                EXPECT_TRUE(failures[0] || failures[1]);
                await(controller.resume(runtime.id));
                await(controller.hibernate(runtime.id));
            }
            ASSERT_TRUE(machine.spec.hasHibernatedState());
            ASSERT_TRUE(await(controller.start(machine.spec, {})).hasResumed);
        }
    }
    EXPECT_EQ(runtime.run(u"echo still=$kept"_s), u"still=42"_s);
}

TEST(OverlappingOperations, giveTheMemoryUpWhenTheMachineIsForcedOff) {
    const Machine machine;
    Runtime runtime(machine);
    await(runtime.controller.start(machine.spec, {}));
    auto saving = runtime.controller.hibernate(runtime.id);
    await(runtime.controller.forceStop(runtime.id));
    EXPECT_THROW(await(std::move(saving)), VMDiskWorkStopped);
    EXPECT_EQ(runtime.reports.last().state, State::stopped);
    EXPECT_FALSE(machine.spec.hasHibernatedState());
}

// The next run writes to the disks, and the memory of the one before would spoil them.
TEST(OverlappingOperations, leaveNoMemoryToAMachineThatWasForcedOffAndRunsAgain) {
    const Machine machine;
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    await(controller.start(machine.spec, {}));
    isDriveSlow = true;
    auto saving = controller.hibernate(runtime.id);
    ASSERT_TRUE(eventually([] { return isMemoryWaiting.load(); }));
    await(controller.forceStop(runtime.id));
    await(controller.start(machine.spec, {}));
    isDriveSlow = false;
    EXPECT_THROW(await(std::move(saving)), VMDiskWorkStopped);
    EXPECT_EQ(runtime.reports.last().state, State::running);
    EXPECT_FALSE(machine.spec.hasHibernatedState());
    await(controller.forceStop(runtime.id));
}

// Its disk still writes when the kernel ends its process, as for want of memory.
TEST(OverlappingOperations, keepAMemoryThatIsWhole) {
    const Machine machine;
    Runtime runtime(machine);
    await(runtime.controller.start(machine.spec, {}));
    ASSERT_TRUE(runtime.shows(u"Ready at"_s));
    runtime.run(u"kept=42"_s);
    isDriveSlow = true;
    auto saving = runtime.controller.hibernate(runtime.id);
    ASSERT_TRUE(eventually([] { return isMemoryWaiting.load(); }));
    ASSERT_TRUE(signalQEMU(SIGKILL));
    EXPECT_FALSE(eventually([&] { return runtime.controller.runningCount() == 0; }, 1));
    isDriveSlow = false;
    await(std::move(saving));
    EXPECT_EQ(runtime.reports.last().state, State::hibernated);
    await(runtime.controller.start(machine.spec, {}));
    EXPECT_EQ(runtime.run(u"echo still=$kept"_s), u"still=42"_s);
    await(runtime.controller.forceStop(runtime.id));
}

// The firmware runs a script from the disk that writes there.
TEST(BurnerRun, leavesTheMachineAsItWas) {
    Machine machine;
    machine.spec.bootMode = VMBootMode::efi;
    QFile script(machine.folder.filePath(u"startup.nsh"_s));
    ASSERT_TRUE(script.open(QFile::WriteOnly) &&
                script.write("connect -r\r\nmap -r\r\necho burnt > FS0:\\mark\r\necho burnt > FS1:\\mark\r\n"));
    script.close();
    const NetworkDisk remote;
    machine.spec.nbdDisks = {{.nbdURL = remote.url}};
    for (const QStringList& command : {QStringList{u"mformat"_s, u"-i"_s, remote.image(), u"-T"_s, u"2048"_s, u"::"_s},
                                       {u"mformat"_s, u"-i"_s, machine.spec.diskImagePath(), u"::"_s},
                                       {u"mcopy"_s, u"-i"_s, machine.spec.diskImagePath(), script.fileName(), u"::"_s}})
        ASSERT_EQ(QProcess::execute(command[0], command.mid(1)), 0);
    addFirmwareShell(machine.spec.diskImagePath());
    script.remove();
    const QByteArray before = contents(machine.spec.diskImagePath()), remoteBefore = contents(remote.image());

    Runtime runtime(machine);
    await(runtime.controller.start(machine.spec, {.burner = true}));
    const QString disk = runtime.controller.virtualMachine(runtime.id)->configuration().disks[0].source;
    for (const QString& written : {disk, QFileInfo(disk).path() + u"/network-disk-0.qcow2"_s})
        EXPECT_TRUE(eventually([&] { return contents(written).contains(QByteArray("b\0u\0r\0n\0t", 9)); }))
            << written.toStdString();
    machine.spec.sharedFolders = {{.hostPath = machine.folder.path()}};
    await(runtime.controller.hotSyncSharedFolders(machine.spec));
    EXPECT_TRUE(runtime.controller.virtualMachine(runtime.id)->configuration().share->folders[0].readOnly);
    EXPECT_THROW(await(runtime.controller.hibernate(runtime.id)), VZConfigError);
    await(runtime.controller.forceStop(runtime.id));
    EXPECT_EQ(runtime.reports.last().consoleStatusMessage, u"Burner clone deleted."_s);
    EXPECT_EQ(contents(machine.spec.diskImagePath()), before);
    EXPECT_EQ(contents(remote.image()), remoteBefore);
    EXPECT_EQ(machine.files(), QStringList{u"disk.img"_s});
}

// As after a rollback by somebody who has cut the machine off since.
TEST(IsolatedMachine, goesOnFromAMemoryThatKnowsANetworkAndReachesNobody) {
    for (const auto architecture : {VMArchitecture::arm64Native, VMArchitecture::x86_64QEMU}) {
        Machine machine(architecture);
        machine.spec.enableAudio = true;
        for (const bool isIsolated : {false, true, true}) { // which it stays from one hibernation to the next
            Runtime runtime(machine);
            machine.spec.enableAudio = !isIsolated;
            machine.spec.networkMode = isIsolated ? VMNetworkMode::isolated : VMNetworkMode::nat;
            EXPECT_EQ(await(runtime.controller.start(machine.spec, {})).hasResumed, isIsolated);
            if (!isIsolated) ASSERT_TRUE(runtime.shows(u"Ready at"_s));
            EXPECT_EQ(runtime.run(u"udhcpc -i eth0 -n -q -t 3 -T 1 -s /bin/true >/dev/null 2>&1; echo $?"_s),
                      isIsolated ? u"1"_s : u"0"_s);
            await(runtime.controller.hibernate(runtime.id));
        }
    }
}

// The computer is switched on, the machine starts with it, and the person switches off again. Whatever takes long then
// is killed, and a memory that is only half written would be lost.
TEST(Quitting, leavesAMemoryThatIsStillBeingReadWhereItIs) {
    Hibernated hibernated;
    auto& [machine, runtime, controller] = hibernated;
    const auto file = [&] {
        struct stat info {};
        return ::stat(machine.spec.savedStatePath().toUtf8().constData(), &info) == 0 ? info.st_ino : 0;
    };
    const ino_t before = file();
    isDriveSlow = true;
    auto start = Platform::Failure::of(controller.start(machine.spec, {}));
    ASSERT_TRUE(eventually([] { return isMemoryRead.load(); }));
    EXPECT_TRUE(await(controller.stopAllForTermination(true)).isEmpty());
    isDriveSlow = false;
    EXPECT_TRUE(await(std::move(start)));
    EXPECT_EQ(file(), before) << "it was written anew";
}

TEST(Quitting, savesAMachineAlsoWhereItsDriveIsBusy) {
    const Machine machine;
    VMRuntimeController controller;
    controller.shutdownGrace = 500ms;
    await(controller.start(machine.spec, {}));
    isDriveBusy = true;
    const auto losses = await(controller.stopAllForTermination(true));
    isDriveBusy = false;
    EXPECT_EQ(losses.value(machine.spec.id).whyNotHibernated, QString());
    EXPECT_TRUE(machine.spec.hasHibernatedState());
}

// As many as fit are saved, and the others know it beforehand. Nothing fills the drive, on which other machines run.
TEST(Quitting, savesWhatThereIsRoomFor) {
    const SmallDrive drive(4000);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    Machine machines[2];
    VMRuntimeController controller;
    controller.shutdownGrace = 500ms;
    for (Machine& machine : machines) {
        const QString folder = drive.path() + u'/' + machine.spec.id.toString();
        ASSERT_TRUE(QDir().mkpath(folder) && QFile::copy(machine.spec.diskImagePath(), folder + u"/disk.img"_s));
        machine.spec.bundlePath = folder;
        await(controller.start(machine.spec, {}));
    }
    const QUuid larger = machines[0].spec.id, smaller = machines[1].spec.id;
    for (const Machine& machine : machines)
        ASSERT_TRUE(eventually([&] { return controller.serialOutput(machine.spec.id).contains(u"Ready at"_s); }));
    controller.sendSerialLine(larger, u"dd if=/dev/urandom of=/fill bs=1M count=100; echo fil''led"_s);
    ASSERT_TRUE(eventually([&] { return controller.serialOutput(larger).contains(u"filled"_s); }));
    const auto taken = [&](const QUuid& id) { return controller.virtualMachine(id)->memoryTaken(); };
    const auto leave = [&](qint64 bytes) {
        const QByteArray size = "size=" + QByteArray::number(bytes + (16 << 20)); // the disks are there too
        return ::mount("small", drive.path().toUtf8().constData(), "tmpfs", MS_REMOUNT, size.constData()) == 0;
    };

    ASSERT_TRUE(leave(taken(smaller) / 2));
    EXPECT_THROW(await(controller.hibernate(smaller)), Platform::VirtualMachineError);
    EXPECT_EQ(await(controller.whyNotHibernated()).size(), 2);
    ASSERT_TRUE(leave(taken(smaller) + taken(larger)));
    EXPECT_EQ(await(controller.whyNotHibernated()).keys(), QList{larger});
    EXPECT_EQ(await(controller.stopAllForTermination(true)).keys(), QList{larger});
    EXPECT_TRUE(machines[1].spec.hasHibernatedState());
}

// QEMU would save it as awake, and no key would ever wake it.
TEST(SleepingGuest, wakesAfterItsHibernation) {
    const Machine machine(VMArchitecture::x86_64QEMU);
    Runtime runtime(machine);
    await(runtime.controller.start(machine.spec, {}));
    ASSERT_TRUE(runtime.shows(u"Ready at"_s));
    // Of itself this kernel doesn't always outlive that its drivers wake: they go first.
    runtime.run(u"echo 7 >/proc/sys/kernel/printk; echo N >/sys/module/printk/parameters/console_suspend; "
                u"for device in /sys/bus/pci/drivers/*/0000:*; do echo ${device##*/} >${device%/*}/unbind; done"_s);
    runtime.controller.sendSerialLine(runtime.id, u"echo mem >/sys/power/state"_s);
    ASSERT_TRUE(runtime.shows(u"sleep state S3"_s));
    eventually([] { return false; }, 3); // on a busy host it still falls asleep then, and does so after its return
    await(runtime.controller.hibernate(runtime.id));
    ASSERT_TRUE(await(runtime.controller.start(machine.spec, {})).hasResumed);
    const auto display = await(runtime.controller.virtualMachine(runtime.id)->openDisplay());
    runtime.controller.sendSerialLine(runtime.id, u"echo aw''ake"_s);
    const auto isAwake = [&] { return runtime.controller.serialOutput(runtime.id).contains(u"awake"_s); };
    for (int second = 0; second < 120 && !eventually(isAwake, 1); ++second)
        for (const bool pressed : {true, false}) display->key(KEY_LEFTSHIFT, pressed);
    EXPECT_TRUE(isAwake());
}

// None of these guests gets far: it's about what is left when something goes wrong.
TEST(FailedOperation, losesNothingAndTellsTheTruth) {
    const Machine machine;
    const auto saved = machine.spec.savedStatePath();
    Platform::Files::replace(saved, "no memory");
    Runtime runtime(machine);
    auto& controller = runtime.controller;

    // A start that can't succeed keeps the memory for one that can.
    auto broken = machine.spec;
    broken.isoInstallerPath = machine.folder.path();
    EXPECT_THROW(await(controller.start(broken, {})), Platform::Error);
    EXPECT_EQ(runtime.reports.last().consoleStatusMessage, std::nullopt);
    EXPECT_NE(runtime.reports.last().lastErrorMessage, std::nullopt);
    EXPECT_EQ(runtime.states(), (QList{State::starting, State::error}));
    EXPECT_EQ(contents(saved), "no memory");

    // One that is stopped meanwhile was no failure.
    auto start = controller.start(machine.spec, {});
    await(controller.forceStop(runtime.id));
    EXPECT_THROW(await(std::move(start)), Platform::Error);
    EXPECT_EQ(runtime.states(), (QList{State::starting, State::stopped}));
    EXPECT_EQ(contents(saved), "no memory");

    // Memory that can't be brought back is kept until somebody gives it up.
    EXPECT_THROW(await(controller.start(machine.spec, {})), VMMemoryNotRestored);
    EXPECT_EQ(runtime.states(), (QList{State::starting, State::error}));
    EXPECT_EQ(contents(saved), "no memory");
    EXPECT_FALSE(await(controller.start(machine.spec, {.restoreHibernationIfPresent = false})).hasResumed);
    EXPECT_EQ(runtime.states(), (QList{State::starting, State::running}));
    EXPECT_EQ(machine.files(), (QStringList{u"disk.img"_s, u"machine-id.bin"_s}));

    // Where no memory can be saved, the guest goes on as before.
    QDir().mkpath(saved + u"/x"_s);
    QFile madeFiles;
    madeFiles.open(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC), QFile::ReadOnly, QFile::AutoCloseHandle);
    ::inotify_add_watch(madeFiles.handle(), qPrintable(machine.spec.bundlePath), IN_CREATE);
    EXPECT_THROW(await(controller.hibernate(runtime.id)), Platform::Error);
    EXPECT_TRUE(madeFiles.read(4096).contains(Unrecorded::unfinishedName().chopped(6).toUtf8()))
        << "a kill would have left nothing that the next launch doesn't sweep";
    EXPECT_EQ(runtime.states(), (QList{State::savingState, State::running}));
    await(controller.pause(runtime.id));
    EXPECT_THROW(await(controller.hibernate(runtime.id)), Platform::Error);
    EXPECT_EQ(runtime.states(), (QList{State::paused, State::savingState, State::paused}));
    EXPECT_EQ(machine.files(), (QStringList{u"disk.img"_s, u"machine-id.bin"_s, u"saved-state.vzvmsave"_s}));

    // When quitting, it's shut down then.
    controller.shutdownGrace = 1s;
    const auto lost = await(controller.stopAllForTermination(true));
    EXPECT_EQ(lost.keys(), QList{runtime.id});
    EXPECT_NE(lost.value(runtime.id).whyNotHibernated, QString());
    EXPECT_TRUE(lost.value(runtime.id).wasForcedOff) << "this guest has no power button";
    EXPECT_EQ(runtime.states(),
              (QList{State::savingState, State::paused, State::running, State::stopping, State::stopped}));
    EXPECT_EQ(controller.runningCount(), 0);
    EXPECT_THROW(await(controller.hibernate(runtime.id)), VZConfigError);
}

// This guest stays in its firmware, which lets go of no device: its shared folders are taken from it.
TEST_P(EitherArchitecture, isSavedByQuittingAlsoWhenItsMemoryIsOnItsWay) {
    Machine machine(GetParam());
    machine.spec.bootMode = VMBootMode::efi;
    machine.spec.sharedFolders = {{.hostPath = machine.folder.path()}};
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    for (const bool hibernateFirst : {false, true}) {
        EXPECT_EQ(await(controller.start(machine.spec, {})).hasResumed, hibernateFirst);
        auto saving = controller.hibernate(runtime.id);
        EXPECT_TRUE(await(controller.stopAllForTermination(hibernateFirst)).isEmpty());
        await(std::move(saving));
        EXPECT_EQ(runtime.reports.last().state, State::hibernated);
        ASSERT_TRUE(machine.spec.hasHibernatedState());
    }
    auto restoring = controller.start(machine.spec, {});
    ASSERT_TRUE(eventually([&] { return !machine.spec.hasHibernatedState(); }));
    EXPECT_TRUE(await(controller.stopAllForTermination(true)).isEmpty());
    EXPECT_TRUE(machine.spec.hasHibernatedState());
}

// Such a guest sees its folder as a disk, which is made of a copy once it runs.
TEST(FolderAsDisk, neitherKeepsAMemoryFromBeingSavedNorOutlivesItsWish) {
    Machine machine(VMArchitecture::x86_64QEMU);
    machine.spec.guestOS = VMGuestOS::windows;
    machine.spec.bootMode = VMBootMode::efi;
    QTemporaryDir root, large, other;
    ASSERT_TRUE(QFile::rename(machine.spec.bundlePath, root.filePath(u"tiny.vexovm"_s)));
    machine.spec.bundlePath = root.filePath(u"tiny.vexovm"_s);
    for (const QTemporaryDir* folder : {&large, &other}) {
        QFile file(folder->filePath(u"file"_s));
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.resize(folder == &large ? 450 << 20 : 1 << 20));
    }
    const auto copies = [&] {
        return QDir(root.path()).entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot).size() - 1;
    };
    machine.spec.sharedFolders = {{.hostPath = large.path()}};
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    for (const bool resumes : {false, true}) {
        EXPECT_EQ(await(controller.start(machine.spec, {})).hasResumed, resumes);
        EXPECT_TRUE(await(controller.stopAllForTermination(true)).isEmpty());
        ASSERT_TRUE(machine.spec.hasHibernatedState());
        EXPECT_EQ(copies(), 0);
    }
    // One change at a time, and the latest wins.
    await(controller.start(machine.spec, {}));
    const auto share = [&](QList<VMSharedFolder> folders) {
        VMMachineSpec changed = machine.spec;
        changed.sharedFolders = folders;
        return controller.hotSyncSharedFolders(changed);
    };
    auto first = share({{.hostPath = other.path()}}), second = share({{.hostPath = other.path()}});
    EXPECT_EQ(await(std::move(first)), 1);
    EXPECT_EQ(await(std::move(second)), 1);
    EXPECT_EQ(copies(), 1);
    // What is shared besides leaves the guest the disk that it may be reading.
    const auto shown = [&] { return QDir(root.path()).entryList({u".*"_s}, QDir::Dirs | QDir::Hidden).last(); };
    const QString disk = shown();
    EXPECT_EQ(await(share({{.hostPath = other.path()}, {.hostPath = large.path()}})), 1);
    EXPECT_EQ(shown(), disk);
    // Whoever shares more than fits hears of it.
    ASSERT_TRUE(QFile::resize(large.filePath(u"file"_s), qint64(1) << 40));
    EXPECT_THROW(await(share({{.hostPath = large.path()}})), Platform::Error);
    EXPECT_EQ(copies(), 0);
    ASSERT_TRUE(QFile::resize(large.filePath(u"file"_s), 450 << 20));
    first = share({{.hostPath = large.path()}});
    second = share({});
    EXPECT_EQ(await(std::move(first)), 0);
    EXPECT_EQ(await(std::move(second)), 0);
    EXPECT_TRUE(eventually([&] { return copies() == 0; }));
    await(controller.forceStop(runtime.id));
}

TEST(FailedHibernation, isNoReasonForTheNextOne) {
    const Machine machine;
    const QString image = machine.folder.filePath(u"tools.iso"_s), inTheWay = machine.spec.savedStatePath() + u"/x"_s;
    Platform::Files::replace(image, QByteArray(4096, 'i'));
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    await(controller.start(machine.spec, {}));
    await(controller.attachHotPlugISO(runtime.id, image));
    ASSERT_TRUE(QFile::remove(image) && QDir().mkpath(inTheWay));
    EXPECT_THROW(await(controller.hibernate(runtime.id)), Platform::Error);
    ASSERT_TRUE(QDir(machine.spec.savedStatePath()).removeRecursively());
    await(controller.hibernate(runtime.id));
    EXPECT_TRUE(machine.spec.hasHibernatedState());
}

// As every guest is in its first seconds, and one that asks back and is told to stay.
TEST(DeafGuest, isNeitherGivenUpNorCutOff) {
    const Machine machine;
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    await(controller.start(machine.spec, {}));
    runtime.states();
    controller.shutdownPatience = 500ms;
    await(controller.requestGracefulShutdown(runtime.id));
    EXPECT_TRUE(eventually([&] { return runtime.reports.last().state == State::running; }));
    EXPECT_NE(runtime.reports.last().lastErrorMessage, std::nullopt);
    EXPECT_EQ(runtime.states(), (QList{State::stopping, State::running}));

    // The host shuts down while it does: every process gets the signal at once.
    controller.shutdownPatience = 1min;
    controller.shutdownGrace = 500ms;
    await(controller.requestGracefulShutdown(runtime.id));
    ASSERT_TRUE(signalQEMU(SIGTERM));
    EXPECT_TRUE(await(controller.stopAllForTermination(true)).isEmpty());
    EXPECT_TRUE(machine.spec.hasHibernatedState());
    EXPECT_EQ(runtime.states(), (QList{State::stopping, State::savingState, State::hibernated}));
}

// It installs updates, and the computer is switched off: its plug isn't pulled while its memory can be saved.
TEST(DeafGuest, goesOnShuttingDownAfterTheNextStart) {
    const Machine machine;
    Runtime runtime(machine);
    await(runtime.controller.start(machine.spec, {}));
    runtime.controller.shutdownGrace = 500ms;
    EXPECT_TRUE(await(runtime.controller.stopAllForTermination(false)).isEmpty());
    EXPECT_TRUE(machine.spec.hasHibernatedState());
}

TEST(HungProcess, doesNotKeepTheApplicationFromEnding) {
    const Machine machine;
    Runtime runtime(machine);
    await(runtime.controller.start(machine.spec, {}));
    ASSERT_TRUE(signalQEMU(SIGSTOP));
    runtime.controller.shutdownGrace = 500ms;
    const auto losses = await(runtime.controller.stopAllForTermination(true));
    EXPECT_TRUE(losses.value(runtime.id).wasForcedOff);
    EXPECT_EQ(runtime.controller.runningCount(), 0);
}

// QEMU is silent while it writes out what the host holds of the disks. Here a pipe stands in for a slow drive.
TEST(HungProcess, isNoneThatWaitsForItsDrive) {
    Machine machine;
    machine.spec.extraDisks = {{.name = u"Slow"_s, .filename = u"slow.img"_s}};
    const QByteArray drive = machine.spec.extraDiskPath(machine.spec.extraDisks[0]).toUtf8();
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    await(controller.start(machine.spec, {}));
    Platform::Files::makeFolder(machine.spec.extraDisksDirectory());
    ASSERT_TRUE(::mkfifo(drive.constData(), 0600) == 0 && signalQEMU(SIGSTOP));
    controller.shutdownGrace = 500ms;
    auto quitting = controller.stopAllForTermination(true);
    EXPECT_FALSE(eventually([&] { return controller.runningCount() == 0; }, 8));
    ASSERT_TRUE(signalQEMU(SIGCONT));
    const Platform::Descriptor isDone(::open(drive.constData(), O_WRONLY | O_CLOEXEC));
    EXPECT_TRUE(await(std::move(quitting)).isEmpty());
    EXPECT_TRUE(machine.spec.hasHibernatedState());
}

TEST(HungProcess, keepsNoOtherFromGivingMemoryBack) {
    Machine machines[2];
    if (machines[1].spec.id < machines[0].spec.id) std::swap(machines[0].spec.id, machines[1].spec.id); // asked first
    Runtime runtime(machines[0]);
    await(runtime.controller.start(machines[0].spec, {}));
    ASSERT_TRUE(signalQEMU(SIGSTOP));
    await(runtime.controller.start(machines[1].spec, {}));
    EXPECT_EQ(await(runtime.controller.reclaimIdleRAMUnderHostPressure(0.5)), 1);
}

TEST(HungProcess, keepsNoLaterSleepOfTheHostWaiting) {
    const Machine machine;
    Runtime runtime(machine);
    auto& controller = runtime.controller;
    await(controller.start(machine.spec, {}));
    ASSERT_TRUE(signalQEMU(SIGSTOP));
    auto earlier = controller.pauseAllRunningForHostSleep();
    EXPECT_NO_THROW(await(Platform::withTimeout(controller.pauseAllRunningForHostSleep(), 5s)));
    ASSERT_TRUE(signalQEMU(SIGCONT));
    await(std::move(earlier));
    EXPECT_EQ(runtime.reports.last().state, State::paused);
}

// The next machine may wait for this start.
TEST(HungProcess, hasStartedOnceItsGuestGoesOn) {
    Hibernated hibernated;
    auto& [machine, runtime, controller] = hibernated;
    auto start = controller.start(machine.spec, {});
    ASSERT_TRUE(eventually([&] { return controller.virtualMachine(runtime.id) != nullptr; }));
    auto& hear = controller.virtualMachine(runtime.id)->onStateChange;
    hear = [before = hear](Platform::VirtualMachine::State state) {
        before(state);
        if (state == Platform::VirtualMachine::State::running) signalQEMU(SIGSTOP);
    };
    EXPECT_TRUE(await(Platform::withTimeout(std::move(start), 60s)).hasResumed);
    EXPECT_EQ(runtime.reports.last().state, State::running);
    await(controller.forceStop(runtime.id));
}

TEST(HungProcess, costsNoMemoryThatWasOnItsWayBack) {
    Hibernated hibernated;
    auto& [machine, runtime, controller] = hibernated;
    auto start = controller.start(machine.spec, {});
    ASSERT_TRUE(eventually([] { return signalQEMU(SIGSTOP); }));
    controller.shutdownGrace = 500ms;
    EXPECT_TRUE(await(controller.stopAllForTermination(true)).isEmpty());
    EXPECT_EQ(controller.runningCount(), 0);
    EXPECT_TRUE(machine.spec.hasHibernatedState());
    EXPECT_THROW(await(std::move(start)), Platform::Error);
}

TEST(ReleasedController, endsItsGuests) {
    const Machine machine;
    std::shared_ptr<Platform::VirtualMachine> guest;
    {
        Runtime runtime(machine);
        await(runtime.controller.start(machine.spec, {.burner = true}));
        guest = runtime.controller.virtualMachine(runtime.id); // as a window would hold it
    }
    const auto isFree = [&] {
        try {
            VMMachineClaim::take(machine.spec.bundlePath, VMMachineClaim::Use::deleting);
            return true;
        } catch (const VMMachineBusy&) {
            return false;
        }
    };
    EXPECT_TRUE(eventually(isFree));
    EXPECT_EQ(guest->state(), Platform::VirtualMachine::State::stopped);
    EXPECT_EQ(machine.files(), QStringList{u"disk.img"_s});
}
