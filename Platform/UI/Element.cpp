/*
 * Keeps a tree of lasting elements in step with the nodes that describe it, and measures, places
 * and paints it. setSlot() and setChildren() decide which elements live on when new nodes come. A
 * change drops cached sizes and marks elements stale, up to the top where needed, and the root
 * lays out later. Then measure() answers offers, place() sets the frame and arranges what is
 * inside, and draw() skips what is out of sight. Frames count from the nearest hosting widget, so
 * ways through the tree add or subtract origin().
 */
#include "Platform/UI/Element.h"
#include "Platform/UI/Root.h"
#include <QAccessible>
#include <QHash>
#include <cmath>

namespace UI {

// How far an element may paint beyond its frame: with what it holds (shadows, badges on a corner), and by itself (a
// focus ring, a thick line).
static constexpr double reachWithChildren = 80, ownReach = 8;

// An element lives on, with its state and widget, if the new node has the same type and key;
// otherwise it leaves and the node mounts another. The same node in the same environment, compared
// by pointer, ends the work for the whole subtree. The child must not be null.
void Element::setSlot(ElementPtr& slot, const NodePtr& child, const EnvironmentPtr& environment) {
    const Node *mounted = slot ? slot->m_node.get() : nullptr, *wanted = child.get();
    const bool same = mounted && typeid(*mounted) == typeid(*wanted) && mounted->key == wanted->key;
    if (same && slot->m_node == child && slot->m_environment == environment) return;
    if (!same) {
        if (slot) slot->leave();
        slot = child->mount();
        slot->m_parent = this;
    }
    // The old node is held until updated() has compared with it; by then the new node and
    // environment are in place.
    const NodePtr before = std::exchange(slot->m_node, child);
    slot->m_environment = environment;
    // Before the widget is disabled below, as Qt would then pass the focus on to another one by
    // itself.
    if (slot->widget() && !environment->enabled) environment->root->takeFocusFrom(slot->widget());
    slot->updated(before.get());
    if (auto* widget = slot->widget()) {
        widget->setEnabled(environment->enabled);
        widget->setAttribute(Qt::WA_TransparentForMouseEvents, environment->passThrough);
    }
    slot->m_sizes.clear();
    slot->m_stale = true;
}

// With keys A, B, C before and C, A now, both elements move to their new positions and B leaves.
// If a key comes twice in the new list, the second finds it used up and gets a new element.
void Element::setChildren(const std::vector<NodePtr>& next, const EnvironmentPtr& environment) {
    const auto keyless = [](const auto& nodes, auto&& key) {
        return std::all_of(nodes.begin(), nodes.end(), [&](auto& node) { return key(node).isEmpty(); });
    };
    if (next.size() == m_children.size() && keyless(next, [](const NodePtr& n) { return n->key; }) &&
        keyless(m_children, [](const ElementPtr& e) { return e->m_node->key; })) {
        for (size_t i = 0; i < next.size(); ++i) setSlot(m_children[i], next[i], environment);
        return;
    }

    // A child with a key is found wherever it was; one without stays at its position.
    auto old = std::exchange(m_children, {});
    QHash<QString, size_t> byKey;
    for (size_t i = 0; i < old.size(); ++i)
        if (const auto& key = old[i]->m_node->key; !key.isEmpty()) byKey.insert(key, i);
    m_children.reserve(next.size());
    for (size_t i = 0; i < next.size(); ++i) {
        ElementPtr slot;
        if (const auto& key = next[i]->key; !key.isEmpty()) {
            if (const auto it = byKey.find(key); it != byKey.end()) {
                // Leaves a null behind, by which the last loop knows which elements were taken
                // over.
                slot = std::move(old[*it]);
                byKey.erase(it);
            }
        } else if (i < old.size() && old[i] && old[i]->m_node->key.isEmpty()) {
            slot = std::move(old[i]);
        }
        setSlot(slot, next[i], environment);
        m_children.push_back(std::move(slot));
    }
    for (auto& element : old)
        if (element) element->leave();
    if (auto* root = this->environment().root) root->orderChanged();
}

// Tries to keep a change local. If the element is a single item and answers each offer it was
// asked before with the same size, nothing around it can shift, and it is arranged anew within its
// old frame. If one size differs, or none was ever asked, the whole chain above is laid out again.
void Element::rebuild(const std::function<void()>& change) {
    const auto before = std::exchange(m_sizes, {});
    change();
    m_sizes.clear();
    m_stale = true;
    for (auto* e = m_parent; e; e = e->m_parent) e->contentChanged();
    std::vector<Element*> items;
    collectItems(items);
    bool same = items.size() == 1 && items.front() == this && !before.empty();
    for (size_t i = 0; same && i < before.size(); ++i) same = measure(before[i].first) == before[i].second;
    // place() doesn't return early for the unchanged frame, because m_stale was set above. Under a
    // stale parent the old frame may no longer hold.
    if (same && !m_parent->m_stale)
        place(m_frame, m_offer);
    else
        invalidate();
}

void Element::leave() {
    if (m_children.empty()) repaint();
    for (auto& child : m_children) child->leave();
    left();
    m_shown = false; // a screen reader that looks before it is deleted gets nothing to hold on to
    if (m_accessible) QAccessible::deleteAccessibleInterface(std::exchange(m_accessible, 0));
    if (m_widget) m_environment->root->bury(m_widget);
}

double Element::baseline(Size size) { return m_children.empty() ? size.height() : m_children.front()->baseline(size); }

void Element::collectItems(std::vector<Element*>& items) {
    if (!isAbsent()) items.push_back(this);
}

// For an element that wraps one child. If the child is a single item, the wrapper stands in for
// it; otherwise the child's items go straight to the container, and draw() takes the empty frame
// as a sign not to skip this element.
void Element::collectItemsOfChild(std::vector<Element*>& items) {
    const size_t first = items.size();
    Element& child = *m_children.front();
    child.collectItems(items);
    if (items.size() == first + 1 && items.back() == &child)
        items.back() = this;
    else
        m_frame = {}; // its items are placed, it isn't
}

// Layouts ask for the same few offers repeatedly. The 17th different one pushes out the one stored
// first.
Size Element::measure(Proposal offer) {
    for (const auto& [known, size] : m_sizes)
        if (known == offer) return size;
    const Size size = fit(offer);
    if (m_sizes.size() >= 16) m_sizes.erase(m_sizes.begin());
    m_sizes.emplace_back(offer, size);
    return size;
}

void Element::place(const QRectF& frame, Proposal offer) {
    if (!m_stale && frame == m_frame && offer == m_offer) return;
    const auto corner = [](const QRectF& r) { return QPointF(std::floor(r.x()), std::floor(r.y())); };
    // Other elements leave the marking for repaint to their children.
    const bool paints = m_children.empty() || m_hosts;
    // What a host holds moves along with it.
    const bool onlyMoved = m_hosts && !m_stale && frame.size() == m_frame.size() && offer == m_offer &&
                           frame.topLeft() - corner(frame) == m_frame.topLeft() - corner(m_frame);
    // Called on both sides of the change of m_frame, so that the old place is cleared and the new
    // one painted.
    if (paints && frame != m_frame) repaint();
    const bool moved = frame != m_frame;
    m_frame = frame;
    m_offer = offer;
    m_stale = false;
    if (m_widget) m_widget->setGeometry(frame.toAlignedRect());
    if (paints && moved) repaint();
    if (!onlyMoved) arrange();
}

// The frame is relative to this element. Mirrored in a width of 200, one from 10 to 60 starts at
// 140.
void Element::put(Element& child, QRectF frame, Proposal offer) {
    if (environment().mirrored) frame.moveLeft(m_frame.width() - frame.right());
    child.place(frame.translated(m_frame.topLeft() - origin()), offer);
}

// Rounded down just as toAlignedRect() does for the widget: a host at 10.6 has its widget at 10,
// and its children keep the remaining 0.6. That is why place() arranges again when this fraction
// changes.
QPointF Element::origin() const {
    return m_hosts ? QPointF(std::floor(m_frame.x()), std::floor(m_frame.y())) : QPointF();
}

void Element::draw(QPainter& painter, const QRectF& visible) {
    const double reach = m_children.empty() ? ownReach : reachWithChildren;
    // One whose children stand in the container around it has no frame of its own.
    const bool elsewhere = !m_frame.isNull() && !visible.intersects(m_frame.adjusted(-reach, -reach, reach, reach));
    if (!m_shown || elsewhere) return;
    // Kept for paint(), which isn't handed the visible area.
    m_visible = visible;
    paint(painter);
}

void Element::paintChildren(QPainter& painter, const QRectF& visible) {
    const QPointF origin = this->origin();
    painter.translate(origin);
    for (auto& child : m_children) child->draw(painter, visible.translated(-origin));
    painter.translate(-origin);
}

// Each element above must be stale too, or place() would return there and never come down to this
// one.
void Element::invalidate() {
    for (auto* e = this; e; e = e->m_parent) {
        e->m_sizes.clear();
        e->m_stale = true;
    }
    if (environment().root) environment().root->layOutLater();
}

void Element::repaint(QRectF area) {
    auto* root = m_environment ? m_environment->root : nullptr;
    if (!root || area.isEmpty()) return;
    // On the way up the area is converted to each parent's coordinates, and painted() may alter
    // it.
    for (auto* e = m_parent; e; e = e->m_parent) area = e->painted(area.translated(e->origin()));
    root->update(area.toAlignedRect().adjusted(-2, -2, 2, 2)); // with a focused field's ring
}

QRectF Element::frameInWindow() const {
    QRectF frame = m_frame;
    for (auto* e = m_parent; e; e = e->m_parent) frame.translate(e->origin());
    return frame;
}

bool Element::isShown() const {
    for (auto* e = this; e; e = e->m_parent)
        if (!e->m_shown) return false;
    return true;
}

void Element::show(bool shown) {
    if (std::exchange(m_shown, shown) != shown) showWidgets(shown);
}

// Qt hides and shows what lies in a hosting widget along with it. Elsewhere the children are told
// one by one, and one hidden for itself stays hidden.
void Element::showWidgets(bool shown) {
    if (m_widget) m_widget->setVisible(shown);
    if (m_widget && m_hosts) return;
    for (auto& child : m_children) child->showWidgets(shown && child->m_shown);
}

void Element::setWidget(QWidget* widget, bool hostsChildren) {
    m_widget = widget;
    m_hosts = hostsChildren;
    widget->setParent(environment().host);
    environment().root->adopt(widget, hostsChildren ? this : nullptr);
    // Last, since setParent() hides a widget.
    widget->setVisible(isShown());
}

void Element::paintWidget(QPainter& painter) {
    if (!m_widget) return;
    const QPoint corner = m_frame.toAlignedRect().topLeft();
    painter.translate(corner);
    environment().root->render(painter, *m_widget);
    painter.translate(-corner);
}

// Each call makes a new copy, which setSlot() takes for a changed environment.
EnvironmentPtr Element::childEnvironment() const {
    if (!m_hosts || !m_widget) return m_environment;
    auto hosted = std::make_shared<Environment>(*m_environment);
    hosted->host = m_widget;
    return hosted;
}

} // namespace UI
