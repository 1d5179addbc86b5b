#pragma once
#include "Platform/Foundation/Files.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include <QDir>
#include <gtest/gtest.h>

namespace Engine = DiskAndAPFSSnapshotEngine;
using Use = VMMachineClaim::Use;
constexpr qint64 GiB = 1ll << 30;

// A storage folder with one machine in it. Its disk holds data at both ends and a hole between.
struct Machine {
    static constexpr qint64 MiB = 1 << 20;

    Machine() {
        VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
        request.name = QStringLiteral("Dev");
        request.diskSizeGB = 4;
        spec = VMManagerService::createMachine(request, root(),
                                               {.maxAllowedCPUCount = 8, .maxAllowedMemoryBytes = 8ull << 30});
        wasStored();
        write(spec.diskImagePath(), 0, QByteArray(MiB, 'a'));
        write(spec.diskImagePath(), 3000 * MiB, QByteArray(MiB, 'z'));
    }

    // As if the inventory named all that the machine has.
    void wasStored() const {
        QStringList files{spec.bundlePath};
        for (const auto& disk : spec.extraDisks) files += spec.extraDiskPath(disk);
        for (const auto& snapshot : spec.snapshots) files += Engine::snapshotFiles(snapshot, spec);
        Unrecorded::forget(files);
    }

    QString root() const { return folder.filePath(QStringLiteral("VMs")); }
    VMMachineClaim claim(Use use = Use::snapshot) const { return VMMachineClaim::take(spec.bundlePath, use); }

    // The name of what an earlier run of this studio, or of another computer's, was making.
    static QString unfinished(bool isOurs = true) {
        const QString now = Unrecorded::unfinishedName();
        return (isOurs ? now.left(20) : QStringLiteral(".unfinished-89abcdef")) + QStringLiteral("0123abcd77-AbCdEf");
    }

    // Its beginning, which names the QEMU that wrote it.
    static QByteArray savedMemory(const QByteArray& qemu = "7.2.22") {
        return "machine memory 1\n{\"hardware\":[],\"diskSizes\":[],\"qemu\":\"" + qemu + "\"}\n";
    }

    static void write(const QString& path, qint64 position, const QByteArray& bytes) {
        Platform::Files::makeFolder(QFileInfo(path).path());
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(position) && file.write(bytes) == bytes.size());
    }
    static QByteArray read(const QString& path, qint64 position, qint64 size) {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::ReadOnly) && file.seek(position)) << qPrintable(path);
        return file.read(size);
    }
    // Every file below a folder, and what it holds: equal listings are equal trees.
    static QMap<QString, QByteArray> contents(const QString& path) {
        QMap<QString, QByteArray> found;
        QDirIterator entries(path, QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                             QDirIterator::Subdirectories);
        while (entries.hasNext()) {
            const QFileInfo entry(entries.next());
            QCryptographicHash hash(QCryptographicHash::Sha256);
            QFile file(entry.filePath());
            if (entry.isFile() && file.open(QIODevice::ReadOnly)) {
                hash.addData(QByteArray::number(file.size()));
                // The holes are long: only what holds something counts.
                for (qint64 at = 0; at < file.size();) {
                    const qint64 data = ::lseek(file.handle(), at, SEEK_DATA);
                    if (data < 0) break;
                    const qint64 end = ::lseek(file.handle(), data, SEEK_HOLE);
                    file.seek(data);
                    for (at = data; at < end; at += 65536) {
                        const QByteArray bytes = file.read(qMin<qint64>(65536, end - at));
                        if (bytes.count('\0') < bytes.size()) hash.addData(QByteArray::number(at) + bytes);
                    }
                    at = end;
                }
            }
            found.insert(QDir(path).relativeFilePath(entry.filePath()), entry.isFile() ? hash.result() : QByteArray());
        }
        return found;
    }

    QTemporaryDir folder;
    VMMachineSpec spec;
};
