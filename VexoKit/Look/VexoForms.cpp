/*
 * Lays out the rows and fields of a form. Rows put rowLabel at the start of a VexoSpread and a
 * control or value at its end, except the switch row, where the label belongs to the toggle
 * itself; fields stack a caption over their control.
 */
#include "VexoKit/Look/VexoForms.h"
#include "Platform/UI/Controls/Toggle.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoPage.h"

using namespace UI;

static View rowLabel(const QString& label, const QString& detail) {
    return Column(2, Leading, {Text(label).font(12.5), when(!detail.isEmpty(), [&] { return VexoCaption(detail); })});
}

View VexoLabelledRow(const QString& label, const View& control, const QString& detail) {
    // Whether the row is enabled is known only from its surroundings, so the label is built there.
    // It fades to 0.4 when disabled; the control is left to its own look.
    const auto dimmedLikeItsControl = [=](const Environment& around) {
        return rowLabel(label, detail).opacity(around.enabled ? 1 : 0.4);
    };
    return VexoSpread(Inheriting(dimmedLikeItsControl), control);
}

View VexoValueRow(const QString& label, const QString& value) {
    return VexoSpread(rowLabel(label, {}).foreground(VexoGlassTokens::textSecondary),
                      SelectableText(value).font(12.5, QFont::Medium).monospacedDigits());
}

View VexoSwitchRow(const QString& label, const Binding<bool>& on, const QString& detail) {
    return Toggle(rowLabel(label, detail).fillWidth(Leading), on).with(ControlSize::Small).accessible(label, detail);
}

View VexoField(const QString& caption, const View& control) {
    return Column(4, Leading, {VexoCaption(caption).weight(QFont::Medium), control});
}

View VexoField(const QString& caption, const QString& placeholder, const Binding<QString>& text,
               TextFieldOptions options) {
    // A name set by the caller is kept; the caption only fills an empty one.
    if (options.name.isEmpty()) options.name = caption;
    return VexoField(caption, TextField(placeholder, text, options));
}
