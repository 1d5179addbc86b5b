/*
 * Checks Secure Boot from the variable store up to a running guest. The first tests work on the
 * store's file alone: they enroll, disable, add a boot entry and fill the log by hand. The last
 * one starts a machine from a disk with signed loaders and asks the guest's kernel over a
 * GuestConsole. Tests of SecureBootOf run once for each architecture.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/SecureBoot.h"
#include "Platform/Virtualization/VirtualMachine.h"
#include "Tests/Platform/Virtualization/GuestConsole.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/TinyGuest.h"
#include <QtEndian>

using namespace Platform;
using namespace Qt::StringLiterals;

class SecureBootOf : public testing::TestWithParam<GuestArchitecture> {};
INSTANTIATE_TEST_SUITE_P(Firmware, SecureBootOf,
                         testing::Values(GuestArchitecture::aarch64, GuestArchitecture::x86_64));

// Returns the bytes of a fresh store, as its folder is removed on return.
static QByteArray enrolled(GuestArchitecture architecture) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"variables"_s);
    SecureBoot::enroll(path, architecture);
    return Files::read(path);
}

static bool isEnabled(const QByteArray& store) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"variables"_s);
    Files::replace(path, store);
    return SecureBoot::isEnabled(path);
}

TEST_P(SecureBootOf, ChangesNothingElseOfTheFirmware) {
    const QTemporaryDir folder;
    const QString store = folder.filePath(u"variables"_s);
    const auto contents = [&] {
        QFile file(store);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    };
    // Turning it off where there is no store mustn't create one.
    SecureBoot::disable(store);
    EXPECT_FALSE(SecureBoot::isEnabled(store) || QFile::exists(store));

    SecureBoot::enroll(store, GetParam());
    EXPECT_TRUE(SecureBoot::isEnabled(store));
    EXPECT_EQ(contents().size(), GetParam() == GuestArchitecture::aarch64 ? 64 << 20 : 528 << 10);

    // The entry's name in UTF-16. The length is given because the zeros would end the string
    // early.
    const QByteArray own("o\0w\0n\0", 6);
    SecureBoot::addBootEntry(store, u"own"_s, GetParam());
    ASSERT_TRUE(contents().contains(own));
    SecureBoot::disable(store);
    EXPECT_FALSE(SecureBoot::isEnabled(store));
    EXPECT_TRUE(contents().contains(own));
    // Enrolling again has to work on the store that is there: a new one would lose the boot entry.
    SecureBoot::enroll(store, GetParam());
    EXPECT_TRUE(SecureBoot::isEnabled(store));
    EXPECT_TRUE(contents().contains(own));
}

// Else the machine would start without it the next time.
TEST(SecureBoot, IsStillOnOnceAGuestHasFilledItsStore) {
    QByteArray store = enrolled(GuestArchitecture::x86_64);
    const auto number = [&](qsizetype at) { return qFromLittleEndian<quint32>(store.data() + at); };
    // Byte 48 holds the length of the header before the log, and the log's own size stands 16
    // bytes into it.
    const qsizetype log = quint8(store[48]), end = log + number(log + 16);
    // The variables start after the log's 28 bytes of header. Each has a header of 60 bytes, with
    // the sizes of its name and its data at 36 and 40, and is padded to a multiple of 4. The loop
    // stops behind the last one.
    qsizetype at = log + 28;
    while (store.mid(at, 2) == "\xaa\x55") at += (60 + number(at + 36) + number(at + 40) + 3) & ~3;
    int count = 0;
    for (; at + 68 <= end; at += 68, ++count) { // the smallest: a name of one letter, and one byte
        // 60 bytes of header, 4 for the letter and its closing zero and 1 of data make 65, which
        // is padded to 68.
        QByteArray variable = QByteArray::fromHex("aa553f0007000000").leftJustified(68, 0);
        variable[36] = 4;
        variable[40] = 1;
        // A different letter each time, so that no variable stands for a newer version of another.
        qToLittleEndian(quint16(count + 0x100), variable.data() + 60);
        store.replace(at, 68, variable);
    }
    // Makes sure that the log was really walked and filled, as the check below would also pass on
    // an untouched store.
    ASSERT_GT(count, 3000);
    EXPECT_TRUE(isEnabled(store));
}

// By Debian's signed loaders, which also start without it: the guest's kernel knows what the firmware insisted on. They
// lie where Debian installs them, and no firmware looks by itself.
TEST_P(SecureBootOf, IsWhatTheGuestStartsUnder) {
    const QTemporaryDir folder;
    const bool isPC = GetParam() == GuestArchitecture::x86_64;
    const TinyGuest& guest = isPC ? TinyGuest::amd64() : TinyGuest::arm64();
    const QString disk = folder.filePath(u"disk"_s);
    // After the script come $0, the disk as $1, the kernel as $2, the initial RAM disk as $3 and
    // the kernel's command line as $4. The loaders are taken from the kernel's folder, whose name
    // is the architecture. ${name/bootnet/shim} turns bootnetx64.efi into shimx64.efi, the file
    // that the boot entry below names; FAT ignores the case.
    const CommandResult made =
        runCommand(u"bash"_s, {u"-c"_s, uR"sh(
        set -e; loaders=$(dirname "$2"); architecture=$(basename "$loaders")
        prefix=debian-installer/$architecture/grub
        printf 'linux /linux %s\ninitrd /initrd\nboot\n' "$4" >"$1.cfg"
        truncate -s 200M "$1"; mformat -i "$1" -F ::
        mmd -i "$1" ::EFI ::EFI/debian ::debian-installer ::"${prefix%/*}" ::"$prefix"
        mcopy -i "$1" "$2" ::linux; mcopy -i "$1" "$3" ::initrd; mcopy -i "$1" "$1.cfg" ::"$prefix/grub.cfg"
        for loader in "$loaders"/*.efi; do
            name=${loader##*/}; mcopy -i "$1" "$loader" ::EFI/debian/"${name/bootnet/shim}"
        done)sh"_s,
                               u"bash"_s, disk, guest.kernel, guest.initialRAMDisk,
                               isPC ? u"console=ttyS0 rdinit=/tiny-guest"_s : guest.commandLine});
    ASSERT_TRUE(made.ok) << made.error.toStdString();

    // Declared before the machine, so its pipes stay open until the machine is gone.
    GuestConsole console;
    MachineConfiguration configuration;
    configuration.architecture = GetParam();
    configuration.identifier = QUuid::createUuid();
    configuration.memory = 512 << 20;
    configuration.firmwareVariables = folder.filePath(u"variables"_s);
    configuration.disks = {{.source = disk}};
    configuration.serialConsole = console.line();
    // The store has to be complete before the start: without the entry the firmware wouldn't find
    // a loader in this folder.
    SecureBoot::enroll(configuration.firmwareVariables, GetParam());
    SecureBoot::addBootEntry(configuration.firmwareVariables,
                             isPC ? uR"(\EFI\DEBIAN\SHIMX64.EFI)"_s : uR"(\EFI\DEBIAN\SHIMAA64.EFI)"_s, GetParam());
    configuration.secureBoot = true;
    VirtualMachine machine(configuration);
    ASSERT_EQ(failureOf(machine.start()).toStdString(), "");
    // A command typed before the guest is ready might be lost.
    ASSERT_TRUE(console.shows("Ready at"));
    EXPECT_EQ(console.run("dmesg | grep -o 'Secure boot .*'"), "Secure boot enabled");
}
