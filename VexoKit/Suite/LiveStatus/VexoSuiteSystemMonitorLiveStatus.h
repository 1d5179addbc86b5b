#pragma once
#include "Platform/Foundation/Json.h"
#include <QCoreApplication>

// What the suite's system monitor measures.
struct VexoSuiteSystemMonitorLiveStatus {
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    double cpuTotalPercent = 0, gpuTotalPercent = 0, memoryUsedPercent = 0;
    qint64 swapUsedBytes = 0;
    std::optional<double> cpuTempCelsius = {}, gpuTempCelsius = {}, socTempCelsius = {};
    std::optional<qint64> fanMaxRPM = {};
    std::optional<double> systemWatts = {};
    qint64 healthScore = 0;
    QString thermalState = {};
    std::optional<qint64> nvmeHealthPercent = {};
    bool operator==(const VexoSuiteSystemMonitorLiveStatus&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteSystemMonitorLiveStatus;
        f.required("timestamp", &R::timestamp);
        f.required("senderPID", &R::senderPID);
        f.required("cpuTotalPercent", &R::cpuTotalPercent);
        f.required("gpuTotalPercent", &R::gpuTotalPercent);
        f.required("memoryUsedPercent", &R::memoryUsedPercent);
        f.required("swapUsedBytes", &R::swapUsedBytes);
        f.field("cpuTempCelsius", &R::cpuTempCelsius);
        f.field("gpuTempCelsius", &R::gpuTempCelsius);
        f.field("socTempCelsius", &R::socTempCelsius);
        f.field("fanMaxRPM", &R::fanMaxRPM);
        f.field("systemWatts", &R::systemWatts);
        f.required("healthScore", &R::healthScore);
        f.required("thermalState", &R::thermalState);
        f.field("nvmeHealthPercent", &R::nvmeHealthPercent);
    }

    std::optional<double> headlineTempCelsius() const {
        return cpuTempCelsius ? cpuTempCelsius : socTempCelsius ? socTempCelsius : gpuTempCelsius;
    }
};
