#pragma once
#include "Platform/UI/Desktop/WidgetDesktop.h"
#include <functional>

namespace UI {

// For a program without a display. A question would stand for ever, so it is dismissed, and the log says what it was.
class UnseenDesktop : public WidgetDesktop {
public:
    explicit UnseenDesktop(std::function<void(const QString& text)> log) : m_log(std::move(log)) {}

    bool isSeen() const override { return false; }
    QCoro::Task<Platform::AlertAnswer> ask(Platform::Alert alert) override {
        const QString question = alert.message + QStringLiteral(" — ") + alert.information;
        m_log(QStringLiteral("Nobody can answer without a display: ") + question.simplified());
        co_return dismissed(alert);
    }

private:
    std::function<void(const QString& text)> m_log;
};

} // namespace UI
