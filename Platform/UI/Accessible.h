#pragma once
#include "Platform/UI/Element.h"
#include <QAccessible>

namespace UI {

// What a person reads in an element and all it holds.
QString textWithin(const Element& element);

// The one widget that an element holds, not counting those inside it; none if there are several.
QWidget* onlyWidget(const Element& element);

// Gives screen readers the texts that windows paint (a factory for QAccessible).
QAccessibleInterface* accessibleHost(const QString& kind, QObject* object);

} // namespace UI
