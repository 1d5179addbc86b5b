#include "Platform/UI/Symbols/Symbol.h"
#include "Platform/UI/Element.h"
#include "Platform/UI/Symbols/SymbolPicture.h"
#include "Platform/UI/TextScale.h"
#include <QFontMetricsF>
#include <cmath>

namespace UI {

struct SymbolNode : NodeOf<class SymbolElement> {
    QString name;
};

class SymbolElement : public ElementOf<SymbolNode> {
public:
    void update(const SymbolNode*) override { repaint(); }
    Size fit(Proposal) override {
        // As high as a line of text, so that a button with a symbol alone stands as high as its neighbours.
        return {side(), std::ceil(QFontMetricsF(environment().font.resolved()).height())};
    }
    void paint(QPainter& painter) override {
        const double side = this->side();
        drawSymbol(painter, {frame().center() - QPointF(side, side) / 2, Size(side, side)}, facing(),
                   environment().foreground.color());
    }
    // Its middle stands at the middle of the capitals beside it.
    double baseline(Size size) override { return size.height() / 2 + environment().font.size * textScale() * 0.36; }

private:
    // Back and on change places where people read from the right.
    QString facing() const {
        const QString &name = node().name, left = "chevron.left", right = "chevron.right";
        if (!environment().mirrored) return name;
        return name == left ? right : name == right ? left : name;
    }
    double side() const { return std::round(environment().font.size * textScale() * 1.15); }
};

View Symbol(const QString& name) {
    return make<SymbolNode>([&](SymbolNode& n) { n.name = name; });
}

View Label(const QString& title, const QString& symbol) { return Row(5, {Symbol(symbol), Text(title)}); }

} // namespace UI
