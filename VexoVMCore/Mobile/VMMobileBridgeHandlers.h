#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Mobile/MobileDisplay.h"
#include "VexoVMCore/Mobile/MobileReplies.h"
#include "VexoVMCore/Mobile/MobileRequests.h"
#include <QCoroTask>
#include <QDir>

// What a phone has sent, in a folder of its own. Both go once nobody holds it any more.
struct MobileUpload {
    explicit MobileUpload(QString file) : file(std::move(file)) {}
    MobileUpload(const MobileUpload&) = delete;
    ~MobileUpload() {
        Platform::inBackground([folder = QFileInfo(file).path()] { QDir(folder).removeRecursively(); });
    }
    const QString file;
};

// How the bridge reaches the application, on the main thread. Only paired devices get this far.
struct VMMobileBridgeHandlers {
    using Answer = QCoro::Task<MobileActionResponse>;

    std::function<MobileHostSnapshot()> hostSnapshot;
    std::function<QList<MobileVMSummary>()> listVMs;
    std::function<Answer(QUuid, MobileVMActionRequest)> performVMAction;
    std::function<std::optional<MobileConsoleSnapshot>(QUuid)> consoleSnapshot;
    std::function<MobileActionResponse(QUuid, MobileSerialRequest)> sendSerial;
    std::function<Answer(QUuid, QString command)> runExec;
    std::function<Answer(QUuid, std::shared_ptr<const MobileUpload>)> dropFile;
    std::function<QCoro::Task<std::optional<MobileScreenFrame>>(QUuid, int maxWidth, double quality)> captureScreen;
    std::function<Answer(QUuid, MobileDisplayInputRequest)> sendDisplayInput;
    std::function<QList<MobilePluginSummary>()> listPlugins;
    std::function<Answer(QString pluginID, MobilePluginActionRequest)> performPluginAction;
};
