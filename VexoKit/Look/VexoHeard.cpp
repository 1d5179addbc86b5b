#include "VexoKit/Look/VexoHeard.h"
#include "VexoKit/Texts/VexoText.h"

using namespace UI;

// An empty text in place of none: the control stays in its place when its state changes.
static View heard(const View& control, bool holds, const QString& state) {
    return control.accessible({}, holds ? state : QString(""));
}

View heardAsSelected(const View& control, bool isSelected) {
    return heard(control, isSelected, vexoText("Selected", "Seçili"));
}
View heardAsOn(const View& control, bool isOn) { return heard(control, isOn, vexoText("On", "Açık")); }
View heardAsOpen(const View& control, bool isOpen) { return heard(control, isOpen, vexoText("Open", "Açık")); }

View heardBeside(const View& view, const QString& words) {
    return view.background(Text(words).accessible({}, {}, QAccessible::Notification).size(0, 0).opacity(0));
}
