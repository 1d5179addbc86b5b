/*
 * Draws a state as a small shape in the state's colour, with its label from the facts as the
 * accessible text.
 */
#include "VexoVM/Look/VMStateMark.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;

static View shapeOf(VMRunState state, const QColor& color) {
    const auto symbol = [&](const QString& name) { return Symbol(name).font(10).foreground(color); };
    // Without a default, the compiler can warn about a state that has no case; one that got past
    // the switch would be undefined behaviour.
    switch (state) {
    case VMRunState::stopped: return Circle().border(color, 1.5).fill(Qt::transparent).size(8, 8);
    case VMRunState::running: return VexoDot(color);
    case VMRunState::hibernated: return symbol("moon.zzz.fill");
    case VMRunState::paused: return symbol("pause.fill");
    case VMRunState::starting:
    case VMRunState::savingState:
    case VMRunState::stopping:
    case VMRunState::installing: return symbol("ellipsis");
    case VMRunState::error: return symbol("exclamationmark.triangle.fill");
    }
    Q_UNREACHABLE();
}

View VMStateMark(VMRunState state) {
    const auto& words = facts(state);
    // One width for 8-point circles and symbols alike keeps rows aligned.
    return shapeOf(state, VMVisualStyle::color(state)).width(12).accessible(vexoText(words.labelEN, words.labelTR));
}
