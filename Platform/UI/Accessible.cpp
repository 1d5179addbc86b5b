#include "Platform/UI/Accessible.h"

namespace UI {

QString textWithin(const Element& element) {
    QStringList texts;
    if (const auto own = element.reads(); !own.isEmpty()) texts << own;
    for (auto& child : element.children())
        if (const auto text = textWithin(*child); !text.isEmpty()) texts << text;
    return texts.join(' ');
}

static void collectWidgets(const Element& element, QList<QWidget*>& widgets) {
    if (element.widget())
        widgets << element.widget();
    else
        for (auto& child : element.children()) collectWidgets(*child, widgets);
}
QWidget* onlyWidget(const Element& element) {
    QList<QWidget*> widgets;
    collectWidgets(element, widgets);
    return widgets.size() == 1 ? widgets.first() : nullptr;
}

} // namespace UI
