#pragma once
#include <QCoroTask>
#include <QPointer>
#include <QWidget>
#include <functional>

namespace UI {

// Plasma under Wayland tells the end of its session only by closing all windows, and waits until they have gone. Then
// the handler runs, and the windows stay until the program ends.
class LogoutByClosing : public QObject {
public:
    explicit LogoutByClosing(std::function<QCoro::Task<>()> handler);

private:
    bool eventFilter(QObject* target, QEvent* event) override;
    QCoro::Task<> close(QPointer<QWidget> window);
    const std::function<QCoro::Task<>()> m_handler;
    QWidget* m_closing = nullptr;
};

} // namespace UI
