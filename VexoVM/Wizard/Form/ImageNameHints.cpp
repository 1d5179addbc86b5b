#include "VexoVM/Wizard/Form/ImageNameHints.h"
#include "VexoVMCore/Disks/DiskAndAPFSSnapshotEngine.h"
#include <QFileInfo>

const QList<LinuxDistribution>& LinuxDistribution::all() {
    static const QList<LinuxDistribution> rows{{"Ubuntu", "ubuntu", {"ubuntu"}},
                                               {"Debian", "debian", {"debian"}},
                                               {"Fedora", "fedora", {"fedora"}},
                                               {"Kali Linux", "kali", {"kali"}},
                                               {"Alpine Linux", "root", {"alpine"}},
                                               {"Rocky Linux", "rocky", {"rocky"}},
                                               {"openSUSE", "opensuse", {"suse"}},
                                               {"NixOS", "nixos", {"nixos"}},
                                               {"Arch Linux", "arch", {"archlinux", "arch-linux"}}};
    return rows;
}

ImageNameHints ImageNameHints::of(const QString& path) {
    const QString name = QFileInfo(path).fileName().toLower();
    const auto mentions = [&](const QStringList& words) {
        return std::ranges::any_of(words, [&](const QString& word) { return name.contains(word); });
    };

    ImageNameHints hints;
    hints.isBootDisk = DiskAndAPFSSnapshotEngine::isExternalVirtualDiskFormat(path) ||
                       (name.endsWith(".img") && mentions({"cloudimg", "haos", "disk", "raw"}));
    hints.isCloudImage = hints.isBootDisk && mentions({"cloud", "-generic-"}) && !mentions({"nocloud", "nextcloud"});
    hints.needsLegacyBIOS = mentions({"freedos", "fd13", "win7"});

    const auto& distributions = LinuxDistribution::all();
    const auto distribution = std::ranges::find_if(distributions, mentions, &LinuxDistribution::words);
    if (distribution != distributions.end()) hints.distribution = *distribution;

    // Linux comes last: "arch" stands in every "aarch64".
    if (name.endsWith(".ipsw") || mentions({"macos"}))
        hints.guestOS = VMGuestOS::macOS;
    else if (mentions({"freebsd", "openbsd", "netbsd", "opnsense", "pfsense"}))
        hints.guestOS = VMGuestOS::bsd;
    else if (mentions({"android", "bliss", "lineage"}))
        hints.guestOS = VMGuestOS::android;
    else if (mentions({"haos", "home-assistant", "haiku", "freedos", "fd13"}))
        hints.guestOS = VMGuestOS::other;
    else if (mentions({"win11", "win10", "win7", "windows"}))
        hints.guestOS = VMGuestOS::windows;
    else if (hints.distribution || mentions({"arch"}))
        hints.guestOS = VMGuestOS::linux;

    if (mentions({"x86_64", "amd64", "x64", "i386", "i686"}))
        hints.architecture = VMArchitecture::x86_64QEMU;
    else if (mentions({"arm64", "aarch64"}))
        hints.architecture = VMArchitecture::arm64Native;
    return hints;
}
