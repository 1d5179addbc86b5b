#pragma once
#include "VexoVMCore/Mobile/MobileDisplay.h"
#include "VexoVMCore/Mobile/MobileReplies.h"
#include "VexoVMCore/Mobile/MobileRequests.h"
#include <QCoroTask>

// How the bridge reaches the application, on the main thread. Only paired devices get this far.
struct VMMobileBridgeHandlers {
    using Answer = QCoro::Task<MobileActionResponse>;

    std::function<MobileHostSnapshot()> hostSnapshot;
    std::function<QList<MobileVMSummary>()> listVMs;
    std::function<Answer(QUuid, MobileVMActionRequest)> performVMAction;
    std::function<std::optional<MobileConsoleSnapshot>(QUuid)> consoleSnapshot;
    std::function<MobileActionResponse(QUuid, MobileSerialRequest)> sendSerial;
    std::function<Answer(QUuid, QString command)> runExec;
    std::function<Answer(QUuid, QString stagedFile)> dropFile; // which is deleted once it has answered
    std::function<QCoro::Task<std::optional<MobileScreenFrame>>(QUuid, int maxWidth, double quality)> captureScreen;
    std::function<Answer(QUuid, MobileDisplayInputRequest)> sendDisplayInput;
    std::function<QList<MobilePluginSummary>()> listPlugins;
    std::function<Answer(QString pluginID, MobilePluginActionRequest)> performPluginAction;
};
