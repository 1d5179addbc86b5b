#pragma once
#include "Platform/UI/Desktop/WidgetDesktop.h"

namespace UI {

// For a program without a display. A question would stand for ever, so it is dismissed; the terminal learns of both
// questions and notifications.
class UnseenDesktop : public WidgetDesktop {
public:
    QCoro::Task<Platform::AlertAnswer> ask(Platform::Alert alert) override {
        qWarning("Nobody can answer without a display: %s", qUtf8Printable(alert.message));
        co_return dismissed(alert);
    }
    void notify(const QString& title, const QString& text) override {
        qWarning("%s", qUtf8Printable(text));
        WidgetDesktop::notify(title, text);
    }
};

} // namespace UI
