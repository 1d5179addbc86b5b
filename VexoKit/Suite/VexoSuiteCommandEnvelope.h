#pragma once
#include "VexoKit/Suite/VexoSuiteApp.h"
#include "VexoKit/Suite/VexoSuiteCommandKind.h"

// One request from one application of the suite to another.
struct VexoSuiteCommandEnvelope {
    QUuid id;
    QDateTime timestamp;
    VexoSuiteApp sourceApp = VexoSuiteApp::vexoVM;
    VexoSuiteApp targetApp = VexoSuiteApp::vexoVM;
    VexoSuiteCommandKind kind = VexoSuiteCommandKind::vmRefresh;
    std::optional<qint32> targetPID;
    std::optional<QString> targetName; // what the command acts on, such as a machine's name or identifier
    std::optional<QString> payload;
    bool operator==(const VexoSuiteCommandEnvelope&) const = default;
    static void fields(auto& f) {
        using E = VexoSuiteCommandEnvelope;
        f.required("id", &E::id);
        f.required("timestamp", &E::timestamp);
        f.required("sourceApp", &E::sourceApp);
        f.required("targetApp", &E::targetApp);
        f.required("kind", &E::kind);
        f.field("targetPID", &E::targetPID);
        f.field("targetName", &E::targetName);
        f.field("payload", &E::payload);
    }
};
