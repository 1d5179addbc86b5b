#include "VexoVM/Controller/Images/VMStudioImages.h"
#include <QDir>

VMStudioImages::VMStudioImages(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    downloader.onJobUpdated = [this](const VMDownloadJob& job) { downloadReported(job); };
    on(studio.events.launched, [this] {
        refreshCachedImages();
        Platform::spawn(downloader.findUnfinished(QDir::cleanPath(this->studio.settings->imagesCacheDirectory)));
    });
}

VMStudioImages::~VMStudioImages() { m_tartPull.request_stop(); }
