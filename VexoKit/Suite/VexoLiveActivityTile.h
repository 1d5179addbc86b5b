#pragma once
#include "VexoKit/Suite/VexoSuiteApp.h"
#include <QCoreApplication>

// What an application shows of itself in the others.
struct VexoLiveActivityTile {
    enum class Tone { neutral, active, success, warning, danger };

    VexoSuiteApp app = VexoSuiteApp::vexoVM;
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    QString titleEN;
    QString titleTR;
    QString primaryMetric;
    std::optional<QString> secondaryMetric;
    std::optional<double> progress; // 0 to 1
    QString symbolName = app.symbolName();
    Tone tone = Tone::neutral;
    qint64 priority = 0; // higher ones come first
    bool operator==(const VexoLiveActivityTile&) const = default;
    static void fields(auto& f) {
        using T = VexoLiveActivityTile;
        f.required("app", &T::app);
        f.required("timestamp", &T::timestamp);
        f.required("senderPID", &T::senderPID);
        f.required("titleEN", &T::titleEN);
        f.required("titleTR", &T::titleTR);
        f.required("primaryMetric", &T::primaryMetric);
        f.field("secondaryMetric", &T::secondaryMetric);
        f.field("progress", &T::progress);
        f.required("symbolName", &T::symbolName);
        f.required("tone", &T::tone);
        f.required("priority", &T::priority);
    }

    QString id() const { return app.rawValue(); }
};
