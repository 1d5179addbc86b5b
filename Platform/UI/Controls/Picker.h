#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/Controls/ControlSize.h"
#include "Platform/UI/View.h"

namespace UI {

// One of a picker's choices; without a title it is a divider (in a pop-up).
template<class T> struct Choice {
    T value{};
    QString title;
    QString symbol = {};
};

struct ChoiceText {
    QString title, symbol;
    bool operator==(const ChoiceText&) const = default;
};
// What both pickers show; -1 when none of the choices holds.
View PopUpOf(const QString& name, const QList<ChoiceText>& choices, int chosen, std::function<void(int)> choose);
View SegmentsOf(const QString& name, const QList<ChoiceText>& choices, int chosen, std::function<void(int)> choose);

template<class T, class Make>
View pickerOf(Make make, const QString& name, const Binding<T>& selection, const QList<Choice<T>>& choices) {
    QList<ChoiceText> texts;
    QList<T> values;
    int chosen = -1;
    for (const auto& choice : choices) {
        if (!choice.title.isEmpty() && choice.value == selection.value) chosen = int(texts.size());
        texts.append({choice.title, choice.symbol});
        values.append(choice.value);
    }
    return make(name, texts, chosen, [values, set = selection.set](int index) { set(values[index]); });
}

// A button with the choice that holds, which opens a menu of all. In a frame with a width it takes all of that. `name`
// is what a screen reader says; to show it as well: Row(8, {Text(name), PopUp(name, …)})
template<class T>
View PopUp(const QString& name, const Binding<std::type_identity_t<T>>& selection, const QList<Choice<T>>& choices) {
    return pickerOf(PopUpOf, name, selection, choices);
}

// All choices side by side, equally wide.
template<class T>
View Segments(const QString& name, const Binding<std::type_identity_t<T>>& selection, const QList<Choice<T>>& choices) {
    return pickerOf(SegmentsOf, name, selection, choices);
}

} // namespace UI
