#pragma once
#include "Tests/Support/TinyGuest.h"
#include <QTemporaryDir>

// An installer's disc for x86-64 machines: it boots the tiny guest by BIOS, with its shell on the first serial port.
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
            cp "$1" "$folder/linux"; cp "$2" "$folder/initrd"
            cp /usr/lib/ISOLINUX/isolinux.bin /usr/lib/syslinux/modules/bios/ldlinux.c32 "$folder"
            echo "default linux initrd=initrd console=tty0 console=ttyS0 rdinit=/tiny-guest $4" >"$folder/isolinux.cfg"
            genisoimage -quiet -o "$3" -b isolinux.bin -c boot.cat -no-emul-boot -boot-load-size 4 -boot-info-table \
                "$folder")sh"),
                     QStringLiteral("bash"), guest.kernel, guest.initialRAMDisk, path, quickStart});
        if (!shell.waitForFinished(-1) || shell.exitCode() != 0) qFatal("no disc of the tiny guest");
        return path;
    }();
    return disc;
}
