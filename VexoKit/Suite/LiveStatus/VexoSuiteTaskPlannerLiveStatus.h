#pragma once
#include "Platform/Foundation/Json.h"
#include <QCoreApplication>
#include <QRectF>

// A window's frame, in the coordinates of all screens.
struct VexoScreenRect {
    double x = 0, y = 0, width = 0, height = 0;
    bool operator==(const VexoScreenRect&) const = default;
    static void fields(auto& f) {
        using R = VexoScreenRect;
        f.required("x", &R::x);
        f.required("y", &R::y);
        f.required("width", &R::width);
        f.required("height", &R::height);
    }

    static VexoScreenRect of(const QRectF& frame); // a negative size becomes 0
    QRectF rect() const { return {x, y, width, height}; }
};

// The day in the suite's task planner.
struct VexoSuiteTaskPlannerLiveStatus {
    QDateTime timestamp = QDateTime::currentDateTimeUtc();
    qint32 senderPID = qint32(QCoreApplication::applicationPid());
    qint64 openTodayCount = 0, completedTodayCount = 0, overdueCount = 0, inProgressCount = 0;
    qint64 plannedMinutesToday = 0, dailyCapacityMinutes = 360;
    std::optional<QString> nextBestTaskID = {}, nextBestTaskTitle = {};
    qint64 nextBestTaskMinutes = 25;
    std::optional<VexoScreenRect> miniPanelFrame = {}, studioWindowFrame = {};
    bool isFocusDockedInside = false;
    bool operator==(const VexoSuiteTaskPlannerLiveStatus&) const = default;
    static void fields(auto& f) {
        using R = VexoSuiteTaskPlannerLiveStatus;
        f.required("timestamp", &R::timestamp);
        f.required("senderPID", &R::senderPID);
        f.field("openTodayCount", &R::openTodayCount);
        f.field("completedTodayCount", &R::completedTodayCount);
        f.field("overdueCount", &R::overdueCount);
        f.field("inProgressCount", &R::inProgressCount);
        f.field("plannedMinutesToday", &R::plannedMinutesToday);
        f.field("dailyCapacityMinutes", &R::dailyCapacityMinutes);
        f.field("nextBestTaskID", &R::nextBestTaskID);
        f.field("nextBestTaskTitle", &R::nextBestTaskTitle);
        f.field("nextBestTaskMinutes", &R::nextBestTaskMinutes);
        f.field("miniPanelFrame", &R::miniPanelFrame);
        f.field("studioWindowFrame", &R::studioWindowFrame);
        f.field("isFocusDockedInside", &R::isFocusDockedInside);
        f.then([](R& read) { read = read.normalized(); });
    }

    VexoSuiteTaskPlannerLiveStatus normalized() const;
};
