#pragma once
#include "VexoVM/Controller/Images/CachedImageEntry.h"
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Images/VMImageDownloaderService.h"

// Images of operating systems, and the seeds that set a machine up at its first start.
class VMStudioImages : public VMStudioCapability {
public:
    explicit VMStudioImages(VMStudioViewModel& studio);

    VMImageDownloaderService downloader;
    Platform::Published<QList<VMDownloadJob>> downloadJobs; // newest first
    Platform::Published<QList<CachedImageEntry>> cachedImages;

    void refreshCachedImages(); // returns at once
    Operation detachCloudInitISO(QUuid id);

private:
    void downloadReported(const VMDownloadJob& job);
    QCoro::Task<> listCachedImages();
};
