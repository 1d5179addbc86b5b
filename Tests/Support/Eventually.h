#pragma once
#include <QCoreApplication>
#include <QElapsedTimer>

// Runs the event loop until the condition holds; false when it doesn't within ten seconds.
bool eventually(auto condition) {
    QElapsedTimer timer;
    timer.start();
    while (!condition()) {
        if (timer.elapsed() > 10'000) return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
        QThread::msleep(1);
    }
    return true;
}
