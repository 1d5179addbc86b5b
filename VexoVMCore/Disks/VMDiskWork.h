#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoKit/Texts/VexoText.h"
#include <QElapsedTimer>
#include <functional>
#include <stop_token>

// How a long operation on disks is watched and stopped. All of them block: call them by Platform::inBackground().
// One that is stopped throws VMDiskWorkStopped and leaves nothing behind.
struct VMDiskWork {
    std::stop_token stop;
    std::function<void(qint64 done, qint64 total)> progress; // bytes or another measure; on the working thread
    qint64 reserve = 0;                  // a copy that would leave less room than this on its drive isn't made
    std::function<void()> mustGoOn = {}; // throws once there is no sense in it; asked all along, and at its very end
};

class VMDiskWorkStopped : public Platform::Error {
public:
    VMDiskWorkStopped() : Platform::Error(vexoText("Operation cancelled.", "İşlem iptal edildi.")) {}
};

// Counts the bytes of one operation.
class VMDiskMeter {
public:
    VMDiskMeter(const VMDiskWork& work, qint64 total) : m_work(work), m_total(total) {}

    void advance(qint64 bytes) {
        if (m_work.stop.stop_requested()) throw VMDiskWorkStopped();
        m_done = qMin(m_done + bytes, m_total);
        const bool isDue = !m_sinceReport.isValid() || m_sinceReport.elapsed() >= 100 || m_done == m_total;
        if (!isDue) return;
        m_sinceReport.start();
        if (m_work.mustGoOn) m_work.mustGoOn();
        if (m_work.progress) m_work.progress(m_done, m_total);
    }

    qint64 reserve() const { return m_work.reserve; }

private:
    const VMDiskWork& m_work;
    qint64 m_done = 0, m_total;
    QElapsedTimer m_sinceReport;
};
