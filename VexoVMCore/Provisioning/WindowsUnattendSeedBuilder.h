#pragma once
#include "VexoVMCore/Provisioning/VMWindowsUnattendConfig.h"

struct VMMachineSpec;

// The disc "OEMDRV", on which Windows Setup finds its answers. Blocks, and throws Platform::Error.
namespace WindowsUnattendSeedBuilder {

inline constexpr QLatin1StringView fileName("unattend-win11.iso"); // in the machine's bundle

// The preset, with the machine's first user.
VMWindowsUnattendConfig firstBootConfig(const VMMachineSpec& machine, VMWindowsUnattendConfig preset,
                                        const QString& password, const QString& sshPublicKey);

void check(const VMWindowsUnattendConfig& config); // throws for names that Setup would stop at
// For x86-64 and ARM64 alike. It says nothing of disks: Setup asks where to install, and never wipes one by itself.
QByteArray answerFile(const VMWindowsUnattendConfig& config);
QString buildUnattendISO(const VMWindowsUnattendConfig& config, const QString& outputPath);

} // namespace WindowsUnattendSeedBuilder
