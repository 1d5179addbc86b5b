/*
 * Builds disks, discs and file systems with the usual command line tools and checks what
 * BootLoaders finds on them: processors with a UEFI loader, whether a BIOS could start it, and the
 * path of a loader that needs a firmware entry of its own. The fixture gives its tests a fresh
 * temporary folder; efiSystem makes a file system, diskWith puts it into a partition, and found
 * reads the result. Another test checks how suit fits a machine to a finding. Damaged or huge
 * images must yield little or nothing without using up time or memory.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Command.h"
#include "VexoVMCore/Images/BootLoaders.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <thread>

using enum VMArchitecture;
using Platform::Files::replace;

// Made by the usual tools, as distributions do.
struct BootImage : testing::Test {
    BootImage() {
        replace(path("pc"), programFor("\x64\x86"));
        replace(path("arm"), programFor("\x64\xaa"));
    }
    QString path(const QString& name) const { return folder.filePath(name); }
    // ASSERT_TRUE needs a function returning void and leaves only this one, so after a failed tool
    // the test itself goes on.
    void run(const QString& program, const QStringList& arguments) {
        const auto done = runCommand("env", QStringList{"LC_ALL=C.UTF-8", program} + arguments); // for names as UTF-8
        ASSERT_TRUE(done.ok) << qPrintable(program + ": " + done.error);
    }
    static QByteArray programFor(const QByteArray& processor) {
        // The four bytes at offset 60 are little-endian 64, where the PE mark follows; the two
        // after it name the processor. The length 4 keeps the zeros that would otherwise end the
        // string.
        return QByteArray(60, 0) + QByteArray::fromHex("40000000") + QByteArray("PE\0\0", 4) + processor;
    }
    // A FAT file system with one loader below EFI/BOOT.
    QString efiSystem(const QString& loader) {
        const QString image = path(loader + ".fat");
        // The file holds no program, so only its name tells the processor here.
        replace(path(loader), "a loader");
        run("mformat", {"-C", "-i", image, "-T", "8192", "::"});
        run("mmd", {"-i", image, "::EFI", "::EFI/BOOT"});
        run("mcopy", {"-i", image, path(loader), "::EFI/BOOT/" + loader});
        return image;
    }
    QString diskWith(const QString& efiSystem, const QString& name, const QString& label, const QString& type) {
        const QString disk = path(name);
        QFile file(disk);
        // Opening for writing empties a disk of that name from an earlier call, and resize makes
        // it 64 MiB of zeros.
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.resize(64 << 20));
        file.close();
        run("sh", {"-c", "printf 'label: " + label + "\\nstart=4096, size=8192, type=" + type +
                             "\\n' | /sbin/sfdisk -q " + disk});
        // The partition starts at sector 4096, so the copy does too; notrunc keeps the rest of the
        // disk. Images of 70000 sectors run past the partition's end but still fit, as the disk
        // has 131072.
        run("dd", {"if=" + efiSystem, "of=" + disk, "bs=512", "seek=4096", "conv=notrunc", "status=none"});
        return disk;
    }
    static BootLoaders found(const QString& image) { return BootLoaders::of(image, "/usr/bin/qemu-img"); }

    const QTemporaryDir folder;
};

TEST_F(BootImage, TellsItsProcessorByTheLoadersOfItsEFIPartition) {
    const QString arm = diskWith(efiSystem("BOOTAA64.EFI"), "arm", "gpt", "U");
    const QString pc = diskWith(efiSystem("BOOTX64.EFI"), "pc", "dos", "ef");
    EXPECT_EQ(found(arm), (BootLoaders{.byUEFI = {arm64Native}}));
    EXPECT_EQ(found(pc), (BootLoaders{.byUEFI = {x86_64QEMU}}));
    EXPECT_EQ(found(path("BOOTX64.EFI.fat")).byUEFI, QList{x86_64QEMU}) << "a stick without partitions";
    for (const QString format : {"vmdk", "qcow2", "vhdx"}) {
        run("qemu-img", {"convert", "-O", format, arm, path("my-server." + format)});
        EXPECT_EQ(found(path("my-server." + format)).byUEFI, QList{arm64Native}) << format.toStdString();
    }
    // The same VMDK without qemu-img: nothing is claimed about it.
    EXPECT_EQ(BootLoaders::of(path("my-server.vmdk"), std::nullopt), BootLoaders());
}

// A new machine's firmware knows only of EFI/BOOT.
TEST_F(BootImage, TellsWhereASystemsOwnLoaderLiesWhenThereIsNoOther) {
    // With one sector per cluster, 70000 sectors pass the 65525 clusters FAT32 needs, while 8192
    // make a FAT16. Names that fit 8.3 are expected in capitals, longer ones such as Microsoft,
    // with nine letters, as written. bootmgfw.efi names no processor, so that row shows that the
    // program's header is read.
    const struct {
        QStringList size;
        const char *program, *file;
        BootLoaders found;
    } rows[] = {
        {{"8192"}, "pc", "debian/shimx64.efi", {{x86_64QEMU}, false, R"(\EFI\DEBIAN\SHIMX64.EFI)"}},
        {{"70000", "-F"}, "arm", "ubuntu/grubaa64.efi", {{arm64Native}, false, R"(\EFI\UBUNTU\GRUBAA64.EFI)"}},
        {{"70000", "-F"}, "arm", "Microsoft/bootmgfw.efi", {{arm64Native}, false, R"(\EFI\Microsoft\BOOTMGFW.EFI)"}},
        {{"8192"}, "pc", "my.old/grubx64.efi", {{x86_64QEMU}, false, R"(\EFI\MY.OLD\GRUBX64.EFI)"}},
        {{"8192"}, "pc", "Türkçe 12.5/grubx64.efi", {{x86_64QEMU}, false, R"(\EFI\Türkçe 12.5\GRUBX64.EFI)"}},
    };
    for (const auto& row : rows) {
        const QString image = path("system.fat"), file = "::EFI/" + QString(row.file);
        QFile::remove(image);
        run("mformat", QStringList{"-C", "-i", image, "-c", "1", "-T"} + row.size + QStringList{"::"});
        run("mmd", {"-i", image, "::EFI", QFileInfo(file).path()});
        // Each long name takes two entries of 32 bytes, so twenty take 1280, more than two
        // clusters of 512. The loader is copied last and lies behind them, where only following
        // the folder's chain finds it.
        for (int i = 0; i < 20; ++i) // so that the folder's clusters don't lie together
            run("mcopy", {"-i", image, path("pc"), QFileInfo(file).path() + "/other file " + QString::number(i)});
        run("mcopy", {"-i", image, path(row.program), file});
        EXPECT_EQ(found(diskWith(image, "disk", "gpt", "U")), row.found) << row.file;
    }
}

// As where another system had the disk before, where kernels fill the partition, and where systems came and went.
TEST_F(BootImage, TellsTheLoaderOfTheSystemThatLives) {
    // @@2M tells mtools where the file system starts: sector 4096 of 512 bytes.
    const QString disk = path("disk.img"), partition = disk + "@@2M";
    run("truncate", {"-s", "400M", disk});
    run("sh", {"-c", "echo 'start=4096, type=U' | /sbin/sfdisk -qX gpt " + disk});
    // 800000 sectors at 8 a cluster are nearly 100000 clusters, enough for FAT32, and fit behind
    // the first 4096 of the disk's 819200.
    const auto format = [&] { run("mformat", {"-i", partition, "-F", "-c", "8", "-T", "800000", "::"}); };
    const auto install = [&](const QString& loader) {
        run("mmd", {"-i", partition, "::EFI/" + loader.section('/', 0, 0)});
        run("mcopy", {"-i", partition, path("pc"), "::EFI/" + loader});
    };
    format();
    run("mmd", {"-i", partition, "::EFI"});
    install("BOOT/BOOTX64.EFI");
    EXPECT_EQ(found(disk), (BootLoaders{.byUEFI = {x86_64QEMU}}));

    format();
    // The kernel takes 51200 clusters of 4 KiB before the EFI folder gets its first, so the folder
    // can't be expected near the start.
    run("truncate", {"-s", "200M", path("kernel")});
    run("mcopy", {"-i", partition, path("kernel"), "::"});
    run("mmd", {"-i", partition, "::EFI"});
    install("arch/grubx64.efi");
    EXPECT_EQ(found(disk).needsEntry, R"(\EFI\ARCH\GRUBX64.EFI)");
    run("qemu-img", {"convert", "-O", "qcow2", disk, path("disk.qcow2")});
    EXPECT_EQ(found(path("disk.qcow2")).needsEntry, R"(\EFI\ARCH\GRUBX64.EFI)");

    install("gone/shimx64.efi");
    std::this_thread::sleep_for(std::chrono::seconds(2)); // FAT's clock ticks so
    // debian is neither the first nor the last folder, so order alone gives the wrong answer; the
    // latest loader must win.
    install("debian/shimx64.efi");
    install("left/shimx64.efi");
    run("touch", {"-d", "2020-01-01", path("pc")});
    // -m keeps the date of 2020, so left is a new folder with an old loader: the loader's date
    // counts, not the folder's.
    run("mcopy", {"-m", "-o", "-i", partition, path("pc"), "::EFI/left/shimx64.efi"});
    EXPECT_EQ(found(disk).needsEntry, R"(\EFI\DEBIAN\SHIMX64.EFI)");
}

// Windows writes the same code into the first sector of a disk that only UEFI starts.
TEST_F(BootImage, CodeBeforeEFIsPartitionsIsOnlyABootLoaderWhereABIOSFindsTheNext) {
    const auto withCode = [this](const QString& disk) {
        run("sh", {"-c", "printf '\\063\\300\\216\\320' | dd conv=notrunc status=none of=" + disk});
        return found(disk);
    };
    const QString efi = efiSystem("BOOTX64.EFI");
    EXPECT_EQ(withCode(diskWith(efi, "windows", "gpt", "U")), (BootLoaders{.byUEFI = {x86_64QEMU}}));
    const QString cloud = diskWith(efi, "cloud", "gpt", "U");
    // -a adds to the table. With the same code at the start, this added partition alone makes the
    // disk one for a BIOS too.
    run("sh", {"-c", "echo 'size=2048, type=21686148-6449-6E6F-744E-656564454649' | /sbin/sfdisk -q -a " + cloud});
    EXPECT_EQ(withCode(cloud), (BootLoaders{.byUEFI = {x86_64QEMU}, .byBIOS = true}));
    EXPECT_TRUE(withCode(diskWith(efi, "old", "dos", "ef")).byBIOS);
}

TEST_F(BootImage, OfADiscTellsItToo) {
    const QString floppy = efiSystem("BOOTX64.EFI");
    QDir().mkpath(path("disc"));
    QFile::rename(floppy, path("disc/efi.img"));
    run("genisoimage", {"-quiet", "-e", "efi.img", "-no-emul-boot", "-o", path("plain.iso"), path("disc")});
    EXPECT_EQ(found(path("plain.iso")), (BootLoaders{.byUEFI = {x86_64QEMU}}));
    // The same image, entered for a BIOS instead of UEFI: the disc's boot entry decides, not the
    // loader inside.
    run("genisoimage", {"-quiet", "-b", "efi.img", "-no-emul-boot", "-o", path("old.iso"), path("disc")});
    EXPECT_EQ(found(path("old.iso")), (BootLoaders{.byBIOS = true}));
}

TEST_F(BootImage, OfADiscThatWasCutOffStartsNothing) {
    QDir().mkpath(path("disc"));
    QFile::rename(efiSystem("BOOTX64.EFI"), path("disc/efi.img"));
    replace(path("disc/system"), QByteArray(8 << 20, 'x'));
    const QString disc = path("half.iso");
    run("genisoimage", {"-quiet", "-b", "efi.img", "-no-emul-boot", "-o", disc, path("disc")});
    EXPECT_TRUE(found(disc).byBIOS);
    QFile::resize(disc, QFileInfo(disc).size() - (100 << 10));
    EXPECT_TRUE(found(disc).byBIOS) << "some tools count padding that isn't there";
    // About 6 of 12 MiB remain (efi.img had 4, system 8), and the boot record at the front no
    // longer counts.
    QFile::resize(disc, QFileInfo(disc).size() / 2);
    EXPECT_EQ(found(disc), BootLoaders());
}

TEST(BootLoaders, DecideTheFirmwareAndTheProcessorOnlyWhereItMustChange) {
    using enum VMBootMode;
    const struct {
        BootLoaders found;
        std::pair<VMArchitecture, VMBootMode> before, after;
    } rows[] = {
        {{.byBIOS = true}, {x86_64QEMU, efi}, {x86_64QEMU, legacyBIOS}},
        {{.byUEFI = {x86_64QEMU}}, {x86_64QEMU, legacyBIOS}, {x86_64QEMU, efi}},
        {{.byUEFI = {x86_64QEMU}, .byBIOS = true}, {x86_64QEMU, legacyBIOS}, {x86_64QEMU, legacyBIOS}},
        {{.byUEFI = {arm64Native, x86_64QEMU}}, {x86_64QEMU, efi}, {x86_64QEMU, efi}},
        {{.byUEFI = {arm64Native}}, {x86_64QEMU, efi}, {arm64Native, efi}},
        {{.byBIOS = true}, {arm64Native, efi}, {x86_64QEMU, legacyBIOS}},
        {{.byBIOS = true}, {x86_64QEMU, directLinuxKernel}, {x86_64QEMU, directLinuxKernel}},
        {{}, {arm64Native, efi}, {arm64Native, efi}},
    };
    for (const auto& row : rows) {
        VMMachineSpec machine;
        std::tie(machine.architecture, machine.bootMode) = row.before;
        // suit changes only what the finding rules out: a mode or processor that is among those
        // found stays. A BIOS alone implies x86_64QEMU, while directLinuxKernel is left alone and
        // an empty finding changes nothing.
        row.found.suit(machine);
        EXPECT_EQ(std::pair(machine.architecture, machine.bootMode), row.after) << &row - rows;
    }
}

TEST_F(BootImage, OfWhichNothingIsKnownSaysNothing) {
    replace(path("empty"), "");
    replace(path("zeros"), QByteArray(1 << 20, 0));
    replace(path("cut.qcow2"), QByteArray("QFI\xfb\0\0\0\3", 8));
    QByteArray wild(1024, '\xff'); // a partition table that points far beyond the image
    wild.replace(510, 2, "\x55\xaa");
    wild.replace(512, 8, "EFI PART");
    replace(path("wild"), wild);
    // These name more tables than can be looked at, all within one hole.
    const auto endless = [&](const QString& name, const QByteArray& header, qint64 size) {
        replace(path(name), header);
        // The rest is a hole, so even 8 TiB take hardly any room, but the file system of the
        // temporary folder must allow such sizes.
        ASSERT_TRUE(QFile::resize(path(name), size));
    };
    // 2^62 sectors with one entry to a table make 2^62 tables.
    endless("endless.vmdk",
            "KDMV" + QByteArray::fromHex("0100000003000000"
                                         "0000000000000040" // sectors
                                         "0100000000000000"
                                         "00000000000000000000000000000000"
                                         "01000000" // entries of a table
                                         "01000000000000000100000000000000"),
            qint64(8) << 40);
    endless("endless.qcow2",
            QByteArray::fromHex("514649fb000000020000000000000000000000000000001000000000ffffffff00000000"
                                "ffffffff" // tables
                                "0000000000010000"),
            qint64(1) << 40);
    // A search without a bound would not fail here but hang.
    for (const char* name : {"empty", "zeros", "cut.qcow2", "endless.vmdk", "endless.qcow2", "missing"})
        EXPECT_EQ(found(path(name)), BootLoaders()) << name;
    // Its first sector has content and the mark 55 AA, which is enough for a BIOS even though the
    // table leads nowhere.
    EXPECT_EQ(found(path("wild")), (BootLoaders{.byBIOS = true}));
}

// A stranger's few kilobytes would take all of this computer's memory.
TEST_F(BootImage, WhoseTablesTakeGigabytesIsntLookedInto) {
    const auto diskWithTables = [&](quint32 entries) {
        // 4 + 506 + 2 bytes make one sector and 1 MiB makes 2048, together the 2049 that the
        // descriptor names.
        replace(path("boot"), "code" + QByteArray(506, 0) + "\x55\xaa" + QByteArray(1 << 20, 0));
        QByteArray disk = "# Disk DescriptorFile\nversion=1\nCID=fffffffe\nparentCID=ffffffff\n"
                          "createType=\"twoGbMaxExtentSparse\"\nRW 2049 FLAT \"boot\" 0\n";
        for (int i = 0; i < 20; ++i) {
            const QString part = QString("part%1").arg(i);
            QByteArray header = "KDMV" + QByteArray(508, 0);
            const auto put = [&](int at, quint32 number) { qToLittleEndian(number, header.data() + at); };
            put(4, 1);
            put(8, 0x10003);                                      // compressed: nobody looks at them but QEMU
            put(12, entries);                                     // sectors, of which each
            for (const int at : {20, 44, 48, 56, 64}) put(at, 1); // has a table
            header.replace(73, 4, "\n \r\n");
            replace(path(part), header);
            EXPECT_TRUE(QFile::resize(path(part), 8192 + entries * 4ll));
            disk += "RW " + QByteArray::number(entries) + " SPARSE \"" + part.toUtf8() + "\"\n";
        }
        replace(path("disk.vmdk"), disk);
        return found(path("disk.vmdk"));
    };
    EXPECT_TRUE(diskWithTables(1000).byBIOS);
    // 33554432 entries of 4 bytes are 128 MiB for each of the 20 parts, 2.5 GiB together, so the
    // disk is given up although its boot sector is the same.
    EXPECT_EQ(diskWithTables(32 << 20), BootLoaders());
}
