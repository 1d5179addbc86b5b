#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Disks/Unrecorded.h"

VMDiskWork VMStudioViewModel::Private::diskWork(const QString& progressText) {
    VMDiskWork work{.stop = quitting.get_token()};
    if (progressText.isEmpty()) return work;
    work.progress = [this, alive = lifetime.token(), progressText](qint64 done, qint64 total) {
        if (done >= total) return; // what was done will be said
        const QString percent = QString::number(done * 100 / total);
        Platform::onMainThread([this, alive, progressText, percent] {
            if (alive) studio.statusBanner = progressText + u' ' + vexoText(percent + u'%', u'%' + percent);
        });
    };
    return work;
}

void VMStudioViewModel::Private::diskWorkFailed(const QString& progressText, const std::exception& error) {
    const QString shown = studio.statusBanner->value_or(QString());
    if (!progressText.isEmpty() && shown.startsWith(progressText)) studio.statusBanner = std::nullopt;
    studio.errorBanner = Platform::errorText(error);
    studio.refreshDiskAndHibernationCache(); // it may have come half-way
}

QCoro::Task<bool> VMStudioViewModel::Private::isStored(QStringList newFiles) {
    const auto alive = lifetime.token();
    const bool isWritten = co_await studio.store.written();
    // Also when it isn't: the user sees and uses what was made, and no later launch may remove that.
    if (!newFiles.isEmpty()) co_await Platform::inBackground(Unrecorded::forget, newFiles);
    if (alive && !isWritten)
        studio.errorBanner =
            vexoText("The list of machines can't be saved: the last changes are lost when VexoVM ends.",
                     "Makine listesi kaydedilemiyor: VexoVM kapanınca son değişiklikler kaybolur.");
    co_return alive&& isWritten;
}

// The record goes first, then the files: whenever the studio ends, what they belong to is there whole or not at all.
// Where the inventory can't be written the files go all the same. On a full disk, people delete to make room for it.
QCoro::Task<bool> VMStudioViewModel::Private::discard(std::function<void()> removeFiles) {
    const auto alive = lifetime.token();
    co_await studio.store.written();
    if (!alive) co_return false;
    QString problem;
    try {
        co_await Platform::inBackground(removeFiles);
    } catch (const std::exception& error) {
        problem = Platform::errorText(error);
    }
    if (!alive) co_return false;
    studio.refreshDiskAndHibernationCache();
    const bool isWritten = co_await isStored();
    if (alive && !problem.isEmpty()) studio.errorBanner = problem;
    co_return alive&& isWritten&& problem.isEmpty();
}

qint64 diskSizeInGB(const QString& disk) {
    constexpr qint64 gigabyte = qint64(1) << 30;
    return (DiskAndAPFSSnapshotEngine::logicalFileSizeBytes(disk) + gigabyte - 1) / gigabyte;
}

void VMStudioViewModel::Private::setDiskSize(VMMachineSpec& machine, qint64 sizeGB) {
    machine.diskSizeGB = sizeGB;
    machine.maxAutoExpandDiskGB = qMax(machine.maxAutoExpandDiskGB, sizeGB);
}
