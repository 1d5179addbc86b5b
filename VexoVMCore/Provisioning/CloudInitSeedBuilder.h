#pragma once
#include "VexoVMCore/Machines/VMCloudInitConfig.h"

struct VMMachineSpec;

// The disc "cidata", from which cloud-init sets a Linux guest up. Blocks, and throws Platform::Error.
namespace CloudInitSeedBuilder {

inline constexpr QLatin1StringView fileName("cidata-seed.iso"); // in the machine's bundle

QString discoverHostDefaultSSHPublicKey(); // empty when the user has none

// What a machine is set up with unless the user says otherwise.
VMCloudInitConfig firstBootConfig(const VMMachineSpec& machine, const QString& password, const QString& sshPublicKey);

void check(const VMCloudInitConfig& config);          // throws for options that leave the guest without a login
QByteArray userData(const VMCloudInitConfig& config); // with a hash in place of the password
// The guest applies each disc that is built, once.
QString buildSeedISO(const QUuid& machineID, const VMCloudInitConfig& config, const QString& outputPath);

} // namespace CloudInitSeedBuilder
