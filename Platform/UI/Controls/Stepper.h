#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/Controls/ControlSize.h"
#include "Platform/UI/View.h"

namespace UI {

struct Span {
    Span() = default;
    Span(auto from, auto to) : from(double(from)), to(double(to)) {}
    Span(auto from, auto to, auto step) : from(double(from)), to(double(to)), step(double(step)) {}
    double from = 0, to = 1;
    double step = 0; // 0: any value; for whole numbers, each of them
};

// Two small buttons that add and take away a step. A value outside the span is shown, and left as it is, until a person
// steps; the buttons repeat while they are held.
View Stepper(const QString& name, const Binding<double>& value, const Span& span);
View Stepper(const QString& name, const Binding<int>& value, const Span& span);
View Stepper(const QString& name, const Binding<qint64>& value, const Span& span);

// As wide as the room it is offered. A value outside the span or between its steps is shown at the nearest place and
// left as it is until a person moves the knob.
View Slider(const QString& name, const Binding<double>& value, const Span& span);
View Slider(const QString& name, const Binding<int>& value, const Span& span);
View Slider(const QString& name, const Binding<qint64>& value, const Span& span);

} // namespace UI
