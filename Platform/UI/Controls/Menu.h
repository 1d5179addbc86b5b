#pragma once
#include "Platform/UI/Controls/ButtonStyle.h"

class QMenu;

namespace UI {

// One line of a menu; without a title it is a divider.
struct MenuItem {
    QString title;
    Action action = {};
    QString symbol = {};
    bool checked = false;
    bool enabled = true;
    Role role = Role::Normal;
    QString shortcut = {};      // shown only
    QList<MenuItem> items = {}; // of a submenu
};
using MenuItems = QList<MenuItem>;
inline MenuItem MenuDivider() { return {}; }

// Asked for its items each time it opens, so a body stays cheap.
using Menu = std::function<MenuItems()>;

// A button that opens a menu below itself. A bordered one shows an arrow.
View MenuButton(const View& label, Menu menu, const QString& name = {});
View MenuButton(const QString& title, const QString& symbol, Menu menu);

// A menu under the right mouse button, and under the Menu key while something inside has the focus.
View ContextMenu(const View& view, Menu menu);

// For controls of one's own: a menu in the suite's look, which deletes itself when it closes.
QMenu* openMenu(const MenuItems& items, QWidget* owner, const QPoint& at, bool mirrored);

} // namespace UI
