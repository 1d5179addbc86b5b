#pragma once
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/HostPowerTelemetry.h"

struct VMMachineSpec;
namespace VMBundleArchive {
struct Imported;
}

class VMProVaultError : public Platform::Error {
public:
    enum class Kind {
        ioFailure,
        emptyPassword,
        invalidEncryptedArchive,
        wrongPasswordOrCorrupted,
        keyDerivationFailed
    };
    explicit VMProVaultError(Kind kind, const QString& message = {});
    Kind kind;
};

// Machines in password-protected files (.vexovm.enc), and small services of the host beside them.
namespace VMSecurityVaultEngine {

// A vault file's bytes around a portable archive's.
QByteArray encryptData(const QByteArray& plain, const QString& password);
QByteArray decryptData(const QByteArray& vault, const QString& password);

constexpr qint64 largestVault = qint64(64) << 30; // AES-GCM seals no more
QString tooLargeForVault();

// Both can take long: call them by Platform::inBackground(). Nothing of the machine is written in the clear on the way.
void exportEncryptedBundle(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& destination,
                           const QString& password, const VMDiskWork& work = {});
VMBundleArchive::Imported importEncryptedBundle(const QString& vault, const QString& storageRoot,
                                                const QString& password, const VMDiskWork& work = {});

// Keeps a bundle out of the host's backups, by the tag that backup programs know. Returns what holds afterwards.
bool applyTimeMachineExclusion(const QString& bundlePath, bool excluded);
bool isExcludedFromTimeMachine(const QString& bundlePath);

// The text of a .rdp file.
struct RemoteDesktop {
    QString host;
    quint16 port = 3389;
    QString username;
    qint64 displayWidth = 1920, displayHeight = 1200;
};
QString buildWindowsRDPFileContent(const RemoteDesktop& desktop);

HostPowerTelemetry sampleHostPowerTelemetry(const QString& powerSupplies = QStringLiteral("/sys/class/power_supply"));

} // namespace VMSecurityVaultEngine
