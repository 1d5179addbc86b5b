#pragma once
#include "Platform/UI/Component.h"
#include "Platform/UI/View.h"
#include <QVariantAnimation>
#include <QWidget>

namespace UI {

// A window's content, or that of a part of a window of another kind. It paints all of its views, rebuilds those whose
// values have changed once per turn of the event loop, and everything when the language changes:
//
//   Root window([&] { return Studio(model); });
class Root : public QWidget {
public:
    template<std::invocable Build>
    explicit Root(Build build, QWidget* parent = nullptr) : Root(Component(std::move(build)), parent) {}
    // What is read to make `view` isn't followed. `inherited`: for a window that belongs to a view of another.
    explicit Root(View view, QWidget* parent = nullptr, EnvironmentPtr inherited = {});
    ~Root() override;
    void setView(const View& view);
    void dismantle(); // ends all views, before the window itself goes

    Size idealSize(Proposal offer = {});
    // From now on it is as large as its content would like it to be.
    void followContent(QSize largest = {QWIDGETSIZE_MAX, QWIDGETSIZE_MAX});
    void fade(double seconds);    // from how it looks now to what comes
    void shade(bool behindSheet); // darker while a sheet is open
    static const std::set<Root*>& all() { return s_all; }
    bool isWaiting() const { return !m_dirty.empty(); } // to be rebuilt
    QSize sizeHint() const override;
    // Does at once what waits for the next turn.
    void settle();
    Element* hostedBy(const QObject* widget) const { return widget == this ? m_top.get() : m_hosts.value(widget); }
    Element& element() const { return *m_top->children().front(); }

    // For elements.
    void rebuildLater(ComponentElement& component);
    void forget(ComponentElement& component) { m_dirty.erase(&component); }
    void layOutLater();
    void orderChanged() { m_orderChanged = true; }
    void afterLayout(std::function<void()> action); // once everything stands where it belongs
    void adopt(QWidget* widget, Element* host);     // from now on the window paints it, in its turn
    void bury(QWidget* widget);                     // its element is gone
    void takeFocusFrom(QWidget* widget);            // it can't be used any more: the Tab key goes on from its place
    void render(QPainter& painter, QWidget& widget);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    void wake();
    void order();
    void layOut();
    bool rememberFocusIn(QWidget* widget);
    void paint(QPainter& painter, const QRectF& visible);
    ElementPtr m_top; // around the view
    std::unique_ptr<Platform::Observation> m_language;
    QHash<const QObject*, Element*> m_hosts; // by their widget
    QList<QWidget*> m_order;
    QList<QPointer<QWidget>> m_buried;
    QList<QPointer<QWidget>> m_beforeFocus; // the control that lost the focus, and those before it, the nearest first
    QPointer<QWidget> m_clicked;            // while the mouse is still over it
    std::set<ComponentElement*> m_dirty;
    std::vector<std::function<void()>> m_after;
    bool m_queued = false, m_needsLayout = false, m_orderChanged = false, m_rendering = false;
    QRegion m_paintedTooEarly;      // before everything had found its place
    std::optional<QSize> m_largest; // where it follows its content
    bool m_wasShown = false;
    int m_shades = 0;
    QPixmap m_before; // fading away
    QVariantAnimation m_fade;
    static inline std::set<Root*> s_all;
};

} // namespace UI
