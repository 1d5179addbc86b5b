#pragma once
#include "VexoVMCore/Machines/VMDownloadJob.h"
#include <functional>

// Downloads images of operating systems. It isn't built yet: there are no jobs.
class VMImageDownloaderService {
public:
    std::function<void(const VMDownloadJob& job)> onJobUpdated; // on the main thread
};
