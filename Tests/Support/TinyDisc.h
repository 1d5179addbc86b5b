#pragma once
#include "Tests/Support/TinyGuest.h"
#include <QTemporaryDir>

// An installer's disc for x86-64 machines: it boots the tiny guest by BIOS or UEFI, with its shell on the first serial
// port.
inline QString tinyDisc() {
    static const QTemporaryDir folder;
    static const QString disc = [] {
        const TinyGuest& guest = TinyGuest::amd64();
        const QString path = folder.filePath(QStringLiteral("tiny, disc.iso"));
        QProcess shell;
        shell.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        shell.start(QStringLiteral("bash"),
                    {QStringLiteral("-c"), QStringLiteral(R"sh(
            set -e; folder=$(mktemp -d "$3.XXXXXX"); trap 'rm -rf "$folder"' EXIT
            mkdir -p "$folder/boot/grub"; cp "$1" "$folder/boot/linux"; cp "$2" "$folder/boot/initrd"
            cat >"$folder/boot/grub/grub.cfg" <<END
linux /boot/linux console=tty0 console=ttyS0 rdinit=/tiny-guest $4
initrd /boot/initrd
boot
END
            grub-mkrescue -o "$3" "$folder" 2>/dev/null)sh"),
                     QStringLiteral("bash"), guest.kernel, guest.initialRAMDisk, path, quickStart});
        if (!shell.waitForFinished(-1) || shell.exitCode() != 0) qFatal("no disc of the tiny guest");
        return path;
    }();
    return disc;
}
