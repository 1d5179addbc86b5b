/*
 * Turns lists of MenuItem into Qt menus and opens them from a button or from an area around any
 * view. Both elements hold a MenuOpener, which asks the Menu function for its items, calls
 * openMenu and remembers the result so that it can be closed when the element leaves. openMenu
 * fills the QMenu, submenus included, before placing it, because the placing needs its final size.
 */
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Chevron.h"
#include "Platform/UI/Controls/Composed.h"
#include "Platform/UI/Controls/MenuStyle.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "Platform/UI/Symbols/SymbolPicture.h"
#include <QApplication>
#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QMenu>
#include <QScreen>

namespace UI {

static const QColor dangerInk("#ff8a9b");

static void fillMenu(QMenu& menu, const MenuItems& items, bool mirrored) {
    menu.setStyle(MenuStyle::shared());
    menu.setFont(Font{13}.resolved());
    menu.setLayoutDirection(mirrored ? Qt::RightToLeft : Qt::LeftToRight);
    const double ratio = menu.devicePixelRatioF();
    for (const auto& item : items) {
        if (item.title.isEmpty()) {
            menu.addSeparator();
            continue;
        }
        QString title = item.title;
        // Qt takes a single & as the mark of a shortcut letter, so "Cut & Paste" has to become
        // "Cut && Paste" to show as written.
        title.replace(u'&', QStringLiteral("&&"));
        // The tab parts title from shortcut; MenuStyle splits the text there again. It is text
        // only and binds no key.
        if (!item.shortcut.isEmpty()) title += u'\t' + item.shortcut;
        QAction* action = nullptr;
        if (item.items.isEmpty()) {
            action = menu.addAction(title);
            // The action is its own context, so the connection goes when the menu deletes it.
            if (item.action) QObject::connect(action, &QAction::triggered, action, item.action);
        } else {
            // A line with items of its own becomes a submenu and its `action` isn't connected. The
            // parent menu owns it, so deleting the outermost menu deletes them all.
            auto* submenu = new QMenu(title, &menu);
            fillMenu(*submenu, item.items, mirrored);
            action = menu.addMenu(submenu);
        }
        action->setEnabled(item.enabled);
        if (item.checked) {
            action->setCheckable(true);
            action->setChecked(true);
        }
        if (!item.symbol.isEmpty()) {
            const QColor color = item.role == Role::Destructive ? dangerInk : QColor(255, 255, 255, 240);
            QIcon icon(symbolPixmap(item.symbol, 15, color, ratio));
            // The icon carries its own faded picture for disabled lines, which MenuStyle picks by
            // mode; without it Qt would make a grey one itself.
            icon.addPixmap(symbolPixmap(item.symbol, 15, faded(color, 0.4), ratio), QIcon::Disabled);
            action->setIcon(icon);
        }
    }
}

// Under Wayland only the window is known to be on the screen. A menu beyond it may end below the screen's edge, and the
// last rows of one that scrolls can't be reached.
static QPoint keptInWindow(QMenu& menu, QPoint corner) {
    // Needs a menu with a parent widget, which openMenu sets to the owner's window.
    const QRect window = menu.parentWidget()->geometry();
    if (menu.sizeHint().height() > menu.screen()->size().height()) menu.setMaximumHeight(window.height());
    // sizeHint doesn't heed the maximum height set above, so it is cut down here before the corner
    // is worked out.
    const QSize size = menu.sizeHint().boundedTo(menu.maximumSize());
    // For a window from x 100 to 900 and a menu 200 wide, 850 becomes 700 and 50 becomes 100. The
    // left and top limits are applied last, so a menu larger than the window still shows its
    // beginning.
    return {std::max(window.left(), std::min(corner.x(), window.right() + 1 - size.width())),
            std::max(window.top(), std::min(corner.y(), window.bottom() + 1 - size.height()))};
}

QMenu* openMenu(const MenuItems& items, QWidget* owner, const QPoint& at, bool mirrored) {
    auto* menu = new QMenu(owner->window());
    // The menu deletes itself on closing, so a caller that keeps the pointer needs a QPointer, as
    // MenuOpener does.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    fillMenu(*menu, items, mirrored);
    // Qt doesn't tell what was under the mouse that it moved away while a menu was open.
    QObject::connect(menu, &QObject::destroyed, owner, [under = QPointer(QApplication::widgetAt(QCursor::pos()))] {
        // Nothing to tell if there was no widget, if it has gone since, or if the mouse is still
        // over it.
        if (!under || under->rect().contains(under->mapFromGlobal(QCursor::pos()))) return;
        QEvent leave(QEvent::Leave);
        QCoreApplication::sendEvent(under, &leave);
    });
    // Mirrored, `at` is the top right corner: a menu 180 wide asked for at x 500 begins at 320.
    const QPoint corner = mirrored ? at - QPoint(menu->sizeHint().width(), 0) : at;
    menu->popup(isUnderWayland() ? keptInWindow(*menu, corner) : corner);
    return menu;
}

// Opens menus for an element. What they do belongs to the body that made them, so they close when it goes.
class MenuOpener {
public:
    void open(const Menu& menu, const Element& element, QWidget* owner, const QPoint& at) {
        // An empty Menu function and an empty list both open nothing.
        const MenuItems items = menu ? menu() : MenuItems();
        if (!items.isEmpty()) m_open = openMenu(items, owner, at, element.environment().mirrored);
    }
    void close() {
        if (m_open) m_open->close();
    }

private:
    // Becomes null when the menu deletes itself, so `close` can be called at any time.
    QPointer<QMenu> m_open;
};

// ------------------------------------------------------------------------------------------------ on a button
struct MenuButtonNode : NodeOf<class MenuButtonElement> {
    View label;
    Menu menu;
    QString name;
};

class MenuButtonElement : public ComposedOf<MenuButtonNode> {
public:
    View compose() override {
        View label = node().label;
        // Without a `look` the button is drawn bordered, and then gets the arrow; other styles
        // show the label alone.
        if (!environment().value<ButtonStyle>().look) label = Row(6, {label, Chevron(Qt::DownArrow, 6.5).opacity(0.7)});
        // The menu is read from the node at the click, so it is the one from the latest update.
        return Button(label, [this] { open(); }, {.name = node().name});
    }
    void left() override { m_opener.close(); }

private:
    void open() {
        const QRect place = frameInWindow().toAlignedRect();
        // The frame is in the window's coordinates, hence mapToGlobal on the root. Mirrored, the
        // menu hangs from the right corner.
        const QPoint corner = environment().mirrored ? place.bottomRight() : place.bottomLeft();
        QWidget* window = environment().root;
        m_opener.open(node().menu, *this, window, window->mapToGlobal(corner + QPoint(0, 4)));
    }
    MenuOpener m_opener;
};

View MenuButton(const View& label, Menu menu, const QString& name) {
    return make<MenuButtonNode>([&](MenuButtonNode& n) {
        n.label = label;
        n.menu = std::move(menu);
        n.name = name;
    });
}

View MenuButton(const QString& title, const QString& symbol, Menu menu) {
    return MenuButton(symbol.isEmpty() ? Text(title) : Label(title, symbol), std::move(menu));
}

// ------------------------------------------------------------------------------------------------ on anything
struct ContextMenuNode : NodeOf<class ContextMenuElement> {
    NodePtr child;
    Menu menu;
};

class ContextMenuElement : public WrapperOf<ContextMenuNode> {
    class Area : public Invisible {
    public:
        std::function<void(const QPoint&)> asked;

    protected:
        void contextMenuEvent(QContextMenuEvent* event) override {
            // Runs a copy, so that clearing `asked` during the call can't destroy the function
            // while it runs.
            if (const auto run = asked) run(event->globalPos());
            event->accept();
        }
        void keyPressEvent(QKeyEvent* event) override {
            // Many keyboards have no menu key.
            if (event->keyCombination() != (Qt::SHIFT | Qt::Key_F10)) return Invisible::keyPressEvent(event);
            // A key has no place of its own, so the menu opens at the middle of the area.
            if (const auto run = asked) run(mapToGlobal(rect().center()));
        }
    };

public:
    void update(const ContextMenuNode* before) override {
        // The area is made once and kept; later updates only change the child, and `asked` reads
        // the current menu from the node.
        if (!before) {
            m_area = new Area;
            m_area->asked = [this](const QPoint& at) { m_opener.open(node().menu, *this, m_area, at); };
            setWidget(m_area, true);
        }
        setChild(node().child);
    }
    void left() override {
        // The function holds a pointer to this element, so it is cleared before an event that
        // comes late can reach it.
        m_area->asked = {};
        m_opener.close();
    }

private:
    Area* m_area = nullptr;
    MenuOpener m_opener;
};

View ContextMenu(const View& view, Menu menu) {
    return make<ContextMenuNode>([&](ContextMenuNode& n) {
        n.child = view.node();
        n.menu = std::move(menu);
    });
}

} // namespace UI
