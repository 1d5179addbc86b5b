#pragma once
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Controls/Stepper.h"
#include "Platform/UI/Controls/TextField.h"

// A label, with a line of explanation if need be, and at the end of its line a control or a value.
UI::View VexoLabelledRow(const QString& label, const UI::View& control, const QString& detail = {});
UI::View VexoValueRow(const QString& label, const QString& value);
UI::View VexoSwitchRow(const QString& label, const UI::Binding<bool>& on, const QString& detail = {});

// `unit` follows the number: VexoStepperRow("Memory", memoryGB, {1, 12}, " GB")
template<class T>
UI::View VexoStepperRow(const QString& label, const UI::Binding<T>& value, const UI::Span& span,
                        const QString& unit = {}) {
    const UI::View number =
        UI::Text(QString::number(value.value) + unit).font(12.5, QFont::DemiBold).monospacedDigits();
    return VexoLabelledRow(label, UI::Group({number, UI::Stepper(label, value, span)}));
}

template<class T>
UI::View VexoPickerRow(const QString& label, const UI::Binding<std::type_identity_t<T>>& selection,
                       const QList<UI::Choice<T>>& choices) {
    return VexoLabelledRow(label, UI::PopUp(label, selection, choices));
}

// A control under a small caption.
UI::View VexoField(const QString& caption, const UI::View& control);
// A line of text under one, which is also its name for screen readers and tests.
UI::View VexoField(const QString& caption, const QString& placeholder, const UI::Binding<QString>& text,
                   UI::TextFieldOptions options = {});
