/*
 * Paints a row of segments over real radio buttons, which supply focus, keys, hover and the screen
 * reader's view. update() matches the number of buttons to the choices, checks the chosen one and
 * lays them out by m_shares, the widths that painting uses too. A button that goes on reaches
 * choose() through its group; there the old choice is checked again and the owner's callback is
 * run. The new choice shows when the owner sends a node that has it as chosen.
 */
#include "Platform/UI/Controls/Bare.h"
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Element.h"
#include "Platform/UI/SelfDescribing.h"
#include "Platform/UI/Shape.h"
#include "Platform/UI/Symbols/SymbolPicture.h"
#include "Platform/UI/TextScale.h"
#include <QButtonGroup>
#include <QFontMetricsF>
#include <QRadioButton>
#include <numeric>

namespace UI {

struct SegmentsNode : NodeOf<class SegmentsElement> {
    QString name;
    QList<ChoiceText> choices;
    int chosen = -1;
    std::function<void(int)> choose;
};

// Each segment is a radio button: Tab reaches the chosen one, the arrow keys go on from there.
class SegmentsElement : public ElementOf<SegmentsNode> {
public:
    void update(const SegmentsNode* before) override {
        if (!before) {
            m_row = new Invisible;
            m_group = new QButtonGroup(m_row);
            setWidget(m_row);
            // Not idClicked: a screen reader chooses without a click.
            QObject::connect(m_group, &QButtonGroup::idToggled, m_row, [this](int index, bool on) {
                // The button that goes off is reported as well, and that is no choice.
                if (on) choose(index);
            });
        }
        while (m_buttons.size() > node().choices.size()) delete m_buttons.takeLast();
        // Buttons come and go at the end only, so those that stay keep their focus, and each
        // button's id is its index in m_buttons and in choices.
        while (m_buttons.size() < node().choices.size()) {
            auto* button = new BareButton<QRadioButton>(m_row);
            button->looksDifferent = [this] { repaint(frame().adjusted(-4, -4, 4, 4)); };
            m_group->addButton(button, int(m_buttons.size()));
            button->setVisible(true);
            m_buttons.append(button);
        }
        for (int i = 0; i < m_buttons.size(); ++i) callIt(m_buttons[i], node().choices[i].title);
        callIt(m_row, node().name);
        m_row->setEnabled(environment().enabled);
        check(node().chosen);
        // Painting looks up m_shares by button, so a changed list needs new shares even when the
        // frame stays as it was and nothing is arranged.
        placeButtons();
        repaint();
    }
    void left() override {
        for (auto* button : m_buttons) button->looksDifferent = {};
        // From here on no toggle may reach choose(), whose element is going.
        m_group->blockSignals(true);
    }

    QString reads() const override {
        QStringList titles;
        for (const auto& choice : node().choices) titles.append(choice.title);
        return titles.join(u' ');
    }

    Size fit(Proposal offer) override {
        // Measured in the bolder font of the chosen segment, so that choosing another one doesn't
        // change the width.
        const QFontMetricsF metrics(font(true).resolved());
        double widest = 0;
        for (const auto& choice : node().choices) widest = std::max(widest, width(choice, metrics));
        const double count = double(node().choices.size());
        // If the widest needs 40.3 and the padding is 22, each of three segments gets 63, and the
        // whole is 193 with the margin of 2 at both ends.
        const double ideal = std::ceil(widest + forSize(size(), 22.0, 18.0, 14.0)) * count + 4;
        // A frame around makes it wider or narrower; by itself it is as wide as its texts ask.
        return {offer.width.value_or(ideal), textScale() * forSize(size(), 26.0, 22.0, 18.0)};
    }
    void arrange() override { placeButtons(); }
    double baseline(Size size) override {
        const QFontMetricsF metrics(font(false).resolved());
        return (size.height() + metrics.ascent() - metrics.descent()) / 2;
    }

    void paint(QPainter& painter) override {
        painter.save();
        if (!environment().enabled) painter.setOpacity(painter.opacity() * 0.4);
        const double radius = forSize(size(), 7.0, 6.0, 5.0);
        painter.setPen(Qt::NoPen);
        painter.setBrush(faded(Qt::black, 0.22));
        painter.drawPath(Rounded(radius).path(frame()));
        painter.setPen(QPen(faded(Qt::white, 0.1), 1));
        painter.setBrush(faded(Qt::white, 0.05));
        painter.drawPath(Rounded(radius).path(frame().adjusted(.5, .5, -.5, -.5)));
        for (int i = 0; i < m_buttons.size(); ++i) paintSegment(painter, i, radius - 1.5);
        painter.restore();
    }

private:
    ControlSize size() const { return environment().value<ControlSize>(); }
    Font font(bool chosen) const {
        Font font = controlFont(environment(), chosen ? QFont::DemiBold : QFont::Medium);
        if (!font.sized) font.size -= 0.5;
        return font;
    }
    double symbolRoom(const ChoiceText& choice) const {
        return choice.symbol.isEmpty() ? 0 : std::round(font(true).size * textScale() * 1.15) + 5;
    }
    double width(const ChoiceText& choice, const QFontMetricsF& metrics) const {
        return metrics.horizontalAdvance(choice.title) + symbolRoom(choice);
    }
    // Equal shares; but a title too long for its share gets what it lacks from the room that the others have to spare.
    QList<double> shares() const {
        const QFontMetricsF metrics(font(true).resolved());
        const double whole = frame().width() - 4, equal = whole / double(node().choices.size());
        QList<double> shares;
        double lacking = 0, spare = 0;
        for (const auto& choice : node().choices) {
            // The width that the choice asks for, with 12 for padding. What it has above an equal
            // share counts as lacking, what it has below as spare.
            shares << width(choice, metrics) + 12;
            (shares.last() > equal ? lacking : spare) += std::abs(shares.last() - equal);
        }
        // In a room of 300 for three, shares that ask for 130, 60 and 80 lack 30 and spare 60, and
        // become 130, 80 and 90. If 160, 90 and 90 are asked for, only 20 can move: 120, 90 and
        // 90. The sum stays 300 either way.
        const double moved = std::min(lacking, spare);
        for (double& share : shares)
            share = moved == 0 ? equal : equal + (share - equal) * moved / (share > equal ? lacking : spare);
        return shares;
    }
    QRectF segment(int index) const {
        // Counted from the leading end, which is the right one when mirrored. The 2 is the margin
        // inside the frame.
        const double before = 2 + std::accumulate(m_shares.begin(), m_shares.begin() + index, 0.0);
        const double width = m_shares[index];
        const double left = environment().mirrored ? frame().right() - before - width : frame().left() + before;
        return {left, frame().top() + 2, width, frame().height() - 4};
    }
    void placeButtons() {
        m_shares = shares();
        // The buttons are children of m_row and placed relative to it, so its position is taken
        // off the segments.
        const QPoint corner = m_row->pos();
        for (int i = 0; i < m_buttons.size(); ++i)
            m_buttons[i]->setGeometry(segment(i).toAlignedRect().translated(-corner));
    }
    void check(int index) {
        // Without this, checking a button here would come back through idToggled as a choice.
        const QSignalBlocker notAChoice(m_group);
        // An exclusive group doesn't let its checked button be unchecked, which is needed when the
        // chosen index is -1.
        m_group->setExclusive(false);
        for (int i = 0; i < m_buttons.size(); ++i) {
            m_buttons[i]->setChecked(i == index);
            // Just one button takes Tab. If none is chosen it is the first, so that the row can
            // still be reached by keyboard.
            m_buttons[i]->setFocusPolicy(i == std::max(0, index) ? Qt::TabFocus : Qt::NoFocus);
        }
        m_group->setExclusive(true);
    }
    void choose(int index) {
        // A copy, because running it may bring a new node in place of this one.
        const auto run = node().choose;
        if (index == node().chosen) return;
        check(node().chosen); // until its owner says otherwise
        run(index);
    }

    void paintSegment(QPainter& painter, int index, double radius) const {
        const auto* button = m_buttons[index];
        const auto& choice = node().choices[index];
        const bool chosen = index == node().chosen;
        const QRectF place = segment(index);
        painter.setPen(Qt::NoPen);
        if (chosen) {
            painter.setBrush(faded(Qt::black, 0.2));
            // A shadow, one unit lower than the segment that is painted over it.
            painter.drawPath(Rounded(radius).path(place.translated(0, 1)));
            painter.setBrush(faded(Qt::white, 0.24));
            painter.drawPath(Rounded(radius).path(place));
        } else if (button->underMouse() || button->isDown()) {
            painter.setBrush(faded(Qt::white, button->isDown() ? 0.12 : 0.07));
            painter.drawPath(Rounded(radius).path(place));
        } else if (index > 0 && index - 1 != node().chosen) {
            const double x = environment().mirrored ? place.right() : place.left();
            painter.fillRect(QRectF(std::round(x), place.top() + 5, 1, place.height() - 10), faded(Qt::white, 0.12));
        }

        const QFont used = font(chosen).resolved();
        const QFontMetricsF metrics(used);
        const double room = place.width() - 6;
        // The half unit keeps rounding from shortening a title that just fits.
        const QString title = metrics.elidedText(choice.title, Qt::ElideRight, room - symbolRoom(choice) + 0.5);
        const double wide = metrics.horizontalAdvance(title) + symbolRoom(choice);
        QRectF content(place.center().x() - wide / 2, place.top(), wide, place.height());
        const QColor ink = faded(Qt::white, chosen ? 0.98 : 0.74);
        if (!choice.symbol.isEmpty()) {
            const double side = symbolRoom(choice) - 5;
            const double x = environment().mirrored ? content.right() - side : content.left();
            drawSymbol(painter, {x, content.center().y() - side / 2, side, side}, choice.symbol, ink);
            content.adjust(environment().mirrored ? 0 : side + 5, 0, environment().mirrored ? -side - 5 : 0, 0);
        }
        painter.setFont(used);
        painter.setPen(ink);
        // The content is exactly as wide as symbol and title, so 2 more at both sides keep
        // rounding from clipping the text; its centre stays.
        painter.drawText(content.adjusted(-2, 0, 2, 0), Qt::AlignCenter | Qt::TextSingleLine, title);
        if (button->showsFocus()) {
            painter.setBrush(Qt::NoBrush);
            painter.setPen(QPen(faded(environment().tint, 0.85), 2));
            painter.drawPath(Rounded(radius + 1).path(place.adjusted(-.5, -.5, .5, .5)));
        }
    }

    QWidget* m_row = nullptr;
    QButtonGroup* m_group = nullptr;
    QList<BareButton<QRadioButton>*> m_buttons;
    QList<double> m_shares;
};

View SegmentsOf(const QString& name, const QList<ChoiceText>& choices, int chosen, std::function<void(int)> choose) {
    return make<SegmentsNode>([&](SegmentsNode& n) {
        n.name = name;
        n.choices = choices;
        n.chosen = chosen;
        n.choose = std::move(choose);
    });
}

} // namespace UI
