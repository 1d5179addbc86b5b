#pragma once
#include "Platform/UI/Environment.h"

namespace UI {

// For the controls inside a view: view.with(ControlSize::Small)
enum class ControlSize { Regular, Small, Mini };

template<class T> T forSize(ControlSize size, T regular, T small, T mini) {
    return size == ControlSize::Regular ? regular : size == ControlSize::Small ? small : mini;
}

// The font of a control's text: in the size that a view around asks for, else in the control's own.
inline Font controlFont(const Environment& environment, QFont::Weight weight = QFont::Normal) {
    Font font = environment.font;
    if (!font.sized) font.size = forSize(environment.value<ControlSize>(), 13.0, 11.5, 10.5);
    font.weight = std::max(font.weight, weight);
    return font;
}

} // namespace UI
