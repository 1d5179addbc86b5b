#include "Platform/UI/Root.h"
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Hand.h"
#include "Platform/UI/KeyList.h"
#include "Platform/UI/ScrollElement.h"
#include "Platform/UI/TextScale.h"
#include <QAbstractButton>
#include <QApplication>
#include <QPaintEvent>
#include <cmath>

namespace UI {

Published<QLocale>& language() {
    static Published<QLocale> language{QLocale(QLocale::English)};
    return language;
}

Environment& Environment::base() {
    static Environment base;
    return base;
}

// Above the view: centres it in the window. What doesn't fit starts at the leading top corner.
struct TopNode : NodeOf<class TopElement> {
    NodePtr child;
};
class TopElement : public WrapperOf<TopNode> {
    void arrange() override {
        const Size size = content().measure(offer());
        const QPointF corner(std::max(0.0, (frame().width() - size.width()) / 2),
                             std::max(0.0, (frame().height() - size.height()) / 2));
        put(content(), {corner, size}, offer());
    }
};

static NodePtr topNode(const View& view) {
    auto top = std::make_shared<TopNode>();
    top->child = view.node();
    return top;
}

// The element of `widget`, or none; `around` is told of each scrolling part that it lies in, the innermost first.
static Element* elementOf(Element& element, const QWidget* widget,
                          const std::function<void(ScrollElement&, Element&)>& around) {
    if (element.widget() == widget) return &element;
    for (auto& child : element.children())
        if (auto* found = elementOf(*child, widget, around)) {
            if (auto* scroll = dynamic_cast<ScrollElement*>(&element)) around(*scroll, *found);
            return found;
        }
    return nullptr;
}

static void letGo(Element& element) {
    if (auto* scroll = dynamic_cast<ScrollElement*>(&element)) scroll->letGo();
    for (auto& child : element.children()) letGo(*child);
}

Root::Root(View view, QWidget* parent, EnvironmentPtr inherited)
    : QWidget(parent)
    , m_top(std::make_unique<TopElement>()) {
    if (s_all.empty()) { // once: a second time changes nothing
        QAccessible::installFactory(accessibleHost);
        qApp->installEventFilter(rulesForHands());
    }
    s_all.insert(this);
    m_top->m_node = topNode(view);
    if (!inherited) inherited = std::shared_ptr<const Environment>(std::shared_ptr<void>(), &Environment::base());
    m_language = std::make_unique<Platform::Observation>([this, inherited] {
        auto environment = std::make_shared<Environment>(*inherited);
        environment->locale = language().get();
        textSizeFactor.get(); // which every text follows
        environment->mirrored = environment->locale.textDirection() == Qt::RightToLeft;
        environment->root = this;
        environment->host = this;
        m_top->m_environment = std::move(environment);
        m_top->updated(nullptr);
        m_top->invalidate();
    });
    const auto followFocus = [this, last = QPointer<QWidget>()](QWidget* before, QWidget* now) mutable {
        if (!now || !isAncestorOf(now)) return;
        const bool hasReturned = !before && now == last; // with its window, after a question or another program
        last = now;
        // What the keyboard reaches comes into sight.
        if (hasReturned || QGuiApplication::mouseButtons() != Qt::NoButton) return;
        afterLayout([this, now = QPointer(now)] {
            const auto reveal = [](ScrollElement& scroll, Element& found) {
                constexpr double ring = 4; // around what has the focus
                scroll.reveal(found.frameInWindow().adjusted(-ring, -ring, ring, ring));
            };
            if (now) elementOf(*m_top, now, reveal);
        });
    };
    connect(qApp, &QApplication::focusChanged, this, followFocus);
    m_fade.setEasingCurve(QEasingCurve::OutCubic);
    connect(&m_fade, &QVariantAnimation::valueChanged, this, qOverload<>(&QWidget::update));
    connect(&m_fade, &QVariantAnimation::finished, this, [this] {
        m_before = {};
        update();
    });
}

Root::~Root() {
    dismantle();
    s_all.erase(this);
}

void Root::dismantle() {
    if (!m_language) return;
    m_language.reset();
    m_top->leave();
    m_after.clear();
    disconnect(qApp, nullptr, this, nullptr);
}

void Root::setView(const View& view) {
    m_top->m_node = topNode(view);
    m_top->updated(nullptr);
    m_top->invalidate();
}

void Root::fade(double seconds) {
    if (!isVisible()) return;
    QPixmap now(size() * devicePixelRatioF());
    now.setDevicePixelRatio(devicePixelRatioF());
    now.fill(Qt::transparent);
    QPainter painter(&now);
    paint(painter, rect());
    painter.end();
    m_before = now;
    m_fade.stop();
    m_fade.setStartValue(1.0);
    m_fade.setEndValue(0.0);
    m_fade.setDuration(int(seconds * 1000));
    m_fade.start();
}

void Root::shade(bool behindSheet) {
    m_shades += behindSheet ? 1 : -1;
    update();
}

void animated(double seconds, const std::function<void()>& change) {
    change();
    // Nothing is rebuilt before the next turn: this is still the old picture.
    for (auto* root : Root::all())
        if (root->isWaiting()) root->fade(seconds);
}

Size Root::idealSize(Proposal offer) { return m_top->measure(offer); }

QSize Root::sizeHint() const {
    const Size size = const_cast<Root*>(this)->idealSize();
    return {int(std::ceil(size.width())), int(std::ceil(size.height()))};
}

void Root::followContent(QSize largest) {
    m_largest = largest;
    layOutLater();
}

void Root::wake() {
    if (std::exchange(m_queued, true)) return;
    QMetaObject::invokeMethod(this, &Root::settle, Qt::QueuedConnection);
}

void Root::rebuildLater(ComponentElement& component) {
    m_dirty.insert(&component);
    wake();
}

void Root::layOutLater() {
    m_needsLayout = true;
    wake();
}

void Root::afterLayout(std::function<void()> action) {
    m_after.push_back(std::move(action));
    wake();
}

void Root::settle() {
    m_queued = false;
    if (!m_language) return;
    if (m_wasShown && !isVisible()) return; // a closed window catches up when it opens again
    // What appears may change what others read. A view that does so for ever gets a turn of the event loop each time.
    for (int round = 0; round < 8; ++round) {
        // Those above first: they may drop or rebuild those below.
        std::vector<std::pair<int, ComponentElement*>> batch;
        for (auto* component : m_dirty) batch.emplace_back(component->depth(), component);
        std::sort(batch.begin(), batch.end());
        for (auto [_, component] : batch)
            if (m_dirty.erase(component)) component->run();
        // Fixed, or a tiling desktop would give it a tile.
        if (m_needsLayout && m_largest) setFixedSize(sizeHint().boundedTo(*m_largest));
        if (std::exchange(m_needsLayout, false)) {
            layOut();
            update(std::exchange(m_paintedTooEarly, {}));
        }
        if (std::exchange(m_orderChanged, false)) order();
        // Only now: hiding one moves the focus, and the sender of the event that led here may be among them.
        for (const auto& widget : std::exchange(m_buried, {}))
            if (widget) {
                if (widget->isAncestorOf(window()->focusWidget())) setFocus();
                widget->hide();
                widget->deleteLater();
            }
        for (auto& action : std::exchange(m_after, {})) action();
        if (m_dirty.empty() && m_after.empty() && !m_needsLayout) return;
    }
    wake();
}

// What a person has just clicked stays under the mouse, whatever comes or goes above it.
void Root::layOut() {
    const auto place = [this] { m_top->place(rect(), {double(width()), double(height())}); };
    const Element* clicked = m_clicked ? elementOf(*m_top, m_clicked, [](auto&, auto&) {}) : nullptr;
    if (!clicked) return place();
    const double before = clicked->frameInWindow().top();
    place();
    bool isKept = false;
    elementOf(*m_top, m_clicked, [&](ScrollElement& scroll, Element& found) {
        const bool goesDown = scroll.node().scrolling.axes.testFlag(Qt::Vertical);
        if (goesDown && !std::exchange(isKept, true)) scroll.keep(found.frameInWindow().top() - before);
    });
}

void Root::resizeEvent(QResizeEvent*) {
    m_top->invalidate();
    settle();
}

void Root::showEvent(QShowEvent*) {
    m_wasShown = true;
    settle();
    // Else Qt gives it to the first button, unseen, and Return would press that.
    if (!window()->focusWidget()) setFocus();
}

// Widgets stand, and the Tab key goes, in the order of the tree.
void Root::order() {
    std::map<QWidget*, QList<QWidget*>> byHost;
    QList<QWidget*> all;
    const std::function<void(Element&)> walk = [&](Element& element) {
        if (auto* widget = element.widget()) {
            byHost[widget->parentWidget()] << widget;
            all << widget;
        }
        for (auto& child : element.children()) walk(*child);
    };
    walk(*m_top);
    if (all == m_order) return;
    m_order = all;
    for (auto& [host, widgets] : byHost) {
        QList<QWidget*> now;
        for (auto* child : host->children())
            if (auto* widget = qobject_cast<QWidget*>(child); widget && widgets.contains(widget)) now << widget;
        if (now != widgets)
            for (auto* widget : widgets) widget->raise();
    }
    QList<QWidget*> stops;
    QList<QWidget*> unreached; // Tab stops at one of a row's segments, but all of them have their place
    for (auto* widget : all) {
        if (widget->focusPolicy() != Qt::NoFocus)
            stops << widget;
        else if (!m_hosts.contains(widget))
            for (auto* segment : widget->findChildren<QAbstractButton*>(Qt::FindDirectChildrenOnly)) {
                stops << segment;
                if (segment->focusPolicy() == Qt::NoFocus) unreached << segment;
            }
    }
    for (auto* segment : unreached) segment->setFocusPolicy(Qt::TabFocus); // or Qt passes over them
    for (qsizetype i = 1; i < stops.size(); ++i) QWidget::setTabOrder(stops[i - 1], stops[i]);
    for (auto* segment : unreached) segment->setFocusPolicy(Qt::NoFocus);
}

// Qt would pass the focus on as if by the Tab key: the page would scroll there, and the next key press that.
void Root::takeFocusFrom(QWidget* widget) {
    if (rememberFocusIn(widget)) setFocus();
}

bool Root::rememberFocusIn(QWidget* widget) {
    QWidget* focused = window()->focusWidget();
    if (!focused || !widget->isAncestorOf(focused)) return false;
    m_beforeFocus = {focused};
    for (auto* other = focused->previousInFocusChain(); other != focused; other = other->previousInFocusChain())
        if (other->focusPolicy() & Qt::TabFocus) m_beforeFocus << other;
    return true;
}

bool Root::focusNextPrevChild(bool next) {
    const auto isThere = [](const QPointer<QWidget>& widget) { return widget && widget->isVisible(); };
    const auto before = std::ranges::find_if(m_beforeFocus, isThere);
    const bool goesOn = hasFocus() && before != m_beforeFocus.end();
    QWidget* focused = window()->focusWidget() ? window()->focusWidget() : this;
    QWidget* from = goesOn ? before->data() : focused;
    const auto* left = goesOn ? nullptr : KeyListArea::around(from);
    QWidget* to = goesOn && !next ? from : next ? from->nextInFocusChain() : from->previousInFocusChain();
    while (!isTabStop(to) || (left && KeyListArea::around(to) == left)) {
        to = next ? to->nextInFocusChain() : to->previousInFocusChain();
        if (to == from) return false;
    }
    auto* list = KeyListArea::around(to);
    QWidget* chosen = list ? list->chosen() : nullptr;
    (chosen && isTabStop(chosen) ? chosen : to)->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}

void Root::bury(QWidget* widget) {
    rememberFocusIn(widget);
    widget->blockSignals(true);
    m_hosts.remove(widget);
    m_buried << widget;
    wake();
}

void Root::adopt(QWidget* widget, Element* host) {
    if (host) m_hosts[widget] = host;
    m_orderChanged = true;
    if (widget->testAttribute(Qt::WA_OpaquePaintEvent)) return; // nothing shows through it: it paints by itself
    widget->installEventFilter(this);
    for (auto* child : widget->findChildren<QWidget*>())
        if (!child->isWindow()) child->installEventFilter(this);
}

bool Root::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress) m_clicked = qobject_cast<QWidget*>(object);
    if (event->type() == QEvent::Leave && object == m_clicked) {
        m_clicked = nullptr;
        letGo(*m_top);
    }
    if (event->type() != QEvent::Paint || m_rendering) return false;
    // At a scale like 125% a caret stands out of the room that Qt paints anew for it, and would leave a dot there.
    auto* widget = static_cast<QWidget*>(object);
    const bool hasCaret = widget->hasFocus() && widget->testAttribute(Qt::WA_InputMethodEnabled);
    if (hasCaret && static_cast<QPaintEvent*>(event)->rect() != widget->rect()) widget->update();
    return true;
}

void Root::render(QPainter& painter, QWidget& widget) {
    const bool outer = std::exchange(m_rendering, true);
    widget.render(&painter, {}, {}, QWidget::DrawChildren);
    m_rendering = outer;
}

void Root::paintEvent(QPaintEvent* event) {
    if (m_needsLayout) m_paintedTooEarly += event->region(); // a new text in the old one's room may stand out of it
    QPainter painter(this);
    // At a scale like 150% its edge runs through pixels, which must be covered wholly or would stay as a line.
    const QRect area = event->rect().adjusted(-1, -1, 1, 1);
    paint(painter, area);
    if (m_shades > 0) painter.fillRect(area, faded(Qt::black, 0.4));
    if (m_before.isNull()) return;
    painter.setOpacity(m_fade.currentValue().toDouble());
    painter.drawPixmap(0, 0, m_before);
}

void Root::paint(QPainter& painter, const QRectF& visible) {
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.setLayoutDirection(Qt::LayoutDirectionAuto); // "1920 × 1200" reads from the left in an Arabic window too
    m_top->draw(painter, visible);
}

} // namespace UI
