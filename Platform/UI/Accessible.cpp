#include "Platform/UI/Accessible.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/SelfDescribing.h"
#include <QAccessibleWidget>

namespace UI {

QString textWithin(const Element& element) {
    if (const auto own = element.reads(); !own.isEmpty()) return own;
    QStringList texts;
    for (auto& child : element.children())
        if (const auto text = textWithin(*child); !text.isEmpty()) {
            texts << text;
            if (dynamic_cast<const OneOfSeveral*>(&element)) break;
        }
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

bool holdsWidget(const Element& element) {
    QList<QWidget*> widgets;
    collectWidgets(element, widgets);
    return !widgets.isEmpty();
}

// ---------------------------------------------------------------------------------------------- for screen readers
// A text that the window paints.
class AccessibleText : public QAccessibleInterface {
public:
    explicit AccessibleText(Element& element) : m_element(element) {}
    bool isValid() const override { return true; }
    QObject* object() const override { return nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    QAccessibleInterface* parent() const override {
        return QAccessible::queryAccessibleInterface(m_element.environment().host);
    }
    QAccessibleInterface* child(int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    QString text(QAccessible::Text kind) const override {
        return kind == QAccessible::Name ? m_element.reads() : QString();
    }
    void setText(QAccessible::Text, const QString&) override {}
    QRect rect() const override {
        const QRect frame = m_element.frameInWindow().toAlignedRect();
        return {m_element.environment().root->mapToGlobal(frame.topLeft()), frame.size()};
    }
    QAccessible::Role role() const override { return QAccessible::StaticText; }
    QAccessible::State state() const override { return {}; }

private:
    Element& m_element;
};

class AccessibleDescribed : public QAccessibleWidget {
public:
    using QAccessibleWidget::QAccessibleWidget;
    QAccessible::Role role() const override { return static_cast<Described*>(widget())->role; }
};

// Asked anew each time: a widget outlives its element by a turn, in which a screen reader may still come.
static Element* elementHostedBy(const QObject* widget) {
    for (auto* root : Root::all())
        if (auto* element = root->hostedBy(widget)) return element;
    return nullptr;
}

// A window, or a widget with elements in it: their texts and widgets, in the order of the tree. Others are as Qt has
// them. Which it is can change: Qt may ask while a widget is still being made, and keeps the answer.
class AccessibleHost : public QAccessibleWidget {
public:
    using QAccessibleWidget::QAccessibleWidget;
    // Readers say all that a dialog reads as soon as it opens: a question, which has a name. A sheet that is filled in
    // goes by its title.
    QAccessible::Role role() const override {
        if (!widget()->isWindow()) return QAccessibleWidget::role();
        const bool asks = widget()->isModal() && !widget()->accessibleName().isEmpty();
        return asks ? QAccessible::Dialog : QAccessible::Window;
    }
    int childCount() const override {
        return elementHostedBy(object()) ? int(all().size()) : QAccessibleWidget::childCount();
    }
    QAccessibleInterface* child(int index) const override {
        return elementHostedBy(object()) ? all().value(index) : QAccessibleWidget::child(index);
    }
    int indexOfChild(const QAccessibleInterface* child) const override {
        return elementHostedBy(object()) ? int(all().indexOf(const_cast<QAccessibleInterface*>(child)))
                                         : QAccessibleWidget::indexOfChild(child);
    }

private:
    QList<QAccessibleInterface*> all() const {
        QList<QAccessibleInterface*> found;
        if (const Element* element = elementHostedBy(object()))
            for (auto& child : element->children()) collect(*child, found);
        return found;
    }
    static void collect(Element& element, QList<QAccessibleInterface*>& found) {
        if (!element.isShown()) return;
        auto* widget = element.widget();
        if (widget) found << QAccessible::queryAccessibleInterface(widget);
        const auto* described = dynamic_cast<Described*>(widget);
        if (widget && !(described && described->role == QAccessible::Grouping)) return;
        if (!element.reads().isEmpty())
            found << element.accessible();
        else
            for (auto& child : element.children()) collect(*child, found);
    }
};

QAccessibleInterface* Element::accessible() {
    if (!m_accessible) m_accessible = QAccessible::registerAccessibleInterface(new AccessibleText(*this));
    return QAccessible::accessibleInterface(m_accessible);
}

QAccessibleInterface* accessibleHost(const QString& kind, QObject* object) {
    if (auto* own = dynamic_cast<SelfDescribing*>(object)) return own->makeAccessible();
    if (kind != QLatin1String("QWidget")) return nullptr;
    if (auto* described = dynamic_cast<Described*>(object)) return new AccessibleDescribed(described);
    return new AccessibleHost(static_cast<QWidget*>(object));
}

} // namespace UI
