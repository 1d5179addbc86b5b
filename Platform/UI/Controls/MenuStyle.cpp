/*
 * Draws menus and menu bars on top of the fusion style, and finds lines by typing. `polish`
 * prepares each QMenu with a translucent window and the shared MenuSearch. Qt then asks
 * sizeFromContents for the room each line needs and drawControl to paint it; both count with the
 * same column widths, so a change to one has to be made in the other. What isn't about menus goes
 * on to QProxyStyle.
 */
#include "Platform/UI/Controls/MenuStyle.h"
#include "Platform/Foundation/Folded.h"
#include "Platform/UI/Controls/Chevron.h"
#include "Platform/UI/Fill.h"
#include "Platform/UI/Font.h"
#include "Platform/UI/Symbols/SymbolPicture.h"
#include "Platform/UI/TextScale.h"
#include "Platform/UI/TranslucentWindow.h"
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QMenu>
#include <QPainterPath>
#include <QStyleOption>

namespace UI {

// In pixels. The columns include the gap after what they hold: 20 for a mark of 13, 24 for an icon
// of 16.
constexpr int corner = 9, margin = 5, lineHeight = 25, inset = 8, markColumn = 20, iconColumn = 24, arrowColumn = 18;
static const QColor ground(28, 39, 59), edge(255, 255, 255, 40), selection(45, 122, 214), ink(255, 255, 255, 240);

MenuStyle* MenuStyle::shared() {
    static auto* style = new MenuStyle; // menus outlive static destruction
    return style;
}

// Typing goes to the first line that begins so. Qt's own search marks lines that hold the letters anywhere.
class MenuSearch : public QObject {
    // Answering true keeps the key from the menu, false lets the menu handle it as usual, as for
    // arrows, Return and anything with Ctrl, Alt or Meta.
    bool eventFilter(QObject* menu, QEvent* event) override {
        // One search serves all menus, so letters typed in the last one mustn't count in the next.
        if (event->type() == QEvent::Show) m_typed.clear();
        if (event->type() != QEvent::KeyPress) return false;
        const auto* key = static_cast<const QKeyEvent*>(event);
        const bool isLetter = !key->text().isEmpty() && key->text().at(0).isPrint() &&
                              !(key->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
        // A space is left to the menu while nothing is typed, but belongs to the search after
        // that, as in "save as".
        if (!isLetter || (m_typed.isEmpty() && key->key() == Qt::Key_Space)) return false;
        // "s" and "a" within 1.5 seconds look for "sa"; after a longer pause the "a" starts
        // afresh. The timer isn't valid before the first letter.
        if (!m_sinceLast.isValid() || m_sinceLast.hasExpired(1500)) m_typed.clear();
        m_sinceLast.start();
        m_typed += Platform::folded(key->text());
        choose(static_cast<QMenu*>(menu));
        return true;
    }
    // Takes the first enabled match in the menu's order. Titles are folded like the typed letters,
    // and their doubled && is turned back into &. Without a match the marked line stays.
    void choose(QMenu* menu) const {
        for (QAction* line : menu->actions())
            if (line->isEnabled() && line->isVisible() && !line->isSeparator() &&
                Platform::folded(line->text()).replace(QLatin1String("&&"), QLatin1String("&")).startsWith(m_typed))
                return menu->setActiveAction(line);
    }
    QString m_typed;
    QElapsedTimer m_sinceLast;
};

void MenuStyle::polish(QWidget* widget) {
    if (qobject_cast<QMenu*>(widget)) {
        static auto* search = new MenuSearch; // a person is in one menu at a time
        // Installing the same filter again only moves it to the front, so polishing a menu twice
        // doesn't handle a key twice.
        widget->installEventFilter(search);
        widget->setWindowFlag(Qt::FramelessWindowHint);
        widget->setWindowFlag(Qt::NoDropShadowWindowHint);
        makeTranslucent(*widget);
    }
    QProxyStyle::polish(widget);
}

int MenuStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    switch (metric) {
    // drawPrimitive draws the edge inside the panel, so no width is set aside for a frame; the
    // margin alone keeps the lines off it.
    case PM_MenuPanelWidth: return 0;
    case PM_MenuHMargin:
    case PM_MenuVMargin: return margin;
    case PM_SubMenuOverlap: return -2;
    // The same 16 as the square in which drawControl paints the icon.
    case PM_SmallIconSize: return 16;
    default: return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

int MenuStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                         QStyleHintReturn* more) const {
    switch (hint) {
    case SH_Menu_KeyboardSearch: return 0; // MenuSearch does
    case SH_Menu_SubMenuPopupDelay: return 120;
    case SH_Menu_Scrollable: return 1;
    case SH_Menu_Mask:
        // Without a compositor the corners would be black.
        if (auto* mask = qstyleoption_cast<QStyleHintReturnMask*>(more)) {
            QPainterPath outline;
            // One less than the painted radius, so the mask's corners lie just outside the drawn
            // edge and don't cut into it.
            outline.addRoundedRect(option->rect, corner - 1, corner - 1);
            mask->region = QRegion(outline.toFillPolygon().toPolygon());
        }
        return 1;
    default: return QProxyStyle::styleHint(hint, option, widget, more);
    }
}

static std::pair<QString, QString> titleAndShortcut(const QStyleOptionMenuItem& item) {
    // Without a tab indexOf gives -1, and left(-1) is the whole text: the title is everything and
    // the shortcut empty.
    const auto at = item.text.indexOf(u'\t');
    return {item.text.left(at), at < 0 ? QString() : item.text.mid(at + 1)};
}

QSize MenuStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                                  const QWidget* widget) const {
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (type != CT_MenuItem || !item) return QProxyStyle::sizeFromContents(type, option, size, widget);
    // Only the height matters here, as a menu makes its lines as wide as the widest.
    if (item->menuItemType == QStyleOptionMenuItem::Separator) return {20, 9};
    const auto [title, shortcut] = titleAndShortcut(*item);
    const QFontMetrics metrics(item->font);
    // A title of 100 with an icon and a shortcut of 50 comes to 16 + 100 + 14 + 24 + 24 + 50 =
    // 228. TextHideMnemonic measures the title as it is painted, with && as one character.
    int width = 2 * inset + metrics.size(Qt::TextHideMnemonic, title).width() + 14;
    // Asked of the whole menu, not of this line, so titles stay in one column even where a line
    // has no mark or icon.
    if (item->menuHasCheckableItems) width += markColumn;
    if (item->maxIconWidth > 0) width += iconColumn;
    if (!shortcut.isEmpty()) width += 24 + metrics.horizontalAdvance(shortcut);
    if (item->menuItemType == QStyleOptionMenuItem::SubMenu) width += arrowColumn;
    // Grows with the text and is cut to whole pixels: at a scale of 1.25, 31.25 becomes 31.
    return {width, int(lineHeight * textScale())};
}

void MenuStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                              const QWidget* widget) const {
    // The panel below already draws its own edge, so a frame would double it.
    if (element == PE_FrameMenu) return;
    if (element != PE_PanelMenu) return QProxyStyle::drawPrimitive(element, option, painter, widget);
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(edge);
    painter->setBrush(ground);
    // Half a pixel inwards puts the middle of the 1 pixel line on the middle of the pixels, which
    // keeps it sharp and inside the rectangle.
    painter->drawRoundedRect(QRectF(option->rect).adjusted(.5, .5, -.5, -.5), corner, corner);
    painter->restore();
}

void MenuStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                            const QWidget* widget) const {
    // The panel already lies under this area. A menu bar has no such panel, so its empty part is
    // filled next.
    if (element == CE_MenuEmptyArea) return;
    if (element == CE_MenuBarEmptyArea) return painter->fillRect(option->rect, ground);
    if (const auto* title = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        element == CE_MenuBarItem && title) {
        // A disabled title isn't shown as open even when it is selected.
        const bool enabled = title->state & State_Enabled, open = enabled && title->state & State_Selected;
        painter->save();
        painter->setRenderHint(QPainter::Antialiasing);
        painter->fillRect(title->rect, ground);
        if (open) {
            painter->setPen(Qt::NoPen);
            painter->setBrush(faded(Qt::white, 0.14));
            painter->drawRoundedRect(title->rect.adjusted(1, 2, -1, -2), 5, 5);
        }
        painter->setPen(faded(ink, enabled ? 1 : 0.4));
        painter->drawText(title->rect, Qt::AlignCenter | Qt::TextHideMnemonic | Qt::TextSingleLine, title->text);
        painter->restore();
        return;
    }
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (element != CE_MenuItem || !item) return QProxyStyle::drawControl(element, option, painter, widget);

    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    const QRect line = item->rect;
    if (item->menuItemType == QStyleOptionMenuItem::Separator) {
        // Exactly one pixel high, in the middle of the 9 that sizeFromContents gives a divider.
        painter->fillRect(QRectF(line.left() + inset, line.center().y(), line.width() - 2 * inset, 1), edge);
        painter->restore();
        return;
    }
    const bool enabled = item->state & State_Enabled, selected = enabled && item->state & State_Selected;
    if (selected) {
        painter->setPen(Qt::NoPen);
        painter->setBrush(selection);
        painter->drawRoundedRect(line, 5, 5);
    }
    const QColor color = faded(ink, enabled ? 1 : 0.4);
    // Laid out from the left, and mirrored where people read from the right.
    const auto placed = [&](QRect r) { return visualRect(item->direction, line, r); };
    QRect room = line.adjusted(inset, 0, -inset, 0);
    if (item->menuHasCheckableItems) {
        if (item->checked)
            drawSymbol(*painter, placed({room.left(), line.center().y() - 6, 13, 13}), QStringLiteral("checkmark"),
                       color);
        room.adjust(markColumn, 0, 0, 0);
    }
    if (item->maxIconWidth > 0) {
        const auto mode = enabled ? QIcon::Normal : QIcon::Disabled;
        item->icon.paint(painter, placed({room.left(), line.center().y() - 7, 16, 16}), Qt::AlignCenter, mode);
        room.adjust(iconColumn, 0, 0, 0);
    }
    if (item->menuItemType == QStyleOptionMenuItem::SubMenu) {
        const auto way = item->direction == Qt::RightToLeft ? Qt::LeftArrow : Qt::RightArrow;
        // The arrow's own direction is chosen above, since `placed` moves its box to the other
        // side but doesn't turn it.
        drawChevron(*painter, QRectF(placed({room.right() - 8, line.top(), 8, line.height()})).center(), 7.5, way,
                    color);
        room.adjust(0, 0, -arrowColumn, 0);
    }
    const auto [title, shortcut] = titleAndShortcut(*item);
    const bool mirrored = item->direction == Qt::RightToLeft;
    // AlignAbsolute makes left and right mean the real sides. Without it Qt would swap them for
    // right-to-left text, and `mirrored` has already done so.
    const int oneLine = Qt::AlignVCenter | Qt::AlignAbsolute | Qt::TextSingleLine;
    // Each text is read in the direction of its own letters, so a Latin title keeps its order in a
    // mirrored menu.
    painter->setLayoutDirection(Qt::LayoutDirectionAuto);
    painter->setFont(item->font);
    painter->setPen(color);
    painter->drawText(placed(room), oneLine | Qt::TextHideMnemonic | (mirrored ? Qt::AlignRight : Qt::AlignLeft),
                      title);
    painter->setPen(faded(color, selected ? 0.85 : 0.55));
    // Title and shortcut share one rectangle and start from opposite ends; they stay apart because
    // sizeFromContents added a gap between them.
    painter->drawText(placed(room), oneLine | (mirrored ? Qt::AlignLeft : Qt::AlignRight), shortcut);
    painter->restore();
}

} // namespace UI
