#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/Controls/ControlSize.h"
#include "Platform/UI/View.h"

namespace UI {

struct Span {
    qint64 from = 0, to = 1, step = 1;
};

// Two small buttons that add and take away a step. A value outside the span is shown, and left as it is, until a person
// steps; the buttons repeat while they are held.
View Stepper(const QString& name, const Binding<qint64>& value, const Span& span);

// As wide as the room it is offered. A value outside the span or between its steps is shown at the nearest place and
// left as it is until a person moves the knob.
View Slider(const QString& name, const Binding<qint64>& value, const Span& span);

} // namespace UI
