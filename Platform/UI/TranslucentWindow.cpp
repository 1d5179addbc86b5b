#include "Platform/UI/TranslucentWindow.h"
#include <QEvent>
#include <cmath>

namespace UI {

// At a scale like 110% Qt clears a row or column more than it lets be painted, and that would stay as a dark line. So
// such a window is painted as a whole.
class WholeRepaint : public QObject {
    bool eventFilter(QObject* object, QEvent* event) override {
        if (event->type() != QEvent::UpdateRequest) return false;
        auto* window = static_cast<QWidget*>(object);
        const double quarters = window->devicePixelRatioF() * 4;
        if (quarters != std::round(quarters)) window->update();
        return false;
    }
};

void makeTranslucent(QWidget& window) {
    static auto* wholeRepaint = new WholeRepaint; // windows outlive static destruction
    window.setAttribute(Qt::WA_TranslucentBackground);
    window.installEventFilter(wholeRepaint);
}

} // namespace UI
