#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/CompositorHints.h"
#include "Platform/UI/Hand.h"
#include <QApplication>
#include <QScreen>
#include <QTimer>
#include <QWidget>
#include <QWindow>
#include <qpa/qplatformnativeinterface.h>
#include <qpa/qplatformwindow.h>
#include <xcb/xcb.h>

namespace UI {

QList<QWidget*> openWindows() {
    QList<QWidget*> open;
    for (const auto* window : QGuiApplication::topLevelWindows())
        if (window->isVisible() && window->type() == Qt::Window)
            if (auto* widget = QWidget::find(window->winId())) open.append(widget);
    return open;
}

constexpr QMargins usualFrame(4, 40, 4, 8); // the desktop tells its real size only once the window is shown

static QRect roomOn(const QScreen* screen) {
    if (!isUnderWayland()) return screen->availableGeometry();
    constexpr QMargins panel(0, 32, 0, 0); // Wayland doesn't tell what its panels take
    return QRect(screen->geometry().topLeft(), CompositorHints::sizeOf(*screen)) - panel;
}

QSize roomForOtherPrograms() {
    const QScreen* screen = QGuiApplication::primaryScreen();
    const QSize room = roomOn(screen).size().shrunkBy(usualFrame);
    if (!isUnderWayland()) return room * screen->devicePixelRatio();
    // There they have windows of X11, which GNOME enlarges as it does ours. QEMU's begins in the middle, and then grows
    // to the right and downwards.
    constexpr QSize begins(640, 480);
    return CompositorHints::keepsWindowsInSight() ? room : (room + begins) / 2;
}

namespace {

class ScreenFit : public QObject {
public:
    ScreenFit(QWidget* window, QSize least) : QObject(window), m_window(*window), m_least(least) {
        window->installEventFilter(this);
        connect(qApp, &QGuiApplication::screenAdded, this, &ScreenFit::fit);
        follow();
    }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Show || event->type() == QEvent::ScreenChangeInternal) follow();
        if (event->type() == QEvent::Show && !event->spontaneous()) comeIntoSight();
        // GNOME gives a window that it had maximised a size of its own, which arrives after the state.
        if (event->type() == QEvent::WindowStateChange) m_awaitsSize = true;
        if (event->type() == QEvent::Resize && std::exchange(m_awaitsSize, false))
            QMetaObject::invokeMethod(this, &ScreenFit::fit, Qt::QueuedConnection);
        return false;
    }
    void follow() {
        disconnect(m_resolution);
        m_resolution = connect(m_window.screen(), &QScreen::availableGeometryChanged, this, [this] {
            fit();
            comeIntoSight();
        });
        fit();
    }
    // It may have been left at the far end of a larger screen. Before it is shown its frame isn't known, and a place
    // for both would be taken for that of its content: the title bar would leave the screen.
    void comeIntoSight() {
        if (isUnderWayland()) return; // which sees to that, and tells no places
        const QRect content = m_window.geometry(), screen = roomOn(m_window.screen()), room = screen - usualFrame;
        if (m_window.isMaximized() || m_window.isFullScreen() || screen.contains(content)) return;
        const QSize left = (room.size() - content.size()).expandedTo({0, 0});
        const QPoint place = content.topLeft() - room.topLeft();
        const QPoint inSight(qBound(0, place.x(), left.width()), qBound(0, place.y(), left.height()));
        m_window.setGeometry({room.topLeft() + inSight, content.size()});
    }
    void fit() {
        // Wayland tells where a window goes only when it is there, too late for the size that it gets.
        QSize least = m_least;
        for (const QScreen* screen : isUnderWayland() ? QGuiApplication::screens() : QList{m_window.screen()})
            least = least.boundedTo(roomOn(screen).size().shrunkBy(usualFrame));
        m_window.setMinimumSize(least);
        const QSize room = roomOn(m_window.screen()).size().shrunkBy(usualFrame);
        if (!m_window.isMaximized() && !m_window.isFullScreen()) m_window.resize(m_window.size().boundedTo(room));
    }
    QWidget& m_window;
    const QSize m_least;
    bool m_awaitsSize = false;
    QMetaObject::Connection m_resolution;
};

} // namespace

void keepWithinScreen(QWidget* window, QSize least) { new ScreenFit(window, least); }

void placeOnScreen(QWidget* window, QSize wishedSize) {
    const QRect room = roomOn(QGuiApplication::primaryScreen());
    window->resize(wishedSize.boundedTo(room.size().shrunkBy(usualFrame)));
    window->move(room.center() - QRect({}, window->size().grownBy(usualFrame)).center());
}

QWindow* foremostOver(QWindow* window) {
    if (auto* modal = QGuiApplication::modalWindow(); modal && modal->modality() == Qt::ApplicationModal) return modal;
    const auto windows = QGuiApplication::topLevelWindows();
    for (auto at = windows.rbegin(); at != windows.rend(); ++at) // the newest covers the others
        if ((*at)->isVisible() && (*at)->isModal() && (*at)->transientParent() == window) return foremostOver(*at);
    return window;
}

// The window and what stands over it, up to the foremost. For the compositor only: the widgets aren't hidden.
static void makeAnew(QWindow* window, QWindow* foremost) {
    QList<QWindow*> stack{foremost};
    while (stack.first() != window && stack.first()->transientParent()) stack.prepend(stack.first()->transientParent());
    for (auto over = stack.rbegin(); over != stack.rend(); ++over) {
        CompositorHints::holdShortcuts(*over, false); // it asks again once it has the keyboard
        (*over)->handle()->setVisible(false);
    }
    for (QWindow* next : stack) {
        QWidget* widget = QWidget::find(next->winId());
        // The size that it starts with is the one that it returns to from the full screen.
        if (widget->isFullScreen() || widget->isMaximized()) next->resize(widget->normalGeometry().size());
        next->handle()->setVisible(true);
        if (next->isModal()) CompositorHints::isModal(next);
        widget->update(); // an old picture is never sent again
    }
}

// A Wayland compositor may not listen, or only mark the window, but it shows every new one. One that was minimised has
// taken its question along.
static void insistOnFront(QWindow* window) {
    auto* patience = new QTimer(window);
    QObject::connect(qApp, &QGuiApplication::focusWindowChanged, patience, [window, patience](QWindow* focused) {
        if (focused == window) patience->deleteLater();
    });
    patience->callOnTimeout([window, patience] {
        QWindow* foremost = foremostOver(window);
        if (window->isVisible() && !foremost->isActive()) makeAnew(window, foremost);
        patience->deleteLater();
    });
    patience->setSingleShot(true);
    patience->start(300);
}

static void showInFront(QWidget* window) {
    const bool isNew = !window->isVisible();
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->show();
    window->raise();
    QWindow* foremost = foremostOver(window->windowHandle());
    foremost->requestActivate();
    if (isUnderWayland() && !isNew && !foremost->isActive()) insistOnFront(window->windowHandle());
}

void bringToFront(QWidget* window) {
    onceNobodyTypes(window, [window] { showInFront(window); });
}

bool isUnderWayland() { return QGuiApplication::platformName().startsWith(QLatin1StringView("wayland")); }

QString activationToken() {
    const QString token = qEnvironmentVariable("XDG_ACTIVATION_TOKEN");
    return token.isEmpty() ? qEnvironmentVariable("DESKTOP_STARTUP_ID") : token;
}

// The desktop's pointer looks busy until the program that it starts shows a new window, or says so.
static void endBusyPointer(xcb_connection_t* x, const QString& token) {
    const auto atom = [x](QByteArrayView name) {
        const auto asked = xcb_intern_atom(x, false, quint16(name.size()), name.data());
        const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> reply(
            xcb_intern_atom_reply(x, asked, nullptr), std::free);
        return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
    };
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(x)).data->root;
    xcb_client_message_event_t message{.response_type = XCB_CLIENT_MESSAGE, .format = 8, .window = root};
    message.type = atom("_NET_STARTUP_INFO_BEGIN");
    constexpr qsizetype most = sizeof message.data;
    const QByteArray text = "remove: ID=" + token.toUtf8() + '\0';
    for (qsizetype at = 0; at < text.size(); at += most) {
        std::ranges::copy(text.mid(at, most).leftJustified(most, '\0'), message.data.data8);
        xcb_send_event(x, false, root, XCB_EVENT_MASK_PROPERTY_CHANGE, reinterpret_cast<const char*>(&message));
        message.type = atom("_NET_STARTUP_INFO");
    }
    xcb_flush(x);
}

void useActivationToken(const QString& token) {
    if (token.isEmpty()) return;
    qputenv("XDG_ACTIVATION_TOKEN", token.toUtf8()); // read with the next activation under Wayland
    const auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11) return;
    endBusyPointer(x11->connection(), token);
    // X11 compares times: that of the user's click is the token's last part.
    const qsizetype at = token.lastIndexOf(QLatin1StringView("_TIME"));
    bool isNumber = false;
    const quint32 time = at < 0 ? 0 : QStringView(token).mid(at + 5).toUInt(&isNumber);
    if (!isNumber) return;
    auto* function = QGuiApplication::platformNativeInterface()->nativeResourceFunctionForScreen("setapptime");
    const auto setTime = reinterpret_cast<void (*)(QScreen*, quint32)>(reinterpret_cast<void*>(function));
    if (setTime) setTime(QGuiApplication::primaryScreen(), time);
}

} // namespace UI
