/*
 * Follows a left drag that begins on an embedded region, and reports when the mouse leaves the
 * window or comes back, and where it was let go outside. The release sets the tracking back for
 * the next press. Both callbacks must be set, as they are called without a check.
 */
#include "VexoKit/Windows/VexoTearOffDragRegion.h"
#include "VexoKit/Windows/VexoDraggableFloatingPanel.h"
#include <QMouseEvent>

namespace {

class Region : public QWidget, public VexoCustomDragTrackingView {
public:
    explicit Region(std::shared_ptr<const VexoTearOff> tearOff) : m_tearOff(std::move(tearOff)) {
        setCursor(Qt::OpenHandCursor);
    }

protected:
    void mousePressEvent(QMouseEvent* event) override {
        m_tracking = event->button() == Qt::LeftButton;
        m_start = event->globalPosition();
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        const QPointF way = event->globalPosition() - m_start;
        // The 8 pixels matter only until they are passed once; coming back near the start still
        // counts.
        if (!m_tracking || (!m_moved && std::hypot(way.x(), way.y()) < 8)) return;
        m_moved = true;
        setCursor(Qt::ClosedHandCursor);
        // A frame from x = 100 to 499 counts as 96 to 503 here, so 504 is outside.
        const QRect host = window()->frameGeometry().adjusted(-4, -4, 4, 4);
        setOutside(!host.contains(event->globalPosition().toPoint()));
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        if (event->button() != Qt::LeftButton || !std::exchange(m_tracking, false)) return;
        m_moved = false;
        setCursor(Qt::OpenHandCursor);
        const auto tearOff = m_tearOff; // the first answer may drop this region
        // Kept because the next line resets it: the listener hears false first, then the drop.
        const bool dropped = m_outside;
        setOutside(false);
        if (dropped) tearOff->onTearOffDropped(event->globalPosition().toPoint());
    }

private:
    void setOutside(bool outside) {
        if (std::exchange(m_outside, outside) != outside) m_tearOff->onTearOffStateChanged(outside);
    }
    const std::shared_ptr<const VexoTearOff> m_tearOff;
    bool m_tracking = false, m_moved = false, m_outside = false;
    QPointF m_start;
};

} // namespace

UI::View VexoTearOffDragRegion(const VexoTearOff& tearOff) {
    return UI::Component([tearOff](std::shared_ptr<VexoTearOff>& current) {
        if (!current) current = std::make_shared<VexoTearOff>();
        *current = tearOff;
        // The region holds the same object that a later run fills anew, so it calls the newest
        // callbacks.
        return UI::Embedded([current] { return new Region(current); });
    });
}
