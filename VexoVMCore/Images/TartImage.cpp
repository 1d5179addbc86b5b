/*
 * Turns the manifest of a Tart image into a plan for a disk and a machine. The constructor sorts
 * the layers by media type and lays the disk's pieces end to end, and machineFrom() reads the
 * configuration's bytes, which the caller has to supply, and fills a VMMachineSpec. It needs the
 * disk size that the constructor added up. What can't run here is refused with an OCIError that
 * names the image.
 */
#include "VexoVMCore/Images/TartImage.h"
#include "Platform/Foundation/Json.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace Qt::StringLiterals;

namespace {

constexpr qint64 largestTartDisk = 4096ll << 30;

struct TartConfiguration {
    QString os = u"darwin"_s, arch = u"arm64"_s; // early images name neither
    QString diskFormat = u"raw"_s;
    qint64 cpuCount = 1, memorySize = 0;

    static void fields(auto& f) {
        f.field("os", &TartConfiguration::os);
        f.field("arch", &TartConfiguration::arch);
        f.field("diskFormat", &TartConfiguration::diskFormat);
        f.required("cpuCount", &TartConfiguration::cpuCount);
        f.required("memorySize", &TartConfiguration::memorySize);
    }
};

bool isTartLayer(const OCILayerDescriptor& layer, QLatin1StringView kind) {
    return layer.mediaType == u"application/vnd.cirruslabs.tart."_s + kind;
}

OCIError cannotPull(const OCIImageReference& image, const QString& reason) {
    return OCIError(vexoText("Can't pull {0}: {1}.", "{0} çekilemiyor: {1}.", {image.canonicalString(), reason}));
}

// Rounds up: 1 byte and 2^30 bytes give 1, 2^30 + 1 gives 2. Subtracting first avoids an overflow
// near the largest number.
qint64 wholeGibibytes(qint64 bytes) { return (bytes - 1) / (1 << 30) + 1; }

} // namespace

TartImage::TartImage(const OCIManifestSummary& manifest) : reference(manifest.reference) {
    // The firmware's variables that come along are another firmware's: the machine gets a fresh store.
    for (const OCILayerDescriptor& layer : manifest.layers) {
        // If there are several, the last one counts.
        if (isTartLayer(layer, "config.v1"_L1)) configuration = layer;
        if (isTartLayer(layer, "disk.v1"_L1))
            throw cannotPull(reference,
                             vexoText("its disk is in the old format disk.v1", "diski eski disk.v1 biçiminde"));
        // Layers of other kinds are skipped without an error.
        if (!isTartLayer(layer, "disk.v2"_L1)) continue;
        // A missing annotation reads as an empty text and so as 0, which the next check refuses.
        const qint64 size = layer.annotations[u"org.cirruslabs.tart.uncompressed-size"_s].toLongLong();
        const QString digest = layer.annotations[u"org.cirruslabs.tart.uncompressed-content-digest"_s];
        if (size <= 0 || digest.isEmpty())
            throw cannotPull(reference, vexoText("a disk layer doesn't say what it holds",
                                                 "bir disk katmanı içeriğini belirtmiyor"));
        // Written as a subtraction because `diskBytes + size` could overflow with a huge
        // annotation. diskBytes never exceeds the limit, so the difference isn't negative.
        if (size > largestTartDisk - diskBytes)
            throw cannotPull(reference, vexoText("its disk is larger than 4096 GB", "diski 4096 GB'tan büyük"));
        // The order in the manifest is the order on the disk: two layers of 536870912 bytes start
        // at 0 and at 536870912, and diskBytes ends at 1073741824.
        diskLayers.append({layer, diskBytes, size, digest});
        diskBytes += size;
        compressedBytes += layer.size;
    }
    if (configuration.digest.isEmpty() || diskLayers.isEmpty())
        throw cannotPull(reference, vexoText("it isn't a Tart virtual machine (a container image can't be booted)",
                                             "bu bir Tart sanal makinesi değil (kapsayıcı imajı önyüklenemez)"));
}

VMMachineSpec TartImage::machineFrom(const QByteArray& bytes) const {
    TartConfiguration machine;
    try {
        machine = Json::read<TartConfiguration>(bytes);
    } catch (const Json::Error& error) {
        throw cannotPull(reference, vexoText("its configuration can't be read (", "yapılandırması okunamıyor (") +
                                        error.text() + ')');
    }
    // "darwin" is also the default, so a configuration that names no system is refused here.
    if (machine.os == "darwin"_L1)
        throw cannotPull(reference, vexoText("it holds macOS, which doesn't run on this host",
                                             "bu bilgisayarda çalışmayan macOS içeriyor"));
    if (machine.os != "linux"_L1)
        throw cannotPull(reference, vexoText("its system '{0}' is unknown", "'{0}' sistemi bilinmiyor", {machine.os}));
    if (machine.arch != "arm64"_L1 && machine.arch != "amd64"_L1)
        throw cannotPull(reference,
                         vexoText("its architecture '{0}' is unknown", "'{0}' mimarisi bilinmiyor", {machine.arch}));
    if (machine.diskFormat != "raw"_L1)
        throw cannotPull(reference, vexoText("its disk is in the format '{0}', not raw",
                                             "diski raw yerine '{0}' biçiminde", {machine.diskFormat}));

    VMMachineSpec wanted = VMMachineSpec::forGuest(VMGuestOS::linux);
    // The last part of the repository, with the tag unless it is the default: "org/debian" tagged
    // "small" becomes "debian small".
    wanted.name = reference.repository.section(u'/', -1);
    if (reference.tag != "latest"_L1) wanted.name += u' ' + reference.tag;
    wanted.architecture = machine.arch == "arm64"_L1 ? VMArchitecture::arm64Native : VMArchitecture::x86_64QEMU;
    wanted.bootMode = VMBootMode::efi;
    wanted.cpuCount = machine.cpuCount;
    // A size of zero or less becomes 1 GB, and 4294967296 bytes become 4.
    wanted.memoryGB = wholeGibibytes(qMax(machine.memorySize, 1ll));
    // Rounded up, so that the last layer still fits on the disk.
    wanted.diskSizeGB = wholeGibibytes(diskBytes);
    wanted.sshUsername = u"admin"_s;
    wanted.notes = reference.canonicalString();
    return wanted;
}
