/*
 * Computes a download's progress, kept within 0 to 1.
 */
#include "VexoVMCore/Machines/VMDownloadJob.h"

double VMDownloadJob::fractionCompleted() const {
    if (totalBytes < 1) return isCompleted ? 1 : 0;
    return qBound(0.0, double(bytesWritten) / double(totalBytes), 1.0);
}
