/*
 * Describes the host's memory and the memory tool's additions to it, as a record that passes
 * between programs as JSON. The main record may carry a second one, the progress of an offload
 * run, with a time of its own. The small methods at the end add up the disk-backed extras for
 * display. Negative figures are not corrected here, and only the progress record has a
 * normalized() form.
 */
#pragma once
#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/Saturating.h"
#include <QCoreApplication>

// One run of the memory tool that makes room in memory.
struct VexoSuiteMemoryOffloadProgress {
    // Separate from the time of the record around it, so a finished run can be older than the
    // status that carries it.
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    bool isRunning = false, isCompletedSummary = false;
    // Steps count from 1, and normalized() keeps the total at 1 or more, so it can be divided by.
    qint64 stepIndex = 1, totalSteps = 1;
    // From 0 to 1 after normalized(). It is stored by itself and not derived from the step or the
    // byte counts.
    double fractionCompleted = 0;
    QString phaseTitleEN = {}, phaseTitleTR = {}, detailEN = {}, detailTR = {};
    qint64 allocatedBytes = 0, targetBytes = 0;
    QStringList frozenAppNames = {};
    QString livePressure = {};
    bool operator==(const VexoSuiteMemoryOffloadProgress&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteMemoryOffloadProgress;
        // All keys of a run are required, although the run as a whole may be absent from the
        // status.
        f.required("timestamp", &R::timestamp);
        f.required("isRunning", &R::isRunning);
        f.required("isCompletedSummary", &R::isCompletedSummary);
        f.required("stepIndex", &R::stepIndex);
        f.required("totalSteps", &R::totalSteps);
        f.required("fractionCompleted", &R::fractionCompleted);
        f.required("phaseTitleEN", &R::phaseTitleEN);
        f.required("phaseTitleTR", &R::phaseTitleTR);
        f.required("detailEN", &R::detailEN);
        f.required("detailTR", &R::detailTR);
        f.required("allocatedBytes", &R::allocatedBytes);
        f.required("targetBytes", &R::targetBytes);
        f.required("frozenAppNames", &R::frozenAppNames);
        f.required("livePressure", &R::livePressure);
    }

    VexoSuiteMemoryOffloadProgress normalized() const;
};

// What the suite's memory tool says of the host's memory and of what it adds to it.
struct VexoSuiteMemoryLiveStatus {
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    // Zero in these three is taken by the virtual memory summary as not told, and it then uses the
    // kernel's figure.
    qint64 physicalTotalBytes = 0, physicalUsedBytes = 0, compressedBytes = 0;
    double usedPercent = 0;
    // The summary takes the larger of the tool's and the kernel's figure for the total and the
    // used swap, but the file count from here alone.
    qint64 swapTotalBytes = 0, swapUsedBytes = 0, swapFileCount = 0;
    bool swapEncrypted = false;
    QString pressureLevel = {};
    qint64 healthScore = 0;
    // Virtual bytes are the capacity offered, actual bytes what it takes up on the disk; the sums
    // below keep the two apart.
    qint64 activeDiskPoolCount = 0, diskPoolVirtualBytes = 0, diskPoolActualDiskBytes = 0;
    QStringList diskPoolNames = {};
    qint64 mountedSparseDiskCount = 0, sparseDiskVirtualBytes = 0, sparseDiskActualBytes = 0;
    QStringList sparseDiskNames = {};
    qint64 mountedRAMDiskCount = 0, ramDiskTotalBytes = 0;
    QStringList ramDiskNames = {};
    qint64 frozenAppCount = 0;
    QList<qint32> frozenPIDs = {};
    qint64 reclaimedFromFrozenBytes = 0;
    // Empty when there is no run to tell of.
    std::optional<VexoSuiteMemoryOffloadProgress> offloadProgress = {}; // the one under way, or the last
    // Includes the timestamp and the offload progress, so two samples with equal figures still
    // differ when taken at different moments.
    bool operator==(const VexoSuiteMemoryLiveStatus&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteMemoryLiveStatus;
        f.required("timestamp", &R::timestamp);
        f.required("senderPID", &R::senderPID);
        f.required("physicalTotalBytes", &R::physicalTotalBytes);
        f.required("physicalUsedBytes", &R::physicalUsedBytes);
        f.required("compressedBytes", &R::compressedBytes);
        f.required("usedPercent", &R::usedPercent);
        f.required("swapTotalBytes", &R::swapTotalBytes);
        f.required("swapUsedBytes", &R::swapUsedBytes);
        f.required("swapFileCount", &R::swapFileCount);
        f.required("swapEncrypted", &R::swapEncrypted);
        f.required("pressureLevel", &R::pressureLevel);
        f.required("healthScore", &R::healthScore);
        f.required("activeDiskPoolCount", &R::activeDiskPoolCount);
        f.required("diskPoolVirtualBytes", &R::diskPoolVirtualBytes);
        f.required("diskPoolActualDiskBytes", &R::diskPoolActualDiskBytes);
        f.required("diskPoolNames", &R::diskPoolNames);
        f.required("mountedSparseDiskCount", &R::mountedSparseDiskCount);
        f.required("sparseDiskVirtualBytes", &R::sparseDiskVirtualBytes);
        f.required("sparseDiskActualBytes", &R::sparseDiskActualBytes);
        f.required("sparseDiskNames", &R::sparseDiskNames);
        f.required("mountedRAMDiskCount", &R::mountedRAMDiskCount);
        f.required("ramDiskTotalBytes", &R::ramDiskTotalBytes);
        f.required("ramDiskNames", &R::ramDiskNames);
        f.required("frozenAppCount", &R::frozenAppCount);
        f.required("frozenPIDs", &R::frozenPIDs);
        f.required("reclaimedFromFrozenBytes", &R::reclaimedFromFrozenBytes);
        // The one key that is not required: a status without a run still decodes.
        f.field("offloadProgress", &R::offloadProgress);
    }

    // One pool, sparse disk or RAM disk is enough. The counts decide, not the sizes, so a mounted
    // disk of unknown size counts too.
    bool hasVirtualDiskExpansion() const {
        return activeDiskPoolCount > 0 || mountedSparseDiskCount > 0 || mountedRAMDiskCount > 0;
    }
    // Pools of 20 GB and sparse disks of 10 GB give 30 GB. RAM disks are left out, so this can be
    // 0 while hasVirtualDiskExpansion() is true. A sum too large for the type stops at its limit
    // and does not wrap round to a negative size.
    qint64 totalVirtualPoolCapacityBytes() const {
        return Platform::saturatingSum({diskPoolVirtualBytes, sparseDiskVirtualBytes});
    }
    // Covers the same two kinds of storage as the capacity above, so the two results can be
    // compared directly.
    qint64 totalVirtualDiskActualBytes() const {
        return Platform::saturatingSum({diskPoolActualDiskBytes, sparseDiskActualBytes});
    }
};
