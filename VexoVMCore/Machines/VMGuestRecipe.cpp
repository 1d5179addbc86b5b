/*
 * Supplies ready-made shell commands for guests, grouped by family and titled in English and
 * Turkish. The lists are built at their first use and handed out by reference, so they stay valid
 * until the program ends. The command that mounts shared folders stands apart, and the Linux list
 * builds its own mounting recipe from it.
 */
#include "VexoVMCore/Machines/VMGuestRecipe.h"

using namespace Qt::StringLiterals;

// The semicolon lets the rest run even if nothing was mounted and umount fails. After it, mount
// runs only if the folder could be made. The lazy umount detaches a mount even while something
// still uses it.
QString mountSharedFoldersCommand() {
    return u"sudo umount -l /mnt/VexoShare 2>/dev/null; "
           "sudo mkdir -p /mnt/VexoShare && sudo mount -t virtiofs VexoShare /mnt/VexoShare"_s;
}

const QList<VMGuestRecipe>& VMGuestRecipe::recipes(VMGuestOS guestOS) {
    // In mount-share, a share that is mounted and can be listed is left alone; otherwise the
    // bracketed command mounts it. The brackets matter: without them the semicolon inside would
    // end the condition, and the mount would run even over a working share.
    static const QList<VMGuestRecipe> linux{
        {u"health"_s, u"Guest System Health"_s, u"Misafir Sistem Sağlığı"_s, u"heart.text.square.fill"_s,
         u"uname -srm && echo '--- CPU ---' && nproc && echo '--- RAM ---' && free -h && echo '--- DISK ---' && df -h /"_s},
        {u"mount-share"_s, u"Mount VexoShare (VirtioFS)"_s, u"VexoShare Bağla (VirtioFS)"_s,
         u"folder.badge.gearshape"_s,
         u"mountpoint -q /mnt/VexoShare && ls /mnt/VexoShare >/dev/null 2>&1 || (%1) && ls -la /mnt/VexoShare"_s.arg(
             mountSharedFoldersCommand())},
        {u"rosetta-check"_s, u"Verify Rosetta 2 x86_64"_s, u"Rosetta 2 x86_64 Kontrol"_s, u"bolt.circle.fill"_s,
         u"ls -la /proc/sys/fs/binfmt_misc/rosetta 2>/dev/null || echo 'Rosetta binfmt not registered yet — mount "
         "tag: rosetta'"_s},
        {u"kvm-check"_s, u"Verify Nested KVM"_s, u"Nested KVM Kontrol"_s, u"cpu.fill"_s,
         u"ls -l /dev/kvm 2>/dev/null || echo 'No /dev/kvm (enable Nested Virt)'"_s},
        {u"ports"_s, u"Listening TCP/UDP Ports"_s, u"Dinleyen TCP/UDP Portları"_s, u"network"_s,
         u"ss -tulpn 2>/dev/null || netstat -tulpn 2>/dev/null || echo 'ss/netstat unavailable'"_s},
        {u"compact-ram"_s, u"Compact RAM (Balloon Prep)"_s, u"RAM Sıkıştır (Balloon Hazırlık)"_s, u"memorychip.fill"_s,
         u"sync && echo 1 | sudo tee /proc/sys/vm/compact_memory >/dev/null && free -h"_s},
    };
    // Several of these fall back on a second command when the first fails, as zpool does on a
    // system without ZFS.
    static const QList<VMGuestRecipe> bsd{
        {u"bsd-health"_s, u"BSD System & Kernel Info"_s, u"BSD Sistem ve Çekirdek Bilgisi"_s, u"flame.fill"_s,
         u"uname -a && sysctl -n hw.ncpu hw.physmem 2>/dev/null && df -h /"_s},
        {u"bsd-zfs"_s, u"ZFS Pool Status"_s, u"ZFS Havuz Durumu"_s, u"externaldrive.fill"_s,
         u"zpool status 2>/dev/null || df -h"_s},
        {u"bsd-ports"_s, u"Listening Sockets (sockstat)"_s, u"Dinleyen Soketler (sockstat)"_s, u"network"_s,
         u"sockstat -4 -6 -l 2>/dev/null || netstat -an | grep LISTEN"_s},
        {u"bsd-pf"_s, u"PF Firewall Status"_s, u"PF Güvenlik Duvarı Durumu"_s, u"shield.lefthalf.filled"_s,
         u"sudo pfctl -s info 2>/dev/null || echo 'PF inactive or requires sudo'"_s},
    };
    static const QList<VMGuestRecipe> macOS{
        {u"mac-health"_s, u"macOS Version & Hardware"_s, u"macOS Sürüm & Donanım"_s, u"apple.logo"_s,
         u"sw_vers && sysctl -n hw.ncpu hw.memsize && df -h /"_s},
        {u"mac-ports"_s, u"Listening TCP Ports"_s, u"Dinleyen TCP Portları"_s, u"network"_s,
         u"lsof -nP -iTCP -sTCP:LISTEN"_s},
        {u"mac-brew"_s, u"Developer Toolchain Check"_s, u"Geliştirici Araç Kontrolü"_s, u"hammer.fill"_s,
         u"xcode-select -p 2>/dev/null; swift --version 2>/dev/null; brew --version 2>/dev/null || true"_s},
    };
    // Windows, Android and other guests get the Linux list too, so the result is never empty.
    return guestOS == VMGuestOS::macOS ? macOS : guestOS == VMGuestOS::bsd ? bsd : linux;
}
