#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Machines/VMHostFit.h"

// A direct address stands only where it outlives point releases; the official page does for the others.
static QList<VMTemplateItem> catalogRows() {
    QList<VMTemplateItem> rows;
    const auto add = [&](const VMTemplateItem& item) { rows += item; };
    const auto addWithTwin = [&](VMTemplateItem item, const QString& x86ID, const QString& x86Name,
                                 const std::optional<QString>& x86Address = {}) {
        add(item);
        item.id = x86ID;
        item.name = x86Name;
        item.architecture = VMArchitecture::x86_64QEMU;
        item.directISOURL = x86Address;
        item.supportsRosetta = false;
        add(item);
    };

    add({.id = "macos-latest-arm64",
         .name = "macOS (Latest IPSW)",
         .guestOS = VMGuestOS::macOS,
         .architecture = VMArchitecture::arm64Native,
         .subtitleEN = "Installed from a restore image.",
         .subtitleTR = "Bir geri yükleme imajından kurulur.",
         .recommendedCPU = 4,
         .recommendedRAMGB = 8,
         .recommendedDiskGB = 80,
         .defaultSSHUser = "admin",
         .officialDownloadURL = "https://support.apple.com/macos",
         .badgeText = "IPSW"});
    addWithTwin({.id = "ubuntu-2404-arm64",
                 .name = "Ubuntu 24.04 LTS Server ARM64",
                 .guestOS = VMGuestOS::linux,
                 .architecture = VMArchitecture::arm64Native,
                 .subtitleEN = "Cloud image, ready to boot. No login without the Cloud-Init ISO.",
                 .subtitleTR = "Açılmaya hazır bulut imajı. Cloud-Init ISO olmadan giriş yapılamaz.",
                 .recommendedCPU = 4,
                 .recommendedRAMGB = 4,
                 .recommendedDiskGB = 32,
                 .defaultSSHUser = "ubuntu",
                 .officialDownloadURL = "https://ubuntu.com/download/server",
                 .directISOURL =
                     "https://cloud-images.ubuntu.com/releases/noble/release/ubuntu-24.04-server-cloudimg-arm64.img",
                 .supportsRosetta = true,
                 .supportsCloudInit = true,
                 .badgeText = "LTS"},
                "ubuntu-2404-amd64", "Ubuntu 24.04 LTS Server (x86_64)",
                "https://cloud-images.ubuntu.com/releases/noble/release/ubuntu-24.04-server-cloudimg-amd64.img");
    addWithTwin({.id = "debian-13-arm64",
                 .name = "Debian 13 ARM64",
                 .guestOS = VMGuestOS::linux,
                 .architecture = VMArchitecture::arm64Native,
                 .subtitleEN = "Lean, stable cloud image. No login without the Cloud-Init ISO.",
                 .subtitleTR = "Yalın ve kararlı bulut imajı. Cloud-Init ISO olmadan giriş yapılamaz.",
                 .recommendedCPU = 2,
                 .recommendedRAMGB = 2,
                 .recommendedDiskGB = 24,
                 .defaultSSHUser = "debian",
                 .officialDownloadURL = "https://www.debian.org/distrib/",
                 .directISOURL = "https://cloud.debian.org/images/cloud/trixie/latest/debian-13-generic-arm64.qcow2",
                 .supportsRosetta = true,
                 .supportsCloudInit = true,
                 .badgeText = "STABLE"},
                "debian-13-amd64", "Debian 13 (x86_64)",
                "https://cloud.debian.org/images/cloud/trixie/latest/debian-13-generic-amd64.qcow2");
    addWithTwin(
        {.id = "alpine-arm64",
         .name = "Alpine Linux 3.24 ARM64",
         .guestOS = VMGuestOS::linux,
         .architecture = VMArchitecture::arm64Native,
         .subtitleEN = "A tiny live system and installer. Log in as root, without a password.",
         .subtitleTR = "Küçücük canlı sistem ve kurucu. root olarak, parolasız oturum açın.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 1,
         .recommendedDiskGB = 8,
         .defaultSSHUser = "root",
         .officialDownloadURL = "https://alpinelinux.org/downloads/",
         .directISOURL = "https://dl-cdn.alpinelinux.org/alpine/v3.24/releases/aarch64/alpine-virt-3.24.1-aarch64.iso",
         .supportsRosetta = true,
         .idealForBurner = true,
         .badgeText = "TINY"},
        "alpine-amd64", "Alpine Linux 3.24 (x86_64)",
        "https://dl-cdn.alpinelinux.org/alpine/v3.24/releases/x86_64/alpine-virt-3.24.1-x86_64.iso");
    addWithTwin({.id = "kali-arm64",
                 .name = "Kali Linux ARM64",
                 .guestOS = VMGuestOS::linux,
                 .architecture = VMArchitecture::arm64Native,
                 .subtitleEN = "A desktop with tools for security testing and forensics.",
                 .subtitleTR = "Güvenlik testi ve adli inceleme araçlarıyla masaüstü.",
                 .recommendedCPU = 4,
                 .recommendedRAMGB = 4,
                 .recommendedDiskGB = 48,
                 .defaultSSHUser = "kali",
                 .officialDownloadURL = "https://www.kali.org/get-kali/",
                 .supportsRosetta = true,
                 .idealForBurner = true,
                 .badgeText = "SECURITY"},
                "kali-amd64", "Kali Linux (x86_64)");
    add({.id = "rocky-9-arm64",
         .name = "Rocky Linux 9 ARM64",
         .guestOS = VMGuestOS::linux,
         .architecture = VMArchitecture::arm64Native,
         .subtitleEN = "Enterprise cloud image. No login without the Cloud-Init ISO.",
         .subtitleTR = "Kurumsal bulut imajı. Cloud-Init ISO olmadan giriş yapılamaz.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 4,
         .recommendedDiskGB = 32,
         .defaultSSHUser = "rocky",
         .officialDownloadURL = "https://rockylinux.org/download",
         .directISOURL =
             "https://dl.rockylinux.org/pub/rocky/9/images/aarch64/Rocky-9-GenericCloud-Base.latest.aarch64.qcow2",
         .supportsRosetta = true,
         .supportsCloudInit = true,
         .badgeText = "SERVER"});
    add({.id = "arch-amd64",
         .name = "Arch Linux (x86_64)",
         .guestOS = VMGuestOS::linux,
         .architecture = VMArchitecture::x86_64QEMU,
         .subtitleEN = "Rolling cloud image. No login without the Cloud-Init ISO.",
         .subtitleTR = "Sürekli güncel bulut imajı. Cloud-Init ISO olmadan giriş yapılamaz.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 2,
         .recommendedDiskGB = 24,
         .defaultSSHUser = "arch",
         .officialDownloadURL = "https://archlinux.org/download/",
         .directISOURL = "https://geo.mirror.pkgbuild.com/images/latest/Arch-Linux-x86_64-cloudimg.qcow2",
         .supportsCloudInit = true,
         .badgeText = "ROLLING"});
    add({.id = "nixos-arm64",
         .name = "NixOS ARM64",
         .guestOS = VMGuestOS::linux,
         .architecture = VMArchitecture::arm64Native,
         .subtitleEN = "A whole system described in one file, with rollbacks.",
         .subtitleTR = "Tek dosyayla tanımlanan, geri alınabilen bir sistem.",
         .recommendedCPU = 4,
         .recommendedRAMGB = 4,
         .recommendedDiskGB = 40,
         .defaultSSHUser = "nixos",
         .officialDownloadURL = "https://nixos.org/download/",
         .supportsRosetta = true,
         .badgeText = "NIX"});
    add({.id = "windows-11-arm64",
         .name = "Windows 11 ARM64",
         .guestOS = VMGuestOS::windows,
         .architecture = VMArchitecture::arm64Native,
         .preferredStorageBus = VMStorageBusType::nvme,
         .subtitleEN = "For ARM computers. A small screen, and no network before you install its driver.",
         .subtitleTR = "ARM bilgisayarlar için. Ekranı küçüktür, ağ ise sürücüsü kurulunca çalışır.",
         .recommendedCPU = 4,
         .recommendedRAMGB = 8,
         .recommendedDiskGB = 128, // C: can't grow later: another partition lies behind it
         .defaultSSHUser = "Administrator",
         .officialDownloadURL = "https://www.microsoft.com/software-download/windows11arm64",
         .badgeText = "WIN 11"});
    add({.id = "windows-11-amd64",
         .name = "Windows 11 (x86_64)",
         .guestOS = VMGuestOS::windows,
         .architecture = VMArchitecture::x86_64QEMU,
         .subtitleEN = "The current Windows desktop, from Microsoft's installer.",
         .subtitleTR = "Microsoft'un kurulum medyasıyla güncel Windows masaüstü.",
         .recommendedCPU = 4,
         .recommendedRAMGB = 6,
         .recommendedDiskGB = 128,
         .defaultSSHUser = "Administrator",
         .officialDownloadURL = "https://www.microsoft.com/software-download/windows11",
         .badgeText = "WIN 11"});
    add({.id = "windows-10-amd64",
         .name = "Windows 10 (x86_64)",
         .guestOS = VMGuestOS::windows,
         .architecture = VMArchitecture::x86_64QEMU,
         .subtitleEN = "For programs that need an x86_64 Windows desktop.",
         .subtitleTR = "x86_64 Windows masaüstü isteyen programlar için.",
         .recommendedCPU = 4,
         .recommendedRAMGB = 6,
         .recommendedDiskGB = 128,
         .defaultSSHUser = "Administrator",
         .officialDownloadURL = "https://www.microsoft.com/software-download/windows10ISO",
         .badgeText = "WIN 10"});
    add({.id = "windows-server-2025-amd64",
         .name = "Windows Server 2025 (x86_64)",
         .guestOS = VMGuestOS::windows,
         .architecture = VMArchitecture::x86_64QEMU,
         .subtitleEN = "The evaluation edition, for directory and server labs.",
         .subtitleTR = "Dizin ve sunucu laboratuvarları için değerlendirme sürümü.",
         .recommendedCPU = 4,
         .recommendedRAMGB = 6,
         .recommendedDiskGB = 128,
         .defaultSSHUser = "Administrator",
         .officialDownloadURL = "https://www.microsoft.com/evalcenter/evaluate-windows-server-2025",
         .badgeText = "SERVER"});
    add({.id = "windows-7-amd64",
         .name = "Windows 7 (x86_64)",
         .guestOS = VMGuestOS::windows,
         .architecture = VMArchitecture::x86_64QEMU,
         .defaultBootMode = VMBootMode::legacyBIOS,
         .subtitleEN = "For old programs, from your own installer. It gets no security updates.",
         .subtitleTR = "Kendi kurulum medyanızla, eski programlar için. Güvenlik güncellemesi almaz.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 4,
         .recommendedDiskGB = 40,
         .defaultSSHUser = "Administrator",
         .officialDownloadURL = "https://learn.microsoft.com/lifecycle/products/windows-7",
         .badgeText = "LEGACY"});
    addWithTwin({.id = "freebsd-14-arm64",
                 .name = "FreeBSD 14 ARM64",
                 .guestOS = VMGuestOS::bsd,
                 .architecture = VMArchitecture::arm64Native,
                 .subtitleEN = "A Unix server with ZFS and jails.",
                 .subtitleTR = "ZFS ve jail destekli Unix sunucusu.",
                 .recommendedCPU = 2,
                 .recommendedRAMGB = 2,
                 .recommendedDiskGB = 24,
                 .defaultSSHUser = "freebsd",
                 .officialDownloadURL = "https://www.freebsd.org/where/",
                 .badgeText = "ZFS"},
                "freebsd-14-amd64", "FreeBSD 14 (x86_64)");
    add({.id = "openbsd-arm64",
         .name = "OpenBSD ARM64",
         .guestOS = VMGuestOS::bsd,
         .architecture = VMArchitecture::arm64Native,
         .subtitleEN = "A small, careful Unix, home of the PF firewall.",
         .subtitleTR = "PF güvenlik duvarının evi olan küçük ve özenli Unix.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 2,
         .recommendedDiskGB = 16,
         .defaultSSHUser = "root",
         .officialDownloadURL = "https://www.openbsd.org/ftp.html",
         .badgeText = "PF"});
    add({.id = "opnsense-amd64",
         .name = "OPNsense (x86_64)",
         .guestOS = VMGuestOS::bsd,
         .architecture = VMArchitecture::x86_64QEMU,
         .defaultPortPresetLabels = QStringList{"SSH", "HTTPS"},
         .subtitleEN = "A firewall. Log in as root / opnsense, choose 2 and let LAN get its address by DHCP.",
         .subtitleTR = "Güvenlik duvarı. root / opnsense ile girin, 2'yi seçip LAN adresini DHCP ile aldırın.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 4,
         .recommendedDiskGB = 24,
         .defaultSSHUser = "root",
         .officialDownloadURL = "https://opnsense.org/download/",
         .badgeText = "FIREWALL"});
    add({.id = "bliss-os-14-amd64",
         .name = "Bliss OS 14 (x86_64)",
         .guestOS = VMGuestOS::android,
         .architecture = VMArchitecture::x86_64QEMU,
         .subtitleEN =
             "An Android desktop. In its boot menu choose VM Options, then the entry without HW acceleration.",
         .subtitleTR = "Android masaüstü. Açılış menüsünde VM Options'ı, sonra HW Acceleration'sız girdiyi seçin.",
         .recommendedCPU = 4,
         .recommendedRAMGB = 4,
         .recommendedDiskGB = 32,
         .defaultSSHUser = "root",
         .officialDownloadURL = "https://blissos.org/",
         .badgeText = "ADB"});
    add({.id = "android-x86-9-amd64",
         .name = "Android-x86 9",
         .guestOS = VMGuestOS::android,
         .architecture = VMArchitecture::x86_64QEMU,
         .subtitleEN = "A light Android for trying out apps.",
         .subtitleTR = "Uygulama denemek için hafif bir Android.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 4,
         .recommendedDiskGB = 16,
         .defaultSSHUser = "root",
         .officialDownloadURL = "https://www.android-x86.org/download",
         .idealForBurner = true,
         .badgeText = "ADB"});
    add({.id = "home-assistant-arm64",
         .name = "Home Assistant OS ARM64",
         .guestOS = VMGuestOS::other,
         .architecture = VMArchitecture::arm64Native,
         .defaultPortPresetLabels = QStringList{"Home Assistant"},
         .subtitleEN = "Home automation from a ready disk image, on port 8123.",
         .subtitleTR = "Hazır disk imajından ev otomasyonu, 8123 portunda.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 2,
         .recommendedDiskGB = 32,
         .defaultSSHUser = "root",
         .officialDownloadURL = "https://github.com/home-assistant/operating-system/releases/latest",
         .badgeText = "HAOS"});
    add({.id = "haiku-amd64",
         .name = "Haiku (x86_64)",
         .guestOS = VMGuestOS::other,
         .architecture = VMArchitecture::x86_64QEMU,
         .subtitleEN = "A quick, simple desktop system.",
         .subtitleTR = "Hızlı ve sade bir masaüstü sistemi.",
         .recommendedCPU = 2,
         .recommendedRAMGB = 2,
         .recommendedDiskGB = 16,
         .defaultSSHUser = "user",
         .officialDownloadURL = "https://www.haiku-os.org/get-haiku/",
         .badgeText = "DESKTOP"});
    add({.id = "freedos-13",
         .name = "FreeDOS 1.3",
         .guestOS = VMGuestOS::other,
         .architecture = VMArchitecture::x86_64QEMU,
         .defaultBootMode = VMBootMode::legacyBIOS,
         .defaultPortPresetLabels = QStringList(),
         .subtitleEN = "For DOS games and tools.",
         .subtitleTR = "DOS oyunları ve araçları için.",
         .recommendedCPU = 1,
         .recommendedRAMGB = 1,
         .recommendedDiskGB = 8,
         .defaultSSHUser = "root",
         .officialDownloadURL = "https://www.freedos.org/download/",
         .badgeText = "DOS"});
    return rows;
}

const QList<VMTemplateItem>& VMTemplateCatalog::allTemplates() {
    static const QList<VMTemplateItem> rows = catalogRows();
    return rows;
}

QList<VMTemplateItem> VMTemplateCatalog::templatesFor(const HostVirtualizationCapabilities& host) {
    QList<VMTemplateItem> rows = allTemplates();
    rows.removeIf(
        [&](const VMTemplateItem& item) { return item.guestOS == VMGuestOS::macOS && !host.supportsMacOSGuests; });
    std::ranges::stable_partition(
        rows, [&](const VMTemplateItem& item) { return item.architecture == VMHostFit::ownArchitecture(host); });
    return rows;
}

std::optional<VMTemplateItem> VMTemplateCatalog::find(QStringView id) {
    for (const VMTemplateItem& item : allTemplates())
        if (item.id == id) return item;
    return {};
}

std::optional<VMTemplateItem> VMTemplateCatalog::first(VMGuestOS os, VMArchitecture architecture) {
    for (const VMTemplateItem& item : allTemplates())
        if (item.guestOS == os && item.architecture == architecture) return item;
    return {};
}

VMTemplateItem VMTemplateCatalog::usual(VMGuestOS os, const HostVirtualizationCapabilities& host) {
    const auto own = first(os, VMHostFit::ownArchitecture(host));
    return own ? *own : first(os, facts(os).preferredArchitecture).value();
}
