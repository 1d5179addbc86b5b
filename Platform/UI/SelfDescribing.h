#pragma once
#include <QWidget>

class QAccessibleInterface;

namespace UI {

// A control whose kind in Qt would tell screen readers something else than its element shows.
class SelfDescribing {
public:
    virtual ~SelfDescribing() = default;
    virtual QAccessibleInterface* makeAccessible() = 0;
};

// Qt tells screen readers of each name that is set, also of the same again. In such a flood they miss what matters.
inline void callIt(QWidget* widget, const QString& name) {
    if (widget->accessibleName() != name) widget->setAccessibleName(name);
}
inline void describeIt(QWidget* widget, const QString& description) {
    if (widget->accessibleDescription() != description) widget->setAccessibleDescription(description);
}

} // namespace UI
