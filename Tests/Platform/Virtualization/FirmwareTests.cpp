/*
 * Checks which firmware is chosen for a virtual machine when several are described in JSON files.
 * The test first notes what is chosen without its own descriptions, then adds some to the user's
 * configuration folder and looks at the choice by format, Secure Boot, architecture and size of
 * the variables. The order matters, as later steps compare with what was noted or made before.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/Firmware.h"
#include <QStandardPaths>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace Platform;
using namespace Qt::StringLiterals;

// Another distribution's firmware, described beside this one's.
TEST(Firmware, IsChosenByWhatDescribesIt) {
    const QTemporaryDir folder;
    const QString user = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + u"/qemu/firmware/"_s;
    Files::makeFolder(user);
    // Writes a code file, a variables file of the given size and the JSON that ties them together,
    // and returns the path expected when this firmware is chosen.
    const auto describe = [&](const QString& name, const QString& format, const QString& features, qsizetype size) {
        const QString code = folder.filePath(name + u".code"_s), variables = folder.filePath(name + u".vars"_s);
        Files::replace(code, "code");
        Files::replace(variables, QByteArray(size, 'v'));
        const QString text = uR"({"interface-types": ["uefi"], "mapping": {"device": "flash",
                 "executable": {"filename": "%1", "format": "%3"}, "nvram-template": {"filename": "%2", "format": "%3"}},
                 "targets": [{"architecture": "x86_64", "machines": ["pc-i440fx-*", "pc-q35-*"]}], "features": [%4]})"_s;
        Files::replace(user + name + u".json"_s, text.arg(code, variables, format, features).toUtf8());
        return code;
    };
    const auto chosen = [](bool secureBoot, const QString& variables) {
        return Firmware::code(GuestArchitecture::x86_64, secureBoot, variables);
    };
    const QString old = folder.filePath(u"old"_s), fresh = folder.filePath(u"fresh"_s);
    // Made before the descriptions below exist, so its size is that of the usual firmware's
    // variables, which ties it to that firmware later.
    Firmware::makeVariables(old, GuestArchitecture::x86_64);
    const QString usual = chosen(false, old), arm = Firmware::code(GuestArchitecture::aarch64, false, {});

    // It comes first by name but is qcow2, so the choice falls on the raw one after it.
    describe(u"00-compressed"_s, u"qcow2"_s, {}, 1000);
    const QString small = describe(u"01-small"_s, u"raw"_s, {}, 1000);
    const QString secure = describe(u"02-secure"_s, u"raw"_s, uR"("secure-boot", "requires-smm")"_s, 1000);
    EXPECT_EQ(chosen(false, fresh), small);
    EXPECT_EQ(chosen(true, fresh), secure);
    EXPECT_EQ(Firmware::code(GuestArchitecture::aarch64, false, {}), arm);
    EXPECT_EQ(chosen(false, old), usual) << "the machine has variables of another size";
    Firmware::makeVariables(fresh, GuestArchitecture::x86_64);
    EXPECT_EQ(QFileInfo(fresh).size(), 1000);

    // An empty file hides the distribution's.
    ASSERT_TRUE(Firmware::hasSignatures());
    for (const QFileInfo& file : QDir(u"/usr/share/qemu/firmware"_s).entryInfoList({u"*enrolled*"_s}))
        Files::replace(user + file.fileName(), {});
    EXPECT_FALSE(Firmware::hasSignatures());
    EXPECT_THROW(Firmware::signedVariables(GuestArchitecture::x86_64, old), Error);
    // Left behind, the descriptions would go on deciding which firmware is chosen.
    QDir(user).removeRecursively();
}
