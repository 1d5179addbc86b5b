/*
 * Paints a pop-up button while a QComboBox behind it takes the focus, keys and clicks. update()
 * copies the titled choices into the box, and m_rows leads from the box's rows back to indices in
 * the node's list. A choice comes either from the box's activated signal or from an action of the
 * menu that open() builds, and both ways end in choose(). That puts the box back on the node's
 * choice and calls the owner's callback; the button shows the new choice once a node with another
 * chosen index reaches update().
 */
#include "Platform/UI/Controls/Bare.h"
#include "Platform/UI/Controls/Chevron.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/SelfDescribing.h"
#include "Platform/UI/Symbols/SymbolPicture.h"
#include "Platform/UI/TextScale.h"
#include <QComboBox>
#include <QFontMetricsF>
#include <QMenu>

namespace UI {

struct PopUpNode : NodeOf<class PopUpElement> {
    QString name;
    QList<ChoiceText> choices;
    // An index into choices with the dividers counted, as is the argument of choose. The rows of
    // the combo box are numbered without them.
    int chosen = -1;
    std::function<void(int)> choose;
};

class PopUpElement : public ElementOf<PopUpNode> {
    class Box : public Bare<QComboBox> {
    public:
        std::function<void()> open;
        void showPopup() override {
            // Runs a copy, so the function stays alive even if open is cleared while it runs.
            if (const auto run = open) run();
        }

    protected:
        // QComboBox's own handler isn't called: a left press opens the menu at once, and the
        // release below has nothing left to do.
        void mousePressEvent(QMouseEvent* event) override {
            if (event->button() == Qt::LeftButton) showPopup();
        }
        void mouseReleaseEvent(QMouseEvent*) override {}
    };

public:
    void update(const PopUpNode* before) override {
        if (!before) {
            m_box = new Box;
            m_box->setFocusPolicy(Qt::TabFocus);
            // The focus ring reaches 2.5 beyond the frame (1.5 outside, plus half of its pen of
            // 2), so the repaint must cover more than the frame.
            m_box->looksDifferent = [this] { repaint(frame().adjusted(-4, -4, 4, 4)); };
            m_box->open = [this] { open(); };
            setWidget(m_box);
            // The arrow keys choose without opening.
            QObject::connect(m_box, &QComboBox::activated, m_box,
                             [this](int row) { choose(node(), m_rows.value(row)); });
        }
        if (!before || before->choices != node().choices) {
            m_box->clear();
            m_rows.clear();
            for (int i = 0; i < node().choices.size(); ++i) {
                // For A, divider, B the box gets rows 0 and 1 and m_rows becomes {0, 2}, so row 1
                // means choice 2.
                if (node().choices[i].title.isEmpty()) continue;
                m_box->addItem(node().choices[i].title);
                m_rows.append(i);
            }
        }
        // This doesn't emit activated, so showing a choice isn't taken for making one. When
        // nothing is chosen, indexOf gives -1 and the box has no current row.
        m_box->setCurrentIndex(int(m_rows.indexOf(node().chosen)));
        callIt(m_box, node().name);
        describeIt(m_box, node().name); // on Linux Qt takes the choice for a combo box's name
        m_box->setEnabled(environment().enabled);
        repaint();
    }
    // The callbacks hold this element, so they are cut before it goes. The menu's disconnect drops
    // the handler for destroyed that open() connected.
    void left() override {
        m_box->looksDifferent = {};
        m_box->open = {};
        if (!m_menu) return;
        m_menu->disconnect(m_box); // it goes later than this
        m_menu->close();
    }
    QString reads() const override { return current().title; }

    // As wide as its widest choice, so that choosing moves nothing.
    Size fit(Proposal offer) override {
        const QFontMetricsF metrics(font().resolved());
        double text = 0;
        for (const auto& choice : node().choices)
            text =
                std::max(text, metrics.horizontalAdvance(choice.title) + (choice.symbol.isEmpty() ? 0 : symbolRoom()));
        const double ideal = std::ceil(text) + leading() + trailing();
        // With leading 10, trailing 21.5 and a text of 80 the ideal is 111.5: an offer of 200
        // gives 111.5, one of 40 gives 55.5. The inner min matters for short titles, since clamp
        // needs a lower bound no greater than the upper one.
        return {offer.width ? std::clamp(*offer.width, std::min(ideal, leading() + trailing() + 24), ideal) : ideal,
                height()};
    }
    bool stretches() const override { return true; }
    double baseline(Size size) override {
        const QFontMetricsF metrics(font().resolved());
        // The text is centred: at height 26, ascent 12 and descent 4 its box begins at 5 and its
        // baseline is at 17.
        return (size.height() + metrics.ascent() - metrics.descent()) / 2;
    }

    void paint(QPainter& painter) override {
        const bool mirrored = environment().mirrored;
        painter.save();
        if (!environment().enabled) painter.setOpacity(painter.opacity() * 0.4);
        const double radius = forSize(size(), 7.0, 6.0, 5.0);
        painter.setPen(QPen(faded(Qt::white, 0.14), 1));
        painter.setBrush(faded(Qt::white, m_menu ? 0.2 : m_box->underMouse() ? 0.16 : 0.11));
        painter.drawPath(Rounded(radius).path(frame().adjusted(.5, .5, -.5, -.5)));

        const QColor ink = faded(Qt::white, 0.96);
        QRectF room = frame().adjusted(mirrored ? trailing() : leading(), 0, mirrored ? -leading() : -trailing(), 0);
        const double arrow = font().size * textScale() * 0.5, apart = font().size * textScale() * 0.3;
        const QPointF arrows(mirrored ? frame().left() + 7 + arrow / 2 : frame().right() - 7 - arrow / 2,
                             frame().center().y());
        drawChevron(painter, arrows - QPointF(0, apart), arrow, Qt::UpArrow, faded(ink, 0.7));
        drawChevron(painter, arrows + QPointF(0, apart), arrow, Qt::DownArrow, faded(ink, 0.7));
        if (!current().symbol.isEmpty()) {
            const double side = symbolRoom() - 5;
            drawSymbol(painter,
                       {mirrored ? room.right() - side : room.left(), room.center().y() - side / 2, side, side},
                       current().symbol, ink);
            room.adjust(mirrored ? 0 : symbolRoom(), 0, mirrored ? -symbolRoom() : 0, 0);
        }
        const QFont used = font().resolved();
        painter.setFont(used);
        painter.setPen(ink);
        // AlignAbsolute keeps Qt from swapping left and right again, as mirrored has already
        // settled the side.
        painter.drawText(room,
                         Qt::AlignVCenter | Qt::TextSingleLine | Qt::AlignAbsolute |
                             (mirrored ? Qt::AlignRight : Qt::AlignLeft),
                         QFontMetricsF(used).elidedText(current().title, Qt::ElideRight, room.width() + 0.5));
        if (m_box->showsFocus()) {
            painter.setBrush(Qt::NoBrush);
            painter.setPen(QPen(faded(environment().tint, 0.85), 2));
            painter.drawPath(Rounded(radius + 2).path(frame().adjusted(-1.5, -1.5, 1.5, 1.5)));
        }
        painter.restore();
    }

private:
    ControlSize size() const { return environment().value<ControlSize>(); }
    Font font() const { return controlFont(environment()); }
    double height() const { return textScale() * forSize(size(), 26.0, 22.0, 18.0); }
    double leading() const { return forSize(size(), 10.0, 8.0, 6.0); }
    // The chevrons' width, the 7 between them and the edge, and 8 between them and the title.
    double trailing() const { return font().size * textScale() * 0.5 + 15; }
    double symbolRoom() const { return std::round(font().size * textScale() * 1.15) + 5; }
    // For -1 value() gives an empty ChoiceText, so neither title nor symbol is drawn.
    ChoiceText current() const { return node().choices.value(node().chosen); }

    // One of those that were shown. They may be others by now, and what has gone can't be chosen.
    void choose(PopUpNode shown, int index) {
        m_box->setCurrentIndex(int(m_rows.indexOf(node().chosen))); // until its owner says otherwise
        // The same index means the same choice only while the list is unchanged.
        if (index == node().chosen && shown.choices == node().choices) return;
        // Found by title and symbol, not by place. If A, B was shown and only B is left, B still
        // calls the callback that came with the old list, with its old index 1; A is dropped.
        if (node().choices.contains(shown.choices.value(index))) shown.choose(index);
    }
    void open() {
        if (m_menu) return m_menu->close(), void();
        MenuItems items;
        // Dividers are passed on too, so that item i is choice i; setActiveAction below counts on
        // it.
        for (int i = 0; i < node().choices.size(); ++i) {
            const auto& choice = node().choices[i];
            items.append({.title = choice.title,
                          .action = [this, shown = node(), i] { choose(shown, i); },
                          .symbol = choice.symbol,
                          .checked = i == node().chosen});
        }
        const QPoint corner(environment().mirrored ? m_box->width() : 0, m_box->height() + 4);
        m_menu = openMenu(items, m_box, m_box->mapToGlobal(corner), environment().mirrored);
        m_menu->setActiveAction(m_menu->actions().value(node().chosen)); // the arrow keys go on from there
        // The button is filled more brightly while m_menu is set, so it has to be painted again
        // when the menu is gone.
        QObject::connect(m_menu, &QObject::destroyed, m_box, [this] { repaint(); });
        repaint();
    }

    Box* m_box = nullptr;
    QList<int> m_rows; // the choice on each of the box's lines
    QPointer<QMenu> m_menu;
};

View PopUpOf(const QString& name, const QList<ChoiceText>& choices, int chosen, std::function<void(int)> choose) {
    return make<PopUpNode>([&](PopUpNode& n) {
        n.name = name;
        n.choices = choices;
        n.chosen = chosen;
        n.choose = std::move(choose);
    });
}

} // namespace UI
