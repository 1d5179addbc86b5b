// Drives that are nearly full, on which other machines run.
#include "Platform/Foundation/PromisedRoom.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/DiskImport.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include <QProcess>
#include <sys/statvfs.h>

namespace {

constexpr qint64 MiB = Machine::MiB;

qint64 bytesLeft(const SmallDrive& drive) { return QStorageInfo(drive.path()).bytesAvailable(); }
// Counts the files that can still be made, which can run out while there are bytes left.
qint64 filesLeft(const SmallDrive& drive) {
    struct statvfs info {};
    ::statvfs(QFile::encodeName(drive.path()).constData(), &info);
    return qint64(info.f_favail);
}

// Looks all the time how much a drive has left, and returns the least.
qint64 leastLeft(const SmallDrive& drive, const std::function<void()>& work,
                 qint64 (*left)(const SmallDrive&) = bytesLeft) {
    // Until the join, only the watching thread touches least; this flag is all that both threads
    // use at once. The work has to catch its own exceptions: one that left this function would
    // destroy a running thread, which ends the program.
    std::atomic<bool> isOver = false;
    qint64 least = left(drive);
    std::thread watch([&] {
        while (!isOver) least = qMin(least, left(drive));
    });
    work();
    isOver = true;
    // Joined before least is read, as the watcher may still be writing it. It samples, so a very
    // short dip between two looks can go unseen.
    watch.join();
    return least;
}

TEST(Room, WhatCannotFitTakesNone) {
    const SmallDrive drive(60);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    Machine large;
    // More than the drive holds, but one repeated byte packs to very little. Whoever judges by the
    // size of the packed file would start writing and fill the drive.
    Machine::write(large.spec.diskImagePath(), 0, QByteArray(90 * MiB, 'x'));
    const QString qcow2 = large.folder.filePath(QStringLiteral("a.qcow2")), vhdx = qcow2 + QStringLiteral(".vhdx"),
                  archive = qcow2 + QStringLiteral(".tar.gz");
    for (const QStringList& conversion : {QStringList{"-c", "-O", "qcow2", large.spec.diskImagePath(), qcow2},
                                          {"-O", "vhdx", large.spec.diskImagePath(), vhdx}})
        ASSERT_EQ(QProcess::execute("qemu-img", QStringList{"convert", "-f", "raw"} + conversion), 0);
    Engine::exportBundleArchive(large.claim(), large.spec, archive);
    ASSERT_LT(QFileInfo(archive).size(), 10 * MiB) << "its own size says nothing";

    const VMMachineSpec small = VMManagerService::createMachine(VMMachineSpec::forGuest(VMGuestOS::linux), drive.path(),
                                                                {.maxAllowedCPUCount = 8});
    const auto import = [&](const QString& image) {
        Engine::importPrimaryDiskImage(VMMachineClaim::take(small.bundlePath, Use::importing), image,
                                       small.diskImagePath(), 4, QStringLiteral("/usr/bin/qemu-img"));
    };
    const Machine sparse; // 2 MB in a disk of 4 GB
    // The opposite case: the nominal size is far beyond the drive, yet the data fits, so a check
    // by nominal size alone would wrongly refuse it.
    for (const char* format : {"qcow2", "vhdx"}) {
        const QString image = sparse.folder.filePath(QLatin1StringView(format));
        ASSERT_EQ(
            QProcess::execute("qemu-img", {"convert", "-f", "raw", "-O", format, sparse.spec.diskImagePath(), image}),
            0);
        EXPECT_NO_THROW(import(image)) << format;
    }
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"a clone",
         [&] { VMManagerService::cloneMachine(large.claim(), large.spec, QStringLiteral("Copy"), drive.path()); }},
        {"a compressed image", [&] { import(qcow2); }},
        {"one that can't tell its holes", [&] { import(vhdx); }},
        {"an archive", [&] { Engine::importBundleArchive(archive, drive.path()); }},
    };
    // Failing is not enough: more than 50 MiB must stay free all the while, so the refusal has to
    // come before much is written.
    for (const auto& [name, work] : cases)
        EXPECT_GT(leastLeft(drive, [&] { EXPECT_THROW(work(), Platform::Error) << name; }), 50 * MiB) << name;
}

// Folders and empty files take no room in an archive, but each has its own on the drive.
TEST(Room, AnArchiveOfFoldersLeavesSomeToOthers) {
    const SmallDrive drive(100, 20000);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const QTemporaryDir folder;
    // Writes 60000 folder entries without any data, three times the 20000 given for the drive, so
    // what runs out is the number of files and not the bytes.
    const QString make = "import tarfile\n"
                         "with tarfile.open('a.tar.gz', 'w:gz') as archive:\n"
                         "    for number in range(60000):\n"
                         "        folder = tarfile.TarInfo(f'a.vexovm/{number}')\n"
                         "        folder.type = tarfile.DIRTYPE\n"
                         "        archive.addfile(folder)\n";
    // env -C runs the script inside the temporary folder, where its relative file name then lands.
    ASSERT_EQ(QProcess::execute("env", {"-C", folder.path(), "python3", "-c", make}), 0);
    const auto import = [&] {
        EXPECT_THROW(Engine::importBundleArchive(folder.filePath("a.tar.gz"), drive.path()), Platform::NoRoom);
    };
    EXPECT_GT(leastLeft(drive, import, filesLeft), 200);
}

// The list of a file's holes is kept in memory, and packs to a thousandth.
TEST(Room, AnArchivesListOfHolesTakesLittleMemory) {
    const QTemporaryDir folder;
    // A sparse file in GNU format 1.0 starts with the count of its pieces and then an offset and a
    // size for each: 700000 pieces make 1400000 lines. At 99 bytes a line that is about 139 MB of
    // list for a file of 4096 bytes, and the import has to give up on it with an error.
    const QString make = "import io, tarfile\n"
                         "disk = tarfile.TarInfo('a.vexovm/disk.img')\n"
                         "disk.pax_headers = {'GNU.sparse.major': '1', 'GNU.sparse.minor': '0',\n"
                         "                    'GNU.sparse.name': disk.name, 'GNU.sparse.realsize': '4096'}\n"
                         "holes = b'700000\\n' + (b'0' * 98 + b'\\n') * 1400000\n"
                         "holes += bytes(-len(holes) % 512)\n"
                         "disk.size = len(holes)\n"
                         "with tarfile.open('a.tar.gz', 'w:gz', compresslevel=1) as archive:\n"
                         "    archive.addfile(disk, io.BytesIO(holes))\n";
    ASSERT_EQ(QProcess::execute("env", {"-C", folder.path(), "python3", "-c", make}), 0);
    EXPECT_THROW(Engine::importBundleArchive(folder.filePath("a.tar.gz"), folder.path()), Platform::Error);
}

// Where a drive knows no holes, a disk takes its whole size there, whatever is in it.
TEST(Room, ACopyAsksForWhatIsWrittenAndNotForZeros) {
    const SmallDrive drive(60);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const Machine full;
    // Drops the old content with its hole. The write after it stores 20 MiB of data and 70 MiB of
    // real zeros, so the file itself has no holes to go by.
    ASSERT_TRUE(QFile::resize(full.spec.diskImagePath(), 0));
    Machine::write(full.spec.diskImagePath(), 0, QByteArray(20 * MiB, 'x') + QByteArray(70 * MiB, '\0'));
    const auto clone = [&] {
        return VMManagerService::cloneMachine(full.claim(), full.spec, QStringLiteral("Copy"), drive.path()).machine;
    };
    // Reads across the border: the last byte of data and the first zero after it.
    EXPECT_EQ(Machine::read(clone().diskImagePath(), 20 * MiB - 1, 2), QByteArray("x\0", 2));
    // Each copy needs about 20 MiB of the 60: the second still fits, the third does not. Counted
    // with their zeros, at 90 MiB, not even the first would.
    clone();
    QString problem;
    try {
        clone();
    } catch (const Platform::Error& error) {
        problem = error.text();
    }
    EXPECT_TRUE(problem.contains(u' ' + drive.path() + u':')) << qPrintable(problem); // and no hidden folder
}

TEST(Room, AnExportLeavesAloneWhatOthersWerePromised) {
    const SmallDrive drive(400);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    Machine machine;
    // Random bytes hardly compress, so the archive takes about 48 MiB as well. The fixed seed
    // gives the same bytes in each run.
    QByteArray noise(48 * MiB, Qt::Uninitialized);
    QRandomGenerator(1).generate(reinterpret_cast<quint32*>(noise.data()),
                                 reinterpret_cast<quint32*>(noise.data() + noise.size()));
    Machine::write(machine.spec.diskImagePath(), 0, noise);
    const auto save = [&](const SmallDrive& drive) {
        Engine::exportBundleArchive(machine.claim(), machine.spec, drive.path() + QStringLiteral("/a.vexovm.tar.gz"));
    };
    {
        // Of 400 MiB, 360 are promised to others, which leaves 40 for an archive of about 48. The
        // promise ends with this block, and the same export then succeeds.
        const Platform::PromisedRoom others(drive.path(), 360 * MiB);
        EXPECT_GE(leastLeft(drive, [&] { EXPECT_THROW(save(drive), Platform::Error); }), 360 * MiB);
    }
    EXPECT_NO_THROW(save(drive));
    // The temporary drive lives until the end of the statement, long enough for the export. Here
    // the archive may take nearly all there is.
    EXPECT_NO_THROW(save(SmallDrive(50))) << "nobody else needs some on a stick";
}

} // namespace
