#pragma once
#include <QCursor>
#include <QWidget>
#include <functional>

// For widgets that follow drags themselves: a draggable panel doesn't move under them.
struct VexoCustomDragTrackingView {
    virtual ~VexoCustomDragTrackingView() = default;
};

// A floating window that is dragged by any of its points, while the controls in it keep working. Under Wayland the
// compositor moves it, and only the beginning is told.
class VexoDraggableFloatingPanel : public QWidget {
public:
    explicit VexoDraggableFloatingPanel(const QRect& contentRect);

    std::function<void()> onEscapePressed, onDragCancelled;
    std::function<void(const QRect&frame)> onDragBegan, onDragMoved;
    std::function<void(QPoint origin)> onDragEnded;
    std::function<QPoint()> screenMouseLocationProvider = [] { return QCursor::pos(); };

protected:
    bool eventFilter(QObject* object, QEvent* event) override;
    bool event(QEvent* event) override;

private:
    enum class Drag { none, possible, running };
    void mousePressed(const QMouseEvent& event);
    bool mouseMoved();
    bool mouseReleased(const QMouseEvent& event);
    bool endDrag(); // true when the panel was moving
    void cancelDrag();

    Drag m_drag = Drag::none;
    QPoint m_startMouse, m_startOrigin;
};
