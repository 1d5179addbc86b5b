#include "VexoVM/Shell/TaskbarPresence.h"
#include "Platform/UI/Desktop/Activation.h"
#include <QApplication>
#include <QWidget>
#include <xcb/xcb.h>

static xcb_atom_t atom(xcb_connection_t* x, QByteArrayView name) {
    auto* reply = xcb_intern_atom_reply(x, xcb_intern_atom(x, false, quint16(name.size()), name.data()), nullptr);
    const xcb_atom_t atom = reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
    std::free(reply);
    return atom;
}

TaskbarPresence::TaskbarPresence(std::function<bool()> isHidden)
    : m_isHidden(std::move(isHidden))
    , m_observation([this] { tellDesktop(); }) {
    qApp->installEventFilter(this);
}

// A window's state is the desktop's only while the window is in sight, so it is told anew; and what hides a window from
// the taskbar may have gone when it is minimised.
bool TaskbarPresence::eventFilter(QObject* target, QEvent* event) {
    if ((event->type() == QEvent::Show || event->type() == QEvent::WindowStateChange) && target->isWindowType())
        QMetaObject::invokeMethod(
            this, [this] { tellDesktop(); }, Qt::QueuedConnection);
    return false;
}

void TaskbarPresence::tellDesktop() const {
    const bool hidden = m_isHidden();
    const auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    auto* x = x11 ? x11->connection() : nullptr;
    if (!x) return;
    static const xcb_atom_t state = atom(x, "_NET_WM_STATE"), skip = atom(x, "_NET_WM_STATE_SKIP_TASKBAR");
    for (const QWidget* window : UI::openWindows()) {
        xcb_client_message_event_t message{.response_type = XCB_CLIENT_MESSAGE, .format = 32, .type = state};
        message.window = xcb_window_t(window->winId());
        message.data.data32[0] = hidden; // 1 adds, 0 removes
        message.data.data32[1] = skip;
        message.data.data32[3] = 1; // from an application
        xcb_send_event(x, false, xcb_setup_roots_iterator(xcb_get_setup(x)).data->root,
                       XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                       reinterpret_cast<const char*>(&message));
    }
    xcb_flush(x);
}
