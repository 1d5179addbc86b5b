#include "Platform/Virtualization/QEMUPackages.h"
#include <QStandardPaths>
#include <sys/stat.h>
#include <unistd.h>

const char* Platform::QEMUPackages::bridgeHelper() {
    const char* const fedoras = "/usr/libexec/qemu-bridge-helper";
    return ::access(fedoras, F_OK) == 0 ? fedoras : "/usr/lib/qemu/qemu-bridge-helper";
}

QString Platform::QEMUPackages::allowBridges() {
    struct stat helper {};
    if (::geteuid() == 0 || ::stat(bridgeHelper(), &helper) != 0) return {};
    if (helper.st_uid == 0 && (helper.st_mode & S_ISUID)) return {};
    // Unlike chmod's, it outlasts the next update of QEMU.
    return QStringLiteral("sudo dpkg-statoverride --update --add root root 4755 ") + QLatin1StringView(bridgeHelper());
}

QString Platform::QEMUPackages::program(GuestArchitecture architecture) {
    const QString name = architecture == GuestArchitecture::aarch64 ? QStringLiteral("qemu-system-aarch64")
                                                                    : QStringLiteral("qemu-system-x86_64");
    const QString usual = QStandardPaths::findExecutable(name, {QStringLiteral("/usr/bin")});
    return usual.isEmpty() ? QStandardPaths::findExecutable(name) : usual;
}
