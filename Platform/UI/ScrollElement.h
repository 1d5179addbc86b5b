#pragma once
#include "Platform/UI/Scroll.h"
#include <QVariantAnimation>

namespace UI {

// Builds what is in sight.
class LazyElement {
public:
    virtual ~LazyElement() = default;
    virtual void fill() = 0;
    virtual std::optional<QRectF>
    rowFrame(const QString& key) = 0; // in the window, also of a row that doesn't exist yet
};

// The row of that key below `element`, if it has been built.
Element* findKey(Element& element, const QString& key);

struct ScrollNode : NodeOf<ScrollElement> {
    NodePtr child;
    Scrolling scrolling;
};

class ScrollElement : public ElementOf<ScrollNode> {
public:
    ~ScrollElement() override;
    void scrollTo(QPointF offset);
    void scrollBy(QPointF delta) { scrollTo(m_offset + delta); }
    void glideBy(QPointF delta); // softly, as for a turn of the wheel
    bool canScroll(QPointF delta) const;
    void reveal(const QRectF& inWindow, std::optional<Qt::Alignment> align = {});
    void toRow(const QString& key, Qt::Alignment align);
    void toEdge(bool end);
    // Follows a control that has moved by so much, beyond its own ends if need be; and comes back between them.
    void keep(double moved);
    void letGo();
    QPointF offset() const { return m_offset; }

    // Lists in it are told when it moves.
    void add(LazyElement* list) { m_lists.insert(list); }
    void remove(LazyElement* list) { m_lists.erase(list); }

private:
    void update(const ScrollNode* before) override;
    Size fit(Proposal offer) override;
    void arrange() override;
    void paint(QPainter& painter) override;
    QRectF painted(const QRectF& inside) override { return inside & frame(); }
    void left() override;
    Proposal inner(Proposal offer) const;
    QPointF end() const; // the farthest offset
    void moveContent();
    void fillLists();
    Element& content() const { return *children().front(); }
    QPointF m_offset;
    QPointF m_goal; // of the glide
    QVariantAnimation m_glide;
    Size m_size; // of the content
    std::set<LazyElement*> m_lists;
    bool m_atEnd = true;
    std::optional<double> m_kept; // the offset, while it may lie beyond an end
};

} // namespace UI
