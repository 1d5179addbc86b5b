/*
 * Creates machine records, keeps their numbers within bounds and converts them to and from stored
 * form. A new record comes from forGuest(), is filled in by its caller and then passes
 * normalize(), which raises values that are too small. A record that was read passes
 * afterReading() instead, which only settles the boot mode and limits extremes. Both end in
 * boundNumbers(), so later sums in bytes can rely on its limits.
 */
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QSet>

// Writing loses the difference between the two modes; afterReading() restores it from the
// architecture and the guest.
QJsonValue Json::Coder<VMBootMode>::write(VMBootMode mode) {
    return Platform::rawValue(mode == VMBootMode::studioBIOS ? VMBootMode::directLinuxKernel : mode);
}

VMBootMode Json::Coder<VMBootMode>::read(const QJsonValue& json) {
    const auto mode = Platform::fromRawValue<VMBootMode>(json.toString());
    // studioBIOS is refused as well, since files never carry it: it arises only after reading.
    if (!mode || *mode == VMBootMode::studioBIOS)
        throw Error({}, Platform::translated("\"%1\" isn't a known value").arg(json.toString()));
    return *mode;
}

// The name, bundlePath and architecture keep their defaults here, so the caller has to set them
// where those don't fit.
VMMachineSpec VMMachineSpec::forGuest(VMGuestOS guestOS) {
    const auto& usual = facts(guestOS);
    VMMachineSpec spec;
    spec.id = QUuid::createUuid();
    spec.guestOS = guestOS;
    spec.bootMode = usualBootMode(guestOS);
    spec.distroLabel = usual.displayName;
    spec.cpuCount = usual.defaultCPUCount;
    spec.memoryGB = usual.defaultMemoryGB;
    spec.diskSizeGB = usual.defaultDiskSizeGB;
    spec.macAddress = generateLocalMACAddress();
    spec.createdAt = Platform::currentSecond();
    return spec;
}

void VMMachineSpec::normalize() {
    if (guestOS == VMGuestOS::macOS) architecture = VMArchitecture::arm64Native;
    if (distroLabel.isEmpty()) distroLabel = facts(guestOS).displayName;
    cpuCount = qMax(cpuCount, 1);
    memoryGB = qMax(memoryGB, 1);
    diskSizeGB = qMax(diskSizeGB, 4);
    displayWidth = qMax(displayWidth, 800);
    displayHeight = qMax(displayHeight, 600);
    maxAutoSnapshots = qMax(maxAutoSnapshots, 1);
    smartGuardIntervalMinutes = qMax(smartGuardIntervalMinutes, 0);
    smartGuardMaxSnapshots = qMax(smartGuardMaxSnapshots, 1);
    // Comes last because the limit for automatic growth depends on the disk size raised above.
    boundNumbers();
}

void VMMachineSpec::forgetUsedPassword() {
    // Without a seed image the password stays, as it is still needed to build one.
    if (cloudInit && cloudInitSeedISOPath) cloudInit->password.clear();
}

void VMMachineSpec::giveUpPendingImage() {
    if (pendingSetup) pendingSetup->diskImage = pendingSetup->downloadURL = QString(); // it may still be meant to boot
}

void VMMachineSpec::afterReading() {
    // Needs all three fields, so it can't be done while the boot mode alone is being read. A
    // Windows PC stored with directLinuxKernel becomes studioBIOS, while a Linux one keeps its
    // mode.
    if (bootMode == VMBootMode::directLinuxKernel && architecture == VMArchitecture::x86_64QEMU &&
        guestOS != VMGuestOS::linux)
        bootMode = VMBootMode::studioBIOS;
    boundNumbers();
}

void VMMachineSpec::boundNumbers() {
    // Far beyond any real machine, and small enough to be added up in bytes or milliseconds.
    constexpr qint64 mostGB = 1 << 18, mostPixels = 1 << 14, mostOfAKind = 1 << 14;
    // Limits size in both directions but lets zero and negative numbers through; memoryBytes() and
    // diskSizeBytes() apply their own minimum for that reason.
    const auto bound = [](qint64& number, qint64 most) { number = qBound(-most, number, most); };
    bound(cpuCount, mostOfAKind);
    bound(memoryGB, mostGB);
    bound(diskSizeGB, mostGB);
    bound(displayWidth, mostPixels);
    bound(displayHeight, mostPixels);
    bound(maxAutoSnapshots, mostOfAKind);
    bound(smartGuardIntervalMinutes, mostOfAKind);
    bound(smartGuardMaxSnapshots, mostOfAKind);
    for (VMExtraDisk& disk : extraDisks) bound(disk.sizeGB, mostGB);
    for (VMSnapshot& snapshot : snapshots) bound(snapshot.logicalDiskBytes, mostGB << 30);
    // Uses the disk size bounded above, so it must follow it. With a 64 GB disk, a limit of 9000
    // becomes 4096 and one of 10 becomes 64; a 5000 GB disk gets 5000, as the limit never falls
    // below the disk.
    maxAutoExpandDiskGB = qMax(qMin(maxAutoExpandDiskGB, 4096), diskSizeGB);
}

QJsonObject VMMachineSpec::hardware() const {
    Json::Detail::Writer<VMMachineSpec> writer{*this, {}};
    hardwareFields(writer);
    return writer.object;
}

void VMMachineSpec::setHardware(const QJsonObject& hardware) {
    // Works on a copy, so that if the reader throws halfway, this record stays as it was. Fields
    // outside the hardware keep their values.
    VMMachineSpec changed = *this;
    Json::Detail::Reader<VMMachineSpec> reader{changed, hardware};
    hardwareFields(reader);
    changed.afterReading();
    *this = changed;
}

VMBootMode VMMachineSpec::usualBootMode(VMGuestOS guestOS) {
    return guestOS == VMGuestOS::macOS ? VMBootMode::macOS : VMBootMode::efi;
}

QString VMMachineSpec::generateLocalMACAddress() {
    // The first byte, 52, marks a locally administered address for a single card, so it can't
    // clash with one assigned by a manufacturer. The other four bytes are random.
    QString address = QStringLiteral("52:54");
    for (int i = 0; i < 4; ++i)
        address += QStringLiteral(":%1").arg(QRandomGenerator::system()->bounded(256), 2, 16, QLatin1Char('0'));
    return address;
}

// Drops empty parts and repeats that differ only in case, keeping the first spelling and the
// order: "Work, work;;home" gives "Work" and "home".
QStringList VMMachineSpec::parseTags(const QString& text) {
    static const QRegularExpression separator(QStringLiteral("[,;]"));
    QStringList tags;
    QSet<QString> seen;
    for (const QString& part : text.split(separator)) {
        const QString tag = part.trimmed();
        const QString same = tag.toCaseFolded(); // never longer: Qt would need hours to lengthen megabytes
        if (tag.isEmpty() || seen.contains(same)) continue;
        seen.insert(same);
        tags.append(tag);
    }
    return tags;
}

QString VMMachineSpec::extraDiskPath(const VMExtraDisk& disk) const {
    return Platform::Files::child(extraDisksDirectory(), disk.filename);
}

QString VMMachineSpec::snapshotFilePath(const QString& filename) const {
    return Platform::Files::child(snapshotsDirectory(), filename);
}

quint64 VMMachineSpec::memoryBytes() const { return quint64(qMax(memoryGB, 1)) << 30; }
qint64 VMMachineSpec::diskSizeBytes() const { return qMax(diskSizeGB, 4) << 30; }

QString VMMachineSpec::diskBusName() const {
    // Comes first because a PC with a legacy BIOS uses IDE whatever its storageBus says. Below,
    // NVMe counts only on ARM64; a PC set to it is reported as VirtIO.
    if (hasLegacyBIOS()) return "IDE";
    if (lacksVirtIO()) return "SATA";
    return storageBus == VMStorageBusType::nvme && architecture == VMArchitecture::arm64Native ? "NVMe" : "VirtIO";
}

bool VMMachineSpec::hasHibernatedState() const { return Platform::hasFile(savedStatePath()); }
