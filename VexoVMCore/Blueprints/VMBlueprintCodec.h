#pragma once
#include "VexoVMCore/Machines/VMMachineSpec.h"

// A stack of machines as a YAML text:
//
//   stack: Lab
//   stagger_seconds: 2
//   vms:
//     - {name: web, os: linux, arch: x86_64, cpu: 2, memory_gb: 4, disk_gb: 32, ports: ["2222:22"]}
namespace VMBlueprintCodec {

inline constexpr qint64 largestFile = 1 << 20;
inline constexpr int mostMachines = 500;

struct BlueprintDocument {
    QString stackName = QStringLiteral("Imported Stack");
    qint64 staggerSeconds = 2;
    QList<VMMachineSpec> vms; // what the text leaves out is as usual for such a guest
    QStringList unknownKeys;  // each once, and not hundreds of them
};

// A machine without a word about its processor gets the host's own. Throws Platform::Error, with the line, for what
// isn't YAML and for a value that can't be meant, such as a memory of "16GB".
BlueprintDocument decodeYAML(const QByteArray& text, VMArchitecture ownArchitecture);
QByteArray encodeYAML(const QString& stackName, qint64 staggerSeconds, const QList<VMMachineSpec>& machines);

} // namespace VMBlueprintCodec
