/*
 * Watches the native window's mouse events before the controls get them, and turns a left press
 * that travels far enough into a move of the whole panel. A drag is possible from the press,
 * running once it has gone 4 pixels, and ends through endDrag. Presses pass on to the controls,
 * but the moves and the release of a running drag are kept from them.
 */
#include "VexoKit/Windows/VexoDraggableFloatingPanel.h"
#include "Platform/UI/Desktop/Activation.h"
#include <QAbstractSlider>
#include <QGuiApplication>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QTextEdit>
#include <QWindow>

// childAt gives the innermost widget, such as the viewport inside a text field, so the parents are
// asked too. Null, where no control lies under the mouse, gives false, and the panel may be
// dragged.
static bool followsDragsItself(const QWidget* widget) {
    for (; widget; widget = widget->parentWidget())
        if (qobject_cast<const QLineEdit*>(widget) || qobject_cast<const QTextEdit*>(widget) ||
            qobject_cast<const QPlainTextEdit*>(widget) || qobject_cast<const QAbstractSlider*>(widget) ||
            dynamic_cast<const VexoCustomDragTrackingView*>(widget))
            return true;
    return false;
}

VexoDraggableFloatingPanel::VexoDraggableFloatingPanel(const QRect& contentRect) {
    setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
    setGeometry(contentRect);
    // Without this there is no native window yet, and windowHandle() is null.
    create();
    windowHandle()->installEventFilter(this); // sees the mouse before any control does
}

bool VexoDraggableFloatingPanel::eventFilter(QObject* object, QEvent* event) {
    if (object != windowHandle()) return QWidget::eventFilter(object, event);
    switch (event->type()) {
    case QEvent::MouseButtonPress: mousePressed(*static_cast<QMouseEvent*>(event)); return false;
    case QEvent::MouseMove: return m_drag != Drag::none && mouseMoved();
    case QEvent::MouseButtonRelease: return mouseReleased(*static_cast<QMouseEvent*>(event));
    default: return false;
    }
}

void VexoDraggableFloatingPanel::mousePressed(const QMouseEvent& event) {
    endDrag();
    if (event.button() != Qt::LeftButton || followsDragsItself(childAt(event.position().toPoint()))) return;
    m_drag = Drag::possible;
    m_startMouse = screenMouseLocationProvider();
    m_startOrigin = pos();
}

bool VexoDraggableFloatingPanel::mouseMoved() {
    const QPoint way = screenMouseLocationProvider() - m_startMouse;
    const bool begins = m_drag == Drag::possible;
    // A way of (2, 3) is about 3.6 long and may still be a click; (0, 4) starts the drag.
    if (begins && std::hypot(way.x(), way.y()) < 4) return false;
    if (begins) {
        m_drag = Drag::running;
        QGuiApplication::setOverrideCursor(Qt::ClosedHandCursor);
        if (UI::isUnderWayland()) windowHandle()->startSystemMove();
    }
    move(m_startOrigin + way);
    if (begins && onDragBegan) onDragBegan(frameGeometry());
    if (onDragMoved) onDragMoved(frameGeometry());
    return true;
}

bool VexoDraggableFloatingPanel::mouseReleased(const QMouseEvent& event) {
    const QPoint origin = pos();
    if (event.button() != Qt::LeftButton || !endDrag()) return false;
    // The control under the mouse was pressed: it is released far from it, which is no click.
    const QPointF away(-10000, -10000);
    QMouseEvent release(QEvent::MouseButtonRelease, away, away, away, Qt::LeftButton, event.buttons(),
                        event.modifiers());
    // Comes back through eventFilter, but endDrag has set the state to none, so this release
    // passes on to the controls.
    QCoreApplication::sendEvent(windowHandle(), &release);
    if (onDragEnded) onDragEnded(origin);
    return true;
}

bool VexoDraggableFloatingPanel::endDrag() {
    // The state is cleared in the same step, so the cursor set in mouseMoved is restored once,
    // however the drag ends.
    const bool moved = std::exchange(m_drag, Drag::none) == Drag::running;
    if (moved) QGuiApplication::restoreOverrideCursor();
    return moved;
}

void VexoDraggableFloatingPanel::cancelDrag() {
    if (endDrag() && onDragCancelled) onDragCancelled();
}

bool VexoDraggableFloatingPanel::event(QEvent* event) {
    if (event->type() == QEvent::WindowDeactivate || event->type() == QEvent::Hide) cancelDrag();
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape) {
        cancelDrag();
        if (onEscapePressed) onEscapePressed();
        return true;
    }
    return QWidget::event(event);
}
