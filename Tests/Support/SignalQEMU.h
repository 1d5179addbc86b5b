#pragma once
#include <QProcess>
#include <unistd.h>

// To the guests of this test program, and not to a QEMU that is only asked for its version. Stopped, one is as silent
// as a guest can make it.
inline bool signalQEMU(int signal) {
    const QString script = QStringLiteral("pkill -%1 -P %2 -f 'qemu-syste[m].*nodefaults'").arg(signal).arg(::getpid());
    return QProcess::execute(QStringLiteral("sh"), {QStringLiteral("-c"), script}) == 0;
}
