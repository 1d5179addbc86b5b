#include "VexoVM/Controller/Images/VMStudioImages.h"

VMStudioImages::VMStudioImages(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    downloader.onJobUpdated = [this](const VMDownloadJob& job) { downloadReported(job); };
    on(studio.events.launched, [this] {
        refreshCachedImages();
        // The usual folder takes over while the chosen one's drive is away.
        for (const QString& folder :
             {this->studio.settings->imagesCacheDirectory, VexoVMSettings::defaultImagesCacheRoot()})
            Platform::spawn(downloader.findUnfinished(folder));
    });
}

VMStudioImages::~VMStudioImages() { m_tartPull.request_stop(); }
