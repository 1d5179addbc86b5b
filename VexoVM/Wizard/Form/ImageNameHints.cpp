/*
 * Guesses from a file name alone which machine an image is for. The name is put in lower case and
 * searched for words: first for the kind of image, then for its system in the table of known
 * systems, then for its processor. What no word tells stays unset, so the form can keep its own
 * value there.
 */
#include "VexoVM/Wizard/Form/ImageNameHints.h"
#include "VexoVMCore/Disks/DiskImport.h"
#include <QFileInfo>

// The first row whose word a name holds decides.
const QList<KnownSystem>& KnownSystem::all() {
    using enum VMGuestOS;
    // The words must be in lower case, like the name they are sought in. Narrow rows stand before
    // wide ones: "windows11.iso" also holds "windows", and would be plain "Windows" if that row
    // came first.
    static const QList<KnownSystem> rows{
        {bsd, "FreeBSD", "freebsd", {"freebsd"}},
        {bsd, "OpenBSD", "root", {"openbsd"}},
        {bsd, "NetBSD", "root", {"netbsd"}},
        {bsd, "OPNsense", "root", {"opnsense"}},
        {bsd, "pfSense", "admin", {"pfsense"}},
        {android, "Bliss OS", "root", {"bliss"}},
        {android, "LineageOS", "root", {"lineage"}},
        {android, "Android", "root", {"android"}},
        {other, "Home Assistant OS", "root", {"haos", "home-assistant"}},
        {other, "Haiku", "user", {"haiku"}},
        {other, "FreeDOS", "root", {"freedos", "fd13"}},
        {windows, "Windows 11", "Administrator", {"win11", "windows11", "windows_11", "windows 11"}},
        {windows, "Windows 10", "Administrator", {"win10", "windows10", "windows_10", "windows 10"}},
        {windows, "Windows 7", "Administrator", {"win7", "windows7", "windows_7", "windows 7"}},
        {windows, "Windows", "Administrator", {"windows", "64fre"}},
        {linux, "Ubuntu", "ubuntu", {"ubuntu", "jammy", "noble"}},
        {linux, "Debian", "debian", {"debian"}},
        {linux, "Fedora", "fedora", {"fedora"}},
        {linux, "Kali Linux", "kali", {"kali"}},
        {linux, "Alpine Linux", "root", {"alpine"}},
        {linux, "Rocky Linux", "rocky", {"rocky"}},
        {linux, "AlmaLinux", "almalinux", {"almalinux"}},
        {linux, "CentOS", "centos", {"centos"}},
        {linux, "Linux Mint", "mint", {"linuxmint"}},
        {linux, "Manjaro", "manjaro", {"manjaro"}},
        {linux, "openSUSE", "opensuse", {"suse"}},
        {linux, "NixOS", "nixos", {"nixos"}},
        {linux, "Arch Linux", "arch", {"archlinux", "arch-linux"}}};
    return rows;
}

ImageNameHints ImageNameHints::of(const QString& path) {
    const QString name = QFileInfo(path).fileName().toLower();
    const auto mentions = [&](const QStringList& words) {
        return std::ranges::any_of(words, [&](const QString& word) { return name.contains(word); });
    };

    ImageNameHints hints;
    // The ending .img is used for installers as well as disks, so it needs a second word to count
    // as a disk.
    hints.isBootDisk = DiskAndAPFSSnapshotEngine::isExternalVirtualDiskFormat(path) ||
                       (name.endsWith(".img") && mentions({"cloudimg", "haos", "disk", "raw"}));
    hints.needsLegacyBIOS = mentions({"freedos", "fd13", "win7", "windows7", "windows_7", "windows 7"});

    const auto& systems = KnownSystem::all();
    const auto system = std::ranges::find_if(systems, mentions, &KnownSystem::words);
    if (name.endsWith(".ipsw") || (!hints.isBootDisk && mentions({"macos"}))) { // a disk may just come from there
        hints.guestOS = VMGuestOS::macOS;
    } else if (system != systems.end()) {
        hints.guestOS = system->guestOS;
        hints.system = *system;
    } else if (mentions({"arch"})) { // which also stands in every "aarch64"
        hints.guestOS = VMGuestOS::linux;
    }

    // "nocloud" and "nextcloud" contain "cloud" and have to be ruled out. So
    // "debian-12-generic-amd64" is a cloud image and "debian-12-nocloud-amd64" is not.
    const bool isCloudImage = mentions({"cloud", "-generic-"}) && !mentions({"nocloud", "nextcloud"});
    // For a disk the cloud words decide, for an installer only whether it is Windows 11.
    hints.needsSeed = hints.isBootDisk ? isCloudImage : hints.system && hints.system->name == "Windows 11";

    if (mentions({"x86_64", "amd64", "x64", "i386", "i686"}))
        hints.architecture = VMArchitecture::x86_64QEMU;
    else if (mentions({"arm64", "aarch64"}))
        hints.architecture = VMArchitecture::arm64Native;
    return hints;
}
