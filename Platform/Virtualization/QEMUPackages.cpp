#include "Platform/Virtualization/QEMUPackages.h"
#include <QStandardPaths>

QString Platform::QEMUPackages::program(GuestArchitecture architecture) {
    const QString name = architecture == GuestArchitecture::aarch64 ? QStringLiteral("qemu-system-aarch64")
                                                                    : QStringLiteral("qemu-system-x86_64");
    const QString usual = QStandardPaths::findExecutable(name, {QStringLiteral("/usr/bin")});
    return usual.isEmpty() ? QStandardPaths::findExecutable(name) : usual;
}
