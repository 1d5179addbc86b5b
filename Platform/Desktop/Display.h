#pragma once
#include <QSize>
#include <functional>
#include <optional>

namespace Platform {

// Whether this program, and those that it starts, have a screen to open a window on. Over SSH or from a timer, not, nor
// in a terminal that has outlived its desktop session.
bool hasDisplay();

// The program in whose window somebody works, by its number; nothing where the X server knows of none.
std::optional<qint64> programWithKeyboard();

// How large the content of another program's window can be, and be seen whole with its frame, in the pixels that such a
// window counts in. The program's own windows know it: nothing is set where it has none.
inline std::function<QSize()> roomForOtherPrograms;

} // namespace Platform
