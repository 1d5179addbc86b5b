#pragma once

namespace UI {

// For the controls inside a view: view.with(ControlSize::Small)
enum class ControlSize { Regular, Small, Mini };

template<class T> T forSize(ControlSize size, T regular, T small, T mini) {
    return size == ControlSize::Regular ? regular : size == ControlSize::Small ? small : mini;
}
inline double textSize(ControlSize size) { return forSize(size, 13.0, 11.5, 10.5); }

} // namespace UI
