#pragma once
#include <QString>

// The engine that runs a machine.
enum class VMArchitecture { arm64Native, x86_64QEMU };

struct VMArchitectureFacts {
    QString labelEN, labelTR, shortBadge;
};
const VMArchitectureFacts& facts(VMArchitecture);
