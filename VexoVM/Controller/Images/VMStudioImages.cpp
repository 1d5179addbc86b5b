#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoKit/Texts/VexoText.h"

VMStudioImages::VMStudioImages(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    downloader.onJobUpdated = [this](const VMDownloadJob& job) { downloadReported(job); };
    on(studio.events.launched, [this] { refreshCachedImages(); });
}

static QList<CachedImageEntry> listImages(const QString& folder) {
    static const QStringList kinds{"*.iso", "*.ipsw", "*.img", "*.qcow2", "*.vhdx", "*.dmg"};
    QDir().mkpath(folder);
    QList<CachedImageEntry> images;
    for (const QFileInfo& file : QDir(folder).entryInfoList(kinds, QDir::Files, QDir::Name))
        images.append({file.filePath(), file.size()});
    return images;
}

void VMStudioImages::refreshCachedImages() { Platform::spawn(listCachedImages()); }

QCoro::Task<> VMStudioImages::listCachedImages() {
    cachedImages = co_await Platform::inBackground(listImages, studio.settings->imagesCacheDirectory);
}

void VMStudioImages::downloadReported(const VMDownloadJob& job) {
    QList<VMDownloadJob> jobs = *downloadJobs;
    const auto known = std::ranges::find(jobs, job.id, &VMDownloadJob::id);
    if (known == jobs.end())
        jobs.prepend(job);
    else
        *known = job;
    downloadJobs = jobs;

    if (job.isCompleted) {
        refreshCachedImages();
        const QString name = QFileInfo(job.destinationPath).fileName();
        studio.tell(vexoText("Downloaded " + name + " cleanly!", name + " sorunsuz indirildi!"));
    } else if (job.errorMessage) {
        studio.warn(*job.errorMessage);
    }
}

Operation VMStudioImages::detachCloudInitISO(QUuid id) {
    const QString name = studio.requireMachine(id).name;
    co_await studio.guardMutationAllowed(
        id, {.actionTitleEN = "Detach Provisioning Seed ISO",
             .actionTitleTR = "Kurulum Tohum ISO'sunu Ayırmak",
             .detailEN = "'" + name + "' must be shut down before detaching its provisioning seed ISO.",
             .detailTR = "Kurulum tohum ISO'sunu ayırmadan önce '" + name + "' kapatılmalıdır."});
    studio.updateMachine(id, [](VMMachineSpec& machine) {
        machine.forgetUsedPassword();
        machine.cloudInitSeedISOPath = std::nullopt;
    });
    co_return {};
}
