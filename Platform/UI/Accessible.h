#pragma once
#include "Platform/UI/Element.h"
#include <QAccessible>
#include <QWidget>

namespace UI {

// Shows one of its children, whichever suits. The first says the most.
class OneOfSeveral {
public:
    virtual ~OneOfSeveral() = default;
};

// What a person reads in an element and all it holds.
QString textWithin(const Element& element);

// The one widget that an element holds, not counting those inside it; none if there are several.
QWidget* onlyWidget(const Element& element);

bool holdsWidget(const Element& element);

// Stands for texts, drawings or several controls that have a name or a tooltip in common.
class Described : public QWidget {
public:
    QAccessible::Role role = QAccessible::StaticText;
};

// Gives screen readers the texts that windows paint (a factory for QAccessible).
QAccessibleInterface* accessibleHost(const QString& kind, QObject* object);

} // namespace UI
