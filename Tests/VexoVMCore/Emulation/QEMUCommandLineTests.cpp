#include "Platform/Foundation/Files.h"
#include "Tests/Support/Command.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Runtime/FolderForGuest.h"
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace {

using Engine = QEMUEmulationEngine;

VMMachineSpec machine() {
    VMMachineSpec machine;
    machine.id = QUuid::createUuid();
    machine.name = "Old, but = good";
    machine.guestOS = VMGuestOS::linux;
    machine.architecture = VMArchitecture::x86_64QEMU;
    machine.bootMode = VMBootMode::legacyBIOS;
    machine.cpuCount = 2;
    machine.memoryGB = 4;
    machine.macAddress = "52:54:00:12:34:56";
    machine.bundlePath = "/vms/a,b";
    machine.enableAudio = false;
    return machine;
}

// What follows an option, each time that it is there.
QStringList values(const QStringList& arguments, const QString& option) {
    QStringList found;
    for (qsizetype i = 0; i + 1 < arguments.size(); ++i)
        if (arguments[i] == option) found += arguments[i + 1];
    return found;
}

TEST(QEMUCommandLine, SizesStayWithinWhatQEMUTakes) {
    const struct {
        qint64 processors, memoryGB;
        VMGuestOS guest;
        QString smp, m;
    } cases[] = {{0, 0, VMGuestOS::linux, "1", "512"},
                 {12, 4, VMGuestOS::linux, "8", "4096"},
                 {2, 0, VMGuestOS::other, "2", "256"}};
    for (const auto& test : cases) {
        VMMachineSpec spec = machine();
        spec.cpuCount = test.processors;
        spec.memoryGB = test.memoryGB;
        spec.guestOS = test.guest;
        const QStringList arguments = Engine::buildArguments(spec, {});
        EXPECT_EQ(values(arguments, "-smp"), QStringList{test.smp});
        EXPECT_EQ(values(arguments, "-m"), QStringList{test.m});
    }
}

TEST(QEMUCommandLine, NetworkFollowsTheRecord) {
    VMMachineSpec spec = machine();
    spec.networkMode = VMNetworkMode::bridged;
    EXPECT_EQ(values(Engine::buildArguments(spec, {.sharedNetwork = "dhcpstart=10.0.2.20"}), "-netdev"),
              QStringList{"user,id=vexonet0,dhcpstart=10.0.2.20"});
    spec.networkMode = VMNetworkMode::isolated;
    const QStringList arguments = Engine::buildArguments(spec, {});
    EXPECT_EQ(values(arguments, "-nic"), QStringList{"none"});
    EXPECT_FALSE(arguments.contains("-netdev"));
}

// Else a guest that looks for "ens4" has no network after its machine got another disk.
TEST(QEMUCommandLine, TheNetworkCardStaysInItsPlaceHoweverManyDisksThereAre) {
    const QTemporaryDir folder;
    VMMachineSpec spec = machine();
    spec.bundlePath = folder.path();
    spec.enableSerialConsole = false;
    QDir().mkdir(spec.extraDisksDirectory());
    Platform::Files::replace(spec.diskImagePath(), "disk");
    QStringList places;
    for (const int disks : {0, 4, 8}) {
        while (spec.extraDisks.size() < disks) {
            spec.extraDisks.append({.filename = QString::number(spec.extraDisks.size())});
            Platform::Files::replace(spec.extraDiskPath(spec.extraDisks.last()), "disk");
        }
        const QStringList arguments{"-c", "printf 'info pci\\nquit\\n' | \"$@\" -S -display none -monitor stdio", "sh",
                                    *Engine::locateQEMUX86Binary()};
        const QString devices = runCommand("sh", arguments + Engine::buildArguments(spec, {})).output;
        places << devices.section("Ethernet", 0, 0).section("device", -1).section(',', 0, 0).trimmed();
    }
    EXPECT_EQ(places, (QStringList{"4", "4", "4"}));
}

TEST(QEMUCommandLine, OnlyTheFirstFolderThatExistsIsShared) {
    const QTemporaryDir folder;
    VMMachineSpec spec = machine();
    spec.sharedFolders = {{.hostPath = "/nowhere"}, {.hostPath = folder.path()}, {.hostPath = "/"}};
    const auto shared = [&] { return values(Engine::buildArguments(spec, {}), "-drive").filter("vvfat"); };
    EXPECT_EQ(shared(), QStringList{"file.driver=vvfat,file.dir=" + folder.path() +
                                    ",format=raw,media=disk,snapshot=on,if=ide,index=1"});
    spec.sharedFolders = {{.hostPath = "/nowhere"}};
    EXPECT_TRUE(shared().isEmpty());
}

TEST(QEMUCommandLine, ASharedFolderHoldsNoWayOut) {
    const QTemporaryDir host;
    const auto path = [&](const char* name) { return host.filePath(name); };
    for (const char* folder : {"shared/inner", "storage"}) QDir(host.path()).mkpath(folder);
    Platform::Files::replace(path("secret"), "the host's");
    Platform::Files::replace(path("shared/inner/note"), "for the guest");
    QFile::link(path("secret"), path("shared/inner/file"));
    QFile::link(host.path(), path("shared/folder"));
    ASSERT_EQ(::mkfifo(qPrintable(path("shared/pipe")), 0600), 0); // would never end
    auto copy = folderForGuest(path("shared"), path("storage"));
    // Once the machine runs, another guest makes a link of what was a file.
    QFile::remove(path("shared/inner/note"));
    QFile::link(path("secret"), path("shared/inner/note"));
    const QString disk = path("disk.img");
    ASSERT_TRUE(runCommand("qemu-img", {"convert", "-O", "raw", "fat:ro:" + copy->path(), disk}).ok);
    const QByteArray seen = Platform::Files::read(disk);
    EXPECT_TRUE(seen.contains("for the guest"));
    EXPECT_FALSE(seen.contains("the host's"));
    copy.reset();
    EXPECT_TRUE(QDir(path("storage")).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot));

    QFile large(path("shared/large"));
    ASSERT_TRUE(large.open(QFile::WriteOnly) && large.resize(qint64(1) << 40));
    EXPECT_THROW(folderForGuest(path("shared"), path("storage")), Platform::Error);
}

TEST(QEMUCommandLine, ASharedFolderHoldsAnyNumberOfFilesOfAnyName) {
    const QTemporaryDir host, storage;
    const QString notes = host.filePath("Notes"), photos = host.filePath("Photos");
    for (const QString& folder : {notes, photos}) QDir().mkdir(folder);
    for (const QByteArray name : {"readme", "README", "12:30?.txt", "caf\xe9"}) { // the last as an old system wrote it
        const int file = ::creat((notes.toUtf8() + '/' + name).constData(), 0600);
        ASSERT_EQ(::write(file, name.constData(), size_t(name.size())), name.size());
        ::close(file);
    }
    auto copy = folderForGuest(notes, storage.path());
    QStringList names = QDir(copy->path()).entryList(QDir::Files), contents;
    for (const QString& name : names) contents << QString::fromLatin1(Platform::Files::read(copy->filePath(name)));
    EXPECT_EQ(names.filter("readme", Qt::CaseInsensitive).size(), 2);
    EXPECT_FALSE(names.contains("readme") && names.contains("README")); // there the same file
    EXPECT_TRUE(names.contains("12_30_.txt"));
    contents.sort();
    EXPECT_EQ(contents, (QStringList{"12:30?.txt", "README", QString::fromLatin1("caf\xe9"), "readme"}));
    copy.reset();
    EXPECT_TRUE(QDir(storage.path()).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot));

    // The disk's first folder takes only some hundred names.
    for (int i = 0; i < 1000; ++i)
        ASSERT_TRUE(QFile(photos + QString("/IMG_%1.JPG").arg(i, 4, 10, QChar('0'))).open(QFile::WriteOnly));
    EXPECT_TRUE(QFile::exists(folderForGuest(photos, storage.path())->filePath("Photos/IMG_0999.JPG")));
}

TEST(QEMUCommandLine, AFolderThatWouldKeepQEMUBusyForMinutesIsRefused) {
    const QTemporaryDir host;
    const QString pictures = host.filePath("a:b/Pictures"), storage = host.filePath("x:y,z");
    for (const QString& folder : {pictures, storage}) QDir().mkpath(folder);
    EXPECT_TRUE(folderForGuest(host.filePath("a:b"), storage)) << "whatever its path";
    for (int i = 0; i < 12'000; ++i)
        ASSERT_TRUE(QFile(pictures + QString("/Screenshot from 2026 %1.png").arg(i)).open(QFile::WriteOnly));
    EXPECT_THROW(folderForGuest(host.filePath("a:b"), storage), Platform::Error);
    std::stop_source stop;
    stop.request_stop();
    EXPECT_THROW(folderForGuest(host.filePath("a:b"), storage, stop.get_token()), Platform::Error);
}

TEST(QEMUCommandLine, AStrangersRecordCantReachOtherFiles) {
    VMMachineSpec spec = machine();
    spec.extraDisks = {{.filename = "../../../etc/shadow"}};
    EXPECT_THROW(Engine::buildArguments(spec, {}), Platform::Files::Error);
}

} // namespace
