#pragma once
#include "Platform/Foundation/Published.h"

// Keeps the application's windows out of the taskbar while `isHidden` holds. X11 desktops leave that to programs,
// others don't.
class TaskbarPresence : public QObject {
public:
    explicit TaskbarPresence(std::function<bool()> isHidden);

protected:
    bool eventFilter(QObject* target, QEvent* event) override;

private:
    void tellDesktop() const;
    const std::function<bool()> m_isHidden;
    Platform::Observation m_observation;
};
