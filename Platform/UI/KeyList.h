#pragma once
#include "Platform/UI/View.h"
#include <QWidget>

class QKeyEvent;

namespace UI {

class Element;

// Rows of buttons that the Tab key passes in one step. It stops at the row whose key `chosen` gives, and from there the
// arrow keys go on.
View KeyList(std::function<QString()> chosen, const View& rows);

// The widget around such rows.
class KeyListArea : public QWidget {
public:
    static KeyListArea* around(const QWidget* control);

    std::function<QWidget*()> chosen = [] { return nullptr; };
    std::function<void(bool end)> showEdge = [](bool) {};
    bool move(const QKeyEvent* event); // whether this was a key that leads from row to row

private:
    QWidget* beyond(QWidget* from, bool next) const; // none at the end
};

// Whether the Tab key may stop there.
bool isTabStop(const QWidget* widget);

// The first control in an element that can have the keyboard, or none.
QWidget* firstFocusable(const Element& element);

} // namespace UI
