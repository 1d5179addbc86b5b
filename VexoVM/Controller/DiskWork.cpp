#include "VexoVM/Controller/Studio.h"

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
}

qint64 diskSizeInGB(const QString& disk) {
    constexpr qint64 gigabyte = qint64(1) << 30;
    return (DiskAndAPFSSnapshotEngine::logicalFileSizeBytes(disk) + gigabyte - 1) / gigabyte;
}

void VMStudioViewModel::Private::setDiskSize(VMMachineSpec& machine, qint64 sizeGB) {
    machine.diskSizeGB = sizeGB;
    machine.maxAutoExpandDiskGB = qMax(machine.maxAutoExpandDiskGB, sizeGB);
}
