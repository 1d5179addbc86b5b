#include "Platform/UI/Desktop/LogoutByClosing.h"
#include "Platform/Desktop/DesktopSession.h"
#include "Platform/UI/Desktop/Activation.h"
#include <QApplication>
#include <QCloseEvent>
#include <QWindow>
#include <algorithm>

namespace UI {

LogoutByClosing::LogoutByClosing(std::function<QCoro::Task<>()> handler) : m_handler(std::move(handler)) {
    qApp->installEventFilter(this);
}

bool LogoutByClosing::eventFilter(QObject* target, QEvent* event) {
    if (event->type() != QEvent::Close || !target->isWindowType()) return false;
    const auto windows = openWindows();
    const auto found = std::ranges::find(windows, target, &QWidget::windowHandle);
    // A question or sheet just closes. But the window that it locks isn't told of the end.
    QWidget* const window = found == windows.end() ? nullptr : *found;
    if (window && window == m_closing) return false;
    // Not at once: where nobody has to be waited for, the window would be closed within its own event, which Qt
    // ignores.
    QMetaObject::invokeMethod(
        this, [this, window = QPointer(window)] { Platform::spawn(close(window)); }, Qt::QueuedConnection);
    if (window) event->ignore();
    return window;
}

QCoro::Task<> LogoutByClosing::close(QPointer<QWidget> window) {
    if (co_await Platform::DesktopSession::isEnding()) co_return co_await m_handler();
    if (!window) co_return;
    m_closing = window;
    window->close();
    m_closing = nullptr;
}

} // namespace UI
