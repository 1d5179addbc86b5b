#pragma once
#include "Platform/UI/Environment.h"
#include <QPainter>
#include <QPointer>
#include <QWidget>
#include <functional>
#include <limits>
#include <optional>
#include <typeinfo>
#include <vector>

class QAccessibleInterface;

// How views work inside, and how a new kind of view or control is made. A kind is a pair:
//
//   a Node     what to show: a plain value, made anew by each run of a body and never changed afterwards;
//   an Element what stays on screen: made once, told of each new node, gone when its place in the tree is.
//
//   struct Meter : NodeOf<class MeterElement> {
//       double value = 0;
//   };
//   class MeterElement : public ElementOf<Meter> {
//       void update(const Meter* before) override {                // node() and environment() are new
//           if (!before || before->value != node().value) repaint();
//       }
//       Size fit(Proposal offer) override { return {offer.width.value_or(80), 5}; }
//       void paint(QPainter& painter) override { painter.fillRect(frame(), environment().tint); }
//   };
//   View meter(double value) { return make<Meter>([&](Meter& m) { m.value = value; }); }
//
// Everything is painted by the window in the order of the tree, so nothing stands in a wrong z-order. An element that
// takes clicks, keys or text also has a real Qt widget (setWidget, in its first update): it gets the input, and it is
// what a screen reader sees. Most are invisible and their element paints; one with a look of its own, such as a line
// edit, is painted by `paint` calling paintWidget.
//
// An element with children gives them out in update (setChildren), asks them for sizes in fit (child.measure) and
// places them in arrange (put, which also mirrors for languages read from the right).
namespace UI {

using Size = QSizeF;
inline constexpr double Infinity = std::numeric_limits<double>::infinity();

// What a parent offers: a length, or none for "as large as you would like to be".
struct Proposal {
    std::optional<double> width, height;
    bool operator==(const Proposal&) const = default;
};

class Element;
using ElementPtr = std::unique_ptr<Element>;

struct Node {
    virtual ~Node() = default;
    virtual ElementPtr mount() const = 0;
    QString key; // tells siblings apart when they move; without one, their position does
};
using NodePtr = std::shared_ptr<const Node>;

template<class E> struct NodeOf : Node {
    ElementPtr mount() const override { return std::make_unique<E>(); }
};

class Element {
public:
    Element() = default;
    Element(const Element&) = delete;
    Element& operator=(const Element&) = delete;
    virtual ~Element() = default;

    // What a kind of element answers.
    virtual void updated(const Node* before) = 0;
    virtual Size fit(Proposal offer) = 0;
    virtual void arrange() {}
    virtual void paint(QPainter& painter) { paintChildren(painter); }
    virtual double priority() const { return 0; }
    virtual bool stretches() const { return false; }                // takes all the width of a frame around it
    virtual double baseline(Size size);                             // of its first line, from its top
    virtual bool isAbsent() const { return false; }                 // takes neither room nor spacing
    virtual void collectItems(std::vector<Element*>& items);        // what a container around it lays out
    virtual QString reads() const { return {}; }                    // the text a person reads here
    virtual QRectF painted(const QRectF& inside) { return inside; } // where a change of a child shows, for its parent
    virtual void contentChanged() {}                                // something below was rebuilt
    virtual void left() {}                                          // its place in the tree is gone

    // What a parent does with it.
    Size measure(Proposal offer);
    void place(const QRectF& frame, Proposal offer);
    void draw(QPainter& painter, const QRectF& visible);
    void leave();
    void show(bool shown); // hides what is mounted but not part of the current arrangement

    const Node& node() const { return *m_node; }
    const Environment& environment() const { return *m_environment; }
    const QRectF& frame() const { return m_frame; } // in the coordinates of the widget around it
    const Proposal& offer() const { return m_offer; }
    Element* parent() const { return m_parent; }
    const std::vector<ElementPtr>& children() const { return m_children; }
    QWidget* widget() const { return m_widget; }
    bool isShown() const; // and all around it
    QRectF frameInWindow() const;
    QAccessibleInterface* accessible(); // of a text that the window paints

    // Its size may have changed: measures it and all around it again.
    void invalidate();
    void repaint() { repaint(m_frame); }
    void repaint(QRectF area);

protected:
    // Gives it a widget. One that hosts children is their widgets' parent, and their coordinates start at its corner.
    void setWidget(QWidget* widget, bool hostsChildren = false);
    void paintWidget(QPainter& painter);

    void setChild(const NodePtr& child, const EnvironmentPtr& environment) { setChildren({child}, environment); }
    void setChild(const NodePtr& child) { setChildren({child}, childEnvironment()); }
    void setChildren(const std::vector<NodePtr>& children, const EnvironmentPtr& environment);
    void setChildren(const std::vector<NodePtr>& children) { setChildren(children, childEnvironment()); }
    // Its own environment, or one changed by `edit`, with its widget as the host where it hosts children.
    EnvironmentPtr childEnvironment() const;
    template<class F> EnvironmentPtr childEnvironment(F&& edit) const {
        auto changed = std::make_shared<Environment>(*childEnvironment());
        edit(*changed);
        return changed;
    }
    // Gives children anew outside an update. What is around is laid out again only where its size has changed.
    void rebuild(const std::function<void()>& change);

    // For collectItems, where it adds nothing to its one child's room or look: a group in it stays a group.
    void collectItemsOfChild(std::vector<Element*>& items);

    // `frame` counts from the leading top corner of its own frame.
    void put(Element& child, QRectF frame, Proposal offer);
    void put(Element& child, const QRectF& frame) { put(child, frame, {frame.width(), frame.height()}); }
    void paintChildren(QPainter& painter) { paintChildren(painter, m_visible); }
    void paintChildren(QPainter& painter, const QRectF& visible);
    const QRectF& visible() const { return m_visible; } // what has to be painted

private:
    friend class Root;
    void setSlot(ElementPtr& slot, const NodePtr& child, const EnvironmentPtr& environment);
    void showWidgets(bool shown);
    QPointF origin() const; // of its children's coordinates, in its own
    NodePtr m_node;
    EnvironmentPtr m_environment;
    Element* m_parent = nullptr;
    std::vector<ElementPtr> m_children;
    QPointer<QWidget> m_widget;
    bool m_hosts = false, m_shown = true, m_stale = true;
    QRectF m_frame, m_visible;
    Proposal m_offer;
    std::vector<std::pair<Proposal, Size>> m_sizes;
    unsigned m_accessible = 0;
};

template<class N> class ElementOf : public Element {
public:
    virtual void update(const N* before) = 0;
    const N& node() const { return static_cast<const N&>(Element::node()); }

private:
    void updated(const Node* before) final { update(static_cast<const N*>(before)); }
};

// An element with one child, which it passes everything on to.
template<class N> class AroundOne : public ElementOf<N> {
public:
    Size fit(Proposal offer) override { return content().measure(offer); }
    void arrange() override { this->put(content(), QRectF({0, 0}, this->frame().size()), this->offer()); }
    double priority() const override { return content().priority(); }
    bool stretches() const override { return content().stretches(); }
    double baseline(Size size) override { return content().baseline(size); }
    bool isAbsent() const override { return content().isAbsent(); }

protected:
    Element& content() const { return *this->children().front(); }
};

// The child is the node's.
template<class N> class WrapperOf : public AroundOne<N> {
public:
    void update(const N*) override { this->setChild(this->node().child); }
};

// One that changes neither room nor look.
template<class N> class UnseenWrapperOf : public WrapperOf<N> {
public:
    void collectItems(std::vector<Element*>& items) override { this->collectItemsOfChild(items); }
};

// A widget that takes input and shows nothing: the element paints.
class Invisible : public QWidget {
public:
    using QWidget::QWidget;

protected:
    void paintEvent(QPaintEvent*) override {}
};

} // namespace UI
