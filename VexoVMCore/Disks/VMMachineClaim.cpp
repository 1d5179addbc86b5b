/*
 * Keeps one table for the whole process of which bundle is in use and for what, and hands out
 * claims on its entries. An entry lives as long as the Holder that copies of a claim share, whose
 * destructor removes it and wakes whoever waits. The table can't see other programs, so taking a
 * claim also looks at the locks on the machine's disk. The drive is asked outside the table's
 * mutex, so a slow one doesn't hold up claims on other machines.
 */
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include <QDir>
#include <QHash>
#include <condition_variable>
#include <fcntl.h>
#include <mutex>
#include <stdexcept>

using Use = VMMachineClaim::Use;

namespace {
struct Claims {
    std::mutex mutex;
    std::condition_variable freed;
    // Keys are cleaned paths, so "/vms/a.vexovm/" and "/vms/a.vexovm" are one machine. The stop
    // source stays here for those who wait, while the holder keeps its token.
    QHash<QString, std::pair<Use, std::stop_source>> holders; // by bundle path
};
Claims& claims() {
    static auto* all = new Claims; // outlives static objects that hold a claim
    return *all;
}

QString problem(Use holder) {
    switch (holder) {
    case Use::running: return vexoText("This machine is busy: it is running.", "Bu makine meşgul: çalışıyor.");
    case Use::compacting:
        return vexoText("This machine is busy: its disk is being compacted.",
                        "Bu makine meşgul: diski sıkıştırılıyor.");
    case Use::importing:
        return vexoText("This machine is busy: a disk is being imported into it.",
                        "Bu makine meşgul: içine bir disk aktarılıyor.");
    case Use::growing:
        return vexoText("This machine is busy: its disks are being changed.",
                        "Bu makine meşgul: diskleri değiştiriliyor.");
    case Use::cloning: return vexoText("This machine is busy: it is being cloned.", "Bu makine meşgul: klonlanıyor.");
    case Use::exporting:
        return vexoText("This machine is busy: it is being exported.", "Bu makine meşgul: dışa aktarılıyor.");
    case Use::snapshot:
        return vexoText("This machine is busy: a snapshot is being taken or restored.",
                        "Bu makine meşgul: bir snapshot alınıyor ya da geri yükleniyor.");
    case Use::deleting: return vexoText("This machine is being deleted.", "Bu makine siliniyor.");
    }
    Q_UNREACHABLE();
}
} // namespace

VMMachineBusy::VMMachineBusy(Use holder) : Platform::Error(problem(holder)), holder(holder) {}
VMMachineBusy::VMMachineBusy(const QString& disk)
    : Platform::Error(Platform::translated("Another program uses this disk: %1").arg(disk)) {}

// QEMU locks single bytes of a disk to say what it does with it, also across a network. These mean that it writes, and
// that nobody else may.
static constexpr struct flock writes {
    .l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = 101, .l_len = 1
}, writesAlone{.l_type = F_RDLCK, .l_whence = SEEK_SET, .l_start = 201, .l_len = 1};

// Asks about a write lock without taking it. A write lock conflicts with shared locks too, so it
// finds whichever kind another program holds on that byte. The kernel writes its answer into the
// struct, hence the copy. A disk that can't be opened counts as not in use.
static void mustNotRunElsewhere(const QString& bundlePath) {
    const QString path = bundlePath + QStringLiteral("/disk.img");
    const Platform::Descriptor disk = OwnFiles::open(path, O_RDONLY);
    struct flock found = writes;
    if (disk && ::fcntl(disk.get(), F_OFD_GETLK, &found) == 0 && found.l_type != F_UNLCK) throw VMMachineBusy(path);
}

// The lock is a shared one, so the descriptor must be open for reading. It belongs to the open
// file description, not to the process.
void VMMachineClaim::keepOtherGuestsOut(int disk) { ::fcntl(disk, F_OFD_SETLK, &writesAlone); }

struct VMMachineClaim::Holder {
    QString path;
    std::stop_token giveWay;

    // With the claims locked.
    static std::shared_ptr<Holder> add(const QString& path, Use use) {
        const auto found = claims().holders.constFind(path);
        if (found != claims().holders.constEnd()) throw VMMachineBusy(found->first);
        std::stop_source source;
        claims().holders.insert(path, {use, source});
        return std::make_shared<Holder>(path, source.get_token());
    }
    Holder(QString path, std::stop_token giveWay) : path(std::move(path)), giveWay(std::move(giveWay)) {}
    // A copy would remove the same entry a second time, perhaps when it is already somebody
    // else's.
    Holder(const Holder&) = delete;
    ~Holder() {
        {
            const std::lock_guard lock(claims().mutex);
            claims().holders.remove(path);
        }
        // Notifies after the mutex is released, so that a woken waiter can take it at once.
        claims().freed.notify_all();
    }
};

VMMachineClaim VMMachineClaim::take(const QString& bundlePath, Use use) {
    Platform::mustAnswer(bundlePath); // so whoever holds a claim may look at the machine's files
    const QString path = QDir::cleanPath(bundlePath);
    // Declared outside the locked block: ~Holder() locks the same mutex, so a claim destroyed
    // inside it would deadlock.
    VMMachineClaim claim;
    {
        const std::lock_guard lock(claims().mutex);
        claim.m_holder = Holder::add(path, use);
    }
    // Comes after the entry is made, so nobody else in this process can slip in between. If it
    // throws, the claim is destroyed and the machine is free again.
    mustNotRunElsewhere(path);
    return claim;
}

VMMachineClaim VMMachineClaim::takeFromCompaction(const QString& bundlePath, Use use) {
    Platform::mustAnswer(bundlePath);
    const QString path = QDir::cleanPath(bundlePath);
    VMMachineClaim claim;
    {
        std::unique_lock lock(claims().mutex);
        // Runs again at each wake-up. With a compaction as holder it asks that to stop and sleeps;
        // once the entry is gone it goes on. If a clone took the machine in between, the wait ends
        // too, and add() throws VMMachineBusy.
        claims().freed.wait(lock, [&] {
            const auto found = claims().holders.find(path);
            if (found == claims().holders.end() || found->first != Use::compacting) return true;
            found->second.request_stop();
            return false;
        });
        claim.m_holder = Holder::add(path, use);
    }
    mustNotRunElsewhere(path);
    return claim;
}

// True for that moment alone: the answer may be outdated once the mutex is released, so take()
// still has to decide.
std::optional<Use> VMMachineClaim::holder(const QString& bundlePath) {
    const std::lock_guard lock(claims().mutex);
    const auto found = claims().holders.constFind(QDir::cleanPath(bundlePath));
    return found == claims().holders.constEnd() ? std::nullopt : std::optional(found->first);
}

void VMMachineClaim::mustCover(const QString& path) const {
    const QString clean = QDir::cleanPath(path);
    // The slash keeps "/vms/a.vexovm" from covering "/vms/a.vexovm-old/disk.img". Cleaning comes
    // first, so "/vms/a.vexovm/../b" counts as "/vms/b" and is refused.
    if (clean != m_holder->path && !clean.startsWith(m_holder->path + u'/'))
        throw std::logic_error("a machine's files are opened by the claim of another");
}

void VMMachineClaim::mustStillBeAlone() const { mustNotRunElsewhere(m_holder->path); }

std::stop_token VMMachineClaim::giveWay() const { return m_holder->giveWay; }
