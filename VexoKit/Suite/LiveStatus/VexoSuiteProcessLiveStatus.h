#pragma once
#include "Platform/Foundation/Json.h"
#include <QCoreApplication>

// What the suite's process manager has found.
struct VexoSuiteProcessLiveStatus {
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    qint64 totalProcessCount = 0, unresponsiveCount = 0, problematicCount = 0;
    QStringList unresponsiveAppNames = {};
    qint64 memoryLeakCount = 0;
    QList<qint32> autoFrozenPIDs = {};
    std::optional<QString> activeFocusProfileName = {};
    qint64 reclaimedFocusBytes = 0, listeningPortCount = 0;
    bool operator==(const VexoSuiteProcessLiveStatus&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteProcessLiveStatus;
        f.required("timestamp", &R::timestamp);
        f.required("senderPID", &R::senderPID);
        f.required("totalProcessCount", &R::totalProcessCount);
        f.required("unresponsiveCount", &R::unresponsiveCount);
        f.required("problematicCount", &R::problematicCount);
        f.required("unresponsiveAppNames", &R::unresponsiveAppNames);
        f.required("memoryLeakCount", &R::memoryLeakCount);
        f.required("autoFrozenPIDs", &R::autoFrozenPIDs);
        f.field("activeFocusProfileName", &R::activeFocusProfileName);
        f.required("reclaimedFocusBytes", &R::reclaimedFocusBytes);
        f.required("listeningPortCount", &R::listeningPortCount);
    }
};
