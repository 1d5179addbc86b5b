#pragma once
#include <QCoreApplication>
#include <QElapsedTimer>

// Runs the event loop until the condition holds; false when it doesn't in time.
bool eventually(auto condition, int seconds = 120) {
    QElapsedTimer timer;
    timer.start();
    while (!condition()) {
        if (timer.elapsed() > seconds * 1000) return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
        QThread::msleep(1);
    }
    return true;
}
