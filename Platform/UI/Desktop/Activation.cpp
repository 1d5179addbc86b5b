#include "Platform/UI/Desktop/Activation.h"
#include <QApplication>
#include <QScreen>
#include <QWidget>
#include <QWindow>
#include <qpa/qplatformnativeinterface.h>

namespace UI {

QList<QWidget*> openWindows() {
    QList<QWidget*> open;
    for (const auto* window : QGuiApplication::topLevelWindows())
        if (window->isVisible() && window->type() == Qt::Window)
            if (auto* widget = QWidget::find(window->winId())) open.append(widget);
    return open;
}

void placeOnScreen(QWidget* window, QSize wishedSize) {
    constexpr QMargins frame(4, 40, 4, 8); // the desktop tells its real size only once the window is shown
    const QMargins panel(0, isUnderWayland() ? 32 : 0, 0, 0); // Wayland doesn't tell what its panels take
    const QRect room = QGuiApplication::primaryScreen()->availableGeometry() - panel;
    window->resize(wishedSize.boundedTo(room.size().shrunkBy(frame)));
    window->move(room.center() - QRect({}, window->size().grownBy(frame)).center());
}

void bringToFront(QWidget* window) {
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->show();
    window->raise();
    // A question or sheet over it takes the keyboard in its place.
    auto* modal = QApplication::activeModalWidget();
    auto* under = modal;
    while (under && under != window) under = under->parentWidget();
    const bool blocked = modal && (under || modal->windowModality() == Qt::ApplicationModal);
    (blocked ? modal : window)->activateWindow();
}

bool isUnderWayland() { return QGuiApplication::platformName().startsWith(QLatin1StringView("wayland")); }

QString activationToken() {
    const QString token = qEnvironmentVariable("XDG_ACTIVATION_TOKEN");
    return token.isEmpty() ? qEnvironmentVariable("DESKTOP_STARTUP_ID") : token;
}

void useActivationToken(const QString& token) {
    if (token.isEmpty()) return;
    qputenv("XDG_ACTIVATION_TOKEN", token.toUtf8()); // read with the next activation under Wayland
    // X11 compares times: that of the user's click is the token's last part.
    const qsizetype at = token.lastIndexOf(QLatin1StringView("_TIME"));
    bool isNumber = false;
    const quint32 time = at < 0 ? 0 : QStringView(token).mid(at + 5).toUInt(&isNumber);
    if (!isNumber || !qApp->nativeInterface<QNativeInterface::QX11Application>()) return;
    auto* function = QGuiApplication::platformNativeInterface()->nativeResourceFunctionForScreen("setapptime");
    const auto setTime = reinterpret_cast<void (*)(QScreen*, quint32)>(reinterpret_cast<void*>(function));
    if (setTime) setTime(QGuiApplication::primaryScreen(), time);
}

} // namespace UI
