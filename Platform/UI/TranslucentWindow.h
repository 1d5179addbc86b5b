#pragma once
#include <QWidget>

namespace UI {

// Shows what is behind the window where it paints nothing: at its round corners.
void makeTranslucent(QWidget& window);

} // namespace UI
