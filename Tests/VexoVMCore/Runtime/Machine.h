#pragma once
#include "Tests/Support/TinyGuest.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QDir>
#include <gtest/gtest.h>

// A machine whose guest is the tiny one.
struct Machine {
    QTemporaryDir folder;
    VMMachineSpec spec = VMMachineSpec::forGuest(VMGuestOS::linux);

    explicit Machine(VMArchitecture architecture = VMArchitecture::arm64Native) {
        spec.architecture = architecture;
        spec.name = QStringLiteral("Tiny");
        spec.bundlePath = folder.path();
        (architecture == VMArchitecture::arm64Native ? TinyGuest::arm64() : TinyGuest::amd64()).install(spec);
        spec.diskSizeGB = 1;
        QFile disk(spec.diskImagePath());
        EXPECT_TRUE(disk.open(QFile::WriteOnly) && disk.write("the disk's first words") && disk.resize(8 << 20));
    }
    QStringList files() const {
        return QDir(folder.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    }
};
