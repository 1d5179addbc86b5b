#include "Platform/UI/Desktop/LogoutByClosing.h"
#include "Platform/Desktop/DesktopSession.h"
#include "Platform/UI/Desktop/Activation.h"
#include <QApplication>
#include <QCloseEvent>
#include <QPointer>
#include <QWidget>
#include <QWindow>
#include <algorithm>

namespace UI {

LogoutByClosing::LogoutByClosing(std::function<QCoro::Task<>()> handler) : m_handler(std::move(handler)) {
    qApp->installEventFilter(this);
}

bool LogoutByClosing::eventFilter(QObject* target, QEvent* event) {
    if (event->type() != QEvent::Close || !target->isWindowType()) return false;
    const auto windows = openWindows();
    const auto window = std::ranges::find(windows, target, &QWidget::windowHandle);
    if (window == windows.end() || *window == m_closing) return false;
    event->ignore();
    Platform::spawn(close(*window));
    return true;
}

QCoro::Task<> LogoutByClosing::close(QWidget* window) {
    const QPointer alive(window);
    if (co_await Platform::DesktopSession::isEnding()) co_return co_await m_handler();
    if (!alive) co_return;
    m_closing = window;
    window->close();
    m_closing = nullptr;
}

} // namespace UI
