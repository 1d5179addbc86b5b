#pragma once
#include "VexoVMCore/Images/TartPullProgress.h"
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include <QCoroTask>
#include <functional>
#include <stop_token>

struct VMMachineSpec;

// Makes a machine of a Tart image in a registry.
namespace TartOCIPullEngine {

struct Options {
    std::optional<QString> customName;
    QString storageRoot;
    HostVirtualizationCapabilities host;
    std::function<void(const TartPullProgress&)> onProgress; // on the main thread, and no more once it is stopped
    std::stop_token stop;
};

// The bundle is whole, or there is none. The caller keeps the record. A pull that was stopped throws VMDiskWorkStopped.
QCoro::Task<VMMachineSpec> pullAndCreateMachine(QString reference, Options options);

} // namespace TartOCIPullEngine
