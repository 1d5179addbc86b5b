// What changes about a machine while it runs.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Runtime/ActiveSession.h"
#include "VexoVMCore/Runtime/FolderForGuest.h"
#include "VexoVMCore/Runtime/VZConfigError.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"
#include <QCoroTimer>
#include <QFileInfo>

using namespace Platform;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// Also the lower bound for the largest target, so that the two bounds given to qBound never cross.
static constexpr qint64 leastMemoryTargetMB = 512;

QCoro::Task<> VMRuntimeController::ActiveSession::attachImage(QString path, Disc kind) {
    if (!specSnapshot.enableUSBController)
        throw VZConfigError::invalidConfiguration(
            vexoText("XHCI USB controller is disabled on this VM.", "Bu VM'de XHCI USB denetleyicisi kapalı."));
    const QString image = co_await m_machine->attachImage({.source = path});
    // Noted only once the machine has taken it in, so a failed attempt leaves no trace in the
    // list.
    m_hotPlugged.append({image, path, kind});
    // The guest may still be reading the one before of ours. But each takes room on this computer until it is out, and
    // with too many QEMU adds a hub, without which saved memory can't be loaded.
    const qsizetype most = kind == Disc::chosen ? 1 : 2;
    // With one chosen disc in, a second makes the count 2, above 1, and the first goes. Of ours,
    // the third pushes out the first. Discs are appended as they come, so the first match is the
    // oldest.
    if (std::ranges::count(m_hotPlugged, kind, &HotPlugged::kind) > most) {
        const auto oldest = std::ranges::find(m_hotPlugged, kind, &HotPlugged::kind);
        // Leaves the list before the wait, so that another call meanwhile doesn't pick it too. A
        // failure to detach it is passed over, since the new disc is in already.
        const QString replaced = m_hotPlugged.takeAt(oldest - m_hotPlugged.begin()).image;
        co_await Failure::of(m_machine->detachImage(replaced));
    }
    report(u"Hot-plugged ISO: "_s + QFileInfo(path).fileName());
}

QCoro::Task<> VMRuntimeController::ActiveSession::detachImage() {
    if (m_hotPlugged.isEmpty()) co_return;
    const QString image = m_hotPlugged.last().image;
    co_await m_machine->detachImage(image);
    // Found again by its name, because the list may have changed during the wait. If detaching
    // throws, the disc stays listed and can be ejected later.
    m_hotPlugged.removeIf([&](const HotPlugged& disc) { return disc.image == image; });
    report(u"Ejected hot-plugged ISO."_s);
}

QCoro::Task<int> VMRuntimeController::ActiveSession::share(QList<VMSharedFolder> folders) {
    m_folders = folders;
    // Tells this call whether a later one has overtaken it: it holds 4, and m_folderChange may be
    // 5 by the time the machine has started.
    const int change = ++m_folderChange;
    m_folderCopying.request_stop();                   // the latest change holds
    if (co_await Failure::of(started())) co_return 0; // whoever started it hears why
    if (specSnapshot.seesFolderAsDisk()) {
        const int shown = co_await showFolderAsDisk();
        if (const QString problem = m_outcome.whyFoldersAreMissing(specSnapshot.name); !problem.isEmpty())
            throw VirtualMachineError(problem);
        co_return shown;
    }
    const auto shared = VZConfigurationBuilder::buildSharedDirectoryMap(folders, options.burner);
    if (change == m_folderChange) co_await m_machine->setSharedFolders(shared); // in whatever order the disks answer
    co_return co_await inBackground(VZConfigurationBuilder::mustLieWhereChosen, shared); // that one only is left out
}

// Callers take turns. Each round works for the latest change, so a caller whose turn comes after
// its change was shown skips the loop and only returns the number. A change that arrives during a
// round leads to another one.
QCoro::Task<int> VMRuntimeController::ActiveSession::showFolderAsDisk() {
    const auto turn = co_await m_folderTurns.next();
    while (co_await takesChanges() && m_shownFolderChange != m_folderChange) {
        const int change = m_folderChange;
        QStringList wanted;
        for (const VMSharedFolder& folder : m_folders) wanted << folder.hostPath;
        // If A was refused and B is shown, the way is A, B. Folders A, B, C still begin with it,
        // so the disk stays. B alone doesn't, so the disk is made anew. qMin keeps first() within
        // a list shorter than the way.
        if (m_folderDisk && wanted.first(qMin(wanted.size(), m_folderDisk->way.size())) == m_folderDisk->way) {
            m_shownFolderChange = change; // the guest may be reading it
            continue;
        }
        // A stop source can't be reset once it was asked to stop, so each round needs a new one.
        // share() stops the copying through it, and the callback does so when the session itself
        // is stopped.
        m_folderCopying = std::stop_source();
        const std::stop_callback ends(stop(), [this] { m_folderCopying.request_stop(); });
        // The old disk goes first, as m_folderDisk has room for one only, and the loop below takes
        // an empty one to mean that nothing fitted yet.
        co_await takeFolderDiskOut();
        m_outcome.refusedFolders.clear();
        const QString storageRoot = QFileInfo(specSnapshot.bundlePath).path();
        const auto folders = co_await inBackground(VZConfigurationBuilder::foldersThere,
                                                   VZConfigurationBuilder::buildSharedDirectoryMap(m_folders));
        for (const SharedFolder& folder : folders) {
            if (m_folderDisk || change != m_folderChange) break;
            std::shared_ptr<QTemporaryDir> copy;
            try {
                copy = co_await inBackground(folderForGuest, folder.path, storageRoot, m_folderCopying.get_token());
                if (co_await takesChanges() && change == m_folderChange)
                    m_folderDisk = {copy, co_await m_machine->attachImage({.source = copy->path(), .isFolder = true}),
                                    wanted.first(wanted.indexOf(folder.path) + 1)};
            } catch (const Error& error) {
                // Where the machine has stopped, is being hibernated or has a newer change to
                // show, the error may come from that alone and says nothing about the folder.
                if (m_machine->state() != State::stopped && !m_hibernation && change == m_folderChange)
                    m_outcome.refusedFolders << error.text();
            }
            // Reached when attaching failed or the change was overtaken. It stands after the catch
            // block, in which nothing can be awaited.
            if (copy && !m_folderDisk) co_await inBackground([copy] { copy->remove(); });
        }
        // The number from the start of the round, not the current one, so that a change made
        // meanwhile still counts as not shown.
        m_shownFolderChange = change;
    }
    co_return m_folderDisk ? 1 : 0;
}

// A guest whose memory is being saved takes nothing in, and may go on after that.
QCoro::Task<bool> VMRuntimeController::ActiveSession::takesChanges() const {
    while (m_hibernation && m_machine->state() != State::stopped) co_await QCoro::sleepFor(50ms);
    // A hibernation that succeeded stays in m_hibernation, so the loop then ends only with the
    // machine stopped, and the answer is no.
    co_return m_machine->state() != State::stopped;
}

QCoro::Task<> VMRuntimeController::ActiveSession::takeFolderDiskOut() {
    if (!m_folderDisk) co_return;
    co_await m_machine->detachImage(m_folderDisk->image);
    // Only after the machine has let go of the disk: if detaching throws, m_folderDisk still tells
    // what the guest sees, and its files are still there.
    const auto disk = std::exchange(m_folderDisk, {});
    co_await inBackground([disk] { disk->copy->remove(); });
}

QCoro::Task<qint64> VMRuntimeController::ActiveSession::setMemoryTarget(qint64 targetMB) {
    const qint64 most = qMax(m_machine->configuration().memory >> 20, leastMemoryTargetMB);
    // On a machine with 4096 MB, 8192 becomes 4096 and 100 becomes 512.
    const qint64 applied = qBound(leastMemoryTargetMB, targetMB, most);
    m_isMemoryAsked = true;
    // Also runs when the request fails. m_memoryTargetMB then keeps the earlier target.
    const auto answered = qScopeGuard([this] { m_isMemoryAsked = false; });
    co_await m_machine->setMemoryTarget(applied << 20);
    m_memoryTargetMB = applied;
    report(u"Live RAM Balloon target set to %1 MB"_s.arg(applied));
    co_return applied;
}

std::optional<qint64> VMRuntimeController::ActiveSession::lowerMemoryTarget(double fraction) const {
    // Half of 4096 MB gives 2048. With a target of 1024 already set there is nothing to lower, so
    // none is returned. A stored 0 means that no target was set yet.
    const qint64 target = qMax(qint64(fraction * double(m_machine->configuration().memory >> 20)), leastMemoryTargetMB);
    if (m_isMemoryAsked || (m_memoryTargetMB != 0 && m_memoryTargetMB <= target)) return {};
    return target;
}

QCoro::Task<QString> VMRuntimeController::ActiveSession::resizeDisplay(qint64 width, qint64 height, bool retinaHiDPI) {
    const auto size = VZConfigurationBuilder::resolvedScanoutPixelSize(width, height, retinaHiDPI);
    const QSize pixels(int(size.width), int(size.height));
    // A text console never gets larger than it started.
    if (co_await m_machine->resizeDisplay(pixels) != pixels)
        throw VirtualMachineError(
            vexoText("The guest can't show {0} × {1}.", "Misafir {0} × {1} gösteremiyor.", {size.width, size.height}));
    // Such as "2560×1600 HiDPI". The status message, its display field and the caller all get this
    // same text.
    const QString text = u"%1×%2%3"_s.arg(size.width).arg(size.height).arg(size.isHiDPI ? u" HiDPI"_s : QString());
    VMRuntimeStatus changed = status(u"Display resized live to "_s + text);
    changed.liveDisplayResolution = text;
    report(changed);
    co_return text;
}
